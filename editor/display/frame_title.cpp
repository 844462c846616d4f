// The title of a frame, and its icon and icon name.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/variables.hpp"
#include "display/frame.hpp"
#include "display/glyph.hpp"
#include "display/redisplay.hpp"
#include "display/start_up_steps.hpp"
#include "text/buffer.hpp"

static Lisp_Object frame_title_format, frame_icon_title_format, frame_icon_glyph;

static constinit struct {
    symbol_global frame_title_format{"frame-title-format"},
        frame_icon_title_format{"frame-icon-title-format"};
} symbols;

void refresh_frame_title_and_icon_name(frame* f)
{
    window* w = as<window>(f->selected_win);
    if (!f->type_ops->frame_set_title_op || (w->is_minibuffer() && !f->minibuffer_only()) ||
        !is<buffer>(w->shown_buffer) || !as<buffer>(w->shown_buffer)->live())
        return;
    auto text_of = [w](Lisp_Object format) {
        return format_title_string(w, format, default_face_index, CURRENT_LINES);
    };
    Lisp_Object title_format =
        symbol_value_seen_from_buffer(symbols.frame_title_format, w->shown_buffer);
    Lisp_Object icon_format =
        symbol_value_seen_from_buffer(symbols.frame_icon_title_format, w->shown_buffer);
    std::string title = text_of(title_format);
    f->type_ops->frame_set_title_op(f, title.c_str());
    if (icon_format != title_format)
        title = text_of(icon_format);
    f->type_ops->frame_set_icon_name_op(f, title.c_str());
}

void refresh_frame_icon(frame* f)
{
    constexpr uint32_t reasons = change_bits(change_kind::icon, change_kind::windows);
    if (f->changes & reasons) {
        Lisp_Object instance = is<glyph>(frame_icon_glyph)
                                   ? glyph_instance_in_window(frame_icon_glyph, to_lisp(f), true)
                                   : nil;
        if (instance != f->icon_instance) {
            f->icon_instance = instance;
            if (f->type_ops->frame_set_icon_op)
                f->type_ops->frame_set_icon_op(f);
        }
    }
    f->changes &= ~change_bits(change_kind::icon);
}

void frame_icon_glyph_changed(Lisp_Object, Lisp_Object, Lisp_Object)
{
    mark_changed_everywhere(change_kind::icon);
}

constinit forwarded_variable frame_title_variables[] = {
    // *Format of frame titles; see `modeline-format'.
    {"frame-title-format", frame_title_format},
    // *Format of icon names; see `modeline-format'.
    {"frame-icon-title-format", frame_icon_title_format},
};

constinit forwarded_variable frame_icon_variables[] = {
    // The glyph shown as the icon of frames.
    {"frame-icon-glyph", frame_icon_glyph},
};

void define_frame_title_variables()
{
    define_symbol_globals(symbols);
    frame_title_format = string_from_zstring("%S: %b");
    frame_icon_title_format = string_from_zstring("%b");
    define_forwarded_variables(frame_title_variables);
}

void late_setup_frame()
{
    frame_icon_glyph = new_glyph(glyph_kind::icon, frame_icon_glyph_changed);
    define_forwarded_variables(frame_icon_variables);
}
