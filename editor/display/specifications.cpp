// Adds, reads, removes and copies the specifications that a specifier has for each locale.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "display/specifier_locales.hpp"

// ---- Instantiator lists

// Whether PAIR has all tags of TAG_SET and, with EXACT, no others. Both lists of tags are sorted.
static bool is_selected(Lisp_Object pair, Lisp_Object tag_set, bool exact)
{
    Lisp_Object tags = car_of(pair);
    for (; is_cons(tag_set); tag_set = cdr_of(tag_set), tags = cdr_of(tags)) {
        while (!exact && is_cons(tags) && car_of(tags) != car_of(tag_set))
            tags = cdr_of(tags);
        if (!is_cons(tags) || car_of(tags) != car_of(tag_set))
            return false;
    }
    return !exact || tags == nil;
}

static Lisp_Object selected_pairs(Lisp_Object inst_list, Lisp_Object tag_set, bool exact)
{
    Lisp_Object selected = nil;
    for (; is_cons(inst_list); inst_list = cdr_of(inst_list))
        if (is_selected(car_of(inst_list), tag_set, exact))
            selected = cons(car_of(inst_list), selected);
    return nreverse(selected);
}

static bool remove_selected_pairs(Lisp_Object* inst_list, Lisp_Object tag_set, bool exact)
{
    bool removed = false;
    while (is_cons(*inst_list))
        if (is_selected(car_of(*inst_list), tag_set, exact)) {
            *inst_list = cdr_of(*inst_list);
            removed = true;
        } else {
            inst_list = &cdr_of(*inst_list);
        }
    return removed;
}

// Replace each pair (nil . INSTANTIATOR), which has no tags, by INSTANTIATOR. Then return the list or,
// if it has just one element, that element.
static Lisp_Object short_inst_list(Lisp_Object inst_list)
{
    for (Lisp_Object rest = inst_list; is_cons(rest); rest = cdr_of(rest))
        if (car_of(car_of(rest)) == nil)
            car_of(rest) = cdr_of(car_of(rest));
    bool single = is_cons(inst_list) && cdr_of(inst_list) == nil && car_of(inst_list) != nil;
    return single ? car_of(inst_list) : inst_list;
}

// ---- Locales

Lisp_Object* locale_instantiators(specifier* s, Lisp_Object locale)
{
    locale_type type = type_of_locale(locale);
    if (type == locale_type::global)
        return &s->global_inst_list;
    Lisp_Object entry = assq_unchecked(locale, locale_alist(s, type));
    return entry == nil ? nullptr : &cdr_of(entry);
}

void remove_dead_locales(Lisp_Object* alist)
{
    while (is_cons(*alist))
        if (!is_valid_locale(car_of(car_of(*alist))))
            *alist = cdr_of(*alist);
        else
            alist = &cdr_of(*alist);
}

// Return a new list of the locales of TYPE that have specifications. `global' is returned
// even if it has none.
static Lisp_Object locales_of_type(specifier* s, locale_type type)
{
    if (type == locale_type::global)
        return list_of_one(shared.global);
    remove_dead_locales(&locale_alist(s, type));
    Lisp_Object locales = nil;
    for (Lisp_Object rest = locale_alist(s, type); is_cons(rest); rest = cdr_of(rest))
        locales = cons(car_of(car_of(rest)), locales);
    return nreverse(locales);
}

// Call FUNCTION(LOCALE, TYPE) for each element of LOCALES. If the element is a type, LOCALE is nil.
// For `all', call FUNCTION once for each type.
template <class Function> static void for_each_named_locale(Lisp_Object locales, Function function)
{
    locales = resolve_locale_list_arg(locales);
    gc_protect guard(locales);
    for (; is_cons(locales); locales = cdr_of(locales)) {
        Lisp_Object locale = car_of(locales);
        locale_type type;
        if (locale == shared.all) {
            for (locale_type each : local_types)
                function(nil, each);
            function(shared.global, locale_type::global);
        } else if (locale != shared.global && is_locale_type(locale, &type)) {
            function(nil, type);
        } else {
            function(locale, type_of_locale(locale));
        }
    }
}

static void notify_change(Lisp_Object x, Lisp_Object locale)
{
    if (auto after_change = as<specifier>(x)->type_methods->specifier_type_after_change)
        after_change(x, locale);
}

// ---- Removing

static void remove_from_locale(Lisp_Object x, Lisp_Object locale, Lisp_Object tag_set, bool exact)
{
    specifier* s = as<specifier>(x);
    Lisp_Object* inst_list = locale_instantiators(s, locale);
    if (!inst_list)
        return;
    bool removed = remove_selected_pairs(inst_list, tag_set, exact);
    if (*inst_list == nil && locale != shared.global) {
        Lisp_Object& alist = locale_alist(s, type_of_locale(locale));
        alist = remassq_unchecked(locale, alist);
    }
    if (removed)
        notify_change(x, locale);
}

static void remove_from_type(Lisp_Object x, locale_type type, Lisp_Object tag_set, bool exact)
{
    Lisp_Object locales = locales_of_type(as<specifier>(x), type);
    gc_protect guard(locales);
    for (; is_cons(locales); locales = cdr_of(locales))
        remove_from_locale(x, car_of(locales), tag_set, exact);
}

// (remove-specifier SPECIFIER &optional LOCALE TAG-SET EXACT-P)
// Remove specifications from SPECIFIER.
// LOCALE is a locale, a type of locales or a list of them; nil and `all' mean
// all locales. Only instantiators that have all tags of TAG-SET are removed;
// with EXACT-P non-nil, only those that have exactly these tags.
Lisp_Object remove_specifier(Lisp_Object x, Lisp_Object locale, Lisp_Object tag_set,
                             Lisp_Object exact_p)
{
    specifier_argument(x);
    tag_set = resolve_tag_set_arg(tag_set);
    bool exact = exact_p != nil;
    gc_protect guard(x, tag_set);
    for_each_named_locale(locale, [&](Lisp_Object locale, locale_type type) {
        if (locale == nil)
            remove_from_type(x, type, tag_set, exact);
        else
            remove_from_locale(x, locale, tag_set, exact);
    });
    recompute_cached_specifier_everywhere(x);
    return nil;
}

// ---- Adding

Lisp_Object prepare_inst_list_for_add(Lisp_Object x, Lisp_Object locale, Lisp_Object inst_list)
{
    auto going_to_add = as<specifier>(x)->type_methods->specifier_type_going_to_add;
    Lisp_Object prepared = nil, instantiator = nil;
    gc_protect guard(inst_list, prepared, instantiator);
    for (; is_cons(inst_list); inst_list = cdr_of(inst_list)) {
        Lisp_Object tag_set = car_of(car_of(inst_list));
        instantiator = copy_tree(cdr_of(car_of(inst_list)), t);
        Lisp_Object pairs = going_to_add ? going_to_add(x, locale, tag_set, instantiator) : t;
        if (pairs == t)
            pairs = list_of_one(cons(tag_set, instantiator));
        for (Lisp_Object rest = pairs; is_cons(rest); rest = cdr_of(rest))
            car_of(car_of(rest)) = canonical_tag_set(car_of(car_of(rest)));
        prepared = nconc_two(pairs, prepared);
    }
    return nreverse(prepared);
}

static Lisp_Object* make_locale_instantiators(specifier* s, Lisp_Object locale)
{
    if (Lisp_Object* inst_list = locale_instantiators(s, locale))
        return inst_list;
    Lisp_Object entry = list_of_one(locale);
    Lisp_Object& alist = locale_alist(s, type_of_locale(locale));
    alist = cons(entry, alist);
    return &cdr_of(entry);
}

static void add_specification(Lisp_Object x, Lisp_Object locale, Lisp_Object inst_list,
                              how_to_add how)
{
    Lisp_Object added = prepare_inst_list_for_add(x, locale, inst_list);
    gc_protect guard(x, locale, added);
    if (how == how_to_add::remove_locale_type)
        remove_from_type(x, type_of_locale(locale), nil, false);
    if (how == how_to_add::remove_all) {
        for (locale_type type : local_types)
            remove_from_type(x, type, nil, false);
        remove_from_type(x, locale_type::global, nil, false);
    }

    Lisp_Object* place = make_locale_instantiators(as<specifier>(x), locale);
    if (how == how_to_add::remove_tag_set_prepend || how == how_to_add::remove_tag_set_append)
        for (Lisp_Object rest = added; is_cons(rest); rest = cdr_of(rest))
            remove_selected_pairs(place, car_of(car_of(rest)), true);
    if (how == how_to_add::remove_locale)
        *place = nil;
    if (how == how_to_add::append || how == how_to_add::remove_tag_set_append)
        *place = nconc_two(*place, added);
    else
        *place = nconc_two(added, *place);
    notify_change(x, locale);
}

// (add-spec-to-specifier SPECIFIER INSTANTIATOR &optional LOCALE TAG-SET HOW-TO-ADD)
// Add a specification to SPECIFIER: in LOCALE, its value comes from INSTANTIATOR.
// LOCALE is `global', the default, or a device, frame, window or buffer. TAG-SET
// is a tag or a list of tags: only devices that match all of them use the
// value. HOW-TO-ADD says what happens to other specifications:
//   `prepend', `append'      keep them; put this one before or after those of the same locale
//   `remove-tag-set-prepend' (the default), `remove-tag-set-append'
//                            the same, but remove those with the same tags
//   `remove-locale'          remove those of the same locale
//   `remove-locale-type'     remove those of all locales of the same type
//   `remove-all'             remove all
Lisp_Object add_spec_to_specifier(Lisp_Object x, Lisp_Object instantiator, Lisp_Object locale,
                                  Lisp_Object tag_set, Lisp_Object how)
{
    specifier* s = specifier_argument(x);
    if (locale == nil)
        locale = shared.global;
    if (!is_valid_locale(locale))
        signal_error_with_object("Invalid specifier locale", locale);
    check_instantiator(*s->type_methods, instantiator);
    tag_set = resolve_tag_set_arg(tag_set);
    how_to_add code = how_to_add_code(how);
    add_specification(x, locale, list_of_one(cons(tag_set, instantiator)), code);
    recompute_cached_specifier_everywhere(x);
    return nil;
}

// (add-spec-list-to-specifier SPECIFIER SPEC-LIST &optional HOW-TO-ADD)
// Add all specifications in SPEC-LIST to SPECIFIER.
// SPEC-LIST has elements (LOCALE (TAG-SET . INSTANTIATOR)...). HOW-TO-ADD is
// as for `add-spec-to-specifier'.
static Lisp_Object add_spec_list_to_specifier(Lisp_Object x, Lisp_Object spec_list, Lisp_Object how)
{
    check_spec_list(*specifier_argument(x)->type_methods, spec_list);
    how_to_add code = how_to_add_code(how);
    gc_protect guard(spec_list);
    for (; is_cons(spec_list); spec_list = cdr_of(spec_list))
        add_specification(x, car_of(car_of(spec_list)), cdr_of(car_of(spec_list)), code);
    recompute_cached_specifier_everywhere(x);
    return nil;
}

// ---- Reading

// Return SPECS with (LOCALE . PAIRS) at its front, if TAG_SET and EXACT select any pairs of LOCALE.
static Lisp_Object add_selected(specifier* s, Lisp_Object locale, Lisp_Object tag_set, bool exact,
                                Lisp_Object specs)
{
    Lisp_Object* inst_list = locale_instantiators(s, locale);
    Lisp_Object pairs = inst_list ? selected_pairs(*inst_list, tag_set, exact) : nil;
    return pairs == nil ? specs : cons(cons(locale, copy_tree(pairs, t)), specs);
}

// (specifier-spec-list SPECIFIER &optional LOCALE TAG-SET EXACT-P)
// Return the specifications of SPECIFIER: ((LOCALE (TAG-SET . INSTANTIATOR) ...) ...).
// The other arguments select specifications, as for `remove-specifier'.
static Lisp_Object specifier_spec_list(Lisp_Object x, Lisp_Object locale, Lisp_Object tag_set,
                                       Lisp_Object exact_p)
{
    specifier* s = specifier_argument(x);
    tag_set = resolve_tag_set_arg(tag_set);
    Lisp_Object specs = nil;
    gc_protect guard(tag_set, specs);
    for_each_named_locale(locale, [&](Lisp_Object locale, locale_type type) {
        Lisp_Object locales = locale == nil ? locales_of_type(s, type) : list_of_one(locale);
        for (; is_cons(locales); locales = cdr_of(locales))
            specs = add_selected(s, car_of(locales), tag_set, exact_p != nil, specs);
    });
    return nreverse(specs);
}

// (specifier-specs SPECIFIER &optional LOCALE TAG-SET EXACT-P)
// Return the specifications of SPECIFIER, like `specifier-spec-list'.
// But if LOCALE is a single locale, return only a list of its instantiators or,
// if there is just one, that instantiator. An instantiator with tags is
// returned as (TAG-SET . INSTANTIATOR).
Lisp_Object specifier_specs(Lisp_Object x, Lisp_Object locale, Lisp_Object tag_set,
                            Lisp_Object exact_p)
{
    specifier* s = specifier_argument(x);
    Lisp_Object single = is_cons(locale) && cdr_of(locale) == nil ? car_of(locale) : locale;
    if (!is_valid_locale(single))
        return specifier_spec_list(x, locale, tag_set, exact_p);
    tag_set = resolve_tag_set_arg(tag_set);
    Lisp_Object* inst_list = locale_instantiators(s, single);
    if (!inst_list)
        return nil;
    return short_inst_list(copy_tree(selected_pairs(*inst_list, tag_set, exact_p != nil), t));
}

bool some_instantiator(Lisp_Object x, bool (*predicate)(Lisp_Object, Lisp_Object),
                       Lisp_Object argument)
{
    specifier* s = as<specifier>(x);
    auto one_of = [&](Lisp_Object inst_list) {
        for (; is_cons(inst_list); inst_list = cdr_of(inst_list))
            if (predicate(cdr_of(car_of(inst_list)), argument))
                return true;
        return false;
    };
    if (one_of(s->global_inst_list))
        return true;
    for (locale_type type : local_types)
        for (Lisp_Object rest = locale_alist(s, type); is_cons(rest); rest = cdr_of(rest))
            if (one_of(cdr_of(car_of(rest))))
                return true;
    return false;
}

// ---- Copying

// (copy-specifier SPECIFIER &optional DEST LOCALE TAG-SET EXACT-P HOW-TO-ADD)
// Copy specifications of SPECIFIER to DEST, a specifier of the same type, and return DEST.
// If DEST is nil, make a new specifier. LOCALE, TAG-SET and EXACT-P select what
// to copy, as for `remove-specifier'. HOW-TO-ADD says what happens to the old
// specifications of DEST, as for `add-spec-to-specifier'. If HOW-TO-ADD is nil,
// copying a single locale removes the old specifications of that locale, and
// copying a type of locales removes those of all locales of that type. If LOCALE
// is nil, all types are copied.
Lisp_Object copy_specifier(Lisp_Object x, Lisp_Object destination, Lisp_Object locale,
                           Lisp_Object tag_set, Lisp_Object exact_p, Lisp_Object how)
{
    specifier* s = specifier_argument(x);
    if (destination == nil)
        destination = new_specifier(*s->type_methods);
    else if (specifier_argument(destination)->type_methods != s->type_methods)
        signal_error_formatted("Specifiers not of same type");
    how_to_add code = how == nil ? how_to_add::remove_locale : how_to_add_code(how);
    tag_set = resolve_tag_set_arg(tag_set);
    bool exact = exact_p != nil;
    gc_protect guard(x, destination, tag_set);

    for_each_named_locale(locale, [&](Lisp_Object locale, locale_type type) {
        // Read everything before writing: the source may also be the destination.
        Lisp_Object specs = nil;
        Lisp_Object locales = locale == nil ? locales_of_type(s, type) : list_of_one(locale);
        for (; is_cons(locales); locales = cdr_of(locales)) {
            Lisp_Object* inst_list = locale_instantiators(s, car_of(locales));
            Lisp_Object pairs = inst_list ? selected_pairs(*inst_list, tag_set, exact) : nil;
            specs = cons(cons(car_of(locales), pairs), specs);
        }
        specs = nreverse(specs);
        gc_protect guard(specs);
        if (locale == nil && how == nil && specs != nil)
            remove_from_type(destination, type, nil, false);
        for (; is_cons(specs); specs = cdr_of(specs))
            add_specification(destination, car_of(car_of(specs)), cdr_of(car_of(specs)), code);
    });
    recompute_cached_specifier_everywhere(destination);
    return destination;
}

constinit primitive specification_primitives[] = {
    {"add-spec-to-specifier", add_spec_to_specifier, required(2)},
    {"add-spec-list-to-specifier", add_spec_list_to_specifier, required(2)},
    {"specifier-spec-list", specifier_spec_list, required(1)},
    {"specifier-specs", specifier_specs, required(1)},
    {"remove-specifier", remove_specifier, required(1)},
    {"copy-specifier", copy_specifier, required(1)},
};

void define_specification_primitives()
{
    define_primitives(specification_primitives);
}
