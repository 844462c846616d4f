#include "console/stream_console.hpp"

#include "console/device_modes.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "display/frame.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "system/terminal_modes.hpp"

static Lisp_Object terminal_console, terminal_device, terminal_frame;
static Lisp_Object stdio_name;

static constinit struct {
    symbol_global file_truename{"file-truename"};
} symbols;

// ---- Connections

bool is_stdio_connection(Lisp_Object connection)
{
    return connection == nil || equal(connection, stdio_name) != nil;
}

Lisp_Object stream_connection_semicanonical(Lisp_Object connection, errb_mode)
{
    return connection == nil ? stdio_name : connection;
}

Lisp_Object stream_connection_canonical(Lisp_Object connection, errb_mode errb)
{
    if (is_stdio_connection(connection))
        return stdio_name;
    if (is_string(connection))
        return call_lisp_1(symbols.file_truename, connection);
    if (errb == errb_mode::signal)
        signal_wrong_type(predicates.stringp, connection);
    return unbound_marker;
}

static stream_console_data open_streams(Lisp_Object connection)
{
    if (is_stdio_connection(connection))
        return {stdin, stdout, stderr};
    check_string(connection);
    int descriptor = open_terminal(as_string(connection).data);
    if (descriptor < 0)
        signal_error_formatted("Unable to open tty %s", as_string(connection).data);
    FILE* file = fdopen(descriptor, "r+");
    return {file, file, file};
}

static void open_console(console* c, Lisp_Object)
{
    stream_console_data streams = open_streams(c->connection);
    c->data = checked_malloc(sizeof streams);
    *stream_data(c) = streams;
}

static void close_console(console* c)
{
    const stream_console_data* streams = stream_data(c);
    if (streams->output == stdout && stdout_line_unfinished) {
        std::fputc('\n', stdout);
        std::fflush(stdout);
        stdout_line_unfinished = 0;
    }
    if (streams->input != stdin)
        os_fclose(streams->input);
    checked_free(c->data);
    c->data = nullptr;
}

// In batch mode, Lisp code reads standard input itself.
static bool wants_input(console*)
{
    return false;
}

static void open_device(device* d, Lisp_Object)
{
    const stream_console_data* streams = stream_data(as<console>(d->console));
    d->input_descriptor = fileno(streams->input);
    device_init_baud_rate(d);
    device_enter_editor_modes(d);
}

// Frames of a stream are never drawn.
static void create_frame(frame* f, Lisp_Object)
{
    if (device_of(f)->frame_list != nil)
        signal_error_formatted("Only one frame allowed on stream devices");
    f->frame_name = string_from_zstring("stream");
    f->rows = 80;
    f->cols = 24;
    f->visibility = 0;
}

static void ring_bell(device* d, int, int, int)
{
    FILE* output = stream_data(as<console>(d->console))->output;
    std::fputc('\a', output);
    std::fflush(output);
}

constinit console_type_ops stream_console_type{
    .console_type_name = "stream",
    .console_open_op = open_console,
    .console_wants_input_op = wants_input,
    .console_close_op = close_console,
    .console_conn_semicanon_op = stream_connection_semicanonical,
    .device_conn_semicanon_op = stream_connection_semicanonical,
    .console_conn_canon_op = stream_connection_canonical,
    .device_conn_canon_op = stream_connection_canonical,
    .device_open_op = open_device,
    .frame_create_early_op = create_frame,
    .text_width_op = [](face_cache_element*, const unsigned char*, int count) { return count; },
    .output_block_op = [](window*, screen_line*, int, int, int, int, int, int, int) {},
    .divider_width_op = [] { return 1; },
    .divider_height_op = [] { return 1; },
    .eol_cursor_width_op = [] { return 1; },
    .output_vertical_divider_op = [](window*, bool) {},
    .clear_to_window_end_op = [](window*, int, int) {},
    .clear_region_op = [](Lisp_Object, int, int, int, int, int) {},
    .clear_frame_op = [](frame*) {},
    .output_begin_op = [](device*) {},
    .output_end_op = [](device*) {},
    .flash_op = [](device*) { return false; },
    .ring_bell_op = ring_bell,
};

// ---- Start-up

constinit forwarded_variable stream_console_variables[] = {
    // The console of type `stream' on the editor's own standard input and output.
    // In batch mode, the editor starts with no other console.
    {"terminal-console", terminal_console},
    // The device of `terminal-console'.
    {"terminal-device", terminal_device},
    // The frame on `terminal-device', which is never shown.
    {"terminal-frame", terminal_frame},
};

void stream_console_type_create()
{
    define_symbol_globals(symbols);
    register_console_type(&stream_console_type);
}

void register_variables_stream_console()
{
    terminal_console = terminal_device = terminal_frame = nil;
    define_forwarded_variables(stream_console_variables);
    stdio_name = string_from_zstring("stdio");
    register_static_root(&stdio_name);
}

void create_terminal_console()
{
    if (initialized) {
        // The dumped console has the streams of the process that dumped it.
        if (as<console>(terminal_console)->live())
            *stream_data(as<console>(terminal_console)) = open_streams(nil);
        return;
    }
    terminal_device = make_device(shared.stream, nil, nil);
    terminal_console = as<device>(terminal_device)->console;
    terminal_frame = make_frame(nil, terminal_device);
}
