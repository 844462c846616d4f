// Tags, which restrict specifications to some devices. The console types and the device classes
// (`color', `grayscale' and `mono') are tags, and Lisp can define others.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/specifier_locales.hpp"
#include "lisp/calls.hpp"

#include <algorithm>
#include <string_view>
#include <vector>

static Lisp_Object user_tags; // ((TAG . PREDICATE) ...), the newest first

static constinit struct {
    symbol_global grayscale{"grayscale"}, mono{"mono"}, devicep{"devicep"},
        device_live_p{"device-live-p"}, lambda{"lambda"}, quote{"quote"},
        console_type{"console-type"}, device_class{"device-class"};
} symbols;

static bool is_device_class(Lisp_Object x)
{
    return x == shared.color || x == symbols.grayscale || x == symbols.mono;
}

static bool is_built_in_tag(Lisp_Object x)
{
    return is_symbol(x) && (valid_console_type_p(x) || is_device_class(x));
}

static bool is_valid_tag(Lisp_Object x)
{
    return is_built_in_tag(x) || assq_unchecked(x, user_tags) != nil;
}

bool tag_set_valid_p(Lisp_Object tag_set)
{
    Lisp_Object rest = tag_set;
    int count = is_list(tag_set) ? unbox_int(safe_length(tag_set)) : 0;
    for (; count > 0 && is_valid_tag(car_of(rest)); --count, rest = cdr_of(rest))
        quit_check();
    return rest == nil;
}

// (valid-specifier-tag-p OBJECT)
// Return t if OBJECT is a tag: a symbol that names a class of devices.
static Lisp_Object valid_specifier_tag_p(Lisp_Object object)
{
    return box_bool(is_valid_tag(object));
}

// (valid-specifier-tag-set-p OBJECT)
// Return t if OBJECT is a tag set: a list of tags.
static Lisp_Object valid_specifier_tag_set_p(Lisp_Object object)
{
    return box_bool(tag_set_valid_p(object));
}

// ---- Tag sets

Lisp_Object canonical_tag_set(Lisp_Object tag_set)
{
    if (tag_set == nil || cdr_of(tag_set) == nil)
        return tag_set;
    std::vector<Lisp_Object> tags;
    for (Lisp_Object rest = tag_set; is_cons(rest); rest = cdr_of(rest))
        tags.push_back(car_of(rest));
    auto name = [](Lisp_Object tag) {
        const lisp_string& text = *as_symbol(tag).name;
        return std::string_view(text.data, size_t(text.size));
    };
    std::stable_sort(tags.begin(), tags.end(),
                     [&](Lisp_Object a, Lisp_Object b) { return name(a) < name(b); });
    tags.erase(std::unique(tags.begin(), tags.end()), tags.end());
    return list(int(tags.size()), tags.data());
}

Lisp_Object resolve_tag_set_arg(Lisp_Object tag_set)
{
    if (tag_set != nil && is_valid_tag(tag_set))
        tag_set = list_of_one(tag_set);
    if (!tag_set_valid_p(tag_set))
        signal_error_with_object("Invalid specifier tag-set", tag_set);
    return canonical_tag_set(tag_set);
}

static void check_tag_set(Lisp_Object tag_set)
{
    if (!tag_set_valid_p(tag_set))
        signal_error_with_object("Invalid tag set", tag_set);
}

// (canonicalize-tag-set TAG-SET)
// Return the canonical form of TAG-SET: sorted by name, without duplicates.
static Lisp_Object canonicalize_tag_set(Lisp_Object tag_set)
{
    check_tag_set(tag_set);
    return canonical_tag_set(tag_set);
}

// ---- Devices

bool device_matches_tag_set(Lisp_Object x, Lisp_Object tag_set)
{
    const device* d = as<device>(x);
    for (; is_cons(tag_set); tag_set = cdr_of(tag_set)) {
        Lisp_Object tag = car_of(tag_set);
        if (tag == d->ops->console_type_symbol || tag == d->device_class)
            continue;
        Lisp_Object match = assq_unchecked(tag, d->tag_matches);
        if (match == nil || cdr_of(match) == nil)
            return false;
    }
    return true;
}

static Lisp_Object tag_holds_on(device* d, Lisp_Object predicate)
{
    return box_bool(predicate == nil || call_lisp(predicate, to_lisp(d)) != nil);
}

void compute_device_tag_matches(device* d)
{
    Lisp_Object tags = user_tags, match = d->tag_matches = copy_alist(tags);
    gc_protect guard(tags, match);
    // First, let all tags apply. If a predicate signals an error, the second loop ends there, and the
    // remaining tags still apply.
    for (Lisp_Object rest = match; is_cons(rest); rest = cdr_of(rest))
        cdr_of(car_of(rest)) = t;
    for (; is_cons(match); match = cdr_of(match), tags = cdr_of(tags))
        cdr_of(car_of(match)) = tag_holds_on(d, cdr_of(car_of(tags)));
}

// (device-matches-specifier-tag-set-p DEVICE TAG-SET)
// Return t if all tags of TAG-SET apply to DEVICE.
static Lisp_Object device_matches_specifier_tag_set_p(Lisp_Object x, Lisp_Object tag_set)
{
    if (!is<device>(x))
        signal_wrong_type(symbols.devicep, x);
    if (!as<device>(x)->live())
        signal_wrong_type(symbols.device_live_p, x);
    check_tag_set(tag_set);
    return box_bool(device_matches_tag_set(x, tag_set));
}

// Return a copy of the list of devices, because predicates may change it.
static Lisp_Object all_devices()
{
    Lisp_Object devices = nil;
    for_each_device([&](device* d) { devices = cons(to_lisp(d), devices); });
    return nreverse(devices);
}

static void recompute_tag(Lisp_Object tag, Lisp_Object predicate)
{
    Lisp_Object devices = all_devices();
    gc_protect guard(devices);
    for (; is_cons(devices); devices = cdr_of(devices)) {
        device* d = as<device>(car_of(devices));
        Lisp_Object match = assq_unchecked(tag, d->tag_matches);
        if (match != nil) // otherwise the device is new, and its tags are not computed yet
            cdr_of(match) = tag_holds_on(d, predicate);
    }
}

// (define-specifier-tag TAG &optional PREDICATE)
// Define the symbol TAG as a tag for specifications.
// It applies to the devices for which the function PREDICATE returns non-nil, or
// to all devices if PREDICATE is nil. Defining TAG again can replace its
// predicate, but not add or remove one.
static Lisp_Object define_specifier_tag(Lisp_Object tag, Lisp_Object predicate)
{
    check_symbol(tag);
    if (is_built_in_tag(tag))
        signal_error_with_object("Cannot redefine built-in specifier tags", tag);
    if (tag == nil || tag == t || tag == shared.all || tag == shared.global)
        signal_error_with_object("Cannot define nil, t, 'all, or 'global", tag);
    Lisp_Object known = assq_unchecked(tag, user_tags);
    if (known == nil) {
        user_tags = cons(cons(tag, predicate), user_tags);
        for_each_device([&](device* d) { d->tag_matches = cons(cons(tag, t), d->tag_matches); });
        recompute_tag(tag, predicate);
    } else if (cdr_of(known) != nil && predicate != nil) {
        cdr_of(known) = predicate;
        recompute_tag(tag, predicate);
    }
    return nil;
}

// (device-matching-specifier-tag-list &optional DEVICE)
// Return a list of the tags that apply to DEVICE, by default the selected one.
static Lisp_Object device_matching_specifier_tag_list(Lisp_Object x)
{
    const device* d = resolve_device_arg(x);
    Lisp_Object tags = nil;
    for (Lisp_Object rest = d->tag_matches; is_cons(rest); rest = cdr_of(rest))
        if (cdr_of(car_of(rest)) != nil)
            tags = cons(car_of(car_of(rest)), tags);
    return prepend_two(d->ops->console_type_symbol, d->device_class, nreverse(tags));
}

// (specifier-tag-list)
// Return a list of all tags.
static Lisp_Object specifier_tag_list()
{
    Lisp_Object tags = nil;
    for (Lisp_Object rest = user_tags; is_cons(rest); rest = cdr_of(rest))
        tags = cons(car_of(car_of(rest)), tags);
    Lisp_Object classes = list_of_three(shared.color, symbols.grayscale, symbols.mono);
    return nconc_two(copy_sequence(console_type_list()), nconc_two(classes, nreverse(tags)));
}

// (specifier-tag-predicate TAG)
// Return the function that tests whether TAG applies to a device, or nil if it applies to all.
static Lisp_Object specifier_tag_predicate(Lisp_Object tag)
{
    check_symbol(tag);
    if (is_built_in_tag(tag)) {
        Lisp_Object function = is_device_class(tag) ? symbols.device_class : symbols.console_type;
        Lisp_Object body = list_of_three(shared.eq, list_of_two(symbols.quote, tag),
                                         list_of_two(function, shared.device));
        return list_of_three(symbols.lambda, list_of_one(shared.device), body);
    }
    Lisp_Object known = assq_unchecked(tag, user_tags);
    if (known == nil)
        signal_error_with_object("Invalid specifier tag", tag);
    return cdr_of(known);
}

constinit primitive tag_primitives[] = {
    {"valid-specifier-tag-p", valid_specifier_tag_p},
    {"valid-specifier-tag-set-p", valid_specifier_tag_set_p},
    {"canonicalize-tag-set", canonicalize_tag_set},
    {"device-matches-specifier-tag-set-p", device_matches_specifier_tag_set_p},
    {"define-specifier-tag", define_specifier_tag, required(1)},
    {"device-matching-specifier-tag-list", device_matching_specifier_tag_list, required(0)},
    {"specifier-tag-list", specifier_tag_list},
    {"specifier-tag-predicate", specifier_tag_predicate},
};

void define_tag_primitives()
{
    define_symbol_globals(symbols);
    user_tags = nil;
    register_static_root(&user_tags);
    define_primitives(tag_primitives);
}
