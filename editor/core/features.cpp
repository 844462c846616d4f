// Features: names for what loaded files and native modules provide.

#include "core/features.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/loader.hpp"

#include <cstdlib>

static Lisp_Object features;

static constinit struct {
    symbol_global provide{"provide"}, require{"require"}, load{"load"};
} symbols;

// (featurep FEATURE)
// Return t if FEATURE has been provided.
static Lisp_Object featurep(Lisp_Object feature)
{
    check_symbol(feature);
    return box_bool(memq(feature, features) != nil);
}

static void note_in_load_list(Lisp_Object kind, Lisp_Object feature)
{
    if (initialized)
        current_load_list = cons(cons(kind, feature), current_load_list);
}

// (provide FEATURE)
// Record that FEATURE is available.
// Return FEATURE.
Lisp_Object provide(Lisp_Object feature)
{
    check_symbol(feature);
    if (autoload_undo_list != nil)
        autoload_undo_list = cons(cons(features, nil), autoload_undo_list);
    if (memq(feature, features) == nil)
        features = cons(feature, features);
    note_in_load_list(symbols.provide, feature);
    return feature;
}

// (require FEATURE &optional FILENAME)
// Load FILENAME (default: the file named like FEATURE) unless FEATURE is provided already.
// Return FEATURE. If loading fails, or does not provide FEATURE, functions that
// the file has redefined get their old definitions back.
static Lisp_Object require(Lisp_Object feature, Lisp_Object file)
{
    check_symbol(feature);
    note_in_load_list(symbols.require, feature);
    if (memq(feature, features) != nil)
        return feature;
    gc_protect guard(feature);
    int depth = binding_depth();
    begin_undoable_load();
    if (file == nil)
        file = make_pointer(as_symbol(feature).name, lisp_tag::string);
    call_lisp(symbols.load, file, nil, t, nil);
    if (memq(feature, features) == nil)
        signal_error_formatted("Required feature %s was not provided",
                               symbol_name_of(feature).data);
    autoload_undo_list = t; // keep the definitions
    return unwind_to_depth(depth, feature);
}

// (load-average)
// Return the system's load averages over 1, 5 and 15 minutes, each multiplied by 100.
static Lisp_Object load_average()
{
    double averages[3];
    int count = getloadavg(averages, 3);
    if (count < 0)
        signal_error_formatted("could not get load-average; check permissions.");
    Lisp_Object result = nil;
    while (count > 0)
        result = cons(box_int(int(averages[--count] * 100.0)), result);
    return result;
}

constinit primitive feature_primitives[] = {
    {"featurep", featurep},
    {"provide", provide},
    {"require", require, required(1)},
    {"load-average", load_average},
};

constinit forwarded_variable feature_variables[] = {
    // The provided features, the latest first.
    {"features", features},
};

void define_feature_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(feature_primitives);
}

void register_variables_fns()
{
    features = nil;
    define_forwarded_variables(feature_variables);
}
