// The widgets of a frame. The shell deals with the window manager. It contains the QuillManager,
// whose children are laid out by the frame code. One of them is the QuillFrame, with the text.
#pragma once

#include "x11/x_headers.hpp"

struct frame;

// ---- QuillFrame

// The values are bits that can be combined.
enum scrollbar_placement : unsigned char {
    placement_bottom_right,
    placement_on_top = 1,
    placement_on_left = 2,
};

// Every field is a resource; see the table in frame_widget.cpp. A size of -1 means "not given".
struct frame_widget_part {
    ::frame* frame;
    String geometry;
    Boolean iconic, minibuffer, unsplittable;
    int internal_border_width;
    int scrollbar_width, scrollbar_height;
    int toolbar_sizes[4]; // top, bottom, left, right
    Pixel top_toolbar_shadow_pixel, bottom_toolbar_shadow_pixel, background_toolbar_pixel;
    Pixmap top_toolbar_shadow_pixmap, bottom_toolbar_shadow_pixmap;
    Dimension toolbar_shadow_thickness;
    unsigned char scrollbar_placement;
    int interline;
    XFontStruct* font;
    Pixel foreground_pixel, cursor_pixel;
    Boolean bar_cursor, visual_bell;
    int bell_volume;
    Boolean menubar, initially_unmapped, use_backing_store;
    Dimension preferred_width, preferred_height;
};

struct frame_widget {
    CorePart core;
    XmPrimitivePart primitive;
    frame_widget_part quill;
};
extern WidgetClass frame_widget_class;
inline frame_widget_part& frame_part(Widget w)
{
    return reinterpret_cast<frame_widget*>(w)->quill;
}

void frame_widget_update_size_increments(Widget w); // call after the default face changes
void frame_widget_set_char_size(Widget w, int columns, int rows);
void frame_widget_fit_container(Widget w); // resizes the container to fit W

// ---- TopLevelQuillShell, TransientQuillShell

// The frame's size in characters. The window manager resizes the frame by whole characters.
struct editor_shell_part {
    int width_cells, height_cells, min_width_cells, min_height_cells;
};
extern WidgetClass top_level_quill_shell_class, transient_quill_shell_class;

void shell_set_initial_state(Widget shell, bool iconic);
void shell_update_size_hints(Widget shell); // call after the menubar changes

// ---- QuillManager

// "resizeCallback" gets the new size. "queryGeometryCallback" gets a proposed size (0: none), and
// replaces it by the preferred one.
struct manager_size {
    Dimension width, height;
};
extern WidgetClass quill_manager_class;

void manager_change_size(Widget manager, Dimension width, Dimension height); // 0: unchanged
