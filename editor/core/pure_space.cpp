// Copying constants into pure space, and the usage report.

#include "core/pure_space.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/define.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "lisp/printer.hpp"
#include "text/string_extents.hpp"

#include <algorithm>
#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <vector>

bool purify_flag;
int pure_bytes_used;

static int64_t overflow_bytes; // bytes requested after the space was full
static bool name_sharing;      // strings that equal a symbol's name are replaced by that name
static bool copying_constants;

// Uninterned symbols that pure space refers to. The collector does not scan pure space, so they are kept
// here.
static Lisp_Object uninterned_symbols;

struct usage {
    int count, bytes;
};
static usage rows[int(pure_row::count)];

constexpr const char* row_names[] = {
    "cons cells:",
    "float objects:",
    "symbol-name strings:",
    "compiled-function objects:",
    "byte-code strings:",
    "byte-constant vectors:",
    "interactive strings:",
    "documentation strings:",
    "other function strings:",
    "other vectors:",
    "other strings:",
    nullptr,
    "all strings:",
    "all vectors:",
};
static_assert(std::size(row_names) == size_t(pure_row::count));

bool pure_space_overflowed()
{
    return overflow_bytes != 0;
}

static void note(pure_row row, int bytes)
{
    if (pure_space_overflowed())
        return;
    ++rows[int(row)].count;
    rows[int(row)].bytes += bytes;
}

// Returns null if there is no room. The caller then makes the object on the heap.
static void* take(size_t size, pure_row row)
{
    size = (size + 7) & ~size_t(7);
    if (pure_space_overflowed() || pure_bytes_used + int64_t(size) > pure_space_size) {
        overflow_bytes += int64_t(size);
        return nullptr;
    }
    void* result = pure_space + pure_bytes_used;
    pure_bytes_used += int(size);
    note(row, int(size));
    return result;
}

void* take_pure_record(size_t size)
{
    return take(size, pure_row::compiled_functions);
}

static Lisp_Object new_pure_string(const char* text, int length, bool no_copy, pure_row row)
{
    size_t size = sizeof(lisp_string) + (no_copy ? 0 : size_t(length) + 1);
    auto* string = static_cast<lisp_string*>(take(size, pure_row::all_strings));
    if (!string)
        return string_from_bytes(text, length);
    if (row != pure_row::all_strings)
        note(row, int(size));
    *string = {length, nil, const_cast<char*>(text)};
    if (!no_copy) {
        string->data = reinterpret_cast<char*>(string + 1);
        std::memcpy(string->data, text, size_t(length));
        string->data[length] = 0;
    }
    return make_pointer(string, lisp_tag::string);
}

Lisp_Object pure_symbol_name_string(const char* text, int length, bool no_copy)
{
    Lisp_Object result = new_pure_string(text, length, no_copy, pure_row::symbol_names);
    name_sharing = true;
    return result;
}

Lisp_Object pure_string_from_bytes(const char* text, int length, Lisp_Object plist, bool no_copy)
{
    if (name_sharing) {
        Lisp_Object symbol = obarray_lookup(standard_obarray, text, length);
        if (!is_integer(symbol) && is_pure_address(as_symbol(symbol).name))
            return make_pointer(as_symbol(symbol).name, lisp_tag::string);
    }
    Lisp_Object result = new_pure_string(text, length, no_copy,
                                         copying_constants ? pure_row::other_function_strings
                                                           : pure_row::all_strings);
    if (is_pure_object(result) && plist != nil)
        as_string(result).plist = purecopy(plist);
    return result;
}

static Lisp_Object new_pure_cons(Lisp_Object car, Lisp_Object cdr)
{
    auto* cell = static_cast<lisp_cons*>(take(sizeof(lisp_cons), pure_row::conses));
    if (!cell)
        return cons(car, cdr);
    *cell = {car, cdr};
    return make_pointer(cell, lisp_tag::cons);
}

Lisp_Object cons_in_pure_space(Lisp_Object car, Lisp_Object cdr)
{
    return new_pure_cons(purecopy(car), purecopy(cdr));
}

Lisp_Object pure_list_from_array(int count, Lisp_Object* values)
{
    Lisp_Object result = nil;
    while (count > 0)
        result = cons_in_pure_space(values[--count], result);
    return result;
}

Lisp_Object pure_float(double value)
{
    auto* record = static_cast<lisp_float*>(take(sizeof(lisp_float), pure_row::floats));
    if (!record)
        return box_float(value);
    record->head.type = &lisp_float::type.type;
    record->set(value);
    return to_lisp(record);
}

Lisp_Object pure_vector_filled(int count, Lisp_Object init)
{
    init = purecopy(init);
    auto* record = static_cast<lisp_vector*>(
        take(sizeof(lisp_vector) + size_t(count) * sizeof(Lisp_Object), pure_row::all_vectors));
    if (!record)
        return new_vector_filled(count, init);
    record->size = count;
    std::fill_n(record->contents, count, init);
    return make_pointer(record, lisp_tag::vector);
}

static void keep_if_uninterned(Lisp_Object symbol)
{
    const lisp_string& name = symbol_name_of(symbol);
    if (obarray_lookup(standard_obarray, name.data, name.size) != symbol)
        uninterned_symbols = cons(symbol, uninterned_symbols);
}

// Copies X itself, and adds to SLOTS the places in the copy whose contents must still be copied. This way,
// deeply nested data cannot exhaust the native stack.
static Lisp_Object copy_one_level(Lisp_Object x, std::vector<Lisp_Object*>& slots)
{
    if (is_symbol(x))
        keep_if_uninterned(x);
    if (is_symbol(x) || is_integer(x) || is_pure_object(x))
        return x;
    switch (x.tag()) {
    case lisp_tag::string: {
        const lisp_string& string = as_string(x);
        Lisp_Object plist = string.plist;
        if (is_cons(plist) && is_extent_info(car_of(plist)))
            plist = cdr_of(plist); // constants have no extents
        return pure_string_from_bytes(string.data, string.size, plist, false);
    }
    case lisp_tag::cons: {
        Lisp_Object result = new_pure_cons(car_of(x), cdr_of(x));
        slots.push_back(&car_of(result));
        slots.push_back(&cdr_of(result));
        return result;
    }
    case lisp_tag::vector: {
        const lisp_vector& vector = as_vector(x);
        Lisp_Object result = pure_vector_filled(vector.size, nil);
        for (int i = 0; i < vector.size; ++i) {
            as_vector(result).contents[i] = vector.contents[i];
            slots.push_back(&as_vector(result).contents[i]);
        }
        return result;
    }
    default:
        if (is_float(x))
            return pure_float(float_value(x));
        if (!is<compiled_function>(x))
            signal_error_with_object("Can't purecopy %S", x);
        const compiled_function& from = *as<compiled_function>(x);
        Lisp_Object result = alloc_compiled_function(true);
        compiled_function& to = *as<compiled_function>(result);
        record_head head = to.head;
        to = from;
        to.head = head;
        to.annotation = nil;
        for (Lisp_Object* field :
             {&to.instructions, &to.constants, &to.arglist, &to.doc_and_interactive})
            slots.push_back(field);
        return result;
    }
}

static Lisp_Object copy_all_levels(Lisp_Object x)
{
    std::vector<Lisp_Object*> slots{&x};
    while (!slots.empty()) {
        Lisp_Object* slot = slots.back();
        slots.pop_back();
        *slot = copy_one_level(*slot, slots);
    }
    return x;
}

// (purecopy OBJECT)
// Return OBJECT, or a copy of it in pure space.
// A copy is made only while the editor is being built.
Lisp_Object purecopy(Lisp_Object x)
{
    if (!purify_flag || is_integer(x) || is_pure_object(x) || is_symbol(x))
        return x;
    bool had_room = !pure_space_overflowed();
    Lisp_Object copy = copy_all_levels(x);
    if (had_room && pure_space_overflowed()) {
        // The parts that did not fit are on the heap. The collector would free them, because it does not look for
        // references in pure space. So copy the whole object to the heap.
        int64_t missing = overflow_bytes;
        copy = copy_all_levels(x);
        overflow_bytes = missing;
    }
    return copy;
}

Lisp_Object purecopy_counted(Lisp_Object x, pure_row row)
{
    int before = pure_bytes_used;
    Lisp_Object result = purecopy(x);
    if (is_string(result))
        note(row, pure_bytes_used - before);
    return result;
}

Lisp_Object purecopy_constants(Lisp_Object vector)
{
    copying_constants = true;
    int before = pure_bytes_used;
    Lisp_Object result = purecopy(vector);
    copying_constants = false;
    if (is_vector(result))
        note(pure_row::constants_vectors, pure_bytes_used - before);
    return result;
}

// ---- The report

static constinit struct {
    symbol_global external_debugging_output{"external-debugging-output"};
} symbols;

// Writes the file that makes pure space REQUESTED bytes large in the next build.
static void write_pure_size_adjustment(int64_t requested)
{
    constexpr const char* file = "puresize_adjust.h";
    std::string text = "/* This file is generated by Tessel, DO NOT MODIFY!!! */\n"
                       "# define PURESIZE_ADJUSTMENT " +
                       std::to_string(requested - pure_space_base_size) + "\n";
    int descriptor = os_open(file, O_WRONLY | O_CREAT | O_TRUNC, 0666);
    if (descriptor < 0 || os_write_all(descriptor, text.data(), text.size()) < 0 ||
        os_close(descriptor) < 0)
        signal_file_error_object("Can't write PURESIZE_ADJUSTMENT", string_from_zstring(file));
}

static int percent(int64_t part, int64_t whole)
{
    return whole ? int((part * 200 + whole) / (2 * whole)) : 0;
}

static void report_rows()
{
    auto rest = [](pure_row all, std::initializer_list<pure_row> listed) {
        usage result = rows[int(all)];
        for (pure_row row : listed) {
            result.count -= rows[int(row)].count;
            result.bytes -= rows[int(row)].bytes;
        }
        return usage{std::max(result.count, 0), std::max(result.bytes, 0)};
    };
    rows[int(pure_row::other_vectors)] = rest(pure_row::all_vectors, {pure_row::constants_vectors});
    rows[int(pure_row::other_strings)] =
        rest(pure_row::all_strings,
             {pure_row::symbol_names, pure_row::byte_code_strings, pure_row::interactive_strings,
              pure_row::documentation_strings, pure_row::other_function_strings});

    echo_message("   %-24stotal:   bytes:", "");
    for (size_t i = 0; i < std::size(row_names); ++i) {
        if (row_names[i])
            echo_message("   %-24s%5d  %7d  %2d%%", row_names[i], rows[i].count, rows[i].bytes,
                         percent(rows[i].bytes, pure_bytes_used));
        else
            echo_message_clear();
    }
}

static void report_impurities_left()
{
    Lisp_Object statistics = garbage_collect();
    gc_protect guard(statistics); // messages may run Lisp
    for (int i = 0; i < 5; ++i)
        statistics = cdr_of(statistics);
    echo_message("\nImpurities:");
    Lisp_Object tail = car_of(statistics);
    for (; is_cons(tail) && is_cons(cdr_of(tail)); tail = cdr_of(cdr_of(tail))) {
        Lisp_Object name = car_of(tail), value = car_of(cdr_of(tail));
        if (!is_symbol(name) || !is_integer(value))
            break;
        if (unbox_int(value) < 1)
            continue;
        std::string text(symbol_name_of(name).data);
        std::replace(text.begin(), text.end(), '-', ' ');
        echo_message("   %-32s%6d", (text + ":").c_str(), unbox_int(value));
    }
    if (tail != nil)
        prin1(tail, symbols.external_debugging_output);
    collect_garbage();
}

void print_pure_space_report(bool report_impurities, bool die_if_over)
{
    bool restart = false;
    if (pure_space_overflowed()) {
        int64_t wanted = overflow_bytes + pure_space_size;
        echo_message("\n****\tPure Lisp storage exhausted!\n\tPurespace usage: %ld of %ld\n****",
                     wanted, pure_space_size);
        if (die_if_over) {
            write_pure_size_adjustment(wanted);
            restart = true;
        }
    } else {
        std::string text = "Purespace usage: " + std::to_string(pure_bytes_used) + " of " +
                           std::to_string(pure_space_size) + " (" +
                           std::to_string(percent(pure_bytes_used, pure_space_size)) + "%";
        int wasted = (pure_space_size - pure_bytes_used) / 1024;
        if (wasted > 2) {
            text += " -- " + std::to_string(wasted) + "k wasted";
            if (die_if_over) {
                write_pure_size_adjustment(pure_bytes_used + 16);
                restart = true;
            }
        }
        echo_message("%s", (text + ").").c_str());
    }
    report_rows();
    if (report_impurities)
        report_impurities_left();
    echo_message_clear();
    if (restart) {
        unlink("SATISFIED");
        exit_with_fatal_message("Pure size adjusted, will restart `make'");
    }
    if (pure_space_overflowed() && die_if_over)
        exit_with_fatal_message("Pure storage exhausted");
}

// ---- Start-up

constinit primitive pure_space_primitives[] = {{"purecopy", purecopy}};

void early_setup_pure_space()
{
    purify_flag = true;
    pure_bytes_used = 0;
    overflow_bytes = 0;
    name_sharing = copying_constants = false;
    std::fill(std::begin(rows), std::end(rows), usage{});
}

void define_pure_space_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(pure_space_primitives);
    uninterned_symbols = nil;
    register_static_root(&uninterned_symbols);
}

void clear_free_pure_space()
{
    if (!pure_space_overflowed())
        std::memset(pure_space + pure_bytes_used, 0, size_t(pure_space_size - pure_bytes_used));
}
