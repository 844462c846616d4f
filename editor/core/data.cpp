// Type predicates, conses, arrays, the parts of primitives and compiled functions, and 32-bit words.

#include "core/data.hpp"

#include "core/allocate.hpp"
#include "core/lists.hpp"
#include "core/pure_space.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "text/marker.hpp"

static constinit struct {
    symbol_global cons{"cons"}, keyword{"keyword"}, quote{"quote"}, lambda{"lambda"},
        signal{"signal"}, top_level{"top-level"}, ignore{"ignore"}, cdr{"cdr"},
        interactive{"interactive"};
} symbols;

// ---- Predicates

// (eq OBJECT1 OBJECT2)
// Return t if the two arguments are the same object.
static Lisp_Object eq(Lisp_Object a, Lisp_Object b)
{
    return box_bool(a == b);
}

// (null OBJECT)
// Return t if OBJECT is nil.
static Lisp_Object null(Lisp_Object x)
{
    return box_bool(x == nil);
}

// (consp OBJECT)
// Return t if OBJECT is a cons cell.
static Lisp_Object consp(Lisp_Object x)
{
    return box_bool(is_cons(x));
}

// (atom OBJECT)
// Return t if OBJECT is not a cons cell.
static Lisp_Object atom(Lisp_Object x)
{
    return box_bool(!is_cons(x));
}

// (listp OBJECT)
// Return t if OBJECT is a list: a cons cell or nil.
static Lisp_Object listp(Lisp_Object x)
{
    return box_bool(is_list(x));
}

// (nlistp OBJECT)
// Return t if OBJECT is not a list.
static Lisp_Object nlistp(Lisp_Object x)
{
    return box_bool(!is_list(x));
}

// (symbolp OBJECT)
// Return t if OBJECT is a symbol.
static Lisp_Object symbolp(Lisp_Object x)
{
    return box_bool(is_symbol(x));
}

// (keywordp OBJECT)
// Return t if OBJECT is a symbol whose name begins with a colon.
static Lisp_Object keywordp(Lisp_Object x)
{
    return box_bool(is_symbol(x) && symbol_name_of(x).data[0] == ':');
}

// (vectorp OBJECT)
// Return t if OBJECT is a vector.
static Lisp_Object vectorp(Lisp_Object x)
{
    return box_bool(is_vector(x));
}

// (bit-vector-p OBJECT)
// Return t if OBJECT is a bit vector.
static Lisp_Object bit_vector_p(Lisp_Object x)
{
    return box_bool(is<lisp_bit_vector>(x));
}

// (stringp OBJECT)
// Return t if OBJECT is a string.
static Lisp_Object stringp(Lisp_Object x)
{
    return box_bool(is_string(x));
}

static bool is_array(Lisp_Object x)
{
    return is_string(x) || is_vector(x) || is<lisp_bit_vector>(x);
}

// (arrayp OBJECT)
// Return t if OBJECT is a string, a vector or a bit vector.
static Lisp_Object arrayp(Lisp_Object x)
{
    return box_bool(is_array(x));
}

// (sequencep OBJECT)
// Return t if OBJECT is a list or an array.
static Lisp_Object sequencep(Lisp_Object x)
{
    return box_bool(is_list(x) || is_array(x));
}

// (markerp OBJECT)
// Return t if OBJECT is a marker.
static Lisp_Object markerp(Lisp_Object x)
{
    return box_bool(is_marker(x));
}

// (subrp OBJECT)
// Return t if OBJECT is a built-in function.
static Lisp_Object subrp(Lisp_Object x)
{
    return box_bool(is<subr>(x));
}

// (compiled-function-p OBJECT)
// Return t if OBJECT is a compiled function.
static Lisp_Object compiled_function_p(Lisp_Object x)
{
    return box_bool(is<compiled_function>(x));
}

// (integerp OBJECT)
// Return t if OBJECT is an integer.
static Lisp_Object integerp(Lisp_Object x)
{
    return box_bool(is_integer(x));
}

// (characterp OBJECT)
// Return t if OBJECT is a character. Every integer counts as one.
static Lisp_Object characterp(Lisp_Object x)
{
    return box_bool(is_integer(x));
}

// (char-or-string-p OBJECT)
// Return t if OBJECT is a character or a string.
static Lisp_Object char_or_string_p(Lisp_Object x)
{
    return box_bool(is_integer(x) || is_string(x));
}

// (integer-or-marker-p OBJECT)
// Return t if OBJECT is an integer or a marker.
static Lisp_Object integer_or_marker_p(Lisp_Object x)
{
    return box_bool(is_integer(x) || is_marker(x));
}

// (natnump OBJECT)
// Return t if OBJECT is an integer that is not negative.
static Lisp_Object natnump(Lisp_Object x)
{
    return box_bool(is_integer(x) && unbox_int(x) >= 0);
}

// (bitp OBJECT)
// Return t if OBJECT is 0 or 1.
static Lisp_Object bitp(Lisp_Object x)
{
    return box_bool(x == box_int(0) || x == box_int(1));
}

// (floatp OBJECT)
// Return t if OBJECT is a floating-point number.
static Lisp_Object floatp(Lisp_Object x)
{
    return box_bool(is_float(x));
}

// (numberp OBJECT)
// Return t if OBJECT is an integer or a floating-point number.
static Lisp_Object numberp(Lisp_Object x)
{
    return box_bool(is_integer(x) || is_float(x));
}

// (number-or-marker-p OBJECT)
// Return t if OBJECT is a number or a marker.
static Lisp_Object number_or_marker_p(Lisp_Object x)
{
    return box_bool(is_integer(x) || is_float(x) || is_marker(x));
}

// (type-of OBJECT)
// Return a symbol that names the type of OBJECT.
static Lisp_Object type_of(Lisp_Object x)
{
    switch (x.tag()) {
    case lisp_tag::integer:
        return shared.integer;
    case lisp_tag::cons:
        return symbols.cons;
    case lisp_tag::string:
        return shared.string;
    case lisp_tag::vector:
        return shared.vector;
    default:
        return intern_zstring(x.address<record_head>()->type->type_name);
    }
}

// ---- Conses

Lisp_Object replacement_for_non_list(Lisp_Object x)
{
    while (!is_list(x))
        x = signal_wrong_type_continuable(predicates.listp, x);
    return x;
}

// (car LIST)
// Return the first element of LIST, or nil if LIST is nil.
Lisp_Object car_of_non_cons(Lisp_Object x)
{
    x = checked_list(x);
    return x == nil ? nil : car_of(x);
}

// (cdr LIST)
// Return LIST without its first element, or nil if LIST is nil.
Lisp_Object cdr_of_non_cons(Lisp_Object x)
{
    x = checked_list(x);
    return x == nil ? nil : cdr_of(x);
}

static Lisp_Object car_primitive(Lisp_Object x)
{
    return car(x);
}
static Lisp_Object cdr_primitive(Lisp_Object x)
{
    return cdr(x);
}

// (car-safe OBJECT)
// Return the car of OBJECT if it is a cons cell, else nil.
static Lisp_Object car_safe(Lisp_Object x)
{
    return is_cons(x) ? car_of(x) : nil;
}

// (cdr-safe OBJECT)
// Return the cdr of OBJECT if it is a cons cell, else nil.
static Lisp_Object cdr_safe(Lisp_Object x)
{
    return is_cons(x) ? cdr_of(x) : nil;
}

static Lisp_Object modifiable_cons(Lisp_Object cell)
{
    while (!is_cons(cell))
        cell = signal_wrong_type_continuable(predicates.consp, cell);
    if (is_pure_object(cell))
        signal_read_only_object();
    return cell;
}

// (setcar CELL NEWCAR)
// Make NEWCAR the car of CELL.
// Return NEWCAR.
Lisp_Object setcar(Lisp_Object cell, Lisp_Object value)
{
    return car_of(modifiable_cons(cell)) = value;
}

// (setcdr CELL NEWCDR)
// Make NEWCDR the cdr of CELL.
// Return NEWCDR.
Lisp_Object setcdr(Lisp_Object cell, Lisp_Object value)
{
    return cdr_of(modifiable_cons(cell)) = value;
}

// ---- Arrays

static int array_length(Lisp_Object array)
{
    return is_vector(array)   ? as_vector(array).size
           : is_string(array) ? as_string(array).size
                              : as<lisp_bit_vector>(array)->size;
}

static int array_index(Lisp_Object index)
{
    while (!is_integer(index))
        index = signal_wrong_type_continuable(predicates.integerp, index);
    return unbox_int(index);
}

// (aref ARRAY INDEX)
// Return the element of ARRAY at INDEX. The first element has index 0.
Lisp_Object aref(Lisp_Object array, Lisp_Object index)
{
    int i = array_index(index);
    for (;;) {
        if (is_array(array)) {
            if (i < 0 || i >= array_length(array))
                signal_args_out_of_range(array, box_int(i));
            if (is_vector(array))
                return as_vector(array).contents[i];
            if (is_string(array))
                return box_char((unsigned char)as_string(array).data[i]);
            return box_int(as<lisp_bit_vector>(array)->get(i));
        }
        if (is<compiled_function>(array))
            return elt(array, box_int(i));
        array = signal_wrong_type_continuable(predicates.arrayp, array);
    }
}

static void check_below_length(Lisp_Object array, int i)
{
    if (i >= array_length(array))
        signal_args_out_of_range(array, box_int(i));
}

// (aset ARRAY INDEX NEWVALUE)
// Make NEWVALUE the element of ARRAY at INDEX.
// Return NEWVALUE.
Lisp_Object aset(Lisp_Object array, Lisp_Object index, Lisp_Object value)
{
    int i = array_index(index);
    while (!is_array(array))
        array = signal_wrong_type_continuable(predicates.arrayp, array);
    if (i < 0)
        signal_args_out_of_range(array, box_int(i));
    if (is_pure_object(array))
        signal_read_only_object();
    if (is_vector(array)) {
        check_below_length(array, i);
        as_vector(array).contents[i] = value;
    } else if (is_string(array)) {
        while (!is_integer(value))
            value = signal_wrong_type_continuable(predicates.characterp, value);
        check_below_length(array, i);
        as_string(array).data[i] = char(unbox_int(value));
        bump_string_modified_tick(array);
    } else {
        check_below_length(array, i);
        if (bitp(value) == nil)
            signal_wrong_type(predicates.bitp, value);
        as<lisp_bit_vector>(array)->set(i, unbox_int(value));
    }
    return value;
}

// ---- Primitives as objects

static const subr& subr_argument(Lisp_Object x)
{
    if (!is<subr>(x))
        signal_wrong_type(predicates.subrp, x);
    return *as<subr>(x);
}

// (subr-min-args SUBR)
// Return the minimum number of arguments of the built-in function SUBR.
Lisp_Object subr_min_args(Lisp_Object x)
{
    return box_int(subr_argument(x).min_args);
}

// (subr-max-args SUBR)
// Return the maximum number of arguments of SUBR, or nil if there is no limit.
Lisp_Object subr_max_args(Lisp_Object x)
{
    int maximum = subr_argument(x).max_args;
    return maximum < 0 ? nil : box_int(maximum);
}

// ---- Compiled functions
//
// `doc_and_interactive' is (DOCUMENTATION INTERACTIVE-SPECIFICATION . DOMAIN) for functions that
// have all three, a pair for those that have two, and the value itself for those that have one.

Lisp_Object compiled_function_doc_string(const compiled_function* f)
{
    if (!f->flags.documentationp)
        return nil;
    bool alone = !f->flags.interactivep && !f->flags.domainp;
    return alone ? f->doc_and_interactive : car(f->doc_and_interactive);
}

Lisp_Object compiled_function_interactive_spec(const compiled_function* f)
{
    lisp_assert(f->flags.interactivep);
    Lisp_Object rest =
        f->flags.documentationp ? cdr(f->doc_and_interactive) : f->doc_and_interactive;
    return f->flags.domainp ? car(rest) : rest;
}

Lisp_Object compiled_function_domain(const compiled_function* f)
{
    if (!f->flags.domainp)
        return nil;
    Lisp_Object rest = f->doc_and_interactive;
    if (f->flags.documentationp)
        rest = cdr(rest);
    return f->flags.interactivep ? cdr(rest) : rest;
}

void set_compiled_function_doc_string(compiled_function* f, Lisp_Object documentation)
{
    lisp_assert(f->flags.documentationp);
    lisp_assert(is_integer(documentation) || is_string(documentation));
    if (f->flags.interactivep || f->flags.domainp)
        car_of(f->doc_and_interactive) = documentation;
    else
        f->doc_and_interactive = documentation;
}

static const compiled_function* compiled_argument(Lisp_Object x)
{
    if (!is<compiled_function>(x))
        signal_wrong_type(predicates.compiled_function_p, x);
    return as<compiled_function>(x);
}

// (compiled-function-instructions FUNCTION)
// Return the byte codes of the compiled function FUNCTION.
static Lisp_Object compiled_function_instructions(Lisp_Object f)
{
    return compiled_argument(f)->instructions;
}

// (compiled-function-constants FUNCTION)
// Return the constants vector of the compiled function FUNCTION.
static Lisp_Object compiled_function_constants(Lisp_Object f)
{
    return compiled_argument(f)->constants;
}

// (compiled-function-stack-depth FUNCTION)
// Return the stack depth that the compiled function FUNCTION needs.
static Lisp_Object compiled_function_stack_depth(Lisp_Object f)
{
    return box_int(compiled_argument(f)->stack_depth);
}

// (compiled-function-arglist FUNCTION)
// Return the argument list of the compiled function FUNCTION.
static Lisp_Object compiled_function_arglist(Lisp_Object f)
{
    return compiled_argument(f)->arglist;
}

// (compiled-function-interactive FUNCTION)
// Return (interactive SPEC) for the compiled function FUNCTION, or nil if it is not a command.
static Lisp_Object compiled_function_interactive(Lisp_Object f)
{
    const compiled_function* record = compiled_argument(f);
    return record->flags.interactivep
               ? list_of_two(symbols.interactive, compiled_function_interactive_spec(record))
               : nil;
}

// (compiled-function-doc-string FUNCTION)
// Return the documentation of the compiled function FUNCTION, or nil.
// It is a string, an offset in the documentation file, or (FILE . POSITION).
static Lisp_Object compiled_function_doc_string_of(Lisp_Object f)
{
    return compiled_function_doc_string(compiled_argument(f));
}

// (compiled-function-annotation FUNCTION)
// Return the symbol that FUNCTION was defined for, or the name of its file, or nil.
// FUNCTION is a compiled function.
static Lisp_Object compiled_function_annotation_of(Lisp_Object f)
{
    return compiled_argument(f)->annotation;
}

// (compiled-function-domain FUNCTION)
// Return the domain of the compiled function FUNCTION, or nil.
static Lisp_Object compiled_function_domain_of(Lisp_Object f)
{
    return compiled_function_domain(compiled_argument(f));
}

// ---- 32-bit words in Lisp data

Lisp_Object word_to_cons(uint32_t value)
{
    return cons(box_int(value >> 16), box_int(value & 0xffff));
}

uint32_t cons_to_word(Lisp_Object x)
{
    if (is_integer(x))
        return uint32_t(unbox_int(x));
    while (!is_cons(x))
        x = signal_wrong_type_continuable(predicates.consp, x);
    Lisp_Object high = car_of(x), low = cdr_of(x);
    if (is_cons(low))
        low = car_of(low);
    check_integer(high);
    check_integer(low);
    return uint32_t(unbox_int(high)) << 16 | (uint32_t(unbox_int(low)) & 0xffff);
}

constinit primitive data_primitives[] = {
    {"wrong-type-argument", signal_wrong_type_continuable},
    {"eq", eq},
    {"null", null},
    {"consp", consp},
    {"atom", atom},
    {"listp", listp},
    {"nlistp", nlistp},
    {"symbolp", symbolp},
    {"keywordp", keywordp},
    {"vectorp", vectorp},
    {"bit-vector-p", bit_vector_p},
    {"stringp", stringp},
    {"arrayp", arrayp},
    {"sequencep", sequencep},
    {"markerp", markerp},
    {"subrp", subrp},
    {"compiled-function-p", compiled_function_p},
    {"integerp", integerp},
    {"characterp", characterp},
    {"char-or-string-p", char_or_string_p},
    {"integer-or-marker-p", integer_or_marker_p},
    {"natnump", natnump},
    {"bitp", bitp},
    {"floatp", floatp},
    {"numberp", numberp},
    {"number-or-marker-p", number_or_marker_p},
    {"type-of", type_of},
    {"car", car_primitive},
    {"cdr", cdr_primitive},
    {"car-safe", car_safe},
    {"cdr-safe", cdr_safe},
    {"setcar", setcar},
    {"setcdr", setcdr},
    {"aref", aref},
    {"aset", aset},
    {"subr-min-args", subr_min_args},
    {"subr-max-args", subr_max_args},
    {"compiled-function-instructions", compiled_function_instructions},
    {"compiled-function-constants", compiled_function_constants},
    {"compiled-function-stack-depth", compiled_function_stack_depth},
    {"compiled-function-arglist", compiled_function_arglist},
    {"compiled-function-interactive", compiled_function_interactive},
    {"compiled-function-doc-string", compiled_function_doc_string_of},
    {"compiled-function-annotation", compiled_function_annotation_of},
    {"compiled-function-domain", compiled_function_domain_of},
};

void register_symbols_data()
{
    define_symbol_globals(predicates);
    define_symbol_globals(symbols);
    define_primitives(data_primitives);
    define_arithmetic_primitives();
    define_weak_list_primitives();
}
