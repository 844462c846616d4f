// Specifiers and their types: creation, checks of arguments, and removal of dead locales. The
// specifications are in specifications.cpp.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/dynarr.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/specifier_locales.hpp"
#include "display/specifier_owner.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/printer.hpp"
#include "lisp/suspension.hpp"
#include "text/buffer.hpp"

static constinit Dynarr<specifier_type_methods*> specifier_types;

// The newest specifier. Each one refers to the next older one in chain_next. The garbage collector
// removes unused specifiers from this chain.
static Lisp_Object all_specifiers;

static constinit struct {
    symbol_global specifierp{"specifierp"}, print_string_length{"print-string-length"},
        print_length{"print-length"}, inhibit_quit{"inhibit-quit"}, prepend{"prepend"},
        append{"append"}, remove_tag_set_prepend{"remove-tag-set-prepend"},
        remove_tag_set_append{"remove-tag-set-append"}, remove_locale{"remove-locale"},
        remove_locale_type{"remove-locale-type"}, remove_all{"remove-all"}, fallback{"fallback"};
} symbols;

// ---- The record type

static Lisp_Object mark_specifier(Lisp_Object x, mark_function mark)
{
    specifier* s = as<specifier>(x);
    mark(s->global_inst_list);
    mark(s->device_locale_alist);
    mark(s->frame_locale_alist);
    mark(s->window_locale_list);
    mark(s->buffer_locale_alist);
    for (int i = 0; i < s->type_methods->specifier_type_extra_data_size; ++i)
        mark(s->type_data[i]);
    return s->fallback_value;
}

static void finalize_specifier(void* record, bool for_disksave)
{
    specifier* s = static_cast<specifier*>(record);
    if (!for_disksave && s->cache_slots) {
        checked_free(s->cache_slots);
        s->cache_slots = nullptr;
    }
}

static int specifier_size(const void* record)
{
    const specifier* s = static_cast<const specifier*>(record);
    return int(sizeof(specifier) +
               s->type_methods->specifier_type_extra_data_size * sizeof(Lisp_Object));
}

static void print_specifier(Lisp_Object x, Lisp_Object target, bool)
{
    specifier* s = as<specifier>(x);
    const char* type = s->type_methods->specifier_type_name;
    refuse_to_print_readably(std::string(type) + "-specifier", s);
    int depth = binding_depth();
    bind_dynamically(symbols.print_string_length, box_int(100));
    bind_dynamically(symbols.print_length, box_int(5));
    print_c_text("#<", target);
    print_c_text(type, target);
    print_c_text("-specifier global=", target);
    Lisp_Object specs = specifier_specs(x, shared.global, nil, nil);
    if (specs == nil)
        print_c_text("<unspecified>", target);
    else
        print_object(specs, target, true);
    if (s->fallback_value != nil) {
        print_c_text(" fallback=", target);
        print_object(s->fallback_value, target, true);
    }
    print_end_with_id(s, target);
    unwind_to_depth(depth);
}

static bool specifiers_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    specifier *first = as<specifier>(a), *second = as<specifier>(b);
    if (first->type_methods != second->type_methods)
        return false;
    int bindings = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t);
    bool same = equal_recursive(first->global_inst_list, second->global_inst_list, depth + 1);
    for (locale_type type : local_types)
        same = same &&
               equal_recursive(locale_alist(first, type), locale_alist(second, type), depth + 1);
    unwind_to_depth(bindings);
    return same;
}

static uint32_t hash_specifier(Lisp_Object x, int depth)
{
    specifier* s = as<specifier>(x);
    uint32_t hash = s->type_methods->specifier_type_symbol.word;
    for (Lisp_Object part : {s->global_inst_list, s->frame_locale_alist, s->buffer_locale_alist})
        hash = hash * 65599 + hash_object_for_equal(part, depth + 1);
    return hash;
}

constinit record_type_pair specifier::type{{.type_name = "specifier",
                                            .mark_method = mark_specifier,
                                            .print_method = print_specifier,
                                            .finalize_method = finalize_specifier,
                                            .equal_method = specifiers_equal,
                                            .hash_method = hash_specifier,
                                            .size_method = specifier_size}};

// ---- Types

void register_specifier_type(specifier_type_methods* methods)
{
    define_symbol_global(&methods->specifier_type_symbol, methods->specifier_type_name);
    specifier_types.append(methods);
}

static const specifier_type_methods* find_specifier_type(Lisp_Object symbol)
{
    for (const specifier_type_methods* type : specifier_types)
        if (type->specifier_type_symbol == symbol)
            return type;
    return nullptr;
}

const specifier_type_methods& specifier_type_argument(Lisp_Object symbol)
{
    const specifier_type_methods* type = find_specifier_type(symbol);
    if (!type)
        signal_error_with_object("Invalid specifier type", symbol);
    return *type;
}

// (valid-specifier-type-p SYMBOL)
// Return t if SYMBOL is the name of a specifier type.
static Lisp_Object valid_specifier_type_p(Lisp_Object symbol)
{
    return box_bool(find_specifier_type(symbol));
}

// (specifier-type-list)
// Return a list of the names of the specifier types.
static Lisp_Object specifier_type_list()
{
    Lisp_Object types = nil;
    for (const specifier_type_methods* type : specifier_types)
        types = cons(type->specifier_type_symbol, types);
    return types;
}

static void validate_boolean(Lisp_Object instantiator)
{
    if (instantiator != t && instantiator != nil)
        signal_error_with_object("Must be t or nil", instantiator);
}

static constinit specifier_type_methods generic_type{
    .specifier_type_name = "generic",
    .specifier_type_extra_data_size = owner_data_size,
    .specifier_type_after_change = notify_specifier_owner},
    integer_type{.specifier_type_name = "integer", .specifier_type_validate = check_integer},
    natnum_type{.specifier_type_name = "natnum", .specifier_type_validate = check_natnum},
    boolean_type{.specifier_type_name = "boolean",
                 .specifier_type_extra_data_size = owner_data_size,
                 .specifier_type_validate = validate_boolean,
                 .specifier_type_after_change = notify_specifier_owner};

// ---- Making specifiers

Lisp_Object new_specifier(const specifier_type_methods& methods)
{
    int extra = methods.specifier_type_extra_data_size;
    auto* s = reinterpret_cast<specifier*>(
        new_lcrecord(sizeof(specifier) + size_t(extra) * sizeof(Lisp_Object), specifier::type));
    s->type_methods = &methods;
    s->global_inst_list = s->device_locale_alist = s->frame_locale_alist = nil;
    s->buffer_locale_alist = s->fallback_value = nil;
    s->cache_slots = nullptr;
    for (int i = 0; i < extra; ++i)
        s->type_data[i] = nil;
    s->window_locale_list = new_weak_list(weak_list_kind::key_assoc);
    s->chain_next = all_specifiers;
    return all_specifiers = to_lisp(s);
}

// (make-specifier TYPE)
// Return a new specifier of type TYPE, without specifications.
// See `specifier-type-list' for the types.
Lisp_Object make_specifier(Lisp_Object type)
{
    return new_specifier(specifier_type_argument(type));
}

void set_specifier_fallback(Lisp_Object x, Lisp_Object fallback)
{
    specifier* s = as<specifier>(x);
    if (is<specifier>(fallback))
        lisp_assert(as<specifier>(fallback)->type_methods == s->type_methods);
    else
        check_inst_list(*s->type_methods, fallback);
    s->fallback_value = fallback;
    if (s->type_methods->specifier_type_after_change)
        s->type_methods->specifier_type_after_change(x, symbols.fallback);
    recompute_cached_specifier_everywhere(x);
}

Lisp_Object make_specifier_with_fallback(Lisp_Object type, Lisp_Object value)
{
    Lisp_Object specifier = make_specifier(type);
    set_specifier_fallback(specifier, list_of_one(cons(nil, value)));
    return specifier;
}

specifier* specifier_argument(Lisp_Object x)
{
    if (!is<specifier>(x))
        signal_wrong_type(symbols.specifierp, x);
    return as<specifier>(x);
}

// (specifierp OBJECT)
// Return t if OBJECT is a specifier: a display property whose value depends on where it is shown.
static Lisp_Object specifierp(Lisp_Object object)
{
    return box_bool(is<specifier>(object));
}

// (specifier-type SPECIFIER)
// Return the symbol that names the type of SPECIFIER.
static Lisp_Object specifier_type(Lisp_Object x)
{
    return specifier_argument(x)->type_methods->specifier_type_symbol;
}

// (specifier-fallback SPECIFIER)
// Return the fallback of SPECIFIER: another specifier, a copy of an instantiator list, or nil.
static Lisp_Object specifier_fallback(Lisp_Object x)
{
    return copy_tree(specifier_argument(x)->fallback_value, t);
}

// ---- Locales

bool is_valid_domain(Lisp_Object x)
{
    return (is<device>(x) && as<device>(x)->live()) || (is<frame>(x) && as<frame>(x)->live()) ||
           (is<window>(x) && as<window>(x)->live());
}

bool is_valid_locale(Lisp_Object x)
{
    // A deleted window is valid, because a window configuration can restore it.
    return x == shared.global || is<window>(x) || is_valid_domain(x) ||
           (is<buffer>(x) && as<buffer>(x)->live());
}

locale_type type_of_locale(Lisp_Object locale)
{
    if (locale == shared.global)
        return locale_type::global;
    return is<device>(locale)   ? locale_type::device
           : is<frame>(locale)  ? locale_type::frame
           : is<window>(locale) ? locale_type::window
                                : locale_type::buffer;
}

static Lisp_Object locale_type_symbol(locale_type type)
{
    const symbol_global* names[] = {&shared.global, &shared.device, &shared.frame, &shared.window,
                                    &shared.buffer};
    return *names[int(type)];
}

bool is_locale_type(Lisp_Object symbol, locale_type* type)
{
    for (locale_type each : {locale_type::global, locale_type::device, locale_type::frame,
                             locale_type::window, locale_type::buffer})
        if (locale_type_symbol(each) == symbol) {
            if (type)
                *type = each;
            return true;
        }
    return false;
}

// (valid-specifier-locale-p OBJECT)
// Return t if OBJECT is a locale, for which a specifier can have specifications.
// Locales are the symbol `global', devices, frames, windows and buffers.
static Lisp_Object valid_specifier_locale_p(Lisp_Object object)
{
    return box_bool(is_valid_locale(object));
}

// (valid-specifier-domain-p OBJECT)
// Return t if OBJECT is a domain, in which a specifier can have a value.
// Domains are devices, frames and windows.
static Lisp_Object valid_specifier_domain_p(Lisp_Object object)
{
    return box_bool(is_valid_domain(object));
}

// (valid-specifier-locale-type-p OBJECT)
// Return t if OBJECT is one of `global', `device', `frame', `window' and `buffer'.
static Lisp_Object valid_specifier_locale_type_p(Lisp_Object object)
{
    return box_bool(is_locale_type(object, nullptr));
}

// (specifier-locale-type-from-locale LOCALE)
// Return the type of LOCALE: `global', `device', `frame', `window' or `buffer'.
static Lisp_Object specifier_locale_type_from_locale(Lisp_Object locale)
{
    if (!is_valid_locale(locale))
        signal_error_with_object("Invalid specifier locale", locale);
    return locale_type_symbol(type_of_locale(locale));
}

Lisp_Object resolve_locale_list_arg(Lisp_Object locale)
{
    if (locale == nil)
        return list_of_one(shared.all);
    if (!is_cons(locale))
        locale = list_of_one(locale);
    Lisp_Object rest = locale;
    for (int count = unbox_int(safe_length(locale)); count > 0; --count, rest = cdr_of(rest)) {
        Lisp_Object each = car_of(rest);
        if (each != shared.all && !is_valid_locale(each) && !is_locale_type(each, nullptr))
            signal_error_with_object("Invalid specifier locale or locale type", each);
    }
    if (rest != nil)
        signal_error_with_object("Invalid list format", locale);
    return locale;
}

Lisp_Object resolve_domain_arg(Lisp_Object domain)
{
    if (domain == nil)
        domain = selected_window(nil);
    if (!is_valid_domain(domain))
        signal_error_with_object("Invalid specifier domain", domain);
    return domain;
}

how_to_add how_to_add_code(Lisp_Object flag)
{
    if (flag == nil)
        return how_to_add::remove_tag_set_prepend;
    const symbol_global* names[] = {&symbols.prepend,
                                    &symbols.append,
                                    &symbols.remove_tag_set_prepend,
                                    &symbols.remove_tag_set_append,
                                    &symbols.remove_locale,
                                    &symbols.remove_locale_type,
                                    &symbols.remove_all};
    for (int i = 0; i < int(std::size(names)); ++i)
        if (*names[i] == flag)
            return how_to_add(i);
    signal_error_with_object("Invalid `how-to-add' flag", flag);
}

errb_mode error_behavior_from_lisp(Lisp_Object no_error)
{
    return no_error == nil ? errb_mode::signal : no_error == t ? errb_mode::quiet : errb_mode::warn;
}

Lisp_Object error_behavior_to_lisp(errb_mode errb)
{
    return errb == errb_mode::signal ? nil : errb == errb_mode::quiet ? t : shared.warning;
}

// ---- Checking instantiators and lists of them

void check_instantiator(const specifier_type_methods& type, Lisp_Object instantiator)
{
    if (type.specifier_type_validate)
        type.specifier_type_validate(instantiator);
}

void check_inst_list(const specifier_type_methods& type, Lisp_Object inst_list)
{
    Lisp_Object rest = inst_list;
    int count = is_list(inst_list) ? unbox_int(safe_length(inst_list)) : 0;
    for (; count > 0 && is_cons(car_of(rest)); --count, rest = cdr_of(rest)) {
        Lisp_Object pair = car_of(rest);
        if (!tag_set_valid_p(car_of(pair)))
            signal_error_with_object("Invalid specifier tag", car_of(pair));
        check_instantiator(type, cdr_of(pair));
    }
    if (rest != nil)
        signal_error_with_object("Invalid instantiator list", inst_list);
}

void check_spec_list(const specifier_type_methods& type, Lisp_Object spec_list)
{
    Lisp_Object rest = spec_list;
    int count = is_list(spec_list) ? unbox_int(safe_length(spec_list)) : 0;
    for (; count > 0 && is_cons(car_of(rest)); --count, rest = cdr_of(rest)) {
        Lisp_Object spec = car_of(rest);
        if (!is_valid_locale(car_of(spec)))
            signal_error_with_object("Invalid specifier locale", car_of(spec));
        check_inst_list(type, cdr_of(spec));
    }
    if (rest != nil)
        signal_error_with_object("Invalid specification list", spec_list);
}

void check_matchspec(const specifier_type_methods& type, Lisp_Object matchspec)
{
    if (!type.specifier_type_validate_matchspec)
        signal_error_with_object("Matchspecs not allowed for this specifier type",
                                 type.specifier_type_symbol);
    type.specifier_type_validate_matchspec(matchspec);
}

using type_check = void (*)(const specifier_type_methods&, Lisp_Object);

template <type_check check> static Lisp_Object check_valid(Lisp_Object value, Lisp_Object type)
{
    check(specifier_type_argument(type), value);
    return t;
}

template <type_check check> static Lisp_Object valid_p(Lisp_Object value, Lisp_Object type)
{
    const specifier_type_methods& methods = specifier_type_argument(type);
    return call_suppressing_errors(nil, shared.specifier, errb_mode::quiet, [&] {
        check(methods, value);
        return t;
    });
}

// ---- Dead locales

void remove_buffer_specifications(Lisp_Object buffer)
{
    for (Lisp_Object x = all_specifiers; is<specifier>(x); x = as<specifier>(x)->chain_next)
        if (assq_unchecked(buffer, as<specifier>(x)->buffer_locale_alist) != nil)
            remove_specifier(x, buffer, nil, nil);
}

void remove_dead_specifier_locales()
{
    for (Lisp_Object x = all_specifiers; is<specifier>(x); x = as<specifier>(x)->chain_next)
        for (locale_type type : {locale_type::device, locale_type::frame, locale_type::buffer})
            remove_dead_locales(&locale_alist(as<specifier>(x), type));
}

void sweep_specifier_chain(bool (*is_marked)(Lisp_Object))
{
    Lisp_Object* link = &all_specifiers;
    while (is<specifier>(*link)) {
        Lisp_Object& next = as<specifier>(*link)->chain_next;
        if (is_marked(*link))
            link = &next;
        else
            *link = next;
    }
}

// ---- Start-up

constinit primitive specifier_primitives[] = {
    {"valid-specifier-type-p", valid_specifier_type_p},
    {"specifier-type-list", specifier_type_list},
    // (generic-specifier-p OBJECT)
    // Return t if OBJECT is a specifier of type `generic', whose values may be anything.
    {"generic-specifier-p", specifier_of_type_p<generic_type>},
    // (integer-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are integers.
    {"integer-specifier-p", specifier_of_type_p<integer_type>},
    // (natnum-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are non-negative integers.
    {"natnum-specifier-p", specifier_of_type_p<natnum_type>},
    // (boolean-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are t or nil.
    {"boolean-specifier-p", specifier_of_type_p<boolean_type>},
    {"make-specifier", make_specifier},
    {"specifierp", specifierp},
    {"specifier-type", specifier_type},
    {"specifier-fallback", specifier_fallback},
    {"valid-specifier-locale-p", valid_specifier_locale_p},
    {"valid-specifier-domain-p", valid_specifier_domain_p},
    {"valid-specifier-locale-type-p", valid_specifier_locale_type_p},
    {"specifier-locale-type-from-locale", specifier_locale_type_from_locale},
    // (check-valid-instantiator INSTANTIATOR TYPE)
    // Signal an error unless INSTANTIATOR is valid for specifiers of type TYPE.
    {"check-valid-instantiator", check_valid<check_instantiator>},
    // (valid-instantiator-p INSTANTIATOR TYPE)
    // Return t if INSTANTIATOR is valid for specifiers of type TYPE.
    {"valid-instantiator-p", valid_p<check_instantiator>},
    // (check-valid-inst-list INST-LIST TYPE)
    // Signal an error unless INST-LIST is an instantiator list for specifiers of type TYPE.
    // Such a list has elements (TAG-SET . INSTANTIATOR).
    {"check-valid-inst-list", check_valid<check_inst_list>},
    // (valid-inst-list-p INST-LIST TYPE)
    // Return t if INST-LIST is an instantiator list for specifiers of type TYPE.
    {"valid-inst-list-p", valid_p<check_inst_list>},
    // (check-valid-spec-list SPEC-LIST TYPE)
    // Signal an error unless SPEC-LIST is a specification list for specifiers of type TYPE.
    // Such a list has elements (LOCALE . INST-LIST).
    {"check-valid-spec-list", check_valid<check_spec_list>},
    // (valid-spec-list-p SPEC-LIST TYPE)
    // Return t if SPEC-LIST is a specification list for specifiers of type TYPE.
    {"valid-spec-list-p", valid_p<check_spec_list>},
    // (check-valid-specifier-matchspec MATCHSPEC TYPE)
    // Signal an error unless MATCHSPEC is valid for specifiers of type TYPE.
    {"check-valid-specifier-matchspec", check_valid<check_matchspec>},
    // (valid-specifier-matchspec-p MATCHSPEC TYPE)
    // Return t if MATCHSPEC is valid for specifiers of type TYPE.
    {"valid-specifier-matchspec-p", valid_p<check_matchspec>},
};

void register_symbols_specifier()
{
    all_specifiers = nil;
    define_symbol_globals(symbols);
    define_primitives(specifier_primitives);
    define_specification_primitives();
    define_instancing_primitives();
    define_specifier_cache_primitives();
    define_tag_primitives();
}

void register_specifier_types_specifier()
{
    for (specifier_type_methods* type : {&generic_type, &integer_type, &natnum_type, &boolean_type})
        register_specifier_type(type);
}
