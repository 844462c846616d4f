// Finds the value of a specifier in a window, frame or device. It tries the specifications for the
// buffer, the window, the frame and the device, then the global ones, and then the fallback.

#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "display/frame.hpp"
#include "display/specifier_locales.hpp"
#include "lisp/suspension.hpp"

constexpr int maximum_inheritance = 20; // levels of values that refer to other values

static constinit struct {
    symbol_global inhibit_quit{"inhibit-quit"};
} symbols;

device* domain_device(Lisp_Object domain)
{
    if (is<window>(domain))
        domain = as<window>(domain)->owner_frame;
    if (is<frame>(domain))
        domain = as<frame>(domain)->owner_device;
    lisp_assert(is<device>(domain));
    return as<device>(domain);
}

struct instance_request {
    Lisp_Object specifier, matchspec, domain;
    errb_mode errb;
    bool no_quit;
    int depth;
};

static Lisp_Object instantiate_from_inst_list(const instance_request& r, Lisp_Object inst_list)
{
    if (inst_list == nil)
        return unbound_marker;
    Lisp_Object device = to_lisp(domain_device(r.domain));
    auto instantiate = as<specifier>(r.specifier)->type_methods->specifier_type_instantiate;
    int depth = binding_depth();
    if (r.no_quit && instantiate)
        bind_dynamically(symbols.inhibit_quit, t);
    Lisp_Object instance = unbound_marker;
    gc_protect guard(inst_list);
    for (; is_cons(inst_list) && instance == unbound_marker; inst_list = cdr_of(inst_list)) {
        Lisp_Object tag_set = car_of(car_of(inst_list)), instantiator = cdr_of(car_of(inst_list));
        if (!device_matches_tag_set(device, tag_set))
            continue;
        if (!instantiate)
            instance = instantiator;
        else
            instance = call_suppressing_errors(unbound_marker, shared.specifier, r.errb, [&] {
                return instantiate(r.specifier, r.matchspec, r.domain, instantiator, r.depth);
            });
    }
    return unwind_to_depth(depth, instance);
}

static Lisp_Object instantiate_from_locales(const instance_request& r)
{
    Lisp_Object locales[] = {nil, nil, nil, to_lisp(domain_device(r.domain)), shared.global};
    if (is<window>(r.domain)) {
        locales[0] = as<window>(r.domain)->shown_buffer;
        locales[1] = r.domain;
        locales[2] = as<window>(r.domain)->owner_frame;
    } else if (is<frame>(r.domain)) {
        locales[2] = r.domain;
    }
    specifier* s = as<specifier>(r.specifier);
    for (Lisp_Object locale : locales) {
        if (locale == nil || locale == t) // t: the window has no buffer yet
            continue;
        if (const Lisp_Object* inst_list = locale_instantiators(s, locale)) {
            Lisp_Object instance = instantiate_from_inst_list(r, *inst_list);
            if (instance != unbound_marker)
                return instance;
        }
    }
    return unbound_marker;
}

Lisp_Object instantiate_specifier(Lisp_Object x, Lisp_Object matchspec, Lisp_Object domain,
                                  errb_mode errb, bool no_quit, bool no_fallback, int depth)
{
    instance_request r{x, matchspec, domain, errb, no_quit, depth + 1};
    gc_protect guard(r.specifier, r.matchspec, r.domain);
    bool looped = r.depth > maximum_inheritance;
    if (looped) {
        signal_error_formatted_per_behavior(shared.specifier, errb,
                                            "Apparent loop in specifier inheritance");
        // Try the fallback next, but give up if it loops too.
        if (r.depth > maximum_inheritance + 1)
            return unbound_marker;
    }
    for (;;) {
        if (!looped) {
            Lisp_Object instance = instantiate_from_locales(r);
            if (instance != unbound_marker)
                return instance;
        }
        looped = false;
        Lisp_Object fallback = as<specifier>(r.specifier)->fallback_value;
        if (no_fallback || fallback == nil)
            return unbound_marker;
        if (!is<specifier>(fallback))
            return instantiate_from_inst_list(r, fallback);
        r.specifier = fallback;
    }
}

static Lisp_Object value_or_default(Lisp_Object instance, Lisp_Object default_value)
{
    return instance == unbound_marker ? default_value : instance;
}

// (specifier-instance SPECIFIER &optional DOMAIN DEFAULT NO-FALLBACK)
// Return the value of SPECIFIER in DOMAIN, a window, frame or device.
// DOMAIN is by default the selected window. If there is no value, return
// DEFAULT. With NO-FALLBACK non-nil, ignore the fallback of the specifier.
static Lisp_Object specifier_instance(Lisp_Object x, Lisp_Object domain, Lisp_Object default_value,
                                      Lisp_Object no_fallback)
{
    specifier_argument(x);
    return value_or_default(instantiate_specifier(x, unbound_marker, resolve_domain_arg(domain),
                                                  errb_mode::signal, false, no_fallback != nil, 0),
                            default_value);
}

// (specifier-matching-instance SPECIFIER MATCHSPEC &optional DOMAIN DEFAULT NO-FALLBACK)
// Return the value of SPECIFIER in DOMAIN that matches MATCHSPEC.
// The meaning of MATCHSPEC depends on the type of the specifier. The other
// arguments are as for `specifier-instance'.
static Lisp_Object specifier_matching_instance(Lisp_Object x, Lisp_Object matchspec,
                                               Lisp_Object domain, Lisp_Object default_value,
                                               Lisp_Object no_fallback)
{
    check_matchspec(*specifier_argument(x)->type_methods, matchspec);
    return value_or_default(instantiate_specifier(x, matchspec, resolve_domain_arg(domain),
                                                  errb_mode::signal, false, no_fallback != nil, 0),
                            default_value);
}

static Lisp_Object instance_from_inst_list(Lisp_Object x, Lisp_Object matchspec, Lisp_Object domain,
                                           Lisp_Object inst_list, Lisp_Object default_value)
{
    if (!is_valid_domain(domain))
        signal_error_with_object("Invalid specifier domain", domain);
    check_inst_list(*as<specifier>(x)->type_methods, inst_list);
    inst_list = prepare_inst_list_for_add(x, domain, inst_list);
    gc_protect guard(inst_list);
    return value_or_default(
        instantiate_from_inst_list({x, matchspec, domain, errb_mode::signal, false, 0}, inst_list),
        default_value);
}

// (specifier-instance-from-inst-list SPECIFIER DOMAIN INST-LIST &optional DEFAULT)
// Return the value of SPECIFIER in DOMAIN as if INST-LIST were its only specifications.
// If there is no value, return DEFAULT.
static Lisp_Object specifier_instance_from_inst_list(Lisp_Object x, Lisp_Object domain,
                                                     Lisp_Object inst_list,
                                                     Lisp_Object default_value)
{
    specifier_argument(x);
    return instance_from_inst_list(x, unbound_marker, domain, inst_list, default_value);
}

// (specifier-matching-instance-from-inst-list SPECIFIER MATCHSPEC DOMAIN INST-LIST &optional
// DEFAULT)
// Return the value matching MATCHSPEC that SPECIFIER would have in DOMAIN with INST-LIST.
// See `specifier-instance-from-inst-list' and `specifier-matching-instance'.
static Lisp_Object specifier_matching_instance_from_inst_list(Lisp_Object x, Lisp_Object matchspec,
                                                              Lisp_Object domain,
                                                              Lisp_Object inst_list,
                                                              Lisp_Object default_value)
{
    check_matchspec(*specifier_argument(x)->type_methods, matchspec);
    return instance_from_inst_list(x, matchspec, domain, inst_list, default_value);
}

constinit primitive instancing_primitives[] = {
    {"specifier-instance", specifier_instance, required(1)},
    {"specifier-matching-instance", specifier_matching_instance, required(2)},
    {"specifier-instance-from-inst-list", specifier_instance_from_inst_list, required(3)},
    {"specifier-matching-instance-from-inst-list", specifier_matching_instance_from_inst_list,
     required(4)},
};

void define_instancing_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(instancing_primitives);
}
