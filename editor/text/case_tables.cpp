#include "text/case_tables.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "text/start_up_steps.hpp"

#include <utility>

Lisp_Object standard_down_table, standard_up_table, standard_canonical_table,
    standard_equivalence_table;

static constinit struct {
    symbol_global case_table_p{"case-table-p"};
} symbols;

static bool is_byte_map(Lisp_Object x)
{
    return is_string(x) && as_string(x).size == 256;
}

static bool is_case_table(Lisp_Object object)
{
    Lisp_Object part[4] = {nil, nil, nil, nil};
    for (Lisp_Object& x : part) {
        if (!is_cons(object))
            break;
        x = car_of(object);
        object = cdr_of(object);
    }
    auto [down, up, canonical, equivalence] = part;
    return is_byte_map(down) && (up == nil || is_byte_map(up)) &&
           (canonical == nil
                ? equivalence == nil
                : is_byte_map(canonical) && (equivalence == nil || is_byte_map(equivalence)));
}

// (case-table-p OBJECT)
// Return t if OBJECT is a case table.
// This is a list (DOWN UP CANONICAL EQUIVALENCE) of strings of 256 bytes;
// all except the first may be nil. Without CANONICAL, EQUIVALENCE must be nil.
static Lisp_Object case_table_p(Lisp_Object object)
{
    return box_bool(is_case_table(object));
}

// (current-case-table &optional BUFFER)
// Return the case table of BUFFER.
static Lisp_Object current_case_table(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return list_of_four(b->case_down_table, b->case_up_table, b->case_canonical_table,
                        b->case_equivalence_table);
}

// (standard-case-table)
// Return the case table for new buffers.
static Lisp_Object standard_case_table()
{
    return list_of_four(standard_down_table, standard_up_table, standard_canonical_table,
                        standard_equivalence_table);
}

// ---- Installing tables

// The bytes that have the same value in REPRESENTATIVES form a ring. Returns a table that maps each
// byte to the next one in its ring.
static Lisp_Object cycles_of(Lisp_Object representatives)
{
    unsigned char next[256];
    for (int c = 0; c < 256; ++c)
        next[c] = (unsigned char)c;
    for (int c = 255; c > 0; --c) {
        unsigned char representative = case_bytes(representatives)[c];
        if (representative != c)
            next[c] = std::exchange(next[representative], (unsigned char)c);
    }
    return string_from_bytes(reinterpret_cast<char*>(next), 256);
}

static Lisp_Object canonical_members(Lisp_Object down, Lisp_Object up)
{
    unsigned char member[256];
    for (int c = 0; c < 256; ++c)
        member[c] = case_bytes(down)[case_bytes(up)[case_bytes(down)[c]]];
    return string_from_bytes(reinterpret_cast<char*>(member), 256);
}

static void install(buffer* b, Lisp_Object down, Lisp_Object up, Lisp_Object canonical,
                    Lisp_Object equivalence)
{
    b->case_down_table = down;
    b->case_up_table = up;
    b->case_canonical_table = canonical;
    b->case_equivalence_table = equivalence;
}

static Lisp_Object complete_and_install(Lisp_Object table, bool standard)
{
    while (!is_case_table(table))
        table = signal_wrong_type_continuable(symbols.case_table_p, table);
    Lisp_Object down = car(table), up = car(cdr(table)), canonical = car(cdr(cdr(table))),
                equivalence = car(cdr(cdr(cdr(table))));
    if (up == nil)
        up = cycles_of(down);
    if (canonical == nil)
        canonical = canonical_members(down, up);
    if (equivalence == nil)
        equivalence = cycles_of(canonical);
    if (standard) {
        standard_down_table = down;
        standard_up_table = up;
        standard_canonical_table = canonical;
        standard_equivalence_table = equivalence;
    }
    install(standard ? buffer_default_template : current_buffer_record, down, up, canonical,
            equivalence);
    return table;
}

// (set-case-table TABLE)
// Make TABLE the case table of the current buffer.
// Return TABLE. Missing parts are computed from the others.
static Lisp_Object set_case_table(Lisp_Object table)
{
    return complete_and_install(table, false);
}

// (set-standard-case-table TABLE)
// Make TABLE the case table for new buffers.
// Return TABLE.
static Lisp_Object set_standard_case_table(Lisp_Object table)
{
    return complete_and_install(table, true);
}

// ---- Start-up

constinit primitive case_table_primitives[] = {
    {"case-table-p", case_table_p},
    {"current-case-table", current_case_table, required(0)},
    {"standard-case-table", standard_case_table},
    {"set-case-table", set_case_table},
    {"set-standard-case-table", set_standard_case_table},
};

void register_symbols_case_tables()
{
    define_symbol_globals(symbols);
    define_primitives(case_table_primitives);
}

// In these tables, only ASCII letters have case, whatever the locale.
void late_setup_case_tables()
{
    unsigned char down[256];
    for (int c = 0; c < 256; ++c)
        down[c] = (unsigned char)('A' <= c && c <= 'Z' ? c + 'a' - 'A' : c);
    for (Lisp_Object* table : {&standard_down_table, &standard_up_table, &standard_canonical_table,
                               &standard_equivalence_table})
        register_static_root(table);
    standard_down_table = string_from_bytes(reinterpret_cast<char*>(down), 256);
    standard_up_table = cycles_of(standard_down_table);
    standard_canonical_table = standard_down_table;
    standard_equivalence_table = standard_up_table;
}
