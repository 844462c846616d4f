// Opening and closing terminals, their modes and their size.

#include "console/tty_console.hpp"

#include "console/device_modes.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "console/stream_console.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/features.hpp"
#include "core/property_lists.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/frame.hpp"
#include "lisp/calls.hpp"
#include "system/terminal_modes.hpp"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <unistd.h>

Lisp_Object controlling_terminal_console;

static constinit struct {
    symbol_global terminal_type{"terminal-type"}, controlling_process{"controlling-process"},
        init_pre_tty_win{"init-pre-tty-win"},
        no_early_backtrace{"suppress-early-error-handler-backtrace"}, tty{"tty"};
} symbols;

// The editor was stopped and continued. The shell may have changed the terminal's modes and screen.
static volatile sig_atomic_t was_continued;
static volatile sig_atomic_t was_resized; // the controlling terminal was resized

// ---- Consoles

static Lisp_Object wanted_terminal_type(Lisp_Object props)
{
    Lisp_Object type = plist_lookup(&props, symbols.terminal_type, false, errb_mode::signal);
    if (type == unbound_marker || type == nil) {
        const char* value = environment_lookup("TERM");
        if (!value)
            signal_error_formatted("Cannot determine terminal type");
        type = string_from_external_text(value);
    }
    check_string(type);
    return type;
}

static Lisp_Object wanted_controlling_process(Lisp_Object props)
{
    Lisp_Object process =
        plist_lookup(&props, symbols.controlling_process, false, errb_mode::signal);
    if (process == unbound_marker)
        return nil;
    if (process != nil)
        check_integer(process);
    return process;
}

static bool is_controlling_terminal(int descriptor)
{
    int terminal = os_open("/dev/tty", O_RDWR | O_CLOEXEC);
    if (terminal < 0)
        return false;
    pid_t group = tcgetpgrp(terminal);
    os_close(terminal);
    return group > 0 && tcgetpgrp(descriptor) == group;
}

static void open_console(console* c, Lisp_Object props)
{
    if (c->name == nil)
        c->name = file_name_nondirectory(c->connection);
    Lisp_Object type = wanted_terminal_type(props);
    Lisp_Object process = wanted_controlling_process(props);
    bool is_stdio = is_stdio_connection(c->connection);
    int descriptor = -1;
    if (!is_stdio) {
        const char* name = as_string(c->connection).data;
        descriptor = open_terminal(name);
        if (descriptor < 0)
            signal_error_formatted("Unable to open tty %s", name);
        fcntl(descriptor, F_SETFL, O_RDWR | O_NONBLOCK); // for `tty_flush_output'
    }
    auto* tty = static_cast<tty_console_data*>(checked_malloc_zeroed(sizeof(tty_console_data)));
    c->data = tty;
    tty->infd = is_stdio ? STDIN_FILENO : descriptor;
    tty->outfd = is_stdio ? STDOUT_FILENO : descriptor;
    tty->is_stdio = is_stdio;
    tty->terminal_type = type;
    tty->controlling_process = process;
    tty->is_controlling_terminal = is_controlling_terminal(tty->infd);
    if (tty->is_controlling_terminal)
        controlling_terminal_console = to_lisp(c);
}

static void close_console(console* c)
{
    tty_console_data* tty = tty_data(c);
    // Deleting the device has restored the modes, unless opening it failed.
    if (tty->has_saved_modes)
        tty_restore_modes(c);
    tty_flush_output(c);
    if (!tty->is_stdio)
        os_close(tty->infd);
    if (controlling_terminal_console == to_lisp(c))
        controlling_terminal_console = nil;
    tty_free_capabilities(tty);
    checked_free(tty->output.data);
    checked_free(tty->input.data);
    checked_free(tty);
    c->data = nullptr;
}

static void mark_console(console* c, mark_function mark)
{
    if (!c->data)
        return;
    mark(tty_data(c)->terminal_type);
    mark(tty_data(c)->controlling_process);
}

// ---- The process group

// C-g interrupts the terminal's whole foreground process group. It must not interrupt the program that started the
// editor, so the editor has a group of its own while it uses the terminal.
static volatile pid_t group_of_starter; // 0: the editor has not left it

static void note_signal(int number);

static void join_starter()
{
    for (int number : {SIGTTIN, SIGTTOU})
        install_signal_handler(number, SIG_DFL);
    setpgid(0, group_of_starter);
    group_of_starter = 0;
}

// Called when the editor uses the terminal from the background: the program that started the editor was stopped, and
// the shell has taken the terminal. The editor goes back to that program's group. When it uses the terminal again, it
// is stopped too. Later, the shell continues both together.
static void stop_with_starter(int)
{
    int saved_errno = errno;
    join_starter();
    // If the shell continued the starter's group before the editor joined it, the editor gets no SIGCONT. So act as if
    // it had got one.
    note_signal(SIGCONT);
    errno = saved_errno;
}

static bool set_foreground_group(int terminal, pid_t group)
{
    sigset_t output_stop, saved;
    sigemptyset(&output_stop);
    sigaddset(&output_stop, SIGTTOU);
    sigprocmask(SIG_BLOCK, &output_stop, &saved);
    bool is_set = tcsetpgrp(terminal, group) == 0;
    sigprocmask(SIG_SETMASK, &saved, nullptr);
    return is_set;
}

static void leave_starter(int terminal)
{
    pid_t group = getpgrp();
    if (group == getpid() || tcgetpgrp(terminal) != group || setpgid(0, 0) < 0)
        return;
    if (!set_foreground_group(terminal, getpid())) {
        setpgid(0, group);
        return;
    }
    group_of_starter = group;
    for (int number : {SIGTTIN, SIGTTOU})
        install_signal_handler(number, stop_with_starter);
}

static void return_to_starter(int terminal)
{
    if (group_of_starter == 0)
        return;
    if (tcgetpgrp(terminal) == getpid())
        set_foreground_group(terminal, group_of_starter);
    join_starter();
}

// ---- Modes

void tty_update_editor_modes(const console* c)
{
    const tty_console_data* tty = tty_data(c);
    if (tty->has_saved_modes)
        set_editor_terminal_modes(tty->infd, tty->saved_modes,
                                  {tty->is_controlling_terminal ? c->quit_char : -1,
                                   tty->flow_control, tty->meta_mode != tty_meta_mode::none});
}

void tty_enter_editor_modes(const console* c)
{
    tty_console_data* tty = tty_data(c);
    tty->has_saved_modes = read_terminal_modes(tty->infd, &tty->saved_modes);
    tty_update_editor_modes(c); // a background job stops here until it is in the foreground
    if (tty->is_controlling_terminal)
        leave_starter(tty->infd);
    tty_send_init_strings(c);
    if (tty->is_controlling_terminal)
        was_continued = 0;
}

void tty_restore_modes(const console* c)
{
    tty_console_data* tty = tty_data(c);
    tty_park_cursor_at_bottom(c);
    tty_send_reset_strings(c);
    if (tty->has_saved_modes)
        restore_terminal_modes(tty->infd, tty->saved_modes);
    tty->has_saved_modes = false;
    if (tty->is_controlling_terminal)
        return_to_starter(tty->infd);
}

// ---- Devices

[[noreturn]] static void refuse_terminal(tty_capability_result reason, const char* type)
{
    set(symbols.no_early_backtrace, t); // a backtrace would hide the message
    if (reason == tty_capability_result::no_entry)
        signal_error_formatted("Terminal type `%s' undefined (or can't access database?)", type);
    if (reason == tty_capability_result::no_cursor_motion)
        signal_error_formatted("Terminal type `%s' not powerful enough to run Quill", type);
    signal_error_formatted("Can't determine window size of terminal");
}

static void open_device(device* d, Lisp_Object)
{
    const console* c = as<console>(d->console);
    tty_console_data* tty = tty_data(c);
    d->input_descriptor = tty->infd;
    tty->speed_code = terminal_speed_code(tty->infd);
    device_init_baud_rate(d);
    const char* type = as_string(tty->terminal_type).data;
    tty_capability_result result = tty_read_capabilities(d, type);
    if (result != tty_capability_result::ok)
        refuse_terminal(result, type);
    device_enter_editor_modes(d);
    call_lisp_0(symbols.init_pre_tty_win);
}

static void apply_window_size(device* d, bool controlling_terminal_was_resized)
{
    tty_console_data* tty = tty_data(as<console>(d->console));
    int columns, rows;
    terminal_window_size(tty->infd, &columns, &rows);
    if (columns <= 0 || rows <= 0)
        return;
    // After a resize, the terminal may show anything, even if it has its old size again. So redraw the frames.
    bool resized = tty->columns != columns || tty->rows != rows ||
                   (tty->is_controlling_terminal && controlling_terminal_was_resized);
    tty->columns = columns;
    tty->rows = rows;
    for (Lisp_Object rest = d->frame_list; is_cons(rest); rest = cdr_of(rest)) {
        frame* f = as<frame>(car_of(rest));
        f->clear |= resized;
        if (resized || f->rows != rows || f->cols != columns || f->size_change_pending)
            request_frame_size(f, rows, columns, true);
    }
}

static void take_terminal_again()
{
    const console* c = as<console>(controlling_terminal_console);
    if (!tty_data(c)->has_saved_modes)
        return;
    tty_update_editor_modes(c);
    leave_starter(tty_data(c)->infd);
    tty_send_reset_strings(c); // else the terminal would save the editor's own modes
    tty_send_init_strings(c);
    console_redraw(c);
}

static void apply_signals()
{
    // Clear each flag before acting on it: the next signal may come meanwhile.
    if (was_continued) {
        was_continued = 0;
        if (controlling_console_is_live())
            take_terminal_again();
    }
    bool resized = was_resized;
    if (resized)
        was_resized = 0;
    for_each_device([resized](device* d) {
        if (d->ops == &tty_console_type)
            apply_window_size(d, resized);
    });
}

static void note_signal(int number)
{
    int saved_errno = errno;
    if (number == SIGCONT)
        was_continued = 1;
    else
        was_resized = 1;
    async_device_change_count = async_device_change_count + 1;
    poke_signal_event_pipe();
    errno = saved_errno;
}

void tty_device_init_signals()
{
    if (!initialized || noninteractive)
        return;
    install_signal_handler(SIGWINCH, note_signal);
    install_signal_handler(SIGCONT, note_signal);
}

static int width_in_columns(device* d)
{
    return tty_data(as<console>(d->console))->columns;
}
static int height_in_rows(device* d)
{
    return tty_data(as<console>(d->console))->rows;
}

constinit console_type_ops tty_console_type{
    .console_type_name = "tty",
    .console_open_op = open_console,
    .console_mark_op = mark_console,
    .console_wants_input_op = [](console*) { return true; },
    .console_close_op = close_console,
    .console_conn_semicanon_op = stream_connection_semicanonical,
    .device_conn_semicanon_op = stream_connection_semicanonical,
    .console_conn_canon_op = stream_connection_canonical,
    .device_conn_canon_op = stream_connection_canonical,
    .device_open_op = open_device,
    .device_async_change_op = apply_signals,
    .device_pixel_width_op = width_in_columns,
    .device_pixel_height_op = height_in_rows,
    .frame_plist_variable = &default_tty_frame_plist,
    .frame_create_early_op = tty_frame_create,
    .frame_after_create_op = tty_frame_after_create,
    .frame_show_op = tty_frame_show,
    .frame_hide_op = tty_frame_hide,
    .frame_visible_p_op = tty_frame_visible,
    .text_width_op = tty_text_width,
    .first_letter_op = first_letter,
    .output_block_op = tty_draw_block,
    .divider_width_op = tty_line_width,
    .divider_height_op = tty_line_width,
    .eol_cursor_width_op = tty_line_width,
    .output_vertical_divider_op = tty_draw_vertical_divider,
    .clear_to_window_end_op = tty_blank_window_bottom,
    .clear_region_op = tty_blank_rectangle,
    .clear_frame_op = tty_erase_screen,
    .output_begin_op = [](device*) {},
    .output_end_op = tty_finish_output,
    .flash_op = tty_visible_bell,
    .ring_bell_op = tty_audible_bell,
    .color_init_op = tty_color_init,
    .color_mark_op = tty_color_mark,
    .color_equal_op = tty_color_equal,
    .color_hash_op = tty_color_hash,
    .color_name_valid_op = tty_color_name_valid,
    .font_init_op = tty_font_init,
    .font_list_op = tty_font_list,
};

// ---- Primitives

static tty_console_data* tty_argument(Lisp_Object console)
{
    ::console* c = resolve_console_arg(console);
    if (!is_tty_console(c))
        signal_wrong_type(tty_console_type.console_type_predicate, to_lisp(c));
    return tty_data(c);
}

// (console-tty-terminal-type &optional CONSOLE)
// Return the terminal type of CONSOLE, a name in the terminal database.
static Lisp_Object console_tty_terminal_type(Lisp_Object console)
{
    return tty_argument(console)->terminal_type;
}

// (console-tty-controlling-process &optional CONSOLE)
// Return the id of the process that `suspend-console' stops for the terminal CONSOLE, or nil.
static Lisp_Object console_tty_controlling_process(Lisp_Object console)
{
    return tty_argument(console)->controlling_process;
}

constinit primitive tty_console_primitives[] = {
    {"console-tty-terminal-type", console_tty_terminal_type, required(0)},
    {"console-tty-controlling-process", console_tty_controlling_process, required(0)},
};

void register_symbols_tty_console()
{
    define_symbol_globals(symbols);
    define_primitives(tty_console_primitives);
}

void tty_console_type_create()
{
    register_console_type(&tty_console_type);
}

void register_variables_tty_console()
{
    controlling_terminal_console = nil;
    register_static_root(&controlling_terminal_console);
    provide(symbols.tty);
}
