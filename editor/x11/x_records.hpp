// The X-specific data of devices, frames, colours, fonts and images.
#pragma once

#include "console/device.hpp"
#include "core/shared_symbols.hpp"
#include "display/color_font.hpp"
#include "display/frame.hpp"
#include "display/image.hpp"

#include "x11/x_headers.hpp"

struct gc_cache;
struct letter_fonts;

// ---- Devices

struct x_selection_atoms {
    Atom CLIPBOARD, TIMESTAMP, TEXT, DELETE, MULTIPLE, INCR, QUILL_TMP, TARGETS, NULL_, ATOM_PAIR,
        COMPOUND_TEXT;
};

// The properties that make up a font's full name, in its order.
struct x_font_property_atoms {
    Atom FOUNDRY, FAMILY_NAME, WEIGHT_NAME, SLANT, SETWIDTH_NAME, ADD_STYLE_NAME, PIXEL_SIZE,
        POINT_SIZE, RESOLUTION_X, RESOLUTION_Y, SPACING, AVERAGE_WIDTH, CHARSET_REGISTRY,
        CHARSET_ENCODING;
    Atom bold[5], slanted[4]; // values of WEIGHT_NAME and SLANT
};

// The keysyms of all keys, and the bits of the modifier keys.
struct x_keyboard {
    unsigned meta_mask, hyper_mask, super_mask, alt_mask, mode_switch_mask; // 0: there is none
    KeySym lock_keysym; // XK_Caps_Lock or XK_Shift_Lock
    XModifierKeymap* modifier_map;
    KeySym* keysym_map; // a row for each keycode
    int minimum_keycode, keycode_count, keysyms_per_keycode;
};

// Modifier keys that were pressed and released, and apply to the next key.
struct x_sticky_modifiers {
    unsigned add_mask = 0, down_mask = 0;
    KeyCode last_key = 0;
    Time release_time = 0;
    // The quit character was typed with a modifier. Releasing this modifier must not make it sticky.
    bool was_used = false;
};

// The shades of a background colour, for the edges of bevels.
struct x_shades {
    bool made, has_light, has_dark;
    unsigned long background;
    XColor light, dark;
};

struct x_device_data {
    Display* display;
    bool opened; // false while the device is being opened or closed
    bool lost;   // the connection broke; the device will be deleted
    Widget application_shell;
    gc_cache* gcs;
    letter_fonts* letters; // for letters that the fonts of faces and menus lack
    Pixmap gray_stipple;   // made when it is first needed
    x_shades shades;       // the last ones computed
    Atom WM_PROTOCOLS, WM_DELETE_WINDOW, WM_SAVE_YOURSELF, WM_TAKE_FOCUS, WM_STATE;
    Atom UTF8_STRING, NET_ACTIVE_WINDOW, NET_CURRENT_DESKTOP, NET_WM_DESKTOP, NET_WM_NAME,
        NET_WM_ICON_NAME, NET_FRAME_EXTENTS;
    x_selection_atoms selection;
    Window inbox; // never shown; other programs write selections to its properties
    x_font_property_atoms font_property;
    x_keyboard keyboard;
    x_sticky_modifiers sticky;
    XIM input_method; // opened for the first key that needs it
    XIC input_context;
    bool has_no_input_method;
    bool types_utf_8;             // the locale is UTF-8: a key may produce several bytes
    Lisp_Object wm_command_frame; // its window tells session managers how to start the editor
    Lisp_Object owned_selections; // ((SELECTION VALUE TIME) ...)
    bool motif_lacks_clipboard;   // the editor's latest CLIPBOARD is not in Motif's clipboard
    Time mouse_timestamp;         // of the last key, button or pointer event
    Time last_server_timestamp;   // of the last event that has one
};

inline bool is_x_device(const device* d)
{
    return d->ops->console_type_symbol == shared.x;
}
inline x_device_data* x_data(const device* d)
{
    return static_cast<x_device_data*>(d->data);
}
inline Display* x_display(const device* d)
{
    return x_data(d)->display;
}

// ---- Frames

struct x_toolbar_gcs {
    GC top_shadow, bottom_shadow, background, blank;
};

struct x_frame_data {
    Widget shell; // the top-level window
    Widget container;
    Widget menubar;      // null: none
    Widget frame_widget; // where text is drawn
    x_toolbar_gcs toolbar_gcs;
    int toolbar_sizes[4];        // as last applied
    XRectangle toolbar_drawn[4]; // where they were drawn; width 0: nowhere
    char* geometry;              // the last value set for the shell
    bool fully_visible;
    bool owns_shell;
    bool size_is_given; // the container is setting the size of the text window
    // The last size in characters that was requested, and the part that fitted on the screen.
    int wanted_columns, wanted_rows, shown_columns, shown_rows;
};

inline bool is_x_frame(const frame* f)
{
    return f->type_ops->console_type_symbol == shared.x;
}
inline x_frame_data* x_data(const frame* f)
{
    return static_cast<x_frame_data*>(f->type_data);
}
inline Display* x_display(const frame* f)
{
    return x_display(device_of(f));
}
inline Window x_text_window(const frame* f)
{
    return XtWindow(x_data(f)->frame_widget);
}

// ---- Colours, fonts, images

struct x_color_data {
    XColor color;
};

struct x_font_data {
    Lisp_Object truename; // nil until it is needed
    XFontStruct* font;
};

struct x_image_data {
    Pixmap pixmap, mask;
    Cursor cursor;
    unsigned long* pixels; // colours allocated for this image
    int pixel_count;
};

inline x_color_data* x_data(const color_instance* c)
{
    return static_cast<x_color_data*>(c->console_data);
}
inline x_font_data* x_data(const font_instance* f)
{
    return static_cast<x_font_data*>(f->console_data);
}
inline x_image_data* x_data(const image_instance* i)
{
    return static_cast<x_image_data*>(i->device_data);
}
