// Does nothing in place of the modules that do not exist yet. Each name gives way to the real one.

#include "core/allocate.hpp"
#include "display/screen_line.hpp"

#include "widgets/widget_library.hpp"
#include "x11/phases.hpp"
#include "x11/x_color.hpp"
#include "x11/x_device.hpp"
#include "x11/x_gc_cache.hpp"
#include "x11/x_menu.hpp"
#include "x11/x_output.hpp"
#include "x11/x_scrollbar.hpp"
#include "x11/x_selection.hpp"

#define MISSING __attribute__((weak))

MISSING void x_glyphs_set_methods() {}
MISSING void x_menubar_set_methods() {}
MISSING void x_scrollbar_set_methods() {}
MISSING void x_toolbar_set_methods() {}
MISSING void x_glyphs_create_image_formats() {}
MISSING void register_symbols_x_glyphs() {}
MISSING void register_symbols_x_gui() {}
MISSING void register_symbols_x_menubar() {}
MISSING void register_symbols_x_objects() {}
MISSING void register_symbols_x_selection() {}
MISSING void register_variables_x_glyphs() {}
MISSING void register_variables_x_gui() {}
MISSING void register_variables_x_menubar() {}
MISSING void register_variables_x_objects() {}
MISSING void register_variables_x_scrollbar() {}
MISSING void register_variables_x_selection() {}
MISSING void register_late_variables_x_glyphs() {}

MISSING int x_selection_timeout;
MISSING int popup_up_p;
MISSING void x_init_selection_atoms(device*) {}
MISSING void intern_xlfd_property_atoms(device*) {}
MISSING gc_cache* gc_cache_new(Display*, Drawable)
{
    return nullptr;
}
MISSING void gc_cache_free(gc_cache*) {}
MISSING bool x_alloc_closest_color(Display* display, Colormap colormap, XColor* color)
{
    return XAllocColor(display, colormap, color);
}
MISSING bool initialize_frame_menubar(frame*)
{
    return false;
}
MISSING bool x_window_is_scrollbar_widget(frame*, Window)
{
    return false;
}
MISSING void x_update_frame_scrollbars(frame*) {}
MISSING void x_repair_area(frame*, int, int, int, int) {}
MISSING void x_on_selection_request(XSelectionRequestEvent*) {}
MISSING void x_on_selection_clear(XSelectionClearEvent*) {}
MISSING void x_on_selection_notify(XSelectionEvent*) {}
MISSING void x_on_property_notify(XPropertyEvent*) {}
MISSING Widget wlib_raise_popups()
{
    return nullptr;
}
MISSING void wlib_set_keyboard_focus(Widget, Widget) {}

// ---- Colours, fonts and drawing, as far as a frame needs them to come up

MISSING void x_objects_set_methods()
{
    x_console_ops.color_init_op = [](color_instance* c, Lisp_Object name, Lisp_Object d,
                                     errb_mode) {
        Display* display = x_display(as<device>(d));
        XColor color{};
        Colormap colormap = DefaultColormap(display, DefaultScreen(display));
        if (!XParseColor(display, colormap, as_string(name).data, &color) ||
            !XAllocColor(display, colormap, &color))
            return false;
        c->console_data = checked_malloc_zeroed(sizeof(x_color_data));
        x_data(c)->color = color;
        return true;
    };
    x_console_ops.color_name_valid_op = [](device*, Lisp_Object) { return true; };
    x_console_ops.font_init_op = [](font_instance* f, Lisp_Object name, Lisp_Object d, errb_mode) {
        XFontStruct* font = XLoadQueryFont(x_display(as<device>(d)), as_string(name).data);
        if (!font)
            return false;
        f->console_data = checked_malloc_zeroed(sizeof(x_font_data));
        *x_data(f) = {nil, font};
        f->ascent_px = uint16_t(font->ascent);
        f->descent_px = uint16_t(font->descent);
        f->height_px = uint16_t(font->ascent + font->descent);
        f->width_px = uint16_t(font->max_bounds.width);
        return true;
    };
}

MISSING void x_redisplay_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.text_width_op = [](face_cache_element* face, const unsigned char*, int count) {
        return count * as<font_instance>(face->font_inst)->width_px;
    };
    ops.output_block_op = [](window* w, screen_line* line, int block, int first, int end, int, int,
                             int, int) {
        const frame* f = frame_of(w);
        Display* display = x_display(f);
        GC gc = XCreateGC(display, x_text_window(f), 0, nullptr);
        auto& runes = *(*line->block_list)[block].runes;
        for (int i = first; i < (end < 0 ? runes.cur : end); ++i) {
            if (runes[i].kind != rune_kind::character)
                continue;
            face_cache_element& face = (*w->face_cache)[runes[i].face_index];
            XSetForeground(display, gc, x_data(as<color_instance>(face.fg_color))->color.pixel);
            XSetBackground(display, gc, x_data(as<color_instance>(face.bg_color))->color.pixel);
            XSetFont(display, gc, x_data(as<font_instance>(face.font_inst))->font->fid);
            char character = char(runes[i].character.code);
            XDrawImageString(display, x_text_window(f), gc, runes[i].x_pixel, line->baseline_y,
                             &character, 1);
        }
        XFreeGC(display, gc);
    };
    ops.divider_width_op = [] { return 7; };
    ops.divider_height_op = [] { return 1; };
    ops.eol_cursor_width_op = [] { return 5; };
    ops.output_vertical_divider_op = [](window*, bool) {};
    ops.clear_to_window_end_op = [](window*, int, int) {};
    ops.clear_region_op = [](Lisp_Object, int, int, int, int, int) {};
    ops.clear_frame_op = [](frame* f) { XClearWindow(x_display(f), x_text_window(f)); };
    ops.output_begin_op = [](device*) {};
    ops.output_end_op = [](device* d) { XFlush(x_display(d)); };
    ops.flash_op = [](device*) { return false; };
    ops.ring_bell_op = [](device* d, int, int, int) { XBell(x_display(d), 0); };
}
