// How a module defines its symbols, primitives, error symbols and variables: they are listed in
// constinit tables, which its start-up functions pass to the functions below. This happens only in the
// undumped program; a dumped one already has the results in its data.
#pragma once

#include "core/object.hpp"

#include <cstddef>

// ---- Symbols that native code refers to
//
// A module keeps them in one struct that holds nothing else:
//
//     static constinit struct {
//         symbol_global lambda{"lambda"}, macro{"macro"};
//     } symbols;
//     ...
//     define_symbol_globals(symbols);
//
// Use them like any Lisp_Object: `if (car_of(x) == symbols.lambda)'. A name that begins with a
// colon defines a keyword, whose value is itself.
struct symbol_global {
    const char* name;
    Lisp_Object symbol{0};

    constexpr symbol_global(const char* name) : name(name) {}
    operator Lisp_Object() const { return symbol; }
    friend bool operator==(Lisp_Object a, const symbol_global& b) { return a == b.symbol; }
};

void define_symbol_global(Lisp_Object* variable, const char* name);
void define_keyword_global(Lisp_Object* variable, const char* name);
void define_symbol_global_array(symbol_global* first, size_t count);

template <class Set> void define_symbol_globals(Set& set)
{
    static_assert(sizeof set % sizeof(symbol_global) == 0 && std::is_standard_layout_v<Set>);
    define_symbol_global_array(reinterpret_cast<symbol_global*>(&set),
                               sizeof set / sizeof(symbol_global));
}

// PARENT is nil or an error symbol that is already defined.
void define_error_symbol(Lisp_Object* variable, const char* name, const char* message,
                         Lisp_Object parent);
inline void define_error_symbol(symbol_global& global, const char* message, Lisp_Object parent)
{
    define_error_symbol(&global.symbol, global.name, message, parent);
}

// ---- Primitives
//
// One function with its documentation above it and one row:
//
//     constinit primitive list_primitives[] = {
//         {"substring", substring, required(2)},       // the third argument is optional
//         {"list", list},                              // (int count, Lisp_Object* arguments)
//         {"garbage-collect", garbage_collect, interactive("")},
//         {"if", if_form, special_form(2)},            // gets the unevaluated argument list
//     };
//
// The function's type gives the maximum number of arguments. If there is a maximum, all are required by default.

constexpr int special_form_arguments = -1;
constexpr int any_arguments = -2;

struct subr {
    record_head head;
    int16_t min_args;
    int16_t max_args;   // or special_form_arguments, any_arguments
    int32_t doc;        // the negated offset in the documentation file; 0: none
    const char* prompt; // null: not a command
    const char* name;
    union {
        Lisp_Object (*any)(int count, Lisp_Object* arguments);
        Lisp_Object (*f0)();
        Lisp_Object (*f1)(Lisp_Object);
        Lisp_Object (*f2)(Lisp_Object, Lisp_Object);
        Lisp_Object (*f3)(Lisp_Object, Lisp_Object, Lisp_Object);
        Lisp_Object (*f4)(Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object);
        Lisp_Object (*f5)(Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object);
        Lisp_Object (*f6)(Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object,
                          Lisp_Object);
        Lisp_Object (*f7)(Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object,
                          Lisp_Object, Lisp_Object);
        Lisp_Object (*f8)(Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object, Lisp_Object,
                          Lisp_Object, Lisp_Object, Lisp_Object);
    } function;
    static record_type_pair type;
};

struct required {
    int count;
    constexpr explicit required(int count) : count(count) {}
    constexpr void apply(subr& record) const { record.min_args = int16_t(count); }
};

struct interactive {
    const char* prompt;
    constexpr explicit interactive(const char* prompt) : prompt(prompt) {}
    constexpr void apply(subr& record) const { record.prompt = prompt; }
};

struct special_form {
    int minimum;
    constexpr explicit special_form(int minimum) : minimum(minimum) {}
    constexpr void apply(subr& record) const
    {
        record.min_args = int16_t(minimum);
        record.max_args = special_form_arguments;
    }
};

struct primitive {
    subr record;

    // Each function type has its own constructor. With one constructor for all types, the compiler could not
    // choose between our `log' and that of the C library.
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.any) f, Options... options)
        : primitive(name, 0, any_arguments)
    {
        record.function.any = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f0) f, Options... options)
        : primitive(name, 0, 0)
    {
        record.function.f0 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f1) f, Options... options)
        : primitive(name, 1, 1)
    {
        record.function.f1 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f2) f, Options... options)
        : primitive(name, 2, 2)
    {
        record.function.f2 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f3) f, Options... options)
        : primitive(name, 3, 3)
    {
        record.function.f3 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f4) f, Options... options)
        : primitive(name, 4, 4)
    {
        record.function.f4 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f5) f, Options... options)
        : primitive(name, 5, 5)
    {
        record.function.f5 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f6) f, Options... options)
        : primitive(name, 6, 6)
    {
        record.function.f6 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f7) f, Options... options)
        : primitive(name, 7, 7)
    {
        record.function.f7 = f;
        (options.apply(record), ...);
    }
    template <class... Options>
    constexpr primitive(const char* name, decltype(subr::function.f8) f, Options... options)
        : primitive(name, 8, 8)
    {
        record.function.f8 = f;
        (options.apply(record), ...);
    }

private:
    constexpr primitive(const char* name, int minimum, int maximum)
        : record{{}, int16_t(minimum), int16_t(maximum), 0, nullptr, name, {nullptr}}
    {
    }
};

void define_primitive(subr* record);
template <size_t N> void define_primitives(primitive (&table)[N])
{
    for (primitive& row : table)
        define_primitive(&row.record);
}

// ---- Lisp variables stored in native ones
//
//     static int max_lisp_eval_depth;
//     static bool debug_on_next_call;
//     static Lisp_Object debugger;
//
//     constinit forwarded_variable eval_variables[] = {
//         {"max-lisp-eval-depth", max_lisp_eval_depth},
//         {"debug-on-next-call", debug_on_next_call},
//         {"debugger", debugger},
//     };
//
// The type of the native variable selects the value_kind. Lisp cannot set a variable whose row has
// read_only(). The collector protects the values of Lisp_Object variables.

enum class value_kind : int32_t {
    integer,
    const_integer,
    boolean,
    const_boolean,
    object,
    const_object,
    const_specifier,
    default_buffer,
    current_buffer,
    const_current_buffer,
    default_console,
    selected_console,
    const_selected_console,
    unbound,
    some_buffer_local,    // setting it in a buffer gives that buffer its own binding
    current_buffer_local, // only `make-local-variable' gives a buffer its own binding
    lisp_magic,
    varalias,
};

// Called before a value is stored. It may replace the value, or signal an error to refuse it. IN is
// the buffer or console that gets the value, or nil if a native variable gets it. When a new default
// is set, this function is called for each buffer or console that uses the default, but not for the
// default itself. `kill-all-local-variables' does not call this function.
using change_function = void (*)(Lisp_Object symbol, Lisp_Object* value, Lisp_Object in, int flags);

// The four record types that can be in a value cell. They are adjacent, so that one range test
// separates them from ordinary values.
extern struct symbol_value_types {
    record_type_pair forward, buffer_local, lisp_magic, varalias;
} symbol_value_types;

// `kind' has the same offset as in the three other records that can be in a value cell (variables.hpp).
struct symbol_value_forward {
    record_head head;
    uint32_t header_rest[2];
    value_kind kind;
    void* target; // the native variable, or a slot in slot_family::modes
    change_function change;
    static constexpr record_type_pair& type = symbol_value_types.forward;
};

template <class T> struct read_only {
    T& variable;
    constexpr explicit read_only(T& variable) : variable(variable) {}
};

struct forwarded_variable {
    const char* name;
    symbol_value_forward record;

    constexpr forwarded_variable(const char* name, value_kind kind, void* target,
                                 change_function change = nullptr)
        : name(name), record{{}, {}, kind, target, change}
    {
    }
    constexpr forwarded_variable(const char* name, int& target, change_function change = nullptr)
        : forwarded_variable(name, value_kind::integer, &target, change)
    {
    }
    constexpr forwarded_variable(const char* name, bool& target, change_function change = nullptr)
        : forwarded_variable(name, value_kind::boolean, &target, change)
    {
    }
    constexpr forwarded_variable(const char* name, Lisp_Object& target,
                                 change_function change = nullptr)
        : forwarded_variable(name, value_kind::object, &target, change)
    {
    }
    constexpr forwarded_variable(const char* name, read_only<int> target)
        : forwarded_variable(name, value_kind::const_integer, &target.variable)
    {
    }
    constexpr forwarded_variable(const char* name, read_only<bool> target)
        : forwarded_variable(name, value_kind::const_boolean, &target.variable)
    {
    }
    constexpr forwarded_variable(const char* name, read_only<Lisp_Object> target)
        : forwarded_variable(name, value_kind::const_object, &target.variable)
    {
    }
};

void define_forwarded_variable_array(forwarded_variable* first, size_t count);
template <size_t N> void define_forwarded_variables(forwarded_variable (&table)[N])
{
    define_forwarded_variable_array(table, N);
}
