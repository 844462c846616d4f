// Commands: functions with a specification of how to get their arguments when a user calls them.
//
// The specification is a string of code letters with prompts, one line for each argument, or a form whose
// value is the list of arguments.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/format.hpp"
#include "lisp/start_up_steps.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/letters.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <string>
#include <string_view>

static Lisp_Object current_prefix_arg, command_history, command_debug_status;

static constinit struct {
    symbol_global call_interactively{"call-interactively"}, completing_read{"completing-read"},
        read_file_name{"read-file-name"}, read_directory_name{"read-directory-name"},
        read_string{"read-string"}, read_buffer{"read-buffer"}, read_variable{"read-variable"},
        read_function{"read-function"}, read_command{"read-command"}, read_number{"read-number"},
        read_expression{"read-expression"}, read_char{"read-char"},
        read_key_sequence{"read-key-sequence"}, key_description{"key-description"},
        command_debug_status{"command-debug-status"}, whole_letters{"whole-letters"}, let{"let"},
        let_star{"let*"}, save_excursion{"save-excursion"}, list{"list"}, quote{"quote"},
        lambda{"lambda"}, autoload{"autoload"}, interactive{"interactive"}, minus{"-"},
        commandp{"commandp"}, eventp{"eventp"}, event_live_p{"event-live-p"},
        event_window{"event-window"}, select_window{"select-window"},
        window_minibuffer_p{"window-minibuffer-p"}, current_mouse_event{"current-mouse-event"},
        cursor_in_echo_area{"cursor-in-echo-area"}, prefix_arg{"prefix-arg"}, disabled{"disabled"},
        disabled_command_hook{"disabled-command-hook"}, execute_kbd_macro{"execute-kbd-macro"};
} symbols;

// If an argument is one of these positions, the command history contains a call, such as (point),
// instead of the value.
static constinit struct {
    symbol_global point{"point"}, mark{"mark"}, region_beginning{"region-beginning"},
        region_end{"region-end"};
} places;

static bool is_place(Lisp_Object x)
{
    return x == places.point || x == places.mark || x == places.region_beginning ||
           x == places.region_end;
}

// (interactive &optional ARGS)
// Specify that the function is a command, and how to get its arguments.
// This must be a top-level form of the function's body. ARGS is a form whose value
// is the list of arguments, or a string with one line for each argument: a code
// letter and the prompt. In a prompt, the first %s is replaced by the first
// argument, and so on.
//   a function            b existing buffer    B buffer            c character
//   C command             d point              D directory         e mouse event
//   f existing file       F file               i nil               k, K key sequence
//   m mark                n whole number       N prefix or number  p numeric prefix
//   P raw prefix          r region, two numbers                    s string
//   S symbol              v variable           x expression        X value of an expression
// Before the first letter, * signals an error if the buffer is read-only,
// @ selects the window under the mouse, and _ keeps the region active.
static Lisp_Object interactive_form(Lisp_Object)
{
    return nil;
}

// (prefix-numeric-value RAW)
// Return the number for the raw prefix argument RAW.
Lisp_Object prefix_numeric_value(Lisp_Object raw)
{
    if (raw == symbols.minus)
        return box_int(-1);
    if (is_cons(raw))
        raw = car_of(raw);
    return is_integer(raw) ? raw : box_int(1);
}

// ---- Specifications of arguments

// The (interactive ...) form of the lambda expression F, or nil.
static Lisp_Object interactive_form_of(Lisp_Object f)
{
    for (Lisp_Object body = cdr(cdr(f)); is_cons(body); body = cdr_of(body))
        if (is_cons(car_of(body)) && car_of(car_of(body)) == symbols.interactive)
            return car_of(body);
    return nil;
}

struct interactive_spec {
    enum { none, text, form } kind;
    std::string letters;
    Lisp_Object expression;
};

static interactive_spec spec_from_lisp(Lisp_Object spec)
{
    if (is_string(spec))
        return {interactive_spec::text, {as_string(spec).data, size_t(as_string(spec).size)}, nil};
    return {interactive_spec::form, {}, spec};
}

static interactive_spec spec_of(Lisp_Object definition)
{
    if (is<subr>(definition) && as<subr>(definition)->prompt)
        return {interactive_spec::text, as<subr>(definition)->prompt, nil};
    if (is<compiled_function>(definition) && as<compiled_function>(definition)->flags.interactivep)
        return spec_from_lisp(
            compiled_function_interactive_spec(as<compiled_function>(definition)));
    if (is_cons(definition) && car_of(definition) == symbols.lambda) {
        Lisp_Object form = interactive_form_of(definition);
        if (form != nil)
            return spec_from_lisp(car(cdr(form)));
    }
    return {interactive_spec::none, {}, nil};
}

// The definition of FUNCTION, loaded if necessary.
static Lisp_Object loaded_definition(Lisp_Object function)
{
    for (;;) {
        Lisp_Object definition = follow_function_indirection(function, true);
        if (!is_cons(definition) || car_of(definition) != symbols.autoload)
            return definition;
        gc_protect guard(definition);
        load_autoload_definition(definition, function);
    }
}

// (commandp FUNCTION)
// Return non-nil if FUNCTION is a command, which `command-execute' can run.
// This includes strings and vectors, which are keyboard macros.
static Lisp_Object commandp(Lisp_Object function)
{
    Lisp_Object definition = follow_function_indirection(function, false);
    if (is_string(definition) || is_vector(definition))
        return t;
    if (!is_cons(definition))
        return box_bool(spec_of(definition).kind != interactive_spec::none);
    if (!is_symbol(car_of(definition)))
        signal_condition_noreturn(errors.invalid_function, list_of_one(definition));
    if (car_of(definition) == symbols.lambda)
        return interactive_form_of(definition);
    return car_of(definition) == symbols.autoload ? car(cdr(cdr(cdr(definition)))) : nil;
}

// ---- The command history

static Lisp_Object quoted(Lisp_Object x)
{
    return is_integer(x) || is_string(x) || x == nil || x == t ? x : list_of_two(symbols.quote, x);
}

static void record_command(Lisp_Object function, Lisp_Object arguments)
{
    command_history = cons(cons(function, arguments), command_history);
}

// Adds a call of FUNCTION to the history. VALUES are the arguments that the form SPEC has returned.
// If SPEC computed an argument with a form such as (point), the history has that form, not the value.
static void record_values(Lisp_Object function, Lisp_Object spec, Lisp_Object values)
{
    Lisp_Object entry = copy_sequence(values);
    for (Lisp_Object tail = entry; is_cons(tail); tail = cdr_of(tail))
        car_of(tail) = quoted(car_of(tail));
    while (is_cons(spec) && (car_of(spec) == symbols.let || car_of(spec) == symbols.let_star ||
                             car_of(spec) == symbols.save_excursion)) {
        while (is_cons(cdr_of(spec)))
            spec = cdr_of(spec);
        spec = car_of(spec);
    }
    if (is_cons(spec) && car_of(spec) == symbols.list)
        for (Lisp_Object tail = entry; is_cons(tail) && is_cons(spec = cdr_of(spec));
             tail = cdr_of(tail))
            if (is_cons(car_of(spec)) && is_place(car_of(car_of(spec))))
                car_of(tail) = car_of(spec);
    record_command(function, entry);
}

// ---- One argument

namespace {
struct interactive_call {
    Lisp_Object function, prefix, keys;
    Lisp_Object prompt = nil;
    Lisp_Object* arguments; // the value of each argument
    Lisp_Object* visible;   // the text of each argument for later prompts
    Lisp_Object* places;    // nil, or e.g. `point': the history then has (point), not the value
    int index = 0;
    int mouse_events = 0; // number of events already taken for the code letter e
    bool asked = false;

    void take(Lisp_Object argument)
    {
        if (visible[index] == nil)
            visible[index] = argument;
        arguments[index++] = argument;
    }
    void take_place(Lisp_Object marker, Lisp_Object place)
    {
        places[index] = place;
        take(marker);
    }
};
} // namespace

using argument_reader = void (*)(interactive_call& call);

static Lisp_Object point_copy()
{
    return copy_marker(current_buffer_record->point_marker, t);
}

static Lisp_Object other_buffer_than_current()
{
    return other_buffer(current_buffer(), nil, nil);
}

static void read_existing_buffer(interactive_call& call)
{
    Lisp_Object proposed =
        minibuffer_is_selected() ? other_buffer_than_current() : current_buffer();
    call.take(call_lisp(symbols.read_buffer, call.prompt, proposed, t));
}

static void read_character(interactive_call& call)
{
    int depth = binding_depth();
    bind_dynamically(symbols.cursor_in_echo_area, t);
    echo_message("%s", as_string(call.prompt).data);
    Lisp_Object character = unwind_to_depth(depth, call_lisp_0(symbols.read_char));
    echo_message_clear();
    call.take(character);
}

static void take_mouse_event(interactive_call& call)
{
    Lisp_Object event = call.keys == nil ? symbol_value_or_nil(symbols.current_mouse_event)
                                         : nth_mouse_event_in_keys(call.keys, call.mouse_events++);
    if (event == nil)
        signal_error_formatted("%s must be bound to a mouse or misc-user event",
                               is_symbol(call.function) ? symbol_name_of(call.function).data
                                                        : "command");
    call.take(event);
}

static void read_keys(interactive_call& call, Lisp_Object variant)
{
    Lisp_Object keys = call_lisp(symbols.read_key_sequence, call.prompt, nil, variant);
    gc_protect guard(keys);
    call.visible[call.index] = call_lisp_1(symbols.key_description, keys);
    call.take(keys);
}

static void read_number(interactive_call& call)
{
    call.take(call_lisp(symbols.read_number, call.prompt, t));
}

static void take_region(interactive_call& call)
{
    const buffer* b = current_buffer_record;
    const marker* mark = as<marker>(b->mark);
    if (zquill_regions && !zquill_region_active_p)
        signal_error_formatted("The region is not active now");
    if (mark->owner != b)
        signal_error_formatted("The mark is not set now");
    bool point_first = b->point_char < marker_char_pos(mark);
    call.take_place(point_first ? point_copy() : b->mark, places.region_beginning);
    call.take_place(point_first ? b->mark : point_copy(), places.region_end);
}

static void read_symbol(interactive_call& call)
{
    Lisp_Object name;
    do {
        name = call_lisp(symbols.completing_read, call.prompt, obarray, nil, nil, nil);
        check_string(name);
    } while (as_string(name).size == 0);
    call.take(intern(name, nil));
}

struct code_letter {
    char letter;
    // Whether this letter makes `command-history' record the call. False for n and N, although they ask the user too.
    bool asks;
    argument_reader read;
};

constexpr code_letter code_letters[] = {
    {'a', true, [](auto& c) { c.take(call_lisp_1(symbols.read_function, c.prompt)); }},
    {'b', true, read_existing_buffer},
    {'B', true,
     [](auto& c) {
         c.take(call_lisp_2(symbols.read_buffer, c.prompt, other_buffer_than_current()));
     }},
    {'c', true, read_character},
    {'C', true, [](auto& c) { c.take(call_lisp_1(symbols.read_command, c.prompt)); }},
    {'d', false, [](auto& c) { c.take_place(point_copy(), places.point); }},
    {'D', true,
     [](auto& c) {
         c.take(call_lisp(symbols.read_directory_name, c.prompt, nil,
                          current_buffer_record->directory, t));
     }},
    {'e', false, take_mouse_event},
    {'f', true,
     [](auto& c) { c.take(call_lisp(symbols.read_file_name, c.prompt, nil, nil, box_int(0))); }},
    {'F', true,
     [](auto& c) { c.take(call_lisp(symbols.read_file_name, c.prompt, nil, nil, nil)); }},
    {'i', false, [](auto& c) { c.take(nil); }},
    {'k', true, [](auto& c) { read_keys(c, nil); }},
    {'K', true, [](auto& c) { read_keys(c, t); }},
    {'m', false, [](auto& c) { c.take_place(current_buffer_record->mark, places.mark); }},
    {'n', false, read_number},
    {'N', false,
     [](auto& c) { c.prefix != nil ? c.take(prefix_numeric_value(c.prefix)) : read_number(c); }},
    {'p', false, [](auto& c) { c.take(prefix_numeric_value(c.prefix)); }},
    {'P', false, [](auto& c) { c.take(c.prefix); }},
    {'r', false, take_region},
    {'s', true, [](auto& c) { c.take(call_lisp_1(symbols.read_string, c.prompt)); }},
    {'S', true, read_symbol},
    {'v', true, [](auto& c) { c.take(call_lisp_1(symbols.read_variable, c.prompt)); }},
    {'x', true, [](auto& c) { c.take(call_lisp_1(symbols.read_expression, c.prompt)); }},
    {'X', true, [](auto& c) { c.take(eval(call_lisp_1(symbols.read_expression, c.prompt))); }},
};

static const code_letter& code_letter_of(std::string_view line)
{
    unsigned char letter = line.empty() ? '\n' : (unsigned char)line[0];
    auto found = std::find_if(std::begin(code_letters), std::end(code_letters),
                              [letter](const code_letter& row) { return row.letter == letter; });
    if (found == std::end(code_letters))
        signal_error_formatted("Invalid `interactive' control letter \"%c\" (#o%03o).", letter,
                               letter);
    return *found;
}

// ---- All arguments

// Moves the next line of a specification from REST to LINE.
static bool take_line(std::string_view* rest, std::string_view* line)
{
    if (rest->empty())
        return false;
    size_t end = std::min(rest->find('\n'), rest->size());
    *line = rest->substr(0, end);
    rest->remove_prefix(std::min(end + 1, rest->size()));
    return true;
}

static int argument_count(std::string_view spec)
{
    int count = 0;
    for (std::string_view line; take_line(&spec, &line);)
        count += line.starts_with('r') ? 2 : 1;
    return count;
}

static void select_window_under_mouse(Lisp_Object keys)
{
    Lisp_Object event = keys != nil ? nth_mouse_event_in_keys(keys, 0)
                                    : symbol_value_or_nil(symbols.current_mouse_event);
    Lisp_Object window = event == nil ? nil : call_lisp_1(symbols.event_window, event);
    if (window == nil)
        return;
    gc_protect guard(window);
    if (call_lisp_1(symbols.window_minibuffer_p, window) != nil && !question_in(window))
        signal_error_formatted("Attempt to select inactive minibuffer window");
    call_lisp_1(symbols.select_window, window);
}

// Handles and removes the special characters before the first letter.
static void obey_prefixes(std::string_view* spec, Lisp_Object keys, bool* region_stays)
{
    for (; !spec->empty(); spec->remove_prefix(1)) {
        switch (spec->front()) {
        case '*':
            if (current_buffer_record->read_only != nil)
                check_buffer_modifiable(current_buffer_record, -1, -1);
            break;
        case '@':
            select_window_under_mouse(keys);
            break;
        case '_':
            *region_stays = true;
            break;
        case '+':
            signal_error_formatted("`+' is not used in `interactive' for ordinary commands");
        default:
            return;
        }
    }
}

static void read_arguments(interactive_call& call, std::string_view spec)
{
    gc_protect guard(call.prompt);
    for (std::string_view line; take_line(&spec, &line);) {
        const code_letter& code = code_letter_of(line);
        call.prompt = string_from_bytes(line.data() + 1, int(line.size()) - 1);
        if (line.find('%') != line.npos)
            call.prompt =
                format_to_lisp_string_lisp_args(nullptr, call.prompt, -1, call.index, call.visible);
        code.read(call);
        call.asked |= code.asks;
    }
}

static Lisp_Object history_arguments(const interactive_call& call)
{
    Lisp_Object result = nil;
    for (int i = call.index - 1; i >= 0; --i)
        result =
            cons(call.places[i] != nil ? list_of_one(call.places[i]) : quoted(call.arguments[i]),
                 result);
    return result;
}

// Reads the arguments specified by the code letters in TEXT, and calls FUNCTION.
static Lisp_Object call_by_letters(Lisp_Object function, const std::string& text,
                                   Lisp_Object record, Lisp_Object keys)
{
    int depth = binding_depth();
    value_stack_scope scope;
    std::string_view spec = text;
    bool region_stays = false;
    obey_prefixes(&spec, keys, &region_stays);
    int count = argument_count(spec);
    Lisp_Object* values = value_stack_take(1 + 3 * count);
    values[0] = function;
    interactive_call call{.function = function,
                          .prefix = current_prefix_arg,
                          .keys = keys,
                          .arguments = values + 1,
                          .visible = values + 1 + count,
                          .places = values + 1 + 2 * count};
    gc_protect guard(call.function, call.prefix);
    read_arguments(call, spec);
    quit_check();
    if (record == symbols.lambda)
        return list(count, call.arguments);
    if (call.asked || record != nil)
        record_command(function, history_arguments(call));
    for (int i = 0; i < count; ++i)
        if (call.places[i] != nil)
            call.arguments[i] = marker_position(call.arguments[i]);
    bind_dynamically(symbols.command_debug_status, nil);
    // Primitives must treat typed text as letters, not bytes. Commands in Lisp bind `whole-letters' themselves.
    bool is_primitive = is<subr>(follow_function_indirection(function, false));
    if (is_primitive && spec.starts_with('s'))
        bind_dynamically(symbols.whole_letters, t);
    Lisp_Object result = funcall_core(count + 1, values);
    // A typed position may be between the bytes of a letter.
    if (is_primitive && spec.starts_with('N'))
        move_buffer_point(
            current_buffer_record,
            letter_beginning(current_buffer_record, current_buffer_record->point_char));
    if (region_stays)
        zquill_region_stays = true;
    return unwind_to_depth(depth, result);
}

static Lisp_Object call_by_form(Lisp_Object function, Lisp_Object definition, Lisp_Object form,
                                Lisp_Object record)
{
    int events = next_event_count;
    gc_protect guard(definition, form);
    Lisp_Object values = eval(form);
    if (record == symbols.lambda)
        return values;
    if (record != nil || next_event_count != events)
        record_values(function, form, values);
    return apply_to_list(definition, values);
}

static void check_keys(Lisp_Object keys)
{
    if (keys == nil)
        return;
    check_vector(keys);
    for (int i = 0; i < as_vector(keys).size; ++i) {
        Lisp_Object event = as_vector(keys).contents[i];
        if (!is_event(event))
            signal_wrong_type(symbols.eventp, event);
        if (event_is_dead(event))
            signal_wrong_type(symbols.event_live_p, event);
    }
}

// (call-interactively FUNCTION &optional RECORD-FLAG KEYS)
// Call the command FUNCTION with the arguments specified by its `interactive' form.
// Record the call in `command-history' if RECORD-FLAG is non-nil or the user was
// asked for an argument; the code letters n and N do not count as asking.
// If RECORD-FLAG is `lambda', return the list of arguments instead.
// KEYS is a vector of the events that invoked the command.
static Lisp_Object call_interactively(Lisp_Object function, Lisp_Object record, Lisp_Object keys)
{
    check_keys(keys);
    gc_protect guard(function);
    for (;;) {
        Lisp_Object definition = loaded_definition(function);
        interactive_spec spec = spec_of(definition);
        if (spec.kind == interactive_spec::text)
            return call_by_letters(function, spec.letters, record, keys);
        if (spec.kind == interactive_spec::form)
            return call_by_form(function, definition, spec.expression, record);
        function = signal_wrong_type_continuable(symbols.commandp, function);
    }
}

// ---- Running a command

// Like call_interactively(), but backtraces and `interactive-p' see the call.
static Lisp_Object call_as_command(Lisp_Object command, Lisp_Object record, Lisp_Object keys)
{
    Lisp_Object function = symbols.call_interactively;
    backtrace_record call{backtrace_chain, &function, &command, 1, binding_depth(), false};
    backtrace_chain = &call;
    Lisp_Object result = call_interactively(command, record, keys);
    backtrace_chain = call.next;
    return result;
}

// (command-execute CMD &optional RECORD-FLAG KEYS)
// Run the command CMD like the command loop, with the prefix argument in `prefix-arg'.
// A string or vector is run as a keyboard macro. For RECORD-FLAG and KEYS, see
// `call-interactively'.
static Lisp_Object command_execute(Lisp_Object command, Lisp_Object record, Lisp_Object keys)
{
    current_prefix_arg = symbol_value_or_nil(symbols.prefix_arg);
    set(symbols.prefix_arg, nil);
    debug_on_next_call = false;
    if (is_symbol(command) && get(command, symbols.disabled, nil) != nil) {
        run_hook_symbol(symbols.disabled_command_hook);
        return nil;
    }
    Lisp_Object definition = loaded_definition(command);
    if (is_cons(definition) || is<subr>(definition) || is<compiled_function>(definition))
        return call_as_command(command, record, keys);
    if (is_string(definition) || is_vector(definition))
        return call_lisp_2(symbols.execute_kbd_macro, definition, current_prefix_arg);
    signal_condition_noreturn(errors.wrong_type_argument,
                              is_symbol(command)
                                  ? list_of_three(symbols.commandp, command, definition)
                                  : list_of_two(symbols.commandp, command));
}

constinit primitive interactive_primitives[] = {
    {"interactive", interactive_form, special_form(0)},
    {"prefix-numeric-value", prefix_numeric_value},
    {"commandp", commandp},
    {"call-interactively", call_interactively, required(1)},
    {"command-execute", command_execute, required(1)},
};

constinit forwarded_variable interactive_variables[] = {
    // The raw prefix argument of the running command.
    {"current-prefix-arg", current_prefix_arg},
    // The commands recorded by `call-interactively', newest first, as forms that would repeat them.
    {"command-history", command_history},
    // A debugger can keep its state for the running command here.
    // It is nil at the start of each command whose `interactive' specification is a string.
    {"command-debug-status", command_debug_status},
};

void register_symbols_interactive()
{
    define_symbol_globals(symbols);
    define_symbol_globals(places);
    define_primitives(interactive_primitives);
}

void register_variables_interactive()
{
    current_prefix_arg = command_history = command_debug_status = nil;
    define_forwarded_variables(interactive_variables);
}
