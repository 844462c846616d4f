// Writing printed text to its target (print_targets.hpp), and debugging output that must work even in a
// damaged program.

#include "lisp/print_targets.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/debugger.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"
#include "lisp/streams.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/marker.hpp"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <string>

Lisp_Object standard_output;
int stdout_line_unfinished;

static Lisp_Object print_message_label;
static FILE* termscript_file;
static int debug_print_active;
Lisp_Object print_scratch_buffer;

static char alternate_debug_buffer[1000];
static int alternate_debug_count;

static constinit struct {
    symbol_global standard_output{"standard-output"}, buffer_live_p{"buffer-live-p"},
        external_debugging_output{"external-debugging-output"}, print{"print"}, devicep{"devicep"},
        symbolp{"symbolp"};
} symbols;

// ---- Standard output and error

void copy_to_termscript(const char* text, int length)
{
    if (!termscript_file)
        return;
    os_fwrite_all(text, 1, size_t(length), termscript_file);
    std::fflush(termscript_file);
}

void print_bytes_to_stdio(FILE* file, const char* text, int length)
{
    os_fwrite_all(text, 1, size_t(length), file);
    if (length > 0 && (file == stdout || file == stderr)) {
        stdout_line_unfinished = text[length - 1] != '\n';
        copy_to_termscript(text, length);
    }
    if (debug_print_active)
        std::fflush(file);
}

// ---- Writing to any target

static void emit_to_buffer(Lisp_Object target, const char* text, int length)
{
    buffer* b = as<buffer>(target);
    if (!b->live())
        signal_wrong_type(symbols.buffer_live_p, target);
    insert_bytes_at(b, -1, reinterpret_cast<const unsigned char*>(text), length, 0);
}

static void emit_to_marker(Lisp_Object target, const char* text, int length)
{
    marker* m = as<marker>(target);
    int position = marker_char_pos(m);
    buffer* b = m->owner;
    insert_bytes_at(b, position, reinterpret_cast<const unsigned char*>(text), length, 0);
    set_marker(target, box_int(position + length), to_lisp(b));
}

static void emit_to_frame(Lisp_Object target, const char* text, Lisp_Object string, int offset,
                          int length)
{
    if (echo_area_current_label(target) != print_message_label)
        echo_area_clear(target, nil, true);
    echo_area_add_text(target, text, string, offset, length, print_message_label);
}

void print_stream_emit(Lisp_Object target, const char* text, Lisp_Object string, int offset,
                       int length)
{
    if (gc_in_progress || length <= 0)
        return;
    gc_protect guard(target, string);
    auto source = [&] { return (text ? text : as_string(string).data) + offset; };
    if (is<lstream>(target)) {
        lstream* stream = as<lstream>(target);
        lstream_write_bytes(stream, source(), length);
        if (debug_print_active)
            lstream_do_flush(stream);
    } else if (is<buffer>(target)) {
        if (text)
            emit_to_buffer(target, source(), length);
        else
            emit_to_buffer(target, std::string(source(), size_t(length)).c_str(), length);
    } else if (is_marker(target)) {
        emit_to_marker(target, std::string(source(), size_t(length)).c_str(), length);
    } else if (is_frame(target)) {
        emit_to_frame(target, text, string, offset, length);
    } else if (target == t || target == nil) {
        print_bytes_to_stdio(stdout, source(), length);
    } else {
        // TARGET is a function that may move the text, so the address is determined for each byte.
        for (int i = 0; i < length; ++i)
            call_lisp_1(target, box_char((unsigned char)source()[i]));
    }
}

void print_c_text(const char* text, Lisp_Object target)
{
    print_stream_emit(target, text, nil, 0, int(std::strlen(text)));
}

void print_bytes(const char* text, int length, Lisp_Object target)
{
    lisp_assert(length >= 0);
    print_stream_emit(target, text, nil, 0, length);
}

// ---- Streams of the kind "print"

struct print_data {
    Lisp_Object target;
};

static constinit lstream_implementation print_kind{
    .name = "print",
    .size = sizeof(print_data),
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            // Copy the bytes: they are in the stream's own buffer, and the target may run code that changes it.
            std::string text(reinterpret_cast<const char*>(bytes), size_t(size));
            stream->output_pending = 0;
            print_bytes(text.data(), size, stream->data<print_data>().target);
            return size;
        },
    .marker = [](Lisp_Object x,
                 mark_function) { return as<lstream>(x)->data<print_data>().target; },
};

Lisp_Object resolve_print_target(Lisp_Object stream)
{
    if (stream == nil)
        stream = standard_output;
    if (stream != t && stream != nil)
        return stream;
    return noninteractive ? nil : selected_frame(); // in batch mode, nobody sees frames
}

Lisp_Object print_stream_open(Lisp_Object target)
{
    gc_protect guard(target);
    Lisp_Object result = lstream_create(print_kind, "wc");
    as<lstream>(result)->data<print_data>().target = target;
    return result;
}

// ---- Primitives

// (terpri &optional STREAM)
// Print a newline.
// Return t.
Lisp_Object terpri(Lisp_Object stream)
{
    print_c_text("\n", resolve_print_target(stream));
    return t;
}

static char character_argument(Lisp_Object* character)
{
    while (!is_integer(*character))
        *character = signal_wrong_type_continuable(predicates.characterp, *character);
    return char(unbox_int(*character));
}

// (write-char CHARACTER &optional STREAM)
// Print CHARACTER.
// Return it.
static Lisp_Object write_char(Lisp_Object character, Lisp_Object stream)
{
    char byte = character_argument(&character);
    print_bytes(&byte, 1, resolve_print_target(stream));
    return character;
}

// (alternate-debugging-output CHARACTER)
// Append CHARACTER to a native buffer, for use with a debugger for native code.
// Return CHARACTER.
static Lisp_Object alternate_debugging_output(Lisp_Object character)
{
    char byte = character_argument(&character);
    if (alternate_debug_count < int(sizeof alternate_debug_buffer) - 1) {
        alternate_debug_buffer[alternate_debug_count++] = byte;
        alternate_debug_buffer[alternate_debug_count] = 0;
    }
    return character;
}

// (external-debugging-output CHAR-OR-STRING &optional STDOUT-P DEVICE)
// Write CHAR-OR-STRING to standard error, or if STDOUT-P is non-nil, to standard output.
// If DEVICE is non-nil, write to that terminal or stream device instead. Return
// CHAR-OR-STRING.
static Lisp_Object external_debugging_output(Lisp_Object object, Lisp_Object stdout_p,
                                             Lisp_Object device)
{
    auto write = [&](const char* text, int length) {
        if (device != nil)
            write_to_device(device, stdout_p != nil, text, length);
        else
            print_bytes_to_stdio(stdout_p != nil ? stdout : stderr, text, length);
    };
    if (is_string(object)) {
        write(as_string(object).data, as_string(object).size);
    } else {
        char byte = character_argument(&object);
        write(&byte, 1);
    }
    return object;
}

// (open-termscript FILE)
// Start copying all terminal output to FILE.
// If FILE is nil, stop copying.
static Lisp_Object open_termscript(Lisp_Object file)
{
    if (termscript_file) {
        os_fclose(termscript_file);
        termscript_file = nullptr;
    }
    if (file != nil) {
        file = expand_file_name(file);
        // Only for the owner: it may contain the text of private files.
        int descriptor =
            os_open(as_string(file).data, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
        termscript_file = descriptor < 0 ? nullptr : fdopen(descriptor, "w");
        if (!termscript_file)
            signal_file_error_errno("Opening termscript", list_of_one(file));
    }
    return nil;
}

// ---- Temporary buffers

void prepare_temp_output_buffer(const char* name)
{
    Lisp_Object target = get_buffer_create(string_from_zstring(name));
    gc_protect guard(target);
    int depth = binding_depth();
    push_unwind_handler(set_buffer_if_live, current_buffer());
    set_buffer(target);
    current_buffer_record->read_only = nil;
    erase_buffer(nil);
    unwind_to_depth(depth);
    bind_dynamically(symbols.standard_output, target);
}

template <class Body>
static Lisp_Object with_temp_output(const char* name, Lisp_Object display_argument, Body body)
{
    int depth = binding_depth();
    prepare_temp_output_buffer(name);
    Lisp_Object target = standard_output;
    gc_protect guard(target, display_argument);
    Lisp_Object value = body();
    gc_protect value_guard(value);
    display_temp_output_buffer(target, display_argument);
    return unwind_to_depth(depth, value);
}

Lisp_Object call_with_output_to_temp_buffer(const char* buffer_name,
                                            Lisp_Object (*function)(Lisp_Object),
                                            Lisp_Object argument, Lisp_Object display_argument)
{
    return with_temp_output(buffer_name, display_argument, [&] { return function(argument); });
}

// (with-output-to-temp-buffer BUFNAME &rest BODY)
// Evaluate BODY with `standard-output' set to the buffer named BUFNAME, then display that buffer.
// The buffer is emptied first. Return the value of BODY.
static Lisp_Object with_output_to_temp_buffer(Lisp_Object args)
{
    Lisp_Object name = eval(car_of(args));
    check_string(name);
    std::string text(as_string(name).data);
    return with_temp_output(text.c_str(), nil, [&] { return progn(cdr_of(args)); });
}

// ---- Debugging output to standard error, which no setting can stop

class debug_printing {
    bool readably = print_readably;
    Lisp_Object length = print_length, level = print_level, quit = inhibit_quit;
    int nesting = print_nesting;

public:
    debug_printing()
    {
        if (gc_in_progress)
            print_to_stderr("** gc-in-progress!  Bad idea to print anything! **\n");
        print_nesting = 0;
        print_readably = false;
        print_length = box_int(50);
        print_level = box_int(15);
        inhibit_quit = t;
        ++debug_print_active;
    }
    ~debug_printing()
    {
        --debug_print_active;
        print_readably = readably;
        print_length = length;
        print_level = level;
        inhibit_quit = quit;
        print_nesting = nesting;
    }
};

void debug_print_bare(Lisp_Object object)
{
    debug_printing scope;
    print_object(object, symbols.external_debugging_output, true);
}

void debug_print_object(Lisp_Object object)
{
    debug_print_bare(object);
    print_to_stderr("\n");
    std::fflush(stderr);
}

void debug_print_backtrace()
{
    debug_printing scope;
    backtrace(symbols.external_debugging_output, t);
    print_to_stderr("\n");
    std::fflush(stderr);
}

static void debug_print_caller(Lisp_Object function)
{
    if (!is<compiled_function>(function)) {
        print_object(function, symbols.external_debugging_output, true);
        return;
    }
    Lisp_Object annotation = as<compiled_function>(function)->annotation;
    if (annotation == nil) {
        print_to_stderr("<compiled-function of unknown origin>");
        return;
    }
    print_to_stderr("<compiled-function from ");
    print_object(annotation, symbols.external_debugging_output, true);
    print_to_stderr(">");
}

void debug_print_call_chain(int count)
{
    debug_printing scope;
    print_to_stderr("   [");
    const char* separator = "";
    for (backtrace_record* call = backtrace_chain; call && count > 0; call = call->next, --count) {
        print_to_stderr("%s", separator);
        debug_print_caller(*call->function);
        separator = ", ";
    }
    print_to_stderr("]\n");
}

constinit primitive print_target_primitives[] = {
    {"terpri", terpri, required(0)},
    {"write-char", write_char, required(1)},
    {"alternate-debugging-output", alternate_debugging_output},
    {"external-debugging-output", external_debugging_output, required(1)},
    {"open-termscript", open_termscript, interactive("FOpen termscript file: ")},
    {"with-output-to-temp-buffer", with_output_to_temp_buffer, special_form(1)},
};

constinit forwarded_variable print_target_variables[] = {
    // The default stream for the printing functions.
    {"standard-output", standard_output},
    // The label of text that is printed in the echo area.
    // It is a symbol, like the argument LABEL of `append-message'.
    {"print-message-label", print_message_label},
};

void define_print_target_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(print_target_primitives);
}

void define_print_target_variables()
{
    standard_output = t;
    print_message_label = symbols.print;
    alternate_debug_count = 0;
    define_forwarded_variables(print_target_variables);
    register_static_root(&print_scratch_buffer);
}
