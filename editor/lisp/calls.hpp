// Calling Lisp from native code, running hooks, and queuing warnings.
#pragma once

#include "core/collector.hpp"
#include "core/format_arguments.hpp"
#include "lisp/eval.hpp"

struct buffer;

template <class... Argument> Lisp_Object call_lisp(Lisp_Object function, Argument... argument)
{
    Lisp_Object args[] = {function, argument...};
    gc_protect_array guard(args, int(sizeof...(argument)) + 1);
    return funcall_core(int(sizeof...(argument)) + 1, args);
}

inline Lisp_Object call_lisp_0(Lisp_Object f)
{
    return call_lisp(f);
}
inline Lisp_Object call_lisp_1(Lisp_Object f, Lisp_Object a)
{
    return call_lisp(f, a);
}
inline Lisp_Object call_lisp_2(Lisp_Object f, Lisp_Object a, Lisp_Object b)
{
    return call_lisp(f, a, b);
}
inline Lisp_Object call_lisp_3(Lisp_Object f, Lisp_Object a, Lisp_Object b, Lisp_Object c)
{
    return call_lisp(f, a, b, c);
}

Lisp_Object prefix_numeric_value(Lisp_Object raw);
Lisp_Object apply_to_list(Lisp_Object function, Lisp_Object arguments);

// An unwind handler: makes the buffer current again unless it was killed.
Lisp_Object set_buffer_if_live(Lisp_Object buffer);

Lisp_Object call_lisp_in_buffer(buffer* b, int count, Lisp_Object* function_and_arguments);

// After an error, these functions queue a warning that begins with WARNING_TEXT (may be null), and return the unbound
// marker. C-g ends the Lisp code only if it still runs a second later; with ALLOW_QUIT, at once.
Lisp_Object eval_in_buffer_trapping_errors(const char* warning_text, buffer* b, Lisp_Object form);
Lisp_Object call_lisp_0_trapping_errors(const char* warning_text, Lisp_Object function);
Lisp_Object call_lisp_1_trapping_errors(const char* warning_text, Lisp_Object function,
                                        Lisp_Object argument);
Lisp_Object call_lisp_2_trapping_errors(const char* warning_text, Lisp_Object function,
                                        Lisp_Object first, Lisp_Object second);
Lisp_Object run_hook_trapping_errors(const char* warning_text, Lisp_Object hook_symbol);
Lisp_Object run_hook_disabling_on_error(const char* warning_text, Lisp_Object hook_symbol,
                                        bool allow_quit);

bool trapped_call_inhibits_quit();
bool trapped_call_must_be_quit(); // call this only while `quit-flag' is set

// Watches a call of a hook or a filter. If C-g ends the call after a second or more, the function
// seems endless, and the caller switches it off.
struct call_watch {
    int started; // milliseconds
    uint32_t quits_before;
    bool was_quit() const; // by C-g
    bool seems_endless() const;
};
call_watch watch_call();

void queue_error_warning(const char* warning_text, Lisp_Object condition);

// Returns DESCRIBE's text for OBJECT, or a fixed text if DESCRIBE fails.
Lisp_Object text_for_report(Lisp_Object object, Lisp_Object (*describe)(Lisp_Object object));

enum class hook_mode { all, until_success, until_failure };

Lisp_Object run_hook_args_with_mode(int count, Lisp_Object* hook_and_arguments, hook_mode mode);
Lisp_Object run_hook_args_in_buffer(buffer* b, int count, Lisp_Object* hook_and_arguments,
                                    hook_mode mode, Lisp_Object dropped = nil);
Lisp_Object run_hook_symbol(Lisp_Object hook_symbol);
// A function with a mistake, such as a wrong name, is removed from the hook with a warning, and the others are
// called. With ANY_ERROR, every error counts as a mistake.
Lisp_Object run_hook_dropping_mistakes(int count, Lisp_Object* hook_and_arguments, hook_mode mode,
                                       bool any_error = false);
// Call this before HOOK runs. If C-g ends the hook after a second or more, HOOK is set to nil when the binding stack
// is unwound.
void watch_for_endless_hook(Lisp_Object hook);
template <class... Argument>
Lisp_Object run_hook_with_values(Lisp_Object hook, Argument... argument)
{
    Lisp_Object args[] = {hook, argument...};
    gc_protect_array guard(args, int(sizeof...(argument)) + 1);
    return run_hook_args_with_mode(int(sizeof...(argument)) + 1, args, hook_mode::all);
}

// Warnings to show with `display-warning' at the next `eval', or before waiting for an event.
extern Lisp_Object queued_warnings;
void show_queued_warnings();
void queue_warning(Lisp_Object warning_class, Lisp_Object level, Lisp_Object message);
void queue_warning_formatted_va(Lisp_Object warning_class, Lisp_Object level, const char* format,
                                format_arguments arguments);
template <class... T>
void queue_warning_formatted(Lisp_Object warning_class, Lisp_Object level, const char* format,
                             const T&... args)
{
    queue_warning_formatted_va(warning_class, level, format, packed_arguments(args...));
}
