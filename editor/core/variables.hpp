// The values of variables, wherever they are stored: in the symbol, in a native variable, in a slot of a
// buffer or console, in per-buffer bindings, in handlers or under another name.
#pragma once

#include "core/define.hpp"

struct buffer;
struct console;

// The heap records that can be in a value cell. Keep `kind' at the same offset as in
// symbol_value_forward: it is read before the type of the record is known.
struct symbol_value_buffer_local {
    lcrecord_head header;
    value_kind kind;
    Lisp_Object default_value;
    Lisp_Object current_value; // or the symbol_value_forward of the native variable that holds it
    Lisp_Object current_buffer;
    Lisp_Object current_alist_element; // nil if that buffer uses the default
    static constexpr record_type_pair& type = symbol_value_types.buffer_local;
};

constexpr int value_handler_types = 6;

struct symbol_value_lisp_magic {
    lcrecord_head header;
    value_kind kind;
    Lisp_Object handler[value_handler_types];
    Lisp_Object handler_argument[value_handler_types];
    Lisp_Object shadowed;
    static constexpr record_type_pair& type = symbol_value_types.lisp_magic;
};

struct symbol_value_varalias {
    lcrecord_head header;
    value_kind kind;
    Lisp_Object aliasee;
    Lisp_Object shadowed;
    static constexpr record_type_pair& type = symbol_value_types.varalias;
};

// True for the unbound marker too.
inline bool is_symbol_value_record(Lisp_Object x)
{
    if (!is_record(x))
        return false;
    const record_type* type = x.address<record_head>()->type;
    return reinterpret_cast<uintptr_t>(type) - reinterpret_cast<uintptr_t>(&symbol_value_types) <
           sizeof symbol_value_types;
}

// True for a symbol whose value is not void and is stored in the symbol itself.
inline bool has_ordinary_value(Lisp_Object x)
{
    return is_record(x) && x.address<record_head>()->type == &lisp_symbol::type.type &&
           !is_symbol_value_record(as_symbol(x).value);
}
// True for a symbol whose value is void or stored in the symbol itself.
inline bool has_own_value_cell(Lisp_Object x)
{
    return is_record(x) && x.address<record_head>()->type == &lisp_symbol::type.type &&
           (as_symbol(x).value == unbound_marker || !is_symbol_value_record(as_symbol(x).value));
}

// A kind of record, buffers or consoles, with slots for the values of Lisp variables.
struct slot_family {
    // A record whose slots hold the modes of the variables, not their values. A mode is a number:
    // - 0 or less: every buffer or console has its own value.
    // - a single bit: only buffers or consoles with this bit in their local flags have their own
    //   value. The others use the default.
    void* modes;
    void* defaults;   // a record whose slots hold the default values
    int flags_offset; // of the local flags in each record
    // Calls FUNCTION for each live record.
    void (*for_each)(void (*function)(void* record, void* data), void* data);

    Lisp_Object& slot_in(void* record, const void* target) const
    {
        ptrdiff_t offset = static_cast<const char*>(target) - static_cast<char*>(modes);
        return *reinterpret_cast<Lisp_Object*>(static_cast<char*>(record) + offset);
    }
    int32_t& flags_of(void* record) const
    {
        return *reinterpret_cast<int32_t*>(static_cast<char*>(record) + flags_offset);
    }
};

extern slot_family buffer_slot_family;
extern slot_family console_slot_family;

// The current value, or the unbound marker if the variable is void.
Lisp_Object symbol_current_value(Lisp_Object symbol);
inline Lisp_Object symbol_value_or_nil(Lisp_Object symbol)
{
    Lisp_Object value = symbol_current_value(symbol);
    return value == unbound_marker ? nil : value;
}
Lisp_Object symbol_current_value_via_binding(Lisp_Object symbol_or_binding, bool is_binding);
Lisp_Object symbol_value_seen_from_buffer(Lisp_Object symbol, Lisp_Object buffer_or_nil);
Lisp_Object symbol_default_value(Lisp_Object symbol);
Lisp_Object symbol_value_in_context(Lisp_Object symbol, buffer* b, console* c, bool swap_in,
                                    Lisp_Object binding, bool find_binding);
Lisp_Object read_forwarded_value(Lisp_Object contents, buffer* b, console* c);
void store_forwarded_value(Lisp_Object symbol, Lisp_Object contents, Lisp_Object value);
Lisp_Object value_cell_for_operation(Lisp_Object symbol, Lisp_Object operation);
Lisp_Object* value_cell_address(Lisp_Object symbol);
Lisp_Object follow_variable_alias(Lisp_Object symbol, Lisp_Object operation);
Lisp_Object run_value_handler(Lisp_Object symbol, Lisp_Object operation, int count,
                              Lisp_Object* values);

// Positive: the variable is local in this buffer; negative: setting it would make it local; 0: neither.
int symbol_local_status(Lisp_Object symbol, buffer* b);

void kill_buffer_local_bindings(buffer* b); // except permanent ones

Lisp_Object symbol_value(Lisp_Object symbol); // signals void-variable if it is void
Lisp_Object set(Lisp_Object symbol, Lisp_Object value);
Lisp_Object set_default(Lisp_Object symbol, Lisp_Object value);
Lisp_Object default_value(Lisp_Object symbol);
Lisp_Object boundp(Lisp_Object symbol);
Lisp_Object built_in_variable_type(Lisp_Object symbol);
Lisp_Object make_local_variable(Lisp_Object symbol);
Lisp_Object kill_local_variable(Lisp_Object symbol);

void define_variable_primitives();
