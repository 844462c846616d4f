// Symbols: every name in the source, and its value.
//
// A value can depend on other symbols and on the addresses of fragments. So it stays an expression
// until it is needed, at the latest when the object is written.
#pragma once

#include "arena.hpp"
#include "expressions.hpp"
#include "fragments.hpp"

#include <string>
#include <string_table.hpp>

// The ELF part of a symbol.
struct elf_obj_sy {
    expressionS* size;          // from a .size that was not a constant
    const char* versioned_name; // from .symver
};

struct symbolS {
    asymbol* bsym; // the library's part: name, section, value, flags
    expressionS sy_value;
    symbolS* sy_next;
    symbolS* sy_previous;
    fragS* sy_frag; // an O_constant value counts from the start of this fragment
    elf_obj_sy sy_obj;
    // Connects a sy_awaited symbol and the nameless copy that symbol_for_use() made of it: each
    // points to the other. Setting the symbol again makes both pointers null.
    symbolS* sy_twin;
    unsigned sy_visit; // number of the present_address() call that set sy_present_address
    addressT sy_present_address;
    bool written;          // handed to the library for output
    bool sy_resolved;      // the value is final
    bool sy_resolving;     // the value is being computed
    bool sy_used_in_reloc; // must be output
    bool sy_used;          // mentioned in an expression
    bool sy_awaited;       // used before it was first set; those early uses get its last value
    bool sy_mri_common;    // defined in an MRI common section
    bool local;            // declared .local or .weak
};

extern symbolS* symbol_rootP; // all symbols, in the order of the output
extern symbolS* symbol_lastP;
extern symbolS abs_symbol;
extern bool symbol_table_frozen; // the library has the table; no more symbols can be added
extern hash_control sy_hash;

void symbol_begin();

symbolS* symbol_create(const char* name, segT segment, offsetT value, fragS* fragment);
symbolS* symbol_new(const char* name, segT segment, offsetT value, fragS* fragment);
symbolS* symbol_make(const char* name); // makes an undefined symbol that is not in the name table
symbolS* symbol_find(const char* name);
symbolS* symbol_find_or_make(const char* name);
void symbol_table_insert(symbolS* symbol);

void symbol_append(symbolS* addme, symbolS* target, symbolS** rootP, symbolS** lastP);
void symbol_insert(symbolS* addme, symbolS* target, symbolS** rootP);
void symbol_remove(symbolS* symbol, symbolS** rootP, symbolS** lastP);

symbolS* colon(const char* name); // defines a label at the current location

// Returns the symbol to use in an expression that mentions SYMBOL: SYMBOL itself or a copy of it.
// The expression keeps the present value, even if SYMBOL is set again later. If SYMBOL has no value
// yet, the expression gets the value that is set last.
symbolS* symbol_for_use(symbolS* symbol);
// Call this before setting SYMBOL, and set the symbol that it returns. That can be a new symbol
// with the same name, so that earlier expressions keep the old value.
symbolS* symbol_for_setting(symbolS* symbol);
// Returns the symbol that a relocation must use for SYMBOL. Usually, this is SYMBOL itself. But if
// SYMBOL is a copy that symbol_for_use() has made, and the original has not been set since, this is
// the original.
inline symbolS* symbol_for_output(symbolS* symbol)
{
    return symbol->sy_twin && !symbol->sy_awaited ? symbol->sy_twin : symbol;
}

// Numbered labels. `1:` can be defined repeatedly: 1b is the last such label, 1f the next one.
// `1$:` is valid until the next ordinary label. Their generated names cannot occur in a source.
void fb_label_instance_inc(int label);
std::string fb_label_name(int label, int augend); // augend 0: the last one defined, 1: the next
void define_dollar_label(int label);
bool dollar_label_defined(int label);
std::string dollar_label_name(int label, int augend);

// For messages: readable names for numbered labels and unnamed symbols.
const char* decode_local_label_name(const char* name);
const char* readable_name(const symbolS* symbol);

// Whether the distance between two labels is known already and cannot change.
bool known_distance(const symbolS* to, const symbolS* from, offsetT* distance);

void resolve_symbol_value(symbolS* symbol); // makes the value final
// The present address of a symbol during relaxation.
addressT present_address(symbolS* symbol);

offsetT S_GET_VALUE(symbolS* symbol);
void S_SET_VALUE(symbolS* symbol, offsetT value);
inline const char* S_GET_NAME(const symbolS* symbol)
{
    return symbol->bsym->name;
}
inline void S_SET_NAME(symbolS* symbol, const char* name)
{
    symbol->bsym->name = name;
}
inline segT S_GET_SEGMENT(const symbolS* symbol)
{
    return symbol->bsym->section;
}
void S_SET_SEGMENT(symbolS* symbol, segT segment);
bool S_IS_EXTERNAL(const symbolS* symbol);
inline bool S_IS_WEAK(const symbolS* symbol)
{
    return symbol->bsym->flags & BSF_WEAK;
}
inline bool S_IS_COMMON(const symbolS* symbol)
{
    return bfd_is_com_section(S_GET_SEGMENT(symbol));
}
inline bool S_IS_DEFINED(const symbolS* symbol)
{
    return S_GET_SEGMENT(symbol) != undefined_section;
}
inline bool S_IS_DEBUG(const symbolS* symbol)
{
    return symbol->bsym->flags & BSF_DEBUGGING;
}
bool S_IS_LOCAL(const symbolS* symbol); // need not be output
void S_SET_EXTERNAL(symbolS* symbol);
void S_CLEAR_EXTERNAL(symbolS* symbol);
void S_SET_WEAK(symbolS* symbol);
void copy_symbol_attributes(symbolS* destination, const symbolS* source);

inline bool is_equated_to_undefined(const symbolS* symbol)
{
    return symbol->sy_value.X_op == O_symbol && (!S_IS_DEFINED(symbol) || S_IS_COMMON(symbol));
}

// Dumps for -D, --statistics and a debugger. Functions without FILE write to standard error.
void print_symbol_value_1(FILE* file, const symbolS* symbol, int level = 0);
void print_symbol_value(const symbolS* symbol);
void print_expr(const expressionS* expression);
void symbol_print_statistics(FILE* stream);
