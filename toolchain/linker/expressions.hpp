// Expressions of scripts: trees that the grammar builds. They are evaluated several times, as more
// of the output gets its addresses.
//
// A value is a number relative to an output section, so that a symbol assigned in a section moves
// with it. Values relative to the section "*ABS*" are absolute.
#pragma once

#include "script_scanner.hpp"

struct output_section_statement;

enum node_class {
    etree_binary,
    etree_trinary,
    etree_unary,
    etree_name,
    etree_assign,
    etree_provide,
    etree_value,
    etree_rel,
};

struct etree_type {
    int node_code = 0; // a token
    enum node_class node_class = etree_value;
    etree_type* cond = nullptr; // the condition of ?:
    etree_type* lhs = nullptr;
    etree_type* rhs = nullptr;  // the right operand, the only operand, or the assigned value
    const char* name = nullptr; // the name, or the assigned symbol; may be null
    addressT value = 0;         // the number, or the offset in SECTION
    asection* section = nullptr;
    bool provided = false; // this PROVIDE has defined its symbol
};

struct etree_value_type {
    addressT value = 0;
    output_section_statement* section = nullptr;
    bool valid = false;
    bool is_number = false; // a size, a count or an absolute address
};

enum lang_phase_type { lang_first_phase_enum, lang_allocating_phase_enum, lang_final_phase_enum };

// These functions make trees. Constant expressions become a single number.
etree_type* exp_intop(addressT value);
etree_type* exp_relop(asection* section, addressT value);
etree_type* exp_binop(int code, etree_type* lhs, etree_type* rhs);
etree_type* exp_trinop(int code, etree_type* cond, etree_type* lhs, etree_type* rhs);
etree_type* exp_unop(int code, etree_type* child);
etree_type* exp_nameop(int code, const char* name);
etree_type* exp_assop(int code, const char* dst, etree_type* src);
etree_type* exp_provide(const char* dst, etree_type* src);

// Evaluates TREE in the output section CURRENT at location counter DOT. An assignment to the
// counter changes *DOT_OUT.
etree_value_type exp_fold_tree(etree_type* tree, output_section_statement* current,
                               lang_phase_type phase, addressT dot, addressT* dot_out = nullptr);

// Undoes the script's changes to symbols that input files define. Call this before each pass over
// the script. Otherwise, an assignment like `x = x + 1` would add 1 in every pass.
void exp_restore_symbols();

// The last section before the location counter. In a shared object, addresses that the script
// computes outside of sections are relative to this one, so that they move with the object.
extern output_section_statement* section_before_dot;

// The value of a constant expression, or FALLBACK if TREE is null. An error message names WHAT.
addressT exp_get_vma(etree_type* tree, addressT fallback, const char* what, lang_phase_type phase);

template <class F> void exp_for_each(etree_type* tree, F visit)
{
    if (!tree)
        return;
    visit(tree);
    for (etree_type* part : {tree->cond, tree->lhs, tree->rhs})
        exp_for_each(part, visit);
}

addressT section_address(const output_section_statement* section);

// Prints to the map file.
void exp_print_tree(const etree_type* tree);
