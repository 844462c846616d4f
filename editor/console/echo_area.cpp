// Messages. The Lisp library shows them; until it is loaded, they go to standard error.

#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/calls.hpp"
#include "lisp/format.hpp"

static constinit struct {
    symbol_global append_message{"append-message"}, clear_message{"clear-message"},
        current_message_label{"current-message-label"}, executing_kbd_macro{"executing-kbd-macro"};
} symbols;

void define_echo_area_symbols()
{
    define_symbol_globals(symbols);
}

static bool is_defined(Lisp_Object function)
{
    return as_symbol(function).function != unbound_marker;
}

Lisp_Object echo_area_clear(Lisp_Object frame, Lisp_Object label, bool no_restore)
{
    if (is_defined(symbols.clear_message))
        return call_lisp(symbols.clear_message, label, frame, nil, box_bool(no_restore));
    if (!noninteractive)
        print_to_stderr("\n");
    return nil;
}

void echo_area_add_text(Lisp_Object frame, const char* text, Lisp_Object string, int offset,
                        int length, Lisp_Object label)
{
    if (length < 0)
        length = (text ? int(std::strlen(text)) : as_string(string).size) - offset;
    if (length == 0)
        return;
    const char* source = (text ? text : as_string(string).data) + offset;
    if (!is_defined(symbols.append_message)) {
        os_fwrite_all(source, 1, size_t(length), stderr);
        return;
    }
    bool whole = !text && offset == 0 && length == as_string(string).size;
    Lisp_Object message = whole ? string : string_from_bytes(source, length);
    call_lisp(symbols.append_message, label, message, frame, box_bool(label == shared.print));
}

void echo_area_show(Lisp_Object frame, Lisp_Object string, Lisp_Object label)
{
    gc_protect guard(string);
    echo_area_clear(frame, label, true);
    echo_area_add_text(frame, nullptr, string, 0, -1, label);
    // Without the Lisp library, each message is a line on standard error.
    if (!is_defined(symbols.append_message))
        print_to_stderr("\n");
}

Lisp_Object echo_area_current_label(Lisp_Object frame)
{
    return is_defined(symbols.current_message_label)
               ? call_lisp_1(symbols.current_message_label, frame)
               : nil;
}

// While a keyboard macro runs, the functions below do nothing.
static bool messages_are_wanted()
{
    return symbol_value_or_nil(symbols.executing_kbd_macro) == nil;
}

void echo_message_va(const char* format, format_arguments arguments)
{
    if (messages_are_wanted())
        echo_area_show(selected_frame(), format_to_lisp_string_va(format, nil, -1, arguments),
                       shared.message);
}

void echo_message_clear()
{
    if (messages_are_wanted())
        echo_area_clear(selected_frame(), shared.message, false);
}
