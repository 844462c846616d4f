// Reading and writing variables, whatever their value cell contains (variables.hpp). local_variables.cpp has
// the buffer-local bindings.

#include "core/variables.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/local_variables.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"

static constinit struct {
    symbol_global get_value{"get-value"}, set_value{"set-value"},
        bound_predicate{"bound-predicate"}, make_unbound{"make-unbound"},
        local_predicate{"local-predicate"}, make_local{"make-local"};
} handler_types;

constinit variable_operations operations;

// The index of OPERATION's handler in symbol_value_lisp_magic, or -1.
static int handler_index(Lisp_Object operation)
{
    struct row {
        const symbol_global& operation;
        int index;
    };
    const row table[] = {
        {operations.symbol_value, 0},
        {operations.default_value, 0},
        {operations.symbol_value_in_buffer, 0},
        {operations.symbol_value_in_console, 0},
        {operations.set, 1},
        {operations.set_default, 1},
        {operations.boundp, 2},
        {operations.globally_boundp, 2},
        {operations.default_boundp, 2},
        {operations.makunbound, 3},
        {operations.local_variable_p, 4},
        {operations.make_variable_buffer_local, 5},
        {operations.make_local_variable, 5},
    };
    for (const row& r : table)
        if (operation == r.operation)
            return r.index;
    return -1;
}

static value_kind kind_of(Lisp_Object record)
{
    return as<symbol_value_forward>(record)->kind;
}

// ---- Following handlers and aliases

Lisp_Object value_cell_for_operation(Lisp_Object symbol, Lisp_Object operation)
{
    Lisp_Object cell = as_symbol(symbol).value;
    if (operation == nil || !is<symbol_value_lisp_magic>(cell))
        return cell;
    const symbol_value_lisp_magic& magic = *as<symbol_value_lisp_magic>(cell);
    int index = operation == t ? -1 : handler_index(operation);
    bool changes = index == 1 || index == 3 || index == 5;
    return changes && magic.handler[index] != nil ? cell : magic.shadowed;
}

Lisp_Object* value_cell_address(Lisp_Object symbol)
{
    Lisp_Object& cell = as_symbol(symbol).value;
    return is<symbol_value_lisp_magic>(cell) ? &as<symbol_value_lisp_magic>(cell)->shadowed : &cell;
}

Lisp_Object follow_variable_alias(Lisp_Object symbol, Lisp_Object operation)
{
    auto aliasee_of = [operation](Lisp_Object s) {
        Lisp_Object cell = value_cell_for_operation(s, operation);
        return is<symbol_value_varalias>(cell) ? as<symbol_value_varalias>(cell)->aliasee
                                               : unbound_marker;
    };
    Lisp_Object slow = symbol, end = symbol;
    for (int step = 1;; ++step) {
        Lisp_Object next = aliasee_of(end);
        if (next == unbound_marker)
            return end;
        end = next;
        if (end == slow)
            signal_condition_noreturn(errors.cyclic_variable_indirection, list_of_one(symbol));
        if (step % 2 == 0)
            slow = aliasee_of(slow);
    }
}

Lisp_Object run_value_handler(Lisp_Object symbol, Lisp_Object operation, int count,
                              Lisp_Object* values)
{
    Lisp_Object cell = as_symbol(symbol).value;
    lisp_assert(is<symbol_value_lisp_magic>(cell));
    lisp_assert(count >= 0 && count < 20);
    int index = handler_index(operation);
    lisp_assert(index >= 0);
    const symbol_value_lisp_magic& magic = *as<symbol_value_lisp_magic>(cell);
    if (magic.handler[index] == nil)
        return unbound_marker;
    return call_lisp(magic.handler[index], symbol, list(count, values), operation,
                     magic.handler_argument[index], nil);
}

// ---- Reading

Lisp_Object read_forwarded_value(Lisp_Object contents, buffer* b, console* c)
{
    if (!is_symbol_value_record(contents))
        return contents;
    const symbol_value_forward& forward = *as<symbol_value_forward>(contents);
    switch (forward.kind) {
    case value_kind::integer:
    case value_kind::const_integer:
        return box_int(*static_cast<int*>(forward.target));
    case value_kind::boolean:
    case value_kind::const_boolean:
        return box_bool(*static_cast<bool*>(forward.target));
    case value_kind::object:
    case value_kind::const_object:
    case value_kind::const_specifier:
        return *static_cast<Lisp_Object*>(forward.target);
    case value_kind::default_buffer:
        return buffer_slot_family.slot_in(buffer_slot_family.defaults, forward.target);
    case value_kind::current_buffer:
    case value_kind::const_current_buffer:
        lisp_assert(b);
        return buffer_slot_family.slot_in(b, forward.target);
    case value_kind::default_console:
        return console_slot_family.slot_in(console_slot_family.defaults, forward.target);
    case value_kind::selected_console:
    case value_kind::const_selected_console:
        lisp_assert(c);
        return console_slot_family.slot_in(c, forward.target);
    case value_kind::unbound:
        return unbound_marker;
    default:
        lisp_assert(!"value kind that the caller has not resolved");
        return nil;
    }
}

Lisp_Object symbol_value_in_context(Lisp_Object symbol, buffer* b, console* c, bool swap_in,
                                    Lisp_Object binding, bool find_binding)
{
    Lisp_Object cell = value_cell_for_operation(symbol, t);
    if (is<symbol_value_varalias>(cell)) {
        symbol = follow_variable_alias(symbol, t);
        cell = value_cell_for_operation(symbol, t);
        binding = nil;
        find_binding = true;
    }
    if (is<symbol_value_buffer_local>(cell))
        cell = read_buffer_local(symbol, *as<symbol_value_buffer_local>(cell), b, swap_in, binding,
                                 find_binding);
    return read_forwarded_value(cell, b, c);
}

Lisp_Object symbol_current_value(Lisp_Object symbol)
{
    check_symbol(symbol);
    Lisp_Object cell = as_symbol(symbol).value;
    if (!is_symbol_value_record(cell))
        return cell;
    return symbol_value_in_context(symbol, current_buffer_record, selected_console_or_null(), true,
                                   nil, true);
}

Lisp_Object symbol_current_value_via_binding(Lisp_Object symbol_or_binding, bool is_binding)
{
    Lisp_Object symbol = is_binding ? car_of(symbol_or_binding) : symbol_or_binding;
    return symbol_value_in_context(symbol, current_buffer_record, selected_console_or_null(), true,
                                   is_binding ? symbol_or_binding : nil, false);
}

Lisp_Object symbol_value_seen_from_buffer(Lisp_Object symbol, Lisp_Object buffer_or_nil)
{
    check_symbol(symbol);
    buffer* b = buffer_or_nil == nil ? current_buffer_record : as<buffer>(buffer_or_nil);
    return symbol_value_in_context(symbol, b, selected_console_or_null(), false, nil, true);
}

Lisp_Object symbol_default_value(Lisp_Object symbol)
{
    check_symbol(symbol);
    Lisp_Object cell = value_cell_for_operation(follow_variable_alias(symbol, t), t);
    if (!is_symbol_value_record(cell))
        return cell;
    const void* target = as<symbol_value_forward>(cell)->target;
    switch (kind_of(cell)) {
    case value_kind::current_buffer:
        return buffer_slot_family.slot_in(buffer_slot_family.defaults, target);
    case value_kind::selected_console:
        return console_slot_family.slot_in(console_slot_family.defaults, target);
    case value_kind::some_buffer_local:
    case value_kind::current_buffer_local: {
        const auto& local = *as<symbol_value_buffer_local>(cell);
        return local.current_alist_element != nil
                   ? local.default_value
                   : read_forwarded_value(local.current_value, nullptr, nullptr);
    }
    default:
        return read_forwarded_value(cell, current_buffer_record, selected_console_or_null());
    }
}

// ---- Writing

static bool is_constant_kind(value_kind kind)
{
    switch (kind) {
    case value_kind::const_integer:
    case value_kind::const_boolean:
    case value_kind::const_object:
    case value_kind::const_specifier:
    case value_kind::const_current_buffer:
    case value_kind::const_selected_console:
        return true;
    default:
        return false;
    }
}

static void check_not_constant(Lisp_Object symbol, Lisp_Object value, Lisp_Object operation)
{
    Lisp_Object cell = value_cell_for_operation(symbol, operation);
    bool magic = is_symbol_value_record(cell);
    if (magic && kind_of(cell) == value_kind::const_specifier)
        signal_error_with_object("Use `set-specifier' to change a specifier's value", symbol);
    if (symbol == nil || symbol == t || (magic && is_constant_kind(kind_of(cell))))
        signal_condition_noreturn(errors.setting_constant, value == unbound_marker
                                                               ? list_of_one(symbol)
                                                               : list_of_two(symbol, value));
}

static void announce(const symbol_value_forward& forward, Lisp_Object symbol, Lisp_Object* value,
                     Lisp_Object in)
{
    if (forward.change)
        forward.change(symbol, value, in, 0);
}

// Stores a slot's default, also in every record that has no value of its own.
static void store_slot_default(const slot_family& family, const symbol_value_forward& forward,
                               Lisp_Object symbol, Lisp_Object value)
{
    family.slot_in(family.defaults, forward.target) = value;
    int mode = unbox_int(*static_cast<Lisp_Object*>(forward.target));
    if (mode <= 0)
        return;
    struct {
        const slot_family& family;
        const symbol_value_forward& forward;
        Lisp_Object symbol, value;
        int mode;
    } store{family, forward, symbol, value, mode};
    family.for_each(
        [](void* record, void* data) {
            auto& s = *static_cast<decltype(store)*>(data);
            if (s.family.flags_of(record) & s.mode)
                return;
            announce(s.forward, s.symbol, &s.value, to_lisp(static_cast<lcrecord_head*>(record)));
            s.family.slot_in(record, s.forward.target) = s.value;
        },
        &store);
}

void store_forwarded_value(Lisp_Object symbol, Lisp_Object contents, Lisp_Object value)
{
    if (!is_symbol_value_record(contents) || contents == unbound_marker) {
        Lisp_Object* place = value_cell_address(symbol);
        if (is<symbol_value_buffer_local>(*place))
            place = &as<symbol_value_buffer_local>(*place)->current_value;
        lisp_assert(*place == unbound_marker || !is_symbol_value_record(*place));
        *place = value;
        return;
    }
    const symbol_value_forward& forward = *as<symbol_value_forward>(contents);
    switch (forward.kind) {
    case value_kind::integer:
        check_integer(value);
        announce(forward, symbol, &value, nil);
        *static_cast<int*>(forward.target) = unbox_int(value);
        break;
    case value_kind::boolean:
        announce(forward, symbol, &value, nil);
        *static_cast<bool*>(forward.target) = value != nil;
        break;
    case value_kind::object:
        announce(forward, symbol, &value, nil);
        *static_cast<Lisp_Object*>(forward.target) = value;
        break;
    case value_kind::default_buffer:
        store_slot_default(buffer_slot_family, forward, symbol, value);
        break;
    case value_kind::current_buffer:
        announce(forward, symbol, &value, buffer_to_lisp(current_buffer_record));
        buffer_slot_family.slot_in(current_buffer_record, forward.target) = value;
        break;
    case value_kind::default_console:
        store_slot_default(console_slot_family, forward, symbol, value);
        break;
    case value_kind::selected_console: {
        console* selected = selected_console_or_null();
        announce(forward, symbol, &value, to_lisp(selected));
        console_slot_family.slot_in(selected, forward.target) = value;
        break;
    }
    default:
        lisp_assert(!"constant, or value kind that the caller has not resolved");
    }
}

static void mark_slot_local(const slot_family& family, void* record, Lisp_Object cell)
{
    int mode = unbox_int(*static_cast<Lisp_Object*>(as<symbol_value_forward>(cell)->target));
    if (mode > 0)
        family.flags_of(record) |= mode;
}

// (set SYMBOL NEWVAL)
// Set SYMBOL's value to NEWVAL.
// Return NEWVAL.
Lisp_Object set(Lisp_Object symbol, Lisp_Object value)
{
    check_symbol(symbol);
    for (;;) {
        Lisp_Object operation = value == unbound_marker ? operations.makunbound : operations.set;
        Lisp_Object cell = as_symbol(symbol).value;
        if ((!is_symbol_value_record(cell) || cell == unbound_marker) && symbol != nil &&
            symbol != t)
            return as_symbol(symbol).value = value;
        check_not_constant(symbol, value, operation);
        if (kind_of(cell) == value_kind::lisp_magic) {
            Lisp_Object result =
                run_value_handler(symbol, operation, value == unbound_marker ? 0 : 1, &value);
            if (result != unbound_marker)
                return value;
            cell = as<symbol_value_lisp_magic>(as_symbol(symbol).value)->shadowed;
        }
        if (!is_symbol_value_record(cell)) {
            store_forwarded_value(symbol, cell, value);
            return value;
        }
        switch (kind_of(cell)) {
        case value_kind::integer:
        case value_kind::boolean:
        case value_kind::object:
        case value_kind::default_buffer:
        case value_kind::default_console:
            if (value == unbound_marker)
                signal_error_with_object("Cannot makunbound", symbol);
            break;
        case value_kind::current_buffer:
            mark_slot_local(buffer_slot_family, current_buffer_record, cell);
            break;
        case value_kind::selected_console:
            mark_slot_local(console_slot_family, selected_console_or_null(), cell);
            break;
        case value_kind::some_buffer_local:
        case value_kind::current_buffer_local:
            set_buffer_local(symbol, *as<symbol_value_buffer_local>(cell), value);
            return value;
        case value_kind::varalias:
            symbol = follow_variable_alias(symbol, operation);
            continue;
        default:
            break;
        }
        store_forwarded_value(symbol, cell, value);
        return value;
    }
}

// (set-default SYMBOL VALUE)
// Set SYMBOL's default value, which applies to all buffers without a value of their own.
// Return VALUE.
Lisp_Object set_default(Lisp_Object symbol, Lisp_Object value)
{
    check_symbol(symbol);
    for (;;) {
        check_not_constant(symbol, value, operations.set_default);
        Lisp_Object cell = as_symbol(symbol).value;
        if (is<symbol_value_lisp_magic>(cell)) {
            Lisp_Object result = run_value_handler(symbol, operations.set_default, 1, &value);
            if (result != unbound_marker)
                return result;
            cell = as<symbol_value_lisp_magic>(as_symbol(symbol).value)->shadowed;
        }
        if (!is_symbol_value_record(cell))
            return set(symbol, value);
        switch (kind_of(cell)) {
        case value_kind::current_buffer:
            store_slot_default(buffer_slot_family, *as<symbol_value_forward>(cell), symbol, value);
            return value;
        case value_kind::selected_console:
            store_slot_default(console_slot_family, *as<symbol_value_forward>(cell), symbol, value);
            return value;
        case value_kind::some_buffer_local:
        case value_kind::current_buffer_local:
            set_buffer_local_default(symbol, *as<symbol_value_buffer_local>(cell), value);
            return value;
        case value_kind::varalias:
            symbol = follow_variable_alias(symbol, operations.set_default);
            continue;
        default:
            return set(symbol, value);
        }
    }
}

// ---- Primitives

// (symbol-value SYMBOL)
// Return SYMBOL's value.
// Signal an error if it is void.
Lisp_Object symbol_value(Lisp_Object symbol)
{
    Lisp_Object value = symbol_current_value(symbol);
    return value == unbound_marker ? signal(errors.void_variable, list_of_one(symbol)) : value;
}

// (makunbound SYMBOL)
// Make SYMBOL's value void.
// Return SYMBOL.
static Lisp_Object makunbound(Lisp_Object symbol)
{
    set(symbol, unbound_marker);
    return symbol;
}

// (boundp SYMBOL)
// Return t if SYMBOL's value is not void.
Lisp_Object boundp(Lisp_Object symbol)
{
    return box_bool(symbol_current_value(symbol) != unbound_marker);
}

// (globally-boundp SYMBOL)
// Return t if SYMBOL has a value outside all active `let' bindings.
static Lisp_Object globally_boundp(Lisp_Object symbol)
{
    return box_bool(value_outside_bindings(symbol) != unbound_marker);
}

// (default-boundp SYMBOL)
// Return t if SYMBOL has a default value, which applies to buffers without a value of their own.
static Lisp_Object default_boundp(Lisp_Object symbol)
{
    return box_bool(symbol_default_value(symbol) != unbound_marker);
}

// (default-value SYMBOL)
// Return SYMBOL's default value, which applies to buffers without a value of their own.
Lisp_Object default_value(Lisp_Object symbol)
{
    Lisp_Object value = symbol_default_value(symbol);
    return value == unbound_marker ? signal(errors.void_variable, list_of_one(symbol)) : value;
}

// (setq-default SYMBOL VALUE ...)
// Set the default value of each SYMBOL, which is not evaluated, to the value of VALUE.
static Lisp_Object setq_default(Lisp_Object pairs)
{
    Lisp_Object value = nil, symbol = nil;
    gc_protect guard(pairs, value, symbol);
    while (pairs != nil) {
        symbol = car(pairs);
        pairs = cdr(pairs);
        value = eval(car(pairs));
        pairs = cdr(pairs);
        set_default(symbol, value);
    }
    return value;
}

// (built-in-variable-type SYMBOL)
// Return a symbol that describes how the built-in variable SYMBOL is stored, or nil for other symbols.
Lisp_Object built_in_variable_type(Lisp_Object symbol)
{
    constexpr const char* names[] = {
        "integer",
        "const-integer",
        "boolean",
        "const-boolean",
        "object",
        "const-object",
        "const-specifier",
        "default-buffer",
        "current-buffer",
        "const-current-buffer",
        "default-console",
        "selected-console",
        "const-selected-console",
    };
    check_symbol(symbol);
    Lisp_Object cell = as_symbol(follow_variable_alias(symbol, t)).value;
    for (;;) {
        if (is<symbol_value_buffer_local>(cell))
            cell = as<symbol_value_buffer_local>(cell)->current_value;
        else if (is<symbol_value_lisp_magic>(cell))
            cell = as<symbol_value_lisp_magic>(cell)->shadowed;
        else
            break;
    }
    if (!is_symbol_value_record(cell) || cell == unbound_marker)
        return nil;
    return intern_zstring(names[int(kind_of(cell))]);
}

// (dontusethis-set-symbol-value-handler SYMBOL HANDLER-TYPE HANDLER &optional HANDLER-ARG IGNORED)
// Make HANDLER replace an operation on SYMBOL's value; nil removes the handler.
// HANDLER-TYPE is set-value, make-unbound or make-local; get-value,
// bound-predicate and local-predicate have no effect. HANDLER is called with
// SYMBOL, the list of arguments, the operation, HANDLER-ARG and nil.
static Lisp_Object set_symbol_value_handler(Lisp_Object symbol, Lisp_Object type,
                                            Lisp_Object handler, Lisp_Object argument, Lisp_Object)
{
    check_symbol(symbol);
    check_symbol(type);
    const symbol_global* types = &handler_types.get_value;
    int index = 0;
    while (index < value_handler_types && type != types[index])
        ++index;
    if (index == value_handler_types)
        signal_error_with_object("Unrecognized symbol value handler type", type);

    Lisp_Object& cell = as_symbol(symbol).value;
    if (!is<symbol_value_lisp_magic>(cell)) {
        auto* fresh = new_lcrecord_of<symbol_value_lisp_magic>();
        fresh->kind = value_kind::lisp_magic;
        for (int i = 0; i < value_handler_types; ++i)
            fresh->handler[i] = fresh->handler_argument[i] = nil;
        fresh->shadowed = cell;
        cell = to_lisp(fresh);
    }
    auto& magic = *as<symbol_value_lisp_magic>(cell);
    magic.handler[index] = handler;
    magic.handler_argument[index] = argument;
    for (Lisp_Object h : magic.handler)
        if (h != nil)
            return nil;
    cell = magic.shadowed;
    return nil;
}

// (defvaralias VARIABLE TARGET)
// Make VARIABLE another name for the variable TARGET.
// For example, after (defvaralias 'a 'b), `a' has the value of `b', and setting `a'
// sets `b'. If TARGET is nil, make VARIABLE a separate variable again, with its
// earlier value.
static Lisp_Object defvaralias(Lisp_Object variable, Lisp_Object target)
{
    check_symbol(variable);
    check_not_constant(variable, unbound_marker, t);
    Lisp_Object& cell = as_symbol(variable).value;
    if (target == nil) {
        if (is<symbol_value_varalias>(cell))
            cell = as<symbol_value_varalias>(cell)->shadowed;
        return nil;
    }
    check_symbol(target);
    if (is<symbol_value_varalias>(cell)) {
        as<symbol_value_varalias>(cell)->aliasee = target;
        return nil;
    }
    if (is_symbol_value_record(cell) && cell != unbound_marker)
        signal_error_with_object("Variable is magic and cannot be aliased", variable);
    auto* record = new_lcrecord_of<symbol_value_varalias>();
    record->kind = value_kind::varalias;
    record->aliasee = target;
    record->shadowed = cell;
    cell = to_lisp(record);
    return nil;
}

static void check_operation(Lisp_Object operation)
{
    if (operation != nil && operation != t && handler_index(operation) < 0)
        signal_error_with_object("Unrecognized symbol-value function", operation);
}

// (variable-alias VARIABLE &optional FOLLOW-PAST-LISP-MAGIC)
// Return the symbol that VARIABLE is an alias of, or nil.
// If VARIABLE has a value handler, the handler hides the alias, and the result is
// nil. If FOLLOW-PAST-LISP-MAGIC is t, handlers do not hide the alias. If it is the
// name of an operation that changes VARIABLE, such as `set', only a handler for
// this operation hides the alias.
static Lisp_Object variable_alias(Lisp_Object variable, Lisp_Object operation)
{
    check_symbol(variable);
    check_operation(operation);
    Lisp_Object cell = value_cell_for_operation(variable, operation);
    return is<symbol_value_varalias>(cell) ? as<symbol_value_varalias>(cell)->aliasee : nil;
}

// (indirect-variable OBJECT &optional FOLLOW-PAST-LISP-MAGIC)
// Return the variable at the end of OBJECT's chain of aliases.
// If OBJECT is not a symbol, return it. For FOLLOW-PAST-LISP-MAGIC, see
// `variable-alias'.
static Lisp_Object indirect_variable(Lisp_Object object, Lisp_Object operation)
{
    check_operation(operation);
    return is_symbol(object) ? follow_variable_alias(object, operation) : object;
}

// ---- The record types

static void print_symbol_value_record(Lisp_Object record, Lisp_Object target, bool)
{
    char text[80];
    int length = std::snprintf(text, sizeof text, "#<INTERNAL QUILL BUG (symfwd %d) 0x%x>",
                               int(kind_of(record)), record.word & value_mask);
    print_bytes(text, length, target);
}

static Lisp_Object buffer_local_mark(Lisp_Object x, mark_function mark)
{
    const auto& local = *as<symbol_value_buffer_local>(x);
    mark(local.default_value);
    mark(local.current_value);
    mark(local.current_buffer);
    return local.current_alist_element;
}

static Lisp_Object lisp_magic_mark(Lisp_Object x, mark_function mark)
{
    const auto& magic = *as<symbol_value_lisp_magic>(x);
    for (int i = 0; i < value_handler_types; ++i) {
        mark(magic.handler[i]);
        mark(magic.handler_argument[i]);
    }
    return magic.shadowed;
}

static Lisp_Object varalias_mark(Lisp_Object x, mark_function mark)
{
    mark(as<symbol_value_varalias>(x)->shadowed);
    return as<symbol_value_varalias>(x)->aliasee;
}

constinit struct symbol_value_types symbol_value_types = {
    .forward{{.type_name = "symbol-value-forward",
              .mark_method = never_marked_sentinel,
              .print_method = print_symbol_value_record,
              .fixed_size = sizeof(symbol_value_forward)}},
    .buffer_local{{.type_name = "symbol-value-buffer-local",
                   .mark_method = buffer_local_mark,
                   .print_method = print_symbol_value_record,
                   .fixed_size = sizeof(symbol_value_buffer_local)}},
    .lisp_magic{{.type_name = "symbol-value-lisp-magic",
                 .mark_method = lisp_magic_mark,
                 .print_method = print_symbol_value_record,
                 .fixed_size = sizeof(symbol_value_lisp_magic)}},
    .varalias{{.type_name = "symbol-value-varalias",
               .mark_method = varalias_mark,
               .print_method = print_symbol_value_record,
               .fixed_size = sizeof(symbol_value_varalias)}},
};

constinit primitive variable_primitives[] = {
    {"symbol-value", symbol_value},
    {"set", set},
    {"makunbound", makunbound},
    {"boundp", boundp},
    {"globally-boundp", globally_boundp},
    {"default-boundp", default_boundp},
    {"default-value", default_value},
    {"set-default", set_default},
    {"setq-default", setq_default, special_form(2)},
    {"built-in-variable-type", built_in_variable_type},
    {"dontusethis-set-symbol-value-handler", set_symbol_value_handler, required(3)},
    {"defvaralias", defvaralias},
    {"variable-alias", variable_alias, required(1)},
    {"indirect-variable", indirect_variable, required(1)},
};

void define_variable_primitives()
{
    define_symbol_globals(handler_types);
    define_symbol_globals(operations);
    define_primitives(variable_primitives);
    define_local_variable_primitives();
}
