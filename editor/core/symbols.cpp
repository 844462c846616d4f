// Symbols and the obarray: a vector of buckets, each the integer 0 or the first symbol of a linked list.

#include "core/symbols.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/loader.hpp"
#include "lisp/printer.hpp"
#include "text/search.hpp"

Lisp_Object nil, t, unbound_marker;
Lisp_Object standard_obarray, obarray;

constexpr int standard_obarray_size = 16411; // a prime

static constinit struct {
    symbol_global ad_advice_info{"ad-advice-info"}, ad_activate{"ad-activate"},
        string_lessp{"string-lessp"};
} symbols;

// ---- The record type

static Lisp_Object symbol_mark(Lisp_Object x, mark_function mark)
{
    const lisp_symbol& symbol = as_symbol(x);
    mark(symbol.value);
    mark(symbol.function);
    mark(make_pointer(symbol.name, lisp_tag::string));
    if (!symbol.next)
        return symbol.plist;
    mark(symbol.plist);
    return to_lisp<lisp_symbol>(symbol.next);
}

constinit record_type_pair lisp_symbol::type{{.type_name = "symbol",
                                              .mark_method = symbol_mark,
                                              .print_method = print_symbol,
                                              .fixed_size = sizeof(lisp_symbol),
                                              .is_basic = true}};

// ---- Finding names

// Don't change the hashes: they decide the order in which `mapatoms' visits symbols.
// For example, the second shift must stay signed.
uint32_t obarray_hash(const char* name, int length)
{
    uint32_t hash = 0;
    for (int i = 0; i < length; ++i) {
        hash = (hash << 4) + (unsigned char)name[i];
        if (uint32_t high = hash & 0xf0000000) {
            hash ^= uint32_t(int32_t(high) >> 24);
            hash ^= high;
        }
    }
    return hash & 0x3fffffff;
}

static Lisp_Object validate_obarray(Lisp_Object table)
{
    while (!is_vector(table) || as_vector(table).size == 0) {
        if (table == obarray)
            obarray = standard_obarray;
        table = signal_wrong_type_continuable(predicates.vectorp, table);
    }
    return table;
}

static void check_bucket(Lisp_Object first)
{
    if (!is_symbol(first))
        signal_error_formatted("Bad data in guts of obarray");
}

static int last_bucket; // the bucket of the latest look-up, for `unintern'

Lisp_Object obarray_lookup(Lisp_Object table, const char* name, int length)
{
    const lisp_vector& buckets = as_vector(validate_obarray(table));
    last_bucket = int(obarray_hash(name, length) % uint32_t(buckets.size));
    Lisp_Object first = buckets.contents[last_bucket];
    if (first == box_int(0))
        return box_int(last_bucket);
    check_bucket(first);
    for (lisp_symbol* symbol = &as_symbol(first); symbol; symbol = symbol->next)
        if (symbol->name->size == length &&
            std::memcmp(symbol->name->data, name, size_t(length)) == 0)
            return to_lisp(symbol);
    return box_int(last_bucket);
}

static Lisp_Object add_symbol(Lisp_Object table, int bucket, Lisp_Object name)
{
    Lisp_Object symbol = make_symbol(name);
    Lisp_Object& first = as_vector(table).contents[bucket];
    if (first != box_int(0))
        as_symbol(symbol).next = &as_symbol(first);
    return first = symbol;
}

static Lisp_Object chosen_obarray(Lisp_Object table)
{
    return validate_obarray(table == nil ? obarray : table);
}

// (intern STRING &optional OBARRAY)
// Return the symbol named STRING in OBARRAY, creating it if necessary.
// OBARRAY is by default the value of `obarray'.
Lisp_Object intern(Lisp_Object string, Lisp_Object table)
{
    table = chosen_obarray(table);
    check_string(string);
    Lisp_Object found = obarray_lookup(table, as_string(string).data, as_string(string).size);
    if (!is_integer(found))
        return found;
    if (purify_flag && !is_pure_object(string))
        string = pure_symbol_name_string(as_string(string).data, as_string(string).size, false);
    return add_symbol(table, unbox_int(found), string);
}

Lisp_Object intern_zstring(const char* name)
{
    int length = int(std::strlen(name));
    Lisp_Object found = obarray_lookup(obarray, name, length);
    if (!is_integer(found))
        return found;
    return add_symbol(obarray, unbox_int(found),
                      purify_flag ? pure_symbol_name_string(name, length, false)
                                  : string_from_bytes(name, length));
}

// (intern-soft STRING &optional OBARRAY)
// Return the symbol named STRING in OBARRAY (default: the value of `obarray'), or nil.
Lisp_Object intern_soft(Lisp_Object string, Lisp_Object table)
{
    table = chosen_obarray(table);
    check_string(string);
    Lisp_Object found = obarray_lookup(table, as_string(string).data, as_string(string).size);
    return is_integer(found) ? nil : found;
}

// (unintern NAME &optional OBARRAY)
// Remove the symbol NAME, or the one named by the string NAME, from OBARRAY.
// Return t if it was there.
static Lisp_Object unintern(Lisp_Object name, Lisp_Object table)
{
    table = chosen_obarray(table);
    if (!is_symbol(name))
        check_string(name);
    const lisp_string& text = is_symbol(name) ? symbol_name_of(name) : as_string(name);
    Lisp_Object found = obarray_lookup(table, text.data, text.size);
    if (is_integer(found) || (is_symbol(name) && found != name))
        return nil;
    lisp_symbol* removed = &as_symbol(found);
    Lisp_Object& first = as_vector(table).contents[last_bucket];
    if (first == found) {
        first = removed->next ? to_lisp<lisp_symbol>(removed->next) : box_int(0);
    } else {
        lisp_symbol* before = &as_symbol(first);
        while (before->next != removed)
            before = before->next;
        before->next = removed->next;
    }
    return t;
}

void for_each_obarray_symbol(Lisp_Object table, void (*function)(Lisp_Object, void*), void* data)
{
    check_vector(table);
    gc_protect guard(table);
    for (int i = as_vector(table).size - 1; i >= 0; --i) {
        Lisp_Object symbol = as_vector(table).contents[i];
        if (symbol == box_int(0))
            continue;
        check_bucket(symbol);
        gc_protect symbol_guard(symbol);
        for (;;) {
            function(symbol, data);
            // Read `next' after the call, which may have uninterned the next symbol.
            lisp_symbol* next = as_symbol(symbol).next;
            if (!next)
                break;
            symbol = to_lisp(next);
        }
    }
}

// (mapatoms FUNCTION &optional OBARRAY)
// Call FUNCTION on every symbol in OBARRAY (default: the value of `obarray').
static Lisp_Object mapatoms(Lisp_Object function, Lisp_Object table)
{
    for_each_obarray_symbol(
        chosen_obarray(table),
        [](Lisp_Object symbol, void* f) { call_lisp_1(*static_cast<Lisp_Object*>(f), symbol); },
        &function);
    return nil;
}

// (apropos-internal REGEXP &optional PREDICATE)
// Return a sorted list of the symbols whose names match REGEXP.
// If PREDICATE is non-nil, include only the symbols that satisfy it.
static Lisp_Object apropos_internal(Lisp_Object regexp, Lisp_Object predicate)
{
    check_string(regexp);
    struct {
        Lisp_Object regexp, predicate, matches;
    } search{regexp, predicate, nil};
    gc_protect guard(search.matches);
    for_each_obarray_symbol(
        obarray,
        [](Lisp_Object symbol, void* data) {
            auto& wanted = *static_cast<decltype(search)*>(data);
            Lisp_Object name = make_pointer(as_symbol(symbol).name, lisp_tag::string);
            if (string_match(wanted.regexp, name, nil, nil) != nil &&
                (wanted.predicate == nil || call_lisp_1(wanted.predicate, symbol) != nil))
                wanted.matches = cons(symbol, wanted.matches);
        },
        &search);
    return sort(search.matches, symbols.string_lessp);
}

// ---- Functions

static bool leads_on(Lisp_Object x)
{
    return is_symbol(x) && x != unbound_marker;
}

Lisp_Object follow_function_indirection(Lisp_Object object, bool error_if_void)
{
    Lisp_Object slow = object, fast = object;
    while (leads_on(fast)) {
        fast = as_symbol(fast).function;
        if (!leads_on(fast))
            break;
        fast = as_symbol(fast).function;
        slow = as_symbol(slow).function;
        if (fast == slow && leads_on(fast))
            signal_condition_noreturn(errors.cyclic_function_indirection, list_of_one(object));
    }
    if (fast == unbound_marker && error_if_void)
        return signal(errors.void_function, list_of_one(object));
    return fast;
}

// (indirect-function OBJECT)
// Return the function that OBJECT refers to, following symbols through their function definitions.
static Lisp_Object indirect_function(Lisp_Object object)
{
    return follow_function_indirection(object, true);
}

// (fboundp SYMBOL)
// Return t if SYMBOL's function definition is not void.
Lisp_Object fboundp(Lisp_Object symbol)
{
    check_symbol(symbol);
    return box_bool(as_symbol(symbol).function != unbound_marker);
}

// (symbol-function SYMBOL)
// Return SYMBOL's function definition.
// Signal an error if it is void.
Lisp_Object symbol_function(Lisp_Object symbol)
{
    check_symbol(symbol);
    Lisp_Object function = as_symbol(symbol).function;
    return function == unbound_marker ? signal(errors.void_function, list_of_one(symbol))
                                      : function;
}

// (fmakunbound SYMBOL)
// Make SYMBOL's function definition void.
// Return SYMBOL.
static Lisp_Object fmakunbound(Lisp_Object symbol)
{
    check_symbol(symbol);
    if (symbol == nil || symbol == t)
        signal_condition_noreturn(errors.setting_constant, list_of_one(symbol));
    as_symbol(symbol).function = unbound_marker;
    return symbol;
}

// (fset SYMBOL DEFINITION)
// Set SYMBOL's function definition to DEFINITION.
// Return DEFINITION.
Lisp_Object fset(Lisp_Object symbol, Lisp_Object definition)
{
    check_symbol(symbol);
    if (symbol == nil || symbol == t)
        signal_condition_noreturn(errors.setting_constant, list_of_two(symbol, definition));
    lisp_symbol& record = as_symbol(symbol);
    if (autoload_undo_list != nil && record.function != unbound_marker)
        autoload_undo_list = cons(cons(symbol, record.function), autoload_undo_list);
    record.function = definition;
    if (is_cons(record.plist) && get(symbol, symbols.ad_advice_info, nil) != nil) {
        call_lisp_2(symbols.ad_activate, symbol, nil);
        return record.function;
    }
    return definition;
}

// (define-function SYMBOL DEFINITION)
// Set SYMBOL's function definition to DEFINITION, and record that in `load-history'.
static Lisp_Object define_function(Lisp_Object symbol, Lisp_Object definition)
{
    fset(symbol, definition);
    if (initialized)
        current_load_list = cons(symbol, current_load_list);
    return definition;
}

// (symbol-plist SYMBOL)
// Return SYMBOL's property list.
Lisp_Object symbol_plist(Lisp_Object symbol)
{
    check_symbol(symbol);
    return as_symbol(symbol).plist;
}

// (setplist SYMBOL PLIST)
// Make PLIST the property list of SYMBOL.
// Return PLIST.
static Lisp_Object setplist(Lisp_Object symbol, Lisp_Object plist)
{
    check_symbol(symbol);
    return as_symbol(symbol).plist = plist;
}

// (symbol-name SYMBOL)
// Return SYMBOL's name, a string that must not be modified.
static Lisp_Object symbol_name(Lisp_Object symbol)
{
    check_symbol(symbol);
    return make_pointer(as_symbol(symbol).name, lisp_tag::string);
}

// ---- Start-up

constinit primitive symbol_primitives[] = {
    {"intern", intern, required(1)},
    {"intern-soft", intern_soft, required(1)},
    {"unintern", unintern, required(1)},
    {"mapatoms", mapatoms, required(1)},
    {"apropos-internal", apropos_internal, required(1)},
    {"indirect-function", indirect_function},
    {"fboundp", fboundp},
    {"symbol-function", symbol_function},
    {"fmakunbound", fmakunbound},
    {"fset", fset},
    {"define-function", define_function},
    {"symbol-plist", symbol_plist},
    {"setplist", setplist},
    {"symbol-name", symbol_name},
};

constinit forwarded_variable symbol_variables[] = {
    // The symbol table that `intern' and the reader use.
    {"obarray", obarray},
};

static constinit symbol_value_forward unbound_marker_record{};

void early_setup_symbols()
{
    // nil and the unbound marker must exist before any other symbol is created.
    unbound_marker_record = {
        {&symbol_value_forward::type.type}, {}, value_kind::unbound, nullptr, nullptr};
    unbound_marker = to_lisp(&unbound_marker_record);
    Lisp_Object name = pure_symbol_name_string("nil", 3, true);
    nil = make_symbol(name);
    as_string(name).plist = nil;
    as_symbol(nil).value = as_symbol(nil).plist = nil;

    standard_obarray = obarray = new_vector_filled(standard_obarray_size, box_int(0));
    register_static_root(&standard_obarray);
    as_vector(obarray).contents[obarray_hash("nil", 3) % standard_obarray_size] = nil;

    define_symbol_global(&t, "t");
    as_symbol(t).value = t;
    quit_flag = nil;
}

void register_symbols_symbols()
{
    define_symbol_globals(symbols);
    define_primitives(symbol_primitives);
    define_variable_primitives();
}

void register_variables_symbols()
{
    define_forwarded_variables(symbol_variables);
}
