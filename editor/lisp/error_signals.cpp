// The functions for signalling errors (errors.hpp).

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/shared_symbols.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/format.hpp"

void signal_condition_noreturn(Lisp_Object error_symbol, Lisp_Object data)
{
    // A debugger can make signal() return. The caller cannot continue, so signal again.
    for (;;)
        signal(error_symbol, data);
}

Lisp_Object signal_condition_continuable_per_behavior(Lisp_Object error_symbol, Lisp_Object data,
                                                      Lisp_Object warning_class,
                                                      errb_mode behaviour)
{
    switch (behaviour) {
    case errb_mode::quiet:
        return nil;
    case errb_mode::warn:
        queue_warning(warning_class, shared.warning, cons(error_symbol, data));
        return nil;
    default:
        return signal(error_symbol, data);
    }
}

void signal_condition_per_behavior(Lisp_Object error_symbol, Lisp_Object data,
                                   Lisp_Object warning_class, errb_mode behaviour)
{
    if (behaviour == errb_mode::signal)
        signal_condition_noreturn(error_symbol, data);
    signal_condition_continuable_per_behavior(error_symbol, data, warning_class, behaviour);
}

// In these templates, DATA builds the error's data. It is not called if the error is ignored.
template <class Data> [[noreturn]] static void raise(Data data)
{
    signal_condition_noreturn(errors.error, data());
}
template <class Data>
static void raise_per_behavior(Lisp_Object warning_class, errb_mode behaviour, Data data)
{
    if (behaviour != errb_mode::quiet)
        signal_condition_per_behavior(errors.error, data(), warning_class, behaviour);
}
template <class Data>
static Lisp_Object raise_continuable_per_behavior(Lisp_Object warning_class, errb_mode behaviour,
                                                  Data data)
{
    return behaviour == errb_mode::quiet ? nil
                                         : signal_condition_continuable_per_behavior(
                                               errors.error, data(), warning_class, behaviour);
}

static Lisp_Object with_one(const char* message, Lisp_Object object)
{
    gc_protect guard(object);
    return list_of_two(string_from_message_text(message), object);
}

static Lisp_Object with_two(const char* message, Lisp_Object first, Lisp_Object second)
{
    return list_of_three(string_from_message_text(message), first, second);
}

static Lisp_Object formatted(const char* format, format_arguments arguments)
{
    return list_of_one(format_to_lisp_string_va(format, nil, -1, arguments));
}

static Lisp_Object formatted_with(Lisp_Object object, const char* format,
                                  format_arguments arguments)
{
    gc_protect guard(object);
    return list_of_two(format_to_lisp_string_va(format, nil, -1, arguments), object);
}

void signal_error_with_object(const char* message, Lisp_Object object)
{
    raise([&] { return with_one(message, object); });
}
void signal_error_with_object_per_behavior(const char* message, Lisp_Object object,
                                           Lisp_Object warning_class, errb_mode behaviour)
{
    raise_per_behavior(warning_class, behaviour, [&] { return with_one(message, object); });
}
Lisp_Object signal_error_with_object_continuable(const char* message, Lisp_Object object)
{
    return signal(errors.error, with_one(message, object));
}
Lisp_Object signal_error_with_object_continuable_per_behavior(const char* message,
                                                              Lisp_Object object,
                                                              Lisp_Object warning_class,
                                                              errb_mode behaviour)
{
    return raise_continuable_per_behavior(warning_class, behaviour,
                                          [&] { return with_one(message, object); });
}

void signal_error_with_two_objects(const char* message, Lisp_Object first, Lisp_Object second)
{
    raise([&] { return with_two(message, first, second); });
}
void signal_error_with_two_objects_per_behavior(const char* message, Lisp_Object first,
                                                Lisp_Object second, Lisp_Object warning_class,
                                                errb_mode behaviour)
{
    raise_per_behavior(warning_class, behaviour, [&] { return with_two(message, first, second); });
}
Lisp_Object signal_error_with_two_objects_continuable(const char* message, Lisp_Object first,
                                                      Lisp_Object second)
{
    return signal(errors.error, with_two(message, first, second));
}
Lisp_Object signal_error_with_two_objects_continuable_per_behavior(const char* message,
                                                                   Lisp_Object first,
                                                                   Lisp_Object second,
                                                                   Lisp_Object warning_class,
                                                                   errb_mode behaviour)
{
    return raise_continuable_per_behavior(warning_class, behaviour,
                                          [&] { return with_two(message, first, second); });
}

void signal_error_formatted_va(const char* format, format_arguments arguments)
{
    raise([&] { return formatted(format, arguments); });
}
void signal_error_formatted_per_behavior_va(Lisp_Object warning_class, errb_mode behaviour,
                                            const char* format, format_arguments arguments)
{
    raise_per_behavior(warning_class, behaviour, [&] { return formatted(format, arguments); });
}
Lisp_Object signal_error_formatted_continuable_va(const char* format, format_arguments arguments)
{
    return signal(errors.error, formatted(format, arguments));
}

void signal_error_formatted_with_object_va(Lisp_Object object, const char* format,
                                           format_arguments arguments)
{
    raise([&] { return formatted_with(object, format, arguments); });
}
