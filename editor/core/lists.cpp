// Lists and sequences (lists.hpp), and random numbers.

#include "core/lists.hpp"

#include "core/allocate.hpp"
#include "core/equality.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/value_stack.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/positions.hpp"
#include "text/string_extents.hpp"

#include <algorithm>
#include <ctime>
#include <string>
#include <unistd.h>
#include <vector>

static constinit struct {
    symbol_global string_lessp{"string-lessp"}, identity{"identity"}, yes_or_no_p{"yes-or-no-p"},
        inhibit_quit{"inhibit-quit"};
} symbols;

void reject_compiled_function_sequence(const char* name, Lisp_Object object)
{
    if (is<compiled_function>(object))
        signal_error_formatted_with_object(
            object, "`%s' no longer works with compiled-function objects", name);
}

static bool is_bit_vector(Lisp_Object x)
{
    return is<lisp_bit_vector>(x);
}

// ---- Measuring and indexing

// (identity OBJECT)
// Return OBJECT.
static Lisp_Object identity(Lisp_Object x)
{
    return x;
}

// (length SEQUENCE)
// Return the number of elements of SEQUENCE: a list, string, vector or bit vector.
Lisp_Object length(Lisp_Object sequence)
{
    for (;;) {
        if (is_list(sequence)) {
            int count = 0;
            for (; sequence != nil; sequence = cdr(sequence), ++count)
                quit_check();
            return box_int(count);
        }
        if (is_string(sequence))
            return box_int(as_string(sequence).size);
        if (is_vector(sequence))
            return box_int(as_vector(sequence).size);
        if (is_bit_vector(sequence))
            return box_int(as<lisp_bit_vector>(sequence)->size);
        reject_compiled_function_sequence("length", sequence);
        sequence = signal_wrong_type_continuable(predicates.sequencep, sequence);
    }
}

// (safe-length LIST)
// Return the number of conses of LIST, which may be dotted; never signal an error.
// If LIST is circular, the result may be greater.
Lisp_Object safe_length(Lisp_Object list)
{
    int count = 0;
    for (Lisp_Object slow = list; is_cons(list); list = cdr_of(list)) {
        if (list == slow && count > 0)
            break;
        if (++count % 2 == 0)
            slow = cdr_of(slow);
    }
    return box_int(count);
}

// (nthcdr N LIST)
// Return LIST without its first N elements.
Lisp_Object nthcdr(Lisp_Object n, Lisp_Object list)
{
    check_integer(n);
    for (int i = unbox_int(n); i > 0 && list != nil; --i) {
        quit_check();
        list = cdr(list);
    }
    return list;
}

// (nth N LIST)
// Return element N of LIST, counting from 0.
// Past the end, return nil.
Lisp_Object nth(Lisp_Object n, Lisp_Object list)
{
    return car(nthcdr(n, list));
}

static Lisp_Object compiled_function_element(Lisp_Object function, int n)
{
    const compiled_function* f = as<compiled_function>(function);
    switch (n) {
    case 0:
        return f->arglist;
    case 1:
        return f->instructions;
    case 2:
        return f->constants;
    case 3:
        return box_int(f->stack_depth);
    case 4:
        return compiled_function_doc_string(f);
    case 5:
        if (f->flags.interactivep)
            return compiled_function_interactive_spec(f);
        break;
    case 6:
        return compiled_function_domain(f);
    }
    signal_args_out_of_range(function, box_int(n));
}

// (elt SEQUENCE N)
// Return element N of SEQUENCE, counting from 0.
Lisp_Object elt(Lisp_Object sequence, Lisp_Object n)
{
    while (!is_integer(n))
        n = signal_wrong_type_continuable(predicates.integerp, n);
    for (;;) {
        if (is_list(sequence)) {
            Lisp_Object tail = nthcdr(n, sequence);
            return is_cons(tail) ? car_of(tail) : nil;
        }
        if (is_string(sequence) || is_vector(sequence) || is_bit_vector(sequence))
            return aref(sequence, n);
        if (is<compiled_function>(sequence))
            return compiled_function_element(sequence, unbox_int(n));
        sequence = signal_wrong_type_continuable(predicates.sequencep, sequence);
    }
}

// ---- Strings

static const lisp_string& text_of(Lisp_Object x)
{
    if (is_symbol(x))
        return *as_symbol(x).name;
    check_string(x);
    return as_string(x);
}

// (string-equal STRING1 STRING2)
// Return t if the two strings have the same characters.
// Symbols count as their names.
Lisp_Object string_equal(Lisp_Object a, Lisp_Object b)
{
    const lisp_string &x = text_of(a), &y = text_of(b);
    return box_bool(x.size == y.size && std::memcmp(x.data, y.data, size_t(x.size)) == 0);
}

// (string-lessp STRING1 STRING2)
// Return t if STRING1 sorts before STRING2.
// Symbols count as their names.
Lisp_Object string_lessp(Lisp_Object a, Lisp_Object b)
{
    const lisp_string &x = text_of(a), &y = text_of(b);
    int order = std::memcmp(x.data, y.data, size_t(std::min(x.size, y.size)));
    return box_bool(order < 0 || (order == 0 && x.size < y.size));
}

// The place of a string's modification tick, or where to insert it.
static Lisp_Object* tick_place(Lisp_Object string)
{
    Lisp_Object* place = &as_string(string).plist;
    return is_cons(*place) && is_extent_info(car_of(*place)) ? &cdr_of(*place) : place;
}

void bump_string_modified_tick(Lisp_Object string)
{
    Lisp_Object* place = tick_place(string);
    if (is_cons(*place) && is_integer(car_of(*place)))
        car_of(*place) = box_int(unbox_int(car_of(*place)) + 1);
    else
        *place = cons(box_int(1), *place);
}

// (string-modified-tick STRING)
// Return a number that increases with each change of STRING's characters.
static Lisp_Object string_modified_tick(Lisp_Object string)
{
    check_string(string);
    Lisp_Object tick = *tick_place(string);
    return is_cons(tick) && is_integer(car_of(tick)) ? car_of(tick) : box_int(0);
}

// ---- Joining sequences

class sequence_reader {
    Lisp_Object sequence;
    int index = 0;
    bool in_list;

public:
    explicit sequence_reader(Lisp_Object sequence) : sequence(sequence), in_list(is_list(sequence))
    {
    }

    Lisp_Object next()
    {
        if (in_list) {
            Lisp_Object element = car(sequence);
            sequence = cdr(sequence);
            return element;
        }
        if (is_string(sequence))
            return box_char((unsigned char)as_string(sequence).data[index++]);
        if (is_vector(sequence))
            return as_vector(sequence).contents[index++];
        if (is_bit_vector(sequence))
            return box_int(as<lisp_bit_vector>(sequence)->get(index++));
        return compiled_function_element(sequence, index++);
    }
};

static int element_count(Lisp_Object sequence)
{
    if (is_string(sequence))
        return as_string(sequence).size;
    if (is<compiled_function>(sequence))
        return as<compiled_function>(sequence)->flags.interactivep ? 6 : 5;
    return unbox_int(length(sequence));
}

static Lisp_Object concatenated_sequence(Lisp_Object x)
{
    for (;;) {
        if (is_integer(x))
            return number_to_string(x);
        if (is_list(x) || is_string(x) || is_vector(x) || is_bit_vector(x) ||
            is<compiled_function>(x))
            return x;
        x = signal_wrong_type_continuable(predicates.sequencep, x);
    }
}

static Lisp_Object join_strings(int count, Lisp_Object* arguments, int total)
{
    Lisp_Object result = new_string_uninitialized(total);
    gc_protect guard(result);
    int at = 0;
    for (int i = 0; i < count; ++i) {
        Lisp_Object source = arguments[i];
        // An error handler may have made a list longer since TOTAL was computed.
        int size = std::min(element_count(source), total - at);
        if (is_string(source)) {
            std::memcpy(as_string(result).data + at, as_string(source).data, size_t(size));
        } else {
            sequence_reader reader(source);
            for (int j = 0; j < size; ++j) {
                Lisp_Object character = reader.next();
                while (!is_integer(character))
                    character = signal_wrong_type_continuable(predicates.characterp, character);
                as_string(result).data[at + j] = char(unbox_int(character));
            }
        }
        at += size;
    }
    at = 0;
    for (int i = 0; i < count; ++i) {
        int size = std::min(element_count(arguments[i]), total - at);
        if (is_string(arguments[i]))
            copy_substring_extents(result, arguments[i], at, 0, size);
        at += size;
    }
    return result;
}

static Lisp_Object join_into_list(int count, Lisp_Object* arguments, Lisp_Object tail)
{
    Lisp_Object head = nil;
    Lisp_Object* end = &head;
    gc_protect guard(head, tail);
    for (int i = 0; i < count; ++i) {
        sequence_reader reader(arguments[i]);
        for (int j = element_count(arguments[i]); j > 0; --j) {
            *end = cons(reader.next(), nil);
            end = &cdr_of(*end);
        }
    }
    *end = tail;
    return head;
}

// Calls STORE(index, element) for the first TOTAL elements. There may be more: an error handler may
// have made a list longer since TOTAL was computed.
template <class Store>
static void store_elements(int count, Lisp_Object* arguments, int total, Store store)
{
    int at = 0;
    for (int i = 0; i < count; ++i) {
        sequence_reader reader(arguments[i]);
        for (int j = element_count(arguments[i]); j > 0 && at < total; --j)
            store(at++, reader.next());
    }
}

Lisp_Object concat_into(int count, Lisp_Object* arguments, sequence_kind kind, bool last_is_tail)
{
    gc_protect_array guard(arguments, count);
    Lisp_Object tail = nil;
    if (last_is_tail && count > 0)
        tail = arguments[--count];
    int64_t total = 0;
    for (int i = 0; i < count; ++i) {
        arguments[i] = concatenated_sequence(arguments[i]);
        total += element_count(arguments[i]);
    }
    if (total > most_positive_integer)
        signal_memory_exhausted();

    switch (kind) {
    case sequence_kind::list:
        return join_into_list(count, arguments, tail);
    case sequence_kind::string:
        return join_strings(count, arguments, int(total));
    case sequence_kind::vector: {
        Lisp_Object result = new_vector_filled(int(total), nil);
        gc_protect result_guard(result);
        store_elements(count, arguments, int(total), [&](int i, Lisp_Object element) {
            as_vector(result).contents[i] = element;
        });
        return result;
    }
    case sequence_kind::bit_vector: {
        Lisp_Object result = new_bit_vector_filled(int(total), 0);
        gc_protect result_guard(result);
        store_elements(count, arguments, int(total), [&](int i, Lisp_Object element) {
            if (element != box_int(0) && element != box_int(1))
                signal_wrong_type(predicates.bitp, element);
            as<lisp_bit_vector>(result)->set(i, unbox_int(element));
        });
        return result;
    }
    }
    lisp_assert(!"unknown kind of sequence");
    return nil;
}

// (append &rest SEQUENCES)
// Return a list of the elements of all arguments.
// The last argument is not copied, but becomes the end of the list.
Lisp_Object append(int count, Lisp_Object* arguments)
{
    return concat_into(count, arguments, sequence_kind::list, true);
}

// (concat &rest SEQUENCES)
// Return a new string of the elements of all arguments.
Lisp_Object concat(int count, Lisp_Object* arguments)
{
    return concat_into(count, arguments, sequence_kind::string, false);
}

// (vconcat &rest SEQUENCES)
// Return a new vector of the elements of all arguments.
Lisp_Object vconcat(int count, Lisp_Object* arguments)
{
    return concat_into(count, arguments, sequence_kind::vector, false);
}

// (bvconcat &rest SEQUENCES)
// Return a new bit vector of the elements of all arguments.
static Lisp_Object bvconcat(int count, Lisp_Object* arguments)
{
    return concat_into(count, arguments, sequence_kind::bit_vector, false);
}

template <class... Sequence> static Lisp_Object join(sequence_kind kind, Sequence... sequence)
{
    Lisp_Object arguments[] = {sequence...};
    return concat_into(int(sizeof...(sequence)), arguments, kind, false);
}

Lisp_Object concat_two_strings(Lisp_Object a, Lisp_Object b)
{
    return join(sequence_kind::string, a, b);
}
Lisp_Object concat_three_strings(Lisp_Object a, Lisp_Object b, Lisp_Object c)
{
    return join(sequence_kind::string, a, b, c);
}
Lisp_Object vconcat_two(Lisp_Object a, Lisp_Object b)
{
    return join(sequence_kind::vector, a, b);
}
Lisp_Object vconcat_three(Lisp_Object a, Lisp_Object b, Lisp_Object c)
{
    return join(sequence_kind::vector, a, b, c);
}

// ---- Copying

static Lisp_Object copy_list(Lisp_Object list)
{
    Lisp_Object head = nil;
    Lisp_Object* end = &head;
    gc_protect guard(head, list);
    for (; is_cons(list); list = cdr_of(list)) {
        quit_check();
        *end = cons(car_of(list), nil);
        end = &cdr_of(*end);
    }
    *end = list;
    return head;
}

// (copy-sequence SEQUENCE)
// Return a copy of SEQUENCE; its elements are the same objects.
Lisp_Object copy_sequence(Lisp_Object sequence)
{
    for (;;) {
        if (is_list(sequence))
            return copy_list(sequence);
        if (is_string(sequence))
            return join(sequence_kind::string, sequence);
        if (is_vector(sequence))
            return join(sequence_kind::vector, sequence);
        if (is_bit_vector(sequence))
            return join(sequence_kind::bit_vector, sequence);
        reject_compiled_function_sequence("copy-sequence", sequence);
        sequence = signal_wrong_type_continuable(predicates.sequencep, sequence);
    }
}

// (copy-alist ALIST)
// Return a copy of ALIST and of its elements.
// Changing one alist does not affect the other.
Lisp_Object copy_alist(Lisp_Object alist)
{
    check_list(alist);
    Lisp_Object copy = join(sequence_kind::list, alist);
    for (Lisp_Object tail = copy; is_cons(tail); tail = cdr_of(tail))
        if (is_cons(car_of(tail)))
            car_of(tail) = cons(car_of(car_of(tail)), cdr_of(car_of(tail)));
    return copy;
}

// (copy-tree TREE &optional VECP)
// Return a copy of TREE in which every cons is copied; if VECP is non-nil, every vector too.
Lisp_Object copy_tree(Lisp_Object tree, Lisp_Object vecp)
{
    // The places in the copy that still refer to the original.
    std::vector<Lisp_Object*> places{&tree};
    gc_protect guard(tree);
    while (!places.empty()) {
        quit_check();
        Lisp_Object* place = places.back();
        places.pop_back();
        if (is_cons(*place)) {
            *place = copy_list(*place);
            for (Lisp_Object tail = *place; is_cons(tail); tail = cdr_of(tail)) {
                places.push_back(&car_of(tail));
                if (is_vector(cdr_of(tail)))
                    places.push_back(&cdr_of(tail));
            }
        } else if (is_vector(*place) && vecp != nil) {
            *place = copy_sequence(*place);
            lisp_vector& copy = as_vector(*place);
            for (int i = 0; i < copy.size; ++i)
                places.push_back(&copy.contents[i]);
        }
    }
    return tree;
}

// (substring STRING FROM &optional TO)
// Return the part of STRING from index FROM up to, not including, index TO.
// A negative index counts from the end; TO is by default the end of STRING.
Lisp_Object substring(Lisp_Object string, Lisp_Object from, Lisp_Object to)
{
    check_string(string);
    check_integer(from);
    int start, end;
    string_range_from_args(string, from, to, &start, &end,
                           position_nil_is_bound | position_negative_from_end);
    Lisp_Object result = string_from_bytes(as_string(string).data + start, end - start);
    copy_substring_extents(result, string, 0, start, end - start);
    return result;
}

// (subseq SEQUENCE START &optional END)
// Return a copy of the part of SEQUENCE from START up to, not including, END.
// Negative positions count from the end; END is by default the end of
// SEQUENCE.
Lisp_Object subseq(Lisp_Object sequence, Lisp_Object start, Lisp_Object end)
{
    while (!is_list(sequence) && !is_vector(sequence) && !is_bit_vector(sequence)) {
        if (is_string(sequence))
            return substring(sequence, start, end);
        reject_compiled_function_sequence("subseq", sequence);
        sequence = signal_wrong_type_continuable(predicates.sequencep, sequence);
    }
    check_integer(start);
    if (end != nil)
        check_integer(end);
    int size = unbox_int(length(sequence)), from = unbox_int(start),
        to = end == nil ? size : unbox_int(end);
    if (from < 0)
        from += size;
    if (to < 0)
        to += size;
    if (from < 0 || from > to || to > size)
        signal_args_out_of_range_3(sequence, box_int(from), box_int(to));

    gc_protect guard(sequence);
    if (is_vector(sequence)) {
        Lisp_Object result = new_vector_filled(to - from, nil);
        std::copy_n(as_vector(sequence).contents + from, to - from, as_vector(result).contents);
        return result;
    }
    if (is_bit_vector(sequence)) {
        Lisp_Object result = new_bit_vector_filled(to - from, 0);
        for (int i = from; i < to; ++i)
            as<lisp_bit_vector>(result)->set(i - from, as<lisp_bit_vector>(sequence)->get(i));
        return result;
    }
    Lisp_Object tail = nthcdr(box_int(from), sequence), result = nil;
    gc_protect list_guard(tail, result);
    for (int i = from; i < to; ++i, tail = cdr(tail))
        result = cons(car(tail), result);
    return nreverse(result);
}

// ---- Searching

using object_test = bool (*)(Lisp_Object, Lisp_Object);
static bool same(Lisp_Object a, Lisp_Object b)
{
    return a == b;
}
static bool alike(Lisp_Object a, Lisp_Object b)
{
    return equal_recursive(a, b, 0);
}

template <object_test matches> static Lisp_Object find_tail(Lisp_Object element, Lisp_Object list)
{
    for (; list != nil; list = cdr(list)) {
        if (matches(element, car(list)))
            return list;
        quit_check();
    }
    return nil;
}

enum class association { key, value };

template <association by> static Lisp_Object part(Lisp_Object pair)
{
    return by == association::key ? car_of(pair) : cdr_of(pair);
}

template <object_test matches, association by>
static Lisp_Object find_pair(Lisp_Object wanted, Lisp_Object alist)
{
    for (; alist != nil; alist = cdr(alist)) {
        Lisp_Object element = car(alist);
        if (is_cons(element) && matches(wanted, part<by>(element)))
            return element;
        quit_check();
    }
    return nil;
}

// (member ELT LIST)
// Return the part of LIST that begins with an element `equal' to ELT, or nil.
Lisp_Object member(Lisp_Object element, Lisp_Object list)
{
    return find_tail<alike>(element, list);
}

// (memq ELT LIST)
// Return the part of LIST that begins with ELT, or nil.
Lisp_Object memq(Lisp_Object element, Lisp_Object list)
{
    return find_tail<same>(element, list);
}

// (assoc KEY ALIST)
// Return the first element of ALIST whose car is `equal' to KEY, or nil.
Lisp_Object assoc(Lisp_Object key, Lisp_Object alist)
{
    return find_pair<alike, association::key>(key, alist);
}

// (assq KEY ALIST)
// Return the first element of ALIST whose car is KEY, or nil.
Lisp_Object assq(Lisp_Object key, Lisp_Object alist)
{
    return find_pair<same, association::key>(key, alist);
}

// (rassoc VALUE ALIST)
// Return the first element of ALIST whose cdr is `equal' to VALUE, or nil.
static Lisp_Object rassoc(Lisp_Object value, Lisp_Object alist)
{
    return find_pair<alike, association::value>(value, alist);
}

// (rassq VALUE ALIST)
// Return the first element of ALIST whose cdr is VALUE, or nil.
Lisp_Object rassq(Lisp_Object value, Lisp_Object alist)
{
    return find_pair<same, association::value>(value, alist);
}

// ---- Deleting

template <class Matches> static Lisp_Object delete_if(Lisp_Object list, Matches matches)
{
    Lisp_Object kept = nil;
    list = checked_list(list);
    gc_protect guard(list);
    for (Lisp_Object tail = list; tail != nil; tail = checked_list(cdr_of(tail))) {
        if (!matches(car_of(tail)))
            kept = tail;
        else if (kept == nil)
            list = cdr_of(tail);
        else
            setcdr(kept, cdr_of(tail));
        quit_check();
    }
    return list;
}

template <object_test matches, association by>
static Lisp_Object delete_pairs(Lisp_Object wanted, Lisp_Object alist)
{
    return delete_if(alist, [wanted](Lisp_Object element) {
        return is_cons(element) && matches(wanted, part<by>(element));
    });
}

// (delete ELT LIST)
// Remove every element `equal' to ELT from LIST, which is changed.
// Return the new list.
Lisp_Object delete_element(Lisp_Object element, Lisp_Object list)
{
    return delete_if(list, [element](Lisp_Object x) { return alike(element, x); });
}

// (delq ELT LIST)
// Remove every ELT from LIST, which is changed.
// Return the new list.
Lisp_Object delq(Lisp_Object element, Lisp_Object list)
{
    return delete_if(list, [element](Lisp_Object x) { return x == element; });
}

// (remassoc KEY ALIST)
// Remove from ALIST every element whose car is `equal' to KEY.
// Return the new list. ALIST itself is changed.
static Lisp_Object remassoc(Lisp_Object key, Lisp_Object alist)
{
    return delete_pairs<alike, association::key>(key, alist);
}

// (remassq KEY ALIST)
// Remove from ALIST every element whose car is KEY.
// Return the new list. ALIST itself is changed.
static Lisp_Object remassq(Lisp_Object key, Lisp_Object alist)
{
    return delete_pairs<same, association::key>(key, alist);
}

// (remrassoc VALUE ALIST)
// Remove from ALIST every element whose cdr is `equal' to VALUE.
// Return the new list. ALIST itself is changed.
static Lisp_Object remrassoc(Lisp_Object value, Lisp_Object alist)
{
    return delete_pairs<alike, association::value>(value, alist);
}

// (remrassq VALUE ALIST)
// Remove from ALIST every element whose cdr is VALUE.
// Return the new list. ALIST itself is changed.
static Lisp_Object remrassq(Lisp_Object value, Lisp_Object alist)
{
    return delete_pairs<same, association::value>(value, alist);
}

// ---- For lists that native code built

Lisp_Object memq_unchecked(Lisp_Object element, Lisp_Object list)
{
    for (; is_cons(list); list = cdr_of(list))
        if (car_of(list) == element)
            return list;
    return nil;
}

template <association by>
static Lisp_Object find_pair_unchecked(Lisp_Object wanted, Lisp_Object alist)
{
    for (; is_cons(alist); alist = cdr_of(alist))
        if (is_cons(car_of(alist)) && part<by>(car_of(alist)) == wanted)
            return car_of(alist);
    return nil;
}

Lisp_Object assq_unchecked(Lisp_Object key, Lisp_Object alist)
{
    return find_pair_unchecked<association::key>(key, alist);
}
Lisp_Object rassq_unchecked(Lisp_Object value, Lisp_Object alist)
{
    return find_pair_unchecked<association::value>(value, alist);
}

template <class Matches, class Release>
static Lisp_Object delete_unchecked(Lisp_Object list, Matches matches, Release release)
{
    for (Lisp_Object* link = &list; is_cons(*link);) {
        Lisp_Object cell = *link;
        if (matches(car_of(cell))) {
            *link = cdr_of(cell);
            release(cell);
        } else {
            link = &cdr_of(cell);
        }
    }
    return list;
}

static void keep(Lisp_Object) {}

Lisp_Object delq_unchecked(Lisp_Object element, Lisp_Object list)
{
    return delete_unchecked(list, [element](Lisp_Object x) { return x == element; }, keep);
}
Lisp_Object delq_releasing_conses(Lisp_Object element, Lisp_Object list)
{
    return delete_unchecked(list, [element](Lisp_Object x) { return x == element; }, release_cons);
}
Lisp_Object remassq_unchecked(Lisp_Object key, Lisp_Object alist)
{
    return delete_unchecked(
        alist, [key](Lisp_Object x) { return is_cons(x) && car_of(x) == key; }, keep);
}
Lisp_Object remrassq_unchecked(Lisp_Object value, Lisp_Object alist)
{
    return delete_unchecked(
        alist, [value](Lisp_Object x) { return is_cons(x) && cdr_of(x) == value; }, keep);
}

static Lisp_Object with_quit_inhibited(Lisp_Object (*function)(Lisp_Object, Lisp_Object),
                                       Lisp_Object a, Lisp_Object b)
{
    int depth = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t);
    return unwind_to_depth(depth, function(a, b));
}
Lisp_Object assoc_quit_inhibited(Lisp_Object key, Lisp_Object alist)
{
    return with_quit_inhibited(assoc, key, alist);
}
Lisp_Object remassoc_quit_inhibited(Lisp_Object key, Lisp_Object alist)
{
    return with_quit_inhibited(remassoc, key, alist);
}

// ---- Reversing and joining

// (nreverse LIST)
// Reverse LIST by changing its cdrs.
// Return the beginning of the reversed list.
Lisp_Object nreverse(Lisp_Object list)
{
    Lisp_Object reversed = nil;
    list = checked_list(list);
    gc_protect guard(reversed, list);
    while (list != nil) {
        quit_check();
        Lisp_Object next = checked_list(cdr_of(list));
        setcdr(list, reversed);
        reversed = list;
        list = next;
    }
    return reversed;
}

// (reverse LIST)
// Return a copy of LIST in reverse order.
Lisp_Object reverse(Lisp_Object list)
{
    Lisp_Object reversed = nil;
    gc_protect guard(reversed);
    length(list); // signals errors before anything is allocated
    for (; list != nil; list = cdr(list))
        reversed = cons(car(list), reversed);
    return reversed;
}

// (nconc &rest LISTS)
// Join the lists: make the last cdr of each one point to the next list.
// Return the joined list.
Lisp_Object nconc(int count, Lisp_Object* arguments)
{
    Lisp_Object result = nil;
    Lisp_Object last = nil; // the last cons so far
    gc_protect guard(result, last);
    for (int i = 0; i < count; ++i) {
        Lisp_Object next = arguments[i];
        if (next == nil && i < count - 1)
            continue;
        if (i < count - 1)
            next = checked_list(next);
        if (last != nil)
            setcdr(last, next);
        else
            result = next;
        if (!is_cons(next))
            continue;
        for (last = next; i < count - 1 && is_cons(cdr_of(last)); last = cdr_of(last))
            quit_check();
    }
    return result;
}

Lisp_Object nconc_two(Lisp_Object a, Lisp_Object b)
{
    Lisp_Object arguments[] = {a, b};
    return nconc(2, arguments);
}

// (fillarray ARRAY ITEM)
// Store ITEM in every element of ARRAY.
// Return ARRAY.
static Lisp_Object fillarray(Lisp_Object array, Lisp_Object item)
{
    while (!is_string(array) && !is_vector(array) && !is_bit_vector(array))
        array = signal_wrong_type_continuable(predicates.arrayp, array);
    while (is_string(array) && !is_integer(item))
        item = signal_wrong_type_continuable(predicates.characterp, item);
    if (is_bit_vector(array) && item != box_int(0) && item != box_int(1))
        signal_wrong_type(predicates.bitp, item);
    if (is_pure_object(array))
        signal_read_only_object();
    if (is_string(array)) {
        lisp_string& string = as_string(array);
        std::memset(string.data, unbox_int(item), size_t(string.size));
        bump_string_modified_tick(array);
    } else if (is_vector(array)) {
        std::fill_n(as_vector(array).contents, as_vector(array).size, item);
    } else {
        lisp_bit_vector* bits = as<lisp_bit_vector>(array);
        for (int i = 0; i < bits->size; ++i)
            bits->set(i, unbox_int(item));
    }
    return array;
}

// ---- Mapping

void map_sequence_into(int count, Lisp_Object* results, Lisp_Object function, Lisp_Object sequence)
{
    gc_protect guard(function, sequence);
    // Don't test this in the loop: if FUNCTION sets a cdr of the list to an array, `car' must signal an error.
    bool is_array = is_vector(sequence) || is_string(sequence) || is_bit_vector(sequence);
    for (int i = 0; i < count; ++i) {
        Lisp_Object element;
        if (!is_array) {
            element = car(sequence);
            sequence = cdr(sequence);
        } else if (is_vector(sequence)) {
            element = as_vector(sequence).contents[i];
        } else if (is_string(sequence)) {
            // FUNCTION may have moved or shortened the text.
            const lisp_string& string = as_string(sequence);
            element = box_char(i < string.size ? (unsigned char)string.data[i] : 0);
        } else {
            element = box_int(as<lisp_bit_vector>(sequence)->get(i));
        }
        Lisp_Object result = call_lisp_1(function, element);
        if (results)
            results[i] = result;
    }
}

// (mapcar FUNCTION SEQUENCE)
// Call FUNCTION on each element of SEQUENCE.
// Return a list of the results.
static Lisp_Object mapcar(Lisp_Object function, Lisp_Object sequence)
{
    int count = unbox_int(length(sequence));
    value_stack_scope scope;
    Lisp_Object* results = value_stack_take(count);
    map_sequence_into(count, results, function, sequence);
    return list(count, results);
}

// (mapc-internal FUNCTION SEQUENCE)
// Call FUNCTION on each element of SEQUENCE for its effect.
// Return nil.
static Lisp_Object mapc_internal(Lisp_Object function, Lisp_Object sequence)
{
    map_sequence_into(unbox_int(length(sequence)), nullptr, function, sequence);
    return nil;
}

// (mapconcat FUNCTION SEQUENCE SEPARATOR)
// Call FUNCTION on each element of SEQUENCE.
// Return the results joined in one string, with SEPARATOR between them.
static Lisp_Object mapconcat(Lisp_Object function, Lisp_Object sequence, Lisp_Object separator)
{
    int count = unbox_int(length(sequence));
    if (count == 0)
        return concat(0, nullptr);
    value_stack_scope scope;
    Lisp_Object* parts = value_stack_take(2 * count - 1);
    map_sequence_into(count, parts, function, sequence);
    for (int i = count - 1; i > 0; --i) {
        parts[2 * i] = parts[i];
        parts[2 * i - 1] = separator;
    }
    return concat(2 * count - 1, parts);
}

// ---- Random numbers

// (random &optional LIMIT)
// Return a random integer.
// If LIMIT is a positive integer, the result is between 0 and LIMIT - 1.
// If LIMIT is t, seed the generator with the time.
static Lisp_Object random(Lisp_Object limit)
{
    if (limit == t)
        seed_random_generator(int(std::time(nullptr)) + int16_t(getpid()));
    if (!is_integer(limit) || unbox_int(limit) <= 0)
        return box_int(random_28_bits());
    uint32_t count = uint32_t(unbox_int(limit)), step = (1U << 28) / count, value;
    do
        value = (uint32_t(random_28_bits()) & value_mask) / step;
    while (value >= count);
    return box_int(value);
}

constinit primitive sequence_primitives[] = {
    {"identity", identity},
    {"random", random, required(0)},
    {"length", length},
    {"safe-length", safe_length},
    {"string-equal", string_equal},
    {"string-lessp", string_lessp},
    {"string-modified-tick", string_modified_tick},
    {"append", append},
    {"concat", concat},
    {"vconcat", vconcat},
    {"bvconcat", bvconcat},
    {"copy-sequence", copy_sequence},
    {"copy-alist", copy_alist},
    {"copy-tree", copy_tree, required(1)},
    {"substring", substring, required(2)},
    {"subseq", subseq, required(2)},
    {"nthcdr", nthcdr},
    {"nth", nth},
    {"elt", elt},
    {"member", member},
    {"memq", memq},
    {"assoc", assoc},
    {"assq", assq},
    {"rassoc", rassoc},
    {"rassq", rassq},
    {"delete", delete_element},
    {"delq", delq},
    {"remassoc", remassoc},
    {"remassq", remassq},
    {"remrassoc", remrassoc},
    {"remrassq", remrassq},
    {"nreverse", nreverse},
    {"reverse", reverse},
    {"nconc", nconc},
    {"fillarray", fillarray},
    {"mapcar", mapcar},
    {"mapc-internal", mapc_internal},
    {"mapconcat", mapconcat},
};

void register_symbols_fns()
{
    define_symbol_globals(symbols);
    define_primitives(sequence_primitives);
    define_equality_primitives();
    define_property_list_primitives();
    define_feature_primitives();
}
