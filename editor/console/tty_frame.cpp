// The frame of a terminal: the whole screen.

#include "console/start_up_steps.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "lisp/calls.hpp"

Lisp_Object default_tty_frame_plist;

static constinit struct {
    symbol_global init_post_tty_win{"init-post-tty-win"};
} symbols;

static void redraw_all(frame* f)
{
    mark_frame_changed(f, change_kind::frame);
    f->clear = true;
}

void tty_frame_create(frame* f, Lisp_Object)
{
    if (device_of(f)->frame_list != nil)
        signal_error_formatted("Only one frame allowed on TTY devices");
    const tty_console_data* tty = tty_data(console_of(f));
    f->frame_name = string_from_zstring("quill");
    f->rows = tty->rows;
    f->cols = tty->columns;
    f->visibility = 1;
    f->scrollbars_left = true;
    f->scrollbars_top = false;
    redraw_all(f);
}

void tty_frame_after_create(frame* f, bool, bool first_on_console)
{
    if (first_on_console)
        call_lisp_1(symbols.init_post_tty_win, to_lisp(console_of(f)));
}

void tty_frame_show(frame* f)
{
    if (f->visibility != 0)
        return;
    redraw_all(f);
    f->visibility = 1;
}

void tty_frame_hide(frame* f)
{
    f->visibility = 0;
}

int tty_frame_visible(frame* f)
{
    return f->visibility;
}

constinit forwarded_variable tty_frame_variables[] = {
    // Properties of every new frame on a terminal, as a property list or an alist.
    {"default-tty-frame-plist", default_tty_frame_plist},
};

void register_variables_tty_frame()
{
    define_symbol_globals(symbols);
    default_tty_frame_plist = nil;
    define_forwarded_variables(tty_frame_variables);
}
