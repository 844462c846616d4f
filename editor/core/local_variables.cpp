// Buffer-local bindings of ordinary variables.
//
// A buffer keeps its bindings in an alist. The variable's record caches the value for one buffer in
// `current_value'. Before the value for another buffer is cached, `write_back' saves the cached value:
// in the binding that it comes from or, if it is the default value, in `default_value'.

#include "core/local_variables.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/services.hpp"
#include "lisp/catch.hpp"
#include "text/buffer.hpp"

static constinit struct {
    symbol_global permanent_local{"permanent-local"}, consolep{"consolep"};
} symbols;

static Lisp_Object binding_in(Lisp_Object symbol, const buffer* b)
{
    return b ? assq_unchecked(symbol, b->local_variables) : nil;
}

static bool is_forwarded(const symbol_value_buffer_local& local)
{
    return is<symbol_value_forward>(local.current_value) && local.current_value != unbound_marker;
}

static Lisp_Object cached_value(const symbol_value_buffer_local& local)
{
    return read_forwarded_value(local.current_value, nullptr, nullptr);
}

static void store_cached(Lisp_Object symbol, symbol_value_buffer_local& local, Lisp_Object value)
{
    if (is_forwarded(local))
        store_forwarded_value(symbol, local.current_value, value);
    else
        local.current_value = value;
}

// Signals an error if SYMBOL is stored in a native variable that cannot hold VALUE.
static void check_storable(Lisp_Object symbol, const symbol_value_buffer_local& local,
                           Lisp_Object value)
{
    if (!is_forwarded(local))
        return;
    if (value == unbound_marker)
        signal_error_with_object("Cannot makunbound", symbol);
    if (as<symbol_value_forward>(local.current_value)->kind == value_kind::integer)
        check_integer(value);
}

static void write_back(symbol_value_buffer_local& local)
{
    if (local.current_alist_element == nil)
        local.default_value = cached_value(local);
    else
        cdr_of(local.current_alist_element) = cached_value(local);
}

static void load(Lisp_Object symbol, symbol_value_buffer_local& local, buffer* b,
                 Lisp_Object binding)
{
    if (local.current_buffer == buffer_to_lisp(b))
        return;
    write_back(local);
    Lisp_Object value = binding == nil ? local.default_value : cdr_of(binding);
    local.current_alist_element = binding;
    local.current_buffer = buffer_to_lisp(b);
    store_cached(symbol, local, value);
}

Lisp_Object read_buffer_local(Lisp_Object symbol, symbol_value_buffer_local& local, buffer* b,
                              bool swap_in, Lisp_Object binding, bool find_binding)
{
    bool cached = b && local.current_buffer == to_lisp(b);
    if (!cached && find_binding)
        binding = binding_in(symbol, b);
    if (swap_in && b)
        load(symbol, local, b, binding);
    if (cached || (swap_in && b))
        return local.current_value;
    if (binding != nil)
        return cdr_of(binding);
    // Return the default value. While current_value holds it, default_value may be out of date.
    return local.current_alist_element == nil ? local.current_value : local.default_value;
}

void set_buffer_local(Lisp_Object symbol, symbol_value_buffer_local& local, Lisp_Object value)
{
    check_storable(symbol, local, value);
    buffer* b = current_buffer_record;
    bool makes_binding = local.kind == value_kind::some_buffer_local;
    if (local.current_buffer != to_lisp(b) ||
        (makes_binding && local.current_alist_element == nil)) {
        write_back(local);
        Lisp_Object binding = binding_in(symbol, b);
        if (binding == nil && makes_binding) {
            binding = cons(symbol, cached_value(local));
            b->local_variables = cons(binding, b->local_variables);
        }
        local.current_alist_element = binding;
        local.current_buffer = to_lisp(b);
    }
    store_cached(symbol, local, value);
}

void set_buffer_local_default(Lisp_Object symbol, symbol_value_buffer_local& local,
                              Lisp_Object value)
{
    check_storable(symbol, local, value);
    local.default_value = value;
    if (local.current_alist_element == nil)
        store_cached(symbol, local, value);
}

// ---- Making variables local

static void check_may_be_buffer_local(Lisp_Object symbol, Lisp_Object operation)
{
    Lisp_Object cell = value_cell_for_operation(symbol, operation);
    bool refused = symbol == nil || symbol == t;
    if (is_symbol_value_record(cell)) {
        switch (as<symbol_value_forward>(cell)->kind) {
        case value_kind::const_integer:
        case value_kind::const_boolean:
        case value_kind::const_object:
        case value_kind::const_specifier:
        case value_kind::default_buffer:
        case value_kind::const_current_buffer:
        case value_kind::default_console:
        case value_kind::selected_console:
        case value_kind::const_selected_console:
            refused = true;
            break;
        default:
            break;
        }
    }
    if (refused)
        signal_error_with_object("Symbol may not be buffer-local", symbol);
}

// Returns SYMBOL or, if it is an alias, the variable that it stands for. Returns nil if a value
// handler has done OPERATION, so that the caller has nothing left to do.
static Lisp_Object variable_to_make_local(Lisp_Object symbol, Lisp_Object operation)
{
    check_symbol(symbol);
    for (;;) {
        check_may_be_buffer_local(symbol, operation);
        if (is<symbol_value_lisp_magic>(as_symbol(symbol).value) &&
            run_value_handler(symbol, operation, 0, nullptr) != unbound_marker)
            return nil;
        if (!is<symbol_value_varalias>(*value_cell_address(symbol)))
            return symbol;
        symbol = follow_variable_alias(symbol, operation);
    }
}

static symbol_value_buffer_local* new_buffer_local(Lisp_Object symbol, value_kind kind)
{
    auto* local = new_lcrecord_of<symbol_value_buffer_local>();
    Lisp_Object* cell = value_cell_address(symbol);
    local->kind = kind;
    local->current_value = *cell;
    local->default_value = local->current_buffer = local->current_alist_element = nil;
    *cell = to_lisp(local);
    return local;
}

// (make-variable-buffer-local VARIABLE)
// Make VARIABLE local in every buffer that sets it.
// Return VARIABLE.
static Lisp_Object make_variable_buffer_local(Lisp_Object symbol)
{
    Lisp_Object variable = variable_to_make_local(symbol, operations.make_variable_buffer_local);
    if (variable == nil)
        return symbol;
    Lisp_Object cell = *value_cell_address(variable);
    if (is<symbol_value_buffer_local>(cell)) {
        as<symbol_value_buffer_local>(cell)->kind = value_kind::some_buffer_local;
        return symbol;
    }
    if (is_symbol_value_record(cell) &&
        as<symbol_value_forward>(cell)->kind == value_kind::current_buffer)
        return symbol;
    new_buffer_local(variable, value_kind::some_buffer_local);
    return symbol;
}

// (make-local-variable VARIABLE)
// Make VARIABLE local in the current buffer, with its default value at first.
// Return VARIABLE.
Lisp_Object make_local_variable(Lisp_Object symbol)
{
    Lisp_Object variable = variable_to_make_local(symbol, operations.make_local_variable);
    if (variable == nil)
        return symbol;
    Lisp_Object cell = *value_cell_address(variable);
    buffer* b = current_buffer_record;
    if (is_symbol_value_record(cell)) {
        value_kind kind = as<symbol_value_forward>(cell)->kind;
        if (kind == value_kind::current_buffer || kind == value_kind::some_buffer_local) {
            set(variable, symbol_current_value(variable));
            return symbol;
        }
    }
    auto& local = is<symbol_value_buffer_local>(cell)
                      ? *as<symbol_value_buffer_local>(cell)
                      : *new_buffer_local(variable, value_kind::current_buffer_local);
    Lisp_Object binding = binding_in(variable, b);
    if (binding == nil) {
        write_back(local);
        bool is_void = local.default_value == unbound_marker;
        binding = cons(variable, is_void ? nil : local.default_value);
        b->local_variables = cons(binding, b->local_variables);
        local.current_buffer = nil; // so that load() uses the new binding
    }
    load(variable, local, b, binding);
    return symbol;
}

static void forget_binding(Lisp_Object symbol, symbol_value_buffer_local& local, buffer* b)
{
    if (local.current_buffer == to_lisp(b))
        load(symbol, local, nullptr, nil);
}

// (kill-local-variable VARIABLE)
// Make VARIABLE have its default value again in the current buffer.
// Return VARIABLE.
Lisp_Object kill_local_variable(Lisp_Object symbol)
{
    check_symbol(symbol);
    Lisp_Object variable = follow_variable_alias(symbol, t);
    Lisp_Object cell = *value_cell_address(variable);
    buffer* b = current_buffer_record;
    if (is<symbol_value_buffer_local>(cell)) {
        auto& local = *as<symbol_value_buffer_local>(cell);
        Lisp_Object binding = binding_in(variable, b);
        if (binding != nil) {
            b->local_variables = delq_unchecked(binding, b->local_variables);
            forget_binding(variable, local, b);
            load(variable, local, b, nil);
        }
    } else if (is<symbol_value_forward>(cell) &&
               as<symbol_value_forward>(cell)->kind == value_kind::current_buffer) {
        reset_slot(buffer_slot_family, b, variable, *as<symbol_value_forward>(cell));
    }
    return symbol;
}

void reset_slot(const slot_family& family, void* record, Lisp_Object symbol,
                const symbol_value_forward& forward)
{
    int mode = unbox_int(*static_cast<Lisp_Object*>(forward.target));
    if (mode <= 0)
        return;
    Lisp_Object value = family.slot_in(family.defaults, forward.target);
    if (forward.change)
        forward.change(symbol, &value, to_lisp(static_cast<lcrecord_head*>(record)), 0);
    family.slot_in(record, forward.target) = value;
    family.flags_of(record) &= ~mode;
}

// (kill-console-local-variable VARIABLE)
// Make VARIABLE have its default value again in the selected console.
// Return VARIABLE.
static Lisp_Object kill_console_local_variable(Lisp_Object symbol)
{
    check_symbol(symbol);
    Lisp_Object variable = follow_variable_alias(symbol, t);
    Lisp_Object cell = *value_cell_address(variable);
    if (is<symbol_value_forward>(cell) &&
        as<symbol_value_forward>(cell)->kind == value_kind::selected_console)
        reset_slot(console_slot_family, selected_console_or_null(), variable,
                   *as<symbol_value_forward>(cell));
    return symbol;
}

void kill_buffer_local_bindings(buffer* b)
{
    Lisp_Object* link = &b->local_variables;
    while (is_cons(*link)) {
        Lisp_Object symbol = car_of(car_of(*link));
        Lisp_Object cell = value_cell_for_operation(symbol, t);
        lisp_assert(is<symbol_value_buffer_local>(cell));
        if (get(symbol, symbols.permanent_local, nil) != nil) {
            link = &cdr_of(*link);
            continue;
        }
        *link = cdr_of(*link);
        auto& local = *as<symbol_value_buffer_local>(cell);
        forget_binding(symbol, local, b);
        if (b == current_buffer_record)
            load(symbol, local, b, nil);
    }
}

// ---- Queries

int symbol_local_status(Lisp_Object symbol, buffer* b)
{
    symbol = follow_variable_alias(symbol, t);
    Lisp_Object cell = *value_cell_address(symbol);
    if (!is_symbol_value_record(cell))
        return 0;
    const symbol_value_forward& forward = *as<symbol_value_forward>(cell);
    switch (forward.kind) {
    case value_kind::current_buffer: {
        int mode = unbox_int(*static_cast<Lisp_Object*>(forward.target));
        return mode <= 0 || (b && b->local_flags & mode) ? 1 : -1;
    }
    case value_kind::some_buffer_local:
        return binding_in(symbol, b) != nil ? 1 : -1;
    case value_kind::current_buffer_local:
        return binding_in(symbol, b) != nil ? 1 : 0;
    default:
        return 0;
    }
}

// (local-variable-p SYMBOL BUFFER &optional AFTER-SET)
// Return t if SYMBOL is local in BUFFER.
// If AFTER-SET is non-nil, return t also if setting SYMBOL would make it local.
static Lisp_Object local_variable_p(Lisp_Object symbol, Lisp_Object object, Lisp_Object after_set)
{
    check_symbol(symbol);
    buffer* b = object == nil ? nullptr : as<buffer>(lookup_buffer(object, true));
    int status = symbol_local_status(symbol, b);
    return box_bool(after_set == nil ? status > 0 : status != 0);
}

static Lisp_Object value_or(Lisp_Object value, Lisp_Object unbound_value)
{
    return value == unbound_marker ? unbound_value : value;
}

// (symbol-value-in-buffer SYMBOL BUFFER &optional UNBOUND-VALUE)
// Return the value of SYMBOL in BUFFER, or UNBOUND-VALUE if it is void there.
static Lisp_Object symbol_value_in_buffer(Lisp_Object symbol, Lisp_Object object,
                                          Lisp_Object unbound_value)
{
    check_symbol(symbol);
    if (!is<buffer>(object))
        signal_wrong_type(predicates.bufferp, object);
    return value_or(symbol_value_seen_from_buffer(symbol, object), unbound_value);
}

// (symbol-value-in-console SYMBOL CONSOLE &optional UNBOUND-VALUE)
// Return the value of SYMBOL in CONSOLE, or UNBOUND-VALUE if it is void there.
static Lisp_Object symbol_value_in_console(Lisp_Object symbol, Lisp_Object object,
                                           Lisp_Object unbound_value)
{
    check_symbol(symbol);
    if (!is_console(object))
        signal_wrong_type(symbols.consolep, object);
    return value_or(symbol_value_in_context(symbol, current_buffer_record,
                                            object.address<console>(), false, nil, true),
                    unbound_value);
}

constinit primitive local_variable_primitives[] = {
    {"make-variable-buffer-local", make_variable_buffer_local},
    {"make-local-variable", make_local_variable},
    {"kill-local-variable", kill_local_variable},
    {"kill-console-local-variable", kill_console_local_variable},
    {"local-variable-p", local_variable_p, required(2)},
    {"symbol-value-in-buffer", symbol_value_in_buffer, required(2)},
    {"symbol-value-in-console", symbol_value_in_console, required(2)},
};

void define_local_variable_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(local_variable_primitives);
}
