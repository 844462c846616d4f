// Suspending the editor or one terminal, and the input modes of terminals.

#include "console/console_parts.hpp"
#include "console/device_modes.hpp"
#include "console/event_source.hpp"
#include "console/tty_console.hpp"
#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"

#include <csignal>

static constinit struct {
    symbol_global suspend_hook{"suspend-hook"}, suspend_resume_hook{"suspend-resume-hook"};
} symbols;

// ---- The whole editor

static Lisp_Object take_terminal_back(Lisp_Object)
{
    controlling_console_enter_editor_modes();
    if (!no_redraw_on_reenter && controlling_console_is_live())
        controlling_console_redraw();
    return nil;
}

// (suspend-quill &optional STUFFSTRING)
// Stop the editor and return to the shell that it was started from.
// The functions in `suspend-hook' are called first, those in
// `suspend-resume-hook' when the editor is continued. STUFFSTRING, a string or
// nil, has no effect.
static Lisp_Object suspend_quill(Lisp_Object string)
{
    if (string != nil)
        check_string(string);
    int depth = binding_depth();
    run_hook_symbol(symbols.suspend_hook);
    controlling_console_restore_modes();
    push_unwind_handler(take_terminal_back, nil);
    stop_own_process_group();
    unwind_to_depth(depth);
    // The terminal may have another size now.
    async_device_change_count = async_device_change_count + 1;
    run_hook_symbol(symbols.suspend_resume_hook);
    return nil;
}

// ---- One console

static void show_frames(const console* c, bool visible)
{
    for_every_frame([=](frame* f) {
        if (console_of(f) != c)
            return;
        auto* operation = visible ? f->type_ops->frame_show_op : f->type_ops->frame_hide_op;
        if (operation)
            operation(f);
    });
}

// (suspend-console &optional CONSOLE)
// Let other programs use the terminal CONSOLE until `resume-console' is called.
// Hide its frames, and stop its `controlling-process'. If CONSOLE is the
// terminal where the editor was started, and no other console is in use, do
// what `suspend-quill' does.
static Lisp_Object suspend_console(Lisp_Object console)
{
    ::console* c = resolve_console_arg(console);
    if (!is_tty_console(c))
        return nil;
    // The shell that started the editor waits until the whole editor stops. So stop all of it, unless another
    // console is in use.
    if (tty_data(c)->is_controlling_terminal && tty_data(c)->controlling_process == nil &&
        !is_used_without(c))
        return suspend_quill(nil);
    show_frames(c, false);
    unwatch_console_input(c); // another program reads it now
    console_restore_modes(c);
    if (is_integer(tty_data(c)->controlling_process))
        kill(unbox_int(tty_data(c)->controlling_process), SIGTSTP);
    return nil;
}

// (resume-console CONSOLE)
// Use the terminal CONSOLE again after `suspend-console'.
static Lisp_Object resume_console(Lisp_Object console)
{
    ::console* c = resolve_console_arg(console);
    if (!is_tty_console(c))
        return nil;
    console_enter_editor_modes(c);
    watch_console_input(c);
    show_frames(c, true);
    return nil;
}

// ---- Input modes

static tty_meta_mode meta_mode_from_lisp(Lisp_Object meta)
{
    if (meta == nil)
        return tty_meta_mode::none;
    return meta == t ? tty_meta_mode::eighth_bit : tty_meta_mode::characters;
}

static tty_meta_mode meta_mode_of(const console* c)
{
    return is_tty_console(c) ? tty_data(c)->meta_mode : tty_meta_mode::eighth_bit;
}

// (set-input-mode INTERRUPT FLOW META &optional QUIT CONSOLE)
// Set how the input of CONSOLE is read.
// INTERRUPT has no effect. FLOW: non-nil leaves C-s and C-q to the terminal,
// which stops and continues output with them. META: nil ignores the eighth bit
// of each character, t takes it for the Meta key, anything else makes it part
// of the character. QUIT: the character that interrupts the editor. FLOW and
// META only matter for terminals.
static Lisp_Object set_input_mode(Lisp_Object, Lisp_Object flow, Lisp_Object meta, Lisp_Object quit,
                                  Lisp_Object console)
{
    ::console* c = resolve_console_arg(console);
    tty_meta_mode mode = is_tty_console(c) ? meta_mode_from_lisp(meta) : tty_meta_mode::eighth_bit;
    if (quit != nil) {
        while (!is_integer(quit))
            quit = signal_wrong_type_continuable(predicates.characterp, quit);
        c->quit_char = unbox_int(quit) & (mode == tty_meta_mode::none ? 0177 : 0377);
    }
    if (is_tty_console(c)) {
        tty_data(c)->flow_control = flow != nil;
        tty_data(c)->meta_mode = mode;
        tty_update_editor_modes(c);
    }
    return nil;
}

// (current-input-mode &optional CONSOLE)
// Return a list (INTERRUPT FLOW META QUIT) of what `set-input-mode' has set for CONSOLE.
// If META was set to anything but nil or t, it is returned as 0.
static Lisp_Object current_input_mode(Lisp_Object console)
{
    const ::console* c = resolve_console_arg(console);
    Lisp_Object meta = box_int(0);
    if (meta_mode_of(c) != tty_meta_mode::characters)
        meta = box_bool(meta_mode_of(c) == tty_meta_mode::eighth_bit);
    return list_of_four(nil, box_bool(is_tty_console(c) && tty_data(c)->flow_control), meta,
                        box_int(c->quit_char));
}

constinit primitive suspension_primitives[] = {
    {"suspend-quill", suspend_quill, required(0), interactive("")},
    {"suspend-console", suspend_console, required(0), interactive("")},
    {"resume-console", resume_console},
    {"set-input-mode", set_input_mode, required(3)},
    {"current-input-mode", current_input_mode, required(0)},
};

void define_console_suspension_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(suspension_primitives);
}
