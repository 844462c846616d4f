#include "text/match_data.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "lisp/bindings.hpp"
#include "lisp/opaque.hpp"
#include "text/marker.hpp"

match_registers match_data_registers;
Lisp_Object last_searched_object;

// ---- Storing

static Lisp_Object restore_match_data(Lisp_Object saved)
{
    const opaque* spans = as<opaque>(car_of(saved));
    match_registers& data = match_data_registers;
    // Searches never make the array smaller.
    data.count = unbox_int(spans->size) / int(sizeof(match_span));
    std::copy_n(reinterpret_cast<const match_span*>(spans->data), data.count, data.spans);
    last_searched_object = cdr_of(saved);
    return nil;
}

void keep_match_data_until_unwound()
{
    const match_registers& data = match_data_registers;
    Lisp_Object spans = make_opaque_block(data.count * int(sizeof(match_span)), data.spans);
    push_unwind_handler(restore_match_data, cons(spans, last_searched_object));
}

// There may be more registers than groups in the match; the rest are marked as unused.
static void set_registers(std::span<const match_span> spans, int count, Lisp_Object searched)
{
    match_registers& data = match_data_registers;
    if (data.count < count) {
        data.spans = static_cast<match_span*>(
            checked_realloc(data.spans, size_t(count) * sizeof(match_span)));
        data.count = count;
    }
    std::fill(std::copy(spans.begin(), spans.end(), data.spans), data.spans + data.count,
              match_span{-1, -1});
    last_searched_object = searched;
}

void store_regexp_match(std::span<const match_span> groups, Lisp_Object searched, int origin)
{
    constexpr int fewest_registers = 30;
    int wanted = int(groups.size()) + 1;
    set_registers(groups, match_data_registers.count ? wanted : std::max(fewest_registers, wanted),
                  searched);
    for (match_span& span : std::span(match_data_registers.spans, groups.size()))
        if (span.end >= 0)
            span = {span.start + origin, span.end + origin};
}

void store_match_registers(buffer* b, int start, int length)
{
    match_span match{start, start + length};
    set_registers({&match, 1}, 1, to_lisp(b));
}

// ---- Primitives

static match_span register_argument(Lisp_Object number)
{
    check_integer(number);
    int index = unbox_int(number), count = match_data_registers.count;
    if (index < 0 || index >= count)
        signal_args_out_of_range(number, box_int(count));
    return match_data_registers.spans[index];
}

// (match-beginning SUBEXP)
// Return the start of the text that SUBEXP matched in the last search, or nil.
// SUBEXP is the number of a parenthesized expression; 0 means the whole
// match.
static Lisp_Object match_beginning(Lisp_Object subexp)
{
    match_span span = register_argument(subexp);
    return span.start < 0 ? nil : box_int(span.start);
}

// (match-end SUBEXP)
// Return the end of the text that SUBEXP matched in the last search, or nil.
// SUBEXP is the number of a parenthesized expression; 0 means the whole
// match.
static Lisp_Object match_end(Lisp_Object subexp)
{
    match_span span = register_argument(subexp);
    return span.start < 0 ? nil : box_int(span.end);
}

static Lisp_Object position_to_lisp(int position)
{
    if (last_searched_object == t)
        return box_int(position);
    return set_marker(make_marker(), box_int(position), last_searched_object);
}

// (match-data)
// Return a list of the positions that the last search matched.
// These are the start and end of the match, then those of each parenthesized
// expression, or two nils for one that did not match. Nils at the end of the list
// are left out. After a search in a buffer, the positions are markers.
static Lisp_Object match_data()
{
    if (last_searched_object == nil)
        signal_error_formatted("match-data called before any match found");
    lisp_assert(last_searched_object == t || is<buffer>(last_searched_object));
    Lisp_Object result = nil;
    gc_protect guard(result);
    for (int i = match_data_registers.count - 1; i >= 0; --i) {
        match_span span = match_data_registers.spans[i];
        if (span.start >= 0) {
            result = cons(position_to_lisp(span.end), result);
            result = cons(position_to_lisp(span.start), result);
        } else if (result != nil)
            result = prepend_two(nil, nil, result);
    }
    return result;
}

// (store-match-data LIST)
// Restore the match data from LIST, which `match-data' returned.
static Lisp_Object store_match_data(Lisp_Object list)
{
    check_list(list);
    std::vector<match_span> spans(size_t(unbox_int(length(list)) / 2));
    Lisp_Object searched = t;
    auto position = [&](Lisp_Object x, bool is_start) {
        while (!is_integer(x) && !is_marker(x))
            x = signal_wrong_type_continuable(predicates.integer_or_marker_p, x);
        if (is_integer(x))
            return unbox_int(x);
        const marker* m = as<marker>(x);
        if (!m->owner)
            return 0;
        if (is_start)
            searched = to_lisp<buffer>(m->owner);
        return marker_char_pos(m);
    };
    gc_protect guard(list, searched);
    for (match_span& span : spans) {
        Lisp_Object start = car(list), end = car(cdr(list));
        list = cdr(cdr(list));
        span = {-1, -1};
        if (start != nil)
            span = {position(start, true), position(end, false)};
    }
    set_registers(spans, int(spans.size()), searched);
    return nil;
}

constinit primitive match_data_primitives[] = {
    {"match-beginning", match_beginning},
    {"match-end", match_end},
    {"match-data", match_data},
    {"store-match-data", store_match_data},
};

void define_match_data_primitives()
{
    last_searched_object = nil;
    register_static_root(&last_searched_object);
    define_primitives(match_data_primitives);
}
