// Printing and inspecting the active calls, bindings and catches.

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "lisp/eval.hpp"
#include "lisp/print_targets.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"

#include <algorithm>

static constinit struct {
    symbol_global print_escape_newlines{"print-escape-newlines"}, print_readably{"print-readably"},
        print_level{"print-level"}, inhibit_quit{"inhibit-quit"},
        call_interactively{"call-interactively"}, byte_code{"byte-code"},
        executing_macro{"executing-macro"};
} symbols;

// ---- backtrace

class backtrace_printer {
    Lisp_Object stream;
    bool detailed;
    int last; // the bindings from this index on have been printed

    void print_bindings_down_to(int depth)
    {
        bool open = false;
        for (int i = last - 1; i >= depth; --i) {
            // Copied, since printing may run Lisp code, which may move the stack.
            Lisp_Object symbol = binding_stack[i].symbol;
            bool is_binding = symbol != nil;
            if (open && !is_binding) {
                print_c_text(")\n", stream);
                open = false;
            }
            if (!is_binding) {
                print_c_text("  # (unwind-protect ...)\n", stream);
                continue;
            }
            print_c_text(open ? " " : "  # bind (", stream);
            open = true;
            prin1(symbol, stream);
        }
        if (open)
            print_c_text(")\n", stream);
        last = depth;
    }

    void print_catch(const catch_frame& frame)
    {
        // The tag of a condition-case is a list that begins with (unbound_marker . HANDLERS).
        bool is_condition_case = is_cons(frame.tag) && is_cons(car_of(frame.tag)) &&
                                 car_of(car_of(frame.tag)) == unbound_marker;
        int depth = frame.binding_depth;
        print_bindings_down_to(std::min(depth + is_condition_case, last));
        last = depth;
        print_c_text(is_condition_case ? "  # (condition-case ... . " : "  # (catch ", stream);
        prin1(is_condition_case ? cdr_of(car_of(frame.tag)) : frame.tag, stream);
        print_c_text(is_condition_case ? ")\n" : " ...)\n", stream);
    }

    void print_call(const backtrace_record& call)
    {
        print_c_text(call.debug_on_exit ? "* " : "  ", stream);
        if (call.nargs < 0) {
            prin1(cons(*call.function, *call.args), stream);
            print_c_text("\n", stream);
            return;
        }
        prin1(*call.function, stream);
        print_c_text("(", stream);
        for (int i = 0; i < call.nargs; ++i) {
            if (i > 0)
                print_c_text(" ", stream);
            prin1(call.args[i], stream);
        }
        print_c_text(")\n", stream);
    }

public:
    backtrace_printer(Lisp_Object stream, bool detailed)
        : stream(stream), detailed(detailed), last(binding_depth())
    {
    }

    void print(const backtrace_record* call, const catch_frame* frame)
    {
        for (;;) {
            if (detailed && frame && frame->backtrace == call) {
                print_catch(*frame);
                frame = frame->next;
            } else if (!call) {
                return;
            } else {
                if (detailed && call->binding_depth < last)
                    print_bindings_down_to(call->binding_depth);
                print_call(*call);
                call = call->next;
            }
        }
    }
};

// (backtrace &optional STREAM DETAILED)
// Print the active calls, innermost first, to STREAM (default: the value of `standard-output').
// If DETAILED is non-nil, print variable bindings and catches too.
Lisp_Object backtrace(Lisp_Object stream, Lisp_Object detailed)
{
    gc_protect guard(stream);
    backtrace_printer printer(resolve_print_target(stream), detailed != nil);
    int depth = binding_depth();
    bind_dynamically(symbols.print_escape_newlines, t);
    bind_dynamically(symbols.print_readably, nil);
    bind_dynamically(symbols.print_level, box_int(3));
    bind_dynamically(symbols.inhibit_quit, t);
    debugger_active = false;
    printer.print(backtrace_chain, catch_chain);
    return unwind_to_depth(depth);
}

// ---- Single calls

static backtrace_record* call_at(int level)
{
    backtrace_record* call = backtrace_chain;
    for (; call && level > 0; --level)
        call = call->next;
    return call;
}

// (backtrace-frame NFRAMES)
// Describe the call NFRAMES levels outside the innermost one.
// The result is (t FUNCTION ARGS...) if the arguments are evaluated, else
// (nil FUNCTION ARG-FORMS...). Return nil if there is no such call.
static Lisp_Object backtrace_frame(Lisp_Object level)
{
    check_natnum(level);
    const backtrace_record* call = call_at(unbox_int(level));
    if (!call)
        return nil;
    if (call->nargs < 0)
        return cons(nil, cons(*call->function, *call->args));
    return cons(t, cons(*call->function, list(call->nargs, call->args)));
}

// (backtrace-debug LEVEL FLAG)
// If FLAG is non-nil, enter the debugger when call number LEVEL returns; if FLAG is nil, do not.
// The innermost active call has number 0, the call around it 1, and so on. Return FLAG.
static Lisp_Object backtrace_debug(Lisp_Object level, Lisp_Object flag)
{
    check_integer(level);
    if (backtrace_record* call = call_at(unbox_int(level)))
        call->debug_on_exit = flag != nil;
    return flag;
}

// (interactive-p)
// Return t if the function that calls `interactive-p' was itself called by `call-interactively'.
// In batch mode and during a keyboard macro, return nil.
Lisp_Object interactive_p()
{
    if (noninteractive || symbol_value_or_nil(symbols.executing_macro) != nil)
        return nil;
    const backtrace_record* call = backtrace_chain;
    // Interpreted code has a record for the call of `interactive-p' itself: skip it. Compiled code has none.
    if (call && !is<compiled_function>(follow_function_indirection(*call->function, false)))
        call = call->next;
    while (call && (call->nargs < 0 || *call->function == symbols.byte_code))
        call = call->next;
    if (!call)
        return nil;
    if (*call->function == symbols.call_interactively)
        return t;
    if (is<subr>(follow_function_indirection(*call->function, false)))
        return nil;
    return box_bool(call->next && *call->next->function == symbols.call_interactively);
}

constinit primitive backtrace_primitives[] = {
    {"backtrace", backtrace, required(0), interactive("")},
    {"backtrace-frame", backtrace_frame},
    {"backtrace-debug", backtrace_debug},
    {"interactive-p", interactive_p},
};

void define_backtrace_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(backtrace_primitives);
}
