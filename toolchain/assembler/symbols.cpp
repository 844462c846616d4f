// Values are computed on demand, and become final once the fragments have addresses. Symbols are
// never freed.
#include "symbols.hpp"

#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "sections.hpp"

#include <unordered_map>
#include <utility>
#include <vector>

arena notes;
symbolS* symbol_rootP;
symbolS* symbol_lastP;
symbolS abs_symbol;
bool symbol_table_frozen;
hash_control sy_hash;

// Generated names of numbered labels contain one of these bytes between the label's number and the
// number of its instance.
constexpr char dollar_separator = 1;
constexpr char fb_separator = 2;
constexpr char nameless[] = {'L', '0', dollar_separator, 0};

struct dollar_label {
    int instance = 0;
    unsigned scope = 0; // dollar_scope at the last definition
};
static std::unordered_map<int, int> fb_labels; // number of definitions of each label
static std::unordered_map<int, dollar_label> dollar_labels;
static unsigned dollar_scope = 1;

void symbol_begin()
{
    symbol_rootP = symbol_lastP = nullptr;
    sy_hash = hash_new();
    abs_symbol.bsym = absolute_section->symbol;
    abs_symbol.sy_value.X_op = O_constant;
    abs_symbol.sy_frag = &zero_address_frag;
    abs_symbol.sy_resolved = true;
}

symbolS* symbol_create(const char* name, segT segment, offsetT value, fragS* fragment)
{
    auto symbol = notes.make<symbolS>();
    symbol->bsym = bfd_make_empty_symbol(stdoutput);
    if (!symbol->bsym) {
        koda_perror("%s", "bfd_make_empty_symbol");
        xexit(1);
    }
    S_SET_NAME(symbol, notes.copy(name));
    S_SET_SEGMENT(symbol, segment);
    S_SET_VALUE(symbol, value);
    symbol->sy_frag = fragment;
    return symbol;
}

symbolS* symbol_new(const char* name, segT segment, offsetT value, fragS* fragment)
{
    koda_check(!symbol_table_frozen);
    symbolS* symbol = symbol_create(name, segment, value, fragment);
    symbol_append(symbol, symbol_lastP, &symbol_rootP, &symbol_lastP);
    return symbol;
}

symbolS* symbol_make(const char* name)
{
    if (symbolS* symbol = md_undefined_symbol(name))
        return symbol;
    return symbol_new(name, undefined_section, 0, &zero_address_frag);
}

symbolS* symbol_find(const char* name)
{
    return static_cast<symbolS*>(hash_find(sy_hash, name));
}

symbolS* symbol_find_or_make(const char* name)
{
    symbolS* symbol = symbol_find(name);
    if (!symbol) {
        symbol = symbol_make(name);
        symbol_table_insert(symbol);
    }
    return symbol;
}

void symbol_table_insert(symbolS* symbol)
{
    if (const char* failure = hash_jam(sy_hash, S_GET_NAME(symbol), symbol))
        koda_fatal("Inserting \"%s\" into symbol table failed: %s", S_GET_NAME(symbol), failure);
}

void symbol_append(symbolS* addme, symbolS* target, symbolS** rootP, symbolS** lastP)
{
    addme->sy_previous = target;
    addme->sy_next = target ? target->sy_next : nullptr;
    (target ? target->sy_next : *rootP) = addme;
    if (addme->sy_next)
        addme->sy_next->sy_previous = addme;
    else
        *lastP = addme;
}

void symbol_insert(symbolS* addme, symbolS* target, symbolS** rootP)
{
    addme->sy_next = target;
    addme->sy_previous = target->sy_previous;
    (target->sy_previous ? target->sy_previous->sy_next : *rootP) = addme;
    target->sy_previous = addme;
}

void symbol_remove(symbolS* symbol, symbolS** rootP, symbolS** lastP)
{
    // Keep the links of SYMBOL itself, so that a loop over the list can continue from it.
    (symbol->sy_previous ? symbol->sy_previous->sy_next : *rootP) = symbol->sy_next;
    (symbol->sy_next ? symbol->sy_next->sy_previous : *lastP) = symbol->sy_previous;
}

static void place_here(symbolS* symbol)
{
    symbol->sy_frag = frag_now;
    S_SET_VALUE(symbol, offsetT(frag_now_fix()));
    S_SET_SEGMENT(symbol, now_seg);
}

[[noreturn]] static void already_defined(symbolS* symbol)
{
    koda_fatal("Symbol \"%s\" is already defined as \"%s\"/%ld.", S_GET_NAME(symbol),
               S_GET_SEGMENT(symbol)->name, long(S_GET_VALUE(symbol)));
}

// Defines a label whose symbol already has a size, as common symbols do.
static void define_sized_symbol(symbolS* symbol)
{
    bool free = !S_IS_DEBUG(symbol) && (!S_IS_DEFINED(symbol) || S_IS_COMMON(symbol)) &&
                S_IS_EXTERNAL(symbol);
    if (!free && S_GET_SEGMENT(symbol) != bss_section)
        already_defined(symbol);
    if (now_seg == data_section) {
        place_here(symbol);
    } else {
        if (now_seg != S_GET_SEGMENT(symbol))
            already_defined(symbol);
        if (S_GET_VALUE(symbol) < offsetT(frag_now_fix()))
            S_SET_VALUE(symbol, offsetT(frag_now_fix()));
    }
}

static addressT place_in_run(const symbolS* label)
{
    return label->sy_frag->fr_run_offset + addressT(label->sy_value.X_add_number);
}

bool known_distance(const symbolS* to, const symbolS* from, offsetT* distance)
{
    segT segment = S_GET_SEGMENT(to);
    if (segment != S_GET_SEGMENT(from) || !is_normal_section(segment) ||
        to->sy_frag->fr_run != from->sy_frag->fr_run)
        return false;
    *distance = offsetT(place_in_run(to) - place_in_run(from));
    return true;
}

static bool is_here(const symbolS* label)
{
    return S_GET_SEGMENT(label) == now_seg && label->sy_frag->fr_run == frag_now->fr_run &&
           place_in_run(label) == frag_now->fr_run_offset + frag_now_fix();
}

symbolS* symbol_for_use(symbolS* symbol)
{
    if (!symbol->sy_awaited)
        return symbol;
    if (!symbol->sy_twin) {
        symbolS* snapshot = symbol_new(nameless, S_GET_SEGMENT(symbol), 0, symbol->sy_frag);
        snapshot->sy_value = symbol->sy_value;
        snapshot->sy_twin = symbol;
        symbol->sy_twin = snapshot;
    }
    return symbol->sy_twin;
}

symbolS* symbol_for_setting(symbolS* symbol)
{
    if (!S_IS_DEFINED(symbol) || S_IS_COMMON(symbol)) {
        symbol->sy_awaited = symbol->sy_used;
        return symbol;
    }
    if (symbol->sy_awaited) {
        if (symbolS* snapshot = std::exchange(symbol->sy_twin, nullptr))
            snapshot->sy_twin = nullptr;
        return symbol;
    }
    if (!symbol->sy_used)
        return symbol;

    symbolS* successor =
        symbol_create(S_GET_NAME(symbol), undefined_section, 0, &zero_address_frag);
    symbol_append(successor, symbol, &symbol_rootP, &symbol_lastP);
    successor->bsym->flags = symbol->bsym->flags;
    elf_copy_symbol_attributes(successor, symbol);
    successor->sy_obj = std::exchange(symbol->sy_obj, {});
    successor->local = symbol->local;
    symbol_table_insert(successor);

    S_SET_NAME(symbol, nameless);
    symbol->bsym->flags = (symbol->bsym->flags & ~flagword(BSF_GLOBAL | BSF_WEAK)) | BSF_LOCAL;
    return successor;
}

static bool is_generated_name(const char* name)
{
    constexpr char separators[] = {dollar_separator, fb_separator, 0};
    return strpbrk(name, separators);
}

symbolS* colon(const char* name)
{
    // Labels such as 1$ are valid until the next label that is not local. Generated names are
    // local, but bfd_is_local_label_name does not recognize all of them.
    if (!dollar_labels.empty() && !is_generated_name(name) &&
        !bfd_is_local_label_name(stdoutput, name))
        ++dollar_scope;
    reserve_broken_words();

    symbolS* symbol = symbol_find(name);
    if (!symbol) {
        symbol = symbol_new(name, now_seg, offsetT(frag_now_fix()), frag_now);
        symbol_table_insert(symbol);
    } else if (S_IS_DEFINED(symbol) && !S_IS_COMMON(symbol)) {
        if (!is_here(symbol))
            koda_fatal("Symbol %s already defined.", name);
    } else if (S_GET_VALUE(symbol) == 0) {
        place_here(symbol);
    } else {
        define_sized_symbol(symbol);
    }

    if (mri_common_symbol) {
        symbol->sy_value = {};
        symbol->sy_value.X_op = O_symbol;
        symbol->sy_value.X_add_symbol = mri_common_symbol;
        symbol->sy_value.X_add_number = S_GET_VALUE(mri_common_symbol);
        symbol->sy_frag = &zero_address_frag;
        S_SET_SEGMENT(symbol, expr_section);
        symbol->sy_mri_common = true;
    }
    return symbol;
}

// Makes the generated name of a numbered label. Numbers that are 0 are omitted.
static std::string label_name(int label, char separator, int instance)
{
    auto digits = [](int number) { return number ? std::to_string(number) : ""; };
    return 'L' + digits(label) + separator + digits(instance);
}

void fb_label_instance_inc(int label)
{
    ++fb_labels[label];
}

std::string fb_label_name(int label, int augend)
{
    auto found = fb_labels.find(label);
    return label_name(label, fb_separator, (found == fb_labels.end() ? 0 : found->second) + augend);
}

void define_dollar_label(int label)
{
    dollar_label& known = dollar_labels[label];
    ++known.instance;
    known.scope = dollar_scope;
}

bool dollar_label_defined(int label)
{
    auto found = dollar_labels.find(label);
    return found != dollar_labels.end() && found->second.scope == dollar_scope;
}

std::string dollar_label_name(int label, int augend)
{
    auto found = dollar_labels.find(label);
    int instance = found == dollar_labels.end() ? 0 : found->second.instance;
    return label_name(label, dollar_separator, instance + augend);
}

const char* decode_local_label_name(const char* name)
{
    if (name[0] != 'L')
        return name;
    const char* separator = name + 1 + strspn(name + 1, "0123456789");
    if (*separator != dollar_separator && *separator != fb_separator)
        return name;
    char text[100];
    snprintf(text, sizeof text, "\"%d\" (instance number %d of a %s label)", atoi(name + 1),
             atoi(separator + 1), *separator == fb_separator ? "fb" : "dollar");
    return notes.copy(text);
}

const char* readable_name(const symbolS* symbol)
{
    const char* name = S_GET_NAME(symbol);
    return strcmp(name, nameless) == 0 ? "(unnamed)" : decode_local_label_name(name);
}

// Reports operands that the operator cannot combine.
static void report_operation(const symbolS* symbol, std::initializer_list<const symbolS*> operands)
{
    const char* file;
    unsigned line;
    bool placed = expr_symbol_where(symbol, &file, &line);
    bool undefined = false;
    for (const symbolS* operand : operands) {
        if (S_IS_DEFINED(operand))
            continue;
        undefined = true;
        while (is_equated_to_undefined(operand))
            operand = operand->sy_value.X_add_symbol;
        const char* name = readable_name(operand);
        if (placed)
            koda_bad_where(file, line, "undefined symbol %s in operation", name);
        else
            koda_bad("undefined symbol %s in operation setting %s", name, S_GET_NAME(symbol));
    }
    if (undefined)
        return;
    if (placed)
        koda_bad_where(file, line, "invalid section for operation");
    else
        koda_bad("invalid section for operation setting %s", S_GET_NAME(symbol));
}

// Gives an expression symbol the section of its value.
static void set_value_section(symbolS* symbol, segT segment)
{
    if (S_GET_SEGMENT(symbol) == expr_section || !S_IS_DEFINED(symbol))
        S_SET_SEGMENT(symbol, segment);
}

// Turns a sum with an absolute operand into a symbol plus a number.
static void fold_absolute_part(expressionS& value)
{
    if (value.X_op != O_add && value.X_op != O_subtract)
        return;
    resolve_symbol_value(value.X_add_symbol);
    resolve_symbol_value(value.X_op_symbol);
    if (S_GET_SEGMENT(value.X_op_symbol) == absolute_section) {
        offsetT number = S_GET_VALUE(value.X_op_symbol);
        value.X_add_number = value.X_op == O_add ? wrapping_add(value.X_add_number, number)
                                                 : wrapping_subtract(value.X_add_number, number);
        value.X_op = O_symbol;
    } else if (value.X_op == O_add && S_GET_SEGMENT(value.X_add_symbol) == absolute_section) {
        value.X_add_number = wrapping_add(value.X_add_number, S_GET_VALUE(value.X_add_symbol));
        value.X_add_symbol = value.X_op_symbol;
        value.X_op = O_symbol;
    }
}

// Computes the value of a SYMBOL that is defined as another symbol plus a number.
static bool resolve_reference(symbolS* symbol, const expressionS& value, offsetT* result)
{
    symbolS* target = value.X_add_symbol;
    resolve_symbol_value(target);
    // In an MRI common section, do not add the number to the target's value: fixup_segment() needs
    // the target and the number in sy_value.
    if (symbol->sy_mri_common)
        return target->sy_resolved;
    if (value.X_add_number == 0)
        copy_symbol_attributes(symbol, target);
    if (!S_IS_DEFINED(target) || S_IS_COMMON(target)) {
        S_SET_SEGMENT(symbol, S_GET_SEGMENT(target));
        if (target->sy_resolved && is_equated_to_undefined(target)) {
            // Refer directly to the last symbol of a chain, which may be long.
            symbol->sy_value.X_add_symbol = target->sy_value.X_add_symbol;
            symbol->sy_value.X_add_number =
                wrapping_add(value.X_add_number, target->sy_value.X_add_number);
        }
        return target->sy_resolved;
    }
    *result = wrapping_add(*result, S_GET_VALUE(target));
    set_value_section(symbol, S_GET_SEGMENT(target));
    return target->sy_resolved;
}

static bool resolve_unary(symbolS* symbol, const expressionS& value, offsetT* result)
{
    symbolS* part = value.X_add_symbol;
    resolve_symbol_value(part);
    // No relocation can negate an address.
    if (S_GET_SEGMENT(part) != absolute_section)
        report_operation(symbol, {part});
    offsetT operand = S_GET_VALUE(part);
    operand = value.X_op == O_uminus    ? wrapping_subtract(0, operand)
              : value.X_op == O_bit_not ? ~operand
                                        : !operand;
    *result = wrapping_add(*result, operand);
    set_value_section(symbol, absolute_section);
    return part->sy_resolved;
}

static bool resolve_binary(symbolS* symbol, const expressionS& value, offsetT* result)
{
    symbolS* left = value.X_add_symbol;
    symbolS* right = value.X_op_symbol;
    resolve_symbol_value(left);
    resolve_symbol_value(right);
    segT segment = S_GET_SEGMENT(left);
    bool absolute = segment == absolute_section && S_GET_SEGMENT(right) == absolute_section;
    bool distance =
        value.X_op == O_subtract && segment == S_GET_SEGMENT(right) && is_normal_section(segment);
    if (!absolute && !distance)
        report_operation(symbol, {left, right});
    *result = wrapping_add(*result, operate(value.X_op, S_GET_VALUE(left), S_GET_VALUE(right)));
    set_value_section(symbol, absolute_section);
    return left->sy_resolved && right->sy_resolved;
}

// Computes the value of SYMBOL, and returns whether it is final.
static bool resolve_expression(symbolS* symbol, offsetT* result)
{
    expressionS value = symbol->sy_value;
    fold_absolute_part(value);
    // fold_absolute_part() sets sy_resolved when it reports that SYMBOL depends on itself.
    if (symbol->sy_resolved)
        return true;
    symbol->sy_value = value;
    *result = wrapping_add(value.X_add_number, offsetT(symbol->sy_frag->fr_address));
    switch (value.X_op) {
    case O_absent:
        *result = offsetT(symbol->sy_frag->fr_address);
        [[fallthrough]];
    case O_constant:
        if (S_GET_SEGMENT(symbol) == expr_section)
            S_SET_SEGMENT(symbol, absolute_section);
        return true;
    case O_symbol:
        return resolve_reference(symbol, value, result);
    case O_uminus:
    case O_bit_not:
    case O_logical_not:
        return resolve_unary(symbol, value, result);
    case O_big: {
        const char* file;
        unsigned line;
        if (expr_symbol_where(symbol, &file, &line))
            koda_bad_where(file, line, "%s number invalid; zero assumed",
                           value.X_add_number > 0 ? "bignum" : "floating point");
        [[fallthrough]];
    }
    case O_illegal:
    case O_symbol_rva:
    case O_register:
    case O_max:
        *result = 0;
        return false;
    default:
        return resolve_binary(symbol, value, result);
    }
}

static void resolve_one(symbolS* symbol)
{
    if (symbol->sy_resolved)
        return;
    if (symbol->sy_resolving) {
        koda_bad("Symbol definition loop encountered at %s", S_GET_NAME(symbol));
        S_SET_VALUE(symbol, 0);
        set_value_section(symbol, absolute_section);
        symbol->sy_resolved = true;
        return;
    }
    symbol->sy_resolving = true;
    offsetT value = 0;
    bool resolved = resolve_expression(symbol, &value);
    if (!symbol->sy_mri_common && !is_equated_to_undefined(symbol))
        S_SET_VALUE(symbol, value);
    symbol->sy_resolving = false;
    if (resolved) {
        symbol->sy_resolved = true;
    } else if (S_GET_SEGMENT(symbol) != expr_section) {
        koda_bad("can't resolve value for symbol \"%s\"", S_GET_NAME(symbol));
        symbol->sy_resolved = true;
    }
}

// Calls USE for SYMBOL and all symbols that it depends on, operands first. Skips those that are
// DONE. It is not recursive, since chains of symbols can be long. To detect loops, sy_resolving is
// set while a symbol waits for its operands.
template <class D, class U> static void parts_first(symbolS* symbol, D done, U use)
{
    std::vector<symbolS*> open = {symbol};
    while (!open.empty()) {
        symbolS* s = open.back();
        if (!s->sy_resolving && !done(s)) {
            s->sy_resolving = true;
            for (symbolS* part : {s->sy_value.X_op_symbol, s->sy_value.X_add_symbol})
                if (part && !part->sy_resolving && !done(part))
                    open.push_back(part);
            if (open.back() != s)
                continue;
        }
        open.pop_back();
        if (!done(s)) {
            s->sy_resolving = false;
            use(s);
        }
    }
}

void resolve_symbol_value(symbolS* symbol)
{
    if (symbol->sy_resolved)
        return;
    if (symbol->sy_resolving || !symbol->sy_value.X_add_symbol)
        resolve_one(symbol);
    else
        parts_first(symbol, [](const symbolS* s) { return s->sy_resolved; }, resolve_one);
}

addressT present_address(symbolS* symbol)
{
    auto own = [](const symbolS* s) {
        return addressT(s->sy_value.X_add_number) + (s->sy_resolved ? 0 : s->sy_frag->fr_address);
    };
    auto is_leaf = [](const symbolS* s) {
        return s->sy_resolved || s->sy_value.X_op < O_symbol || !s->sy_value.X_add_symbol;
    };
    if (is_leaf(symbol))
        return own(symbol);

    static unsigned calls;
    unsigned call = ++calls;
    auto address = [&](const symbolS* s) {
        return offsetT(s->sy_visit == call ? s->sy_present_address : own(s));
    };
    auto done = [&](const symbolS* s) { return s->sy_visit == call || is_leaf(s); };
    parts_first(symbol, done, [&](symbolS* s) {
        const expressionS& value = s->sy_value;
        offsetT left = address(value.X_add_symbol);
        if (value.X_op >= O_multiply)
            left = operate(value.X_op, left, address(value.X_op_symbol));
        else if (value.X_op == O_uminus)
            left = wrapping_subtract(0, left);
        else if (value.X_op == O_bit_not)
            left = ~left;
        else if (value.X_op == O_logical_not)
            left = !left;
        s->sy_present_address = own(s) + addressT(left);
        s->sy_visit = call;
    });
    return symbol->sy_present_address;
}

offsetT S_GET_VALUE(symbolS* symbol)
{
    if (!symbol->sy_resolved && !symbol->sy_resolving && symbol->sy_value.X_op != O_constant)
        resolve_symbol_value(symbol);
    if (symbol->sy_value.X_op != O_constant &&
        !(symbol->sy_resolved && is_equated_to_undefined(symbol)))
        koda_bad("Attempt to get value of unresolved symbol %s", S_GET_NAME(symbol));
    return symbol->sy_value.X_add_number;
}

void S_SET_VALUE(symbolS* symbol, offsetT value)
{
    symbol->sy_value = {};
    symbol->sy_value.X_op = O_constant;
    symbol->sy_value.X_add_number = value;
}

void S_SET_SEGMENT(symbolS* symbol, segT segment)
{
    symbol->bsym->section = segment;
}

static void check_binding(const symbolS* symbol)
{
    constexpr flagword both = BSF_LOCAL | BSF_GLOBAL;
    koda_check((symbol->bsym->flags & both) != both);
}

bool S_IS_EXTERNAL(const symbolS* symbol)
{
    check_binding(symbol);
    return symbol->bsym->flags & BSF_GLOBAL;
}

bool S_IS_LOCAL(const symbolS* symbol)
{
    check_binding(symbol);
    const char* name = S_GET_NAME(symbol);
    if (S_GET_SEGMENT(symbol) == reg_section)
        return true;
    if (!name || S_IS_DEBUG(symbol))
        return false;
    if (is_generated_name(name))
        return true;
    return !flag_keep_locals && (bfd_is_local_label(stdoutput, symbol->bsym) ||
                                 (flag_mri && name[0] == '?' && name[1] == '?'));
}

void S_SET_EXTERNAL(symbolS* symbol)
{
    if (!S_IS_WEAK(symbol))
        symbol->bsym->flags = (symbol->bsym->flags | BSF_GLOBAL) & ~flagword(BSF_LOCAL);
}

void S_CLEAR_EXTERNAL(symbolS* symbol)
{
    if (!S_IS_WEAK(symbol))
        symbol->bsym->flags = (symbol->bsym->flags | BSF_LOCAL) & ~flagword(BSF_GLOBAL);
}

void S_SET_WEAK(symbolS* symbol)
{
    symbol->bsym->flags = (symbol->bsym->flags | BSF_WEAK) & ~flagword(BSF_GLOBAL | BSF_LOCAL);
}

void copy_symbol_attributes(symbolS* destination, const symbolS* source)
{
    destination->bsym->flags |= source->bsym->flags & BSF_FUNCTION;
    elf_copy_symbol_attributes(destination, source);
}

static const char* const operator_names[] = {
    "illegal", "absent", "constant", "symbol",      "symbol_rva", "register",
    "big",     "uminus", "bit_not",  "logical_not", "multiply",   "divide",
    "modulus", "lshift", "rshift",   "bit_ior",     nullptr,      "bit_xor",
    "bit_and", "add",    "subtract", "eq",          "ne",         "lt",
    "le",      "ge",     "gt",       "logical_and", "logical_or"};

constexpr int columns_per_level = 4;
constexpr int deepest_dump = 7;

static void print_expr_1(FILE* file, const expressionS* expression, int level)
{
    fprintf(file, "expr %lx ", reinterpret_cast<unsigned long>(expression));
    auto operand = [&](const char* before, const symbolS* symbol) {
        fprintf(file, "%s\n%*s<", before, level * columns_per_level, "");
        print_symbol_value_1(file, symbol, level + 1);
        fputc('>', file);
    };
    bool symbolic = false;
    switch (expression->X_op) {
    case O_constant:
        fprintf(file, "constant %lx", long(expression->X_add_number));
        break;
    case O_register:
        fprintf(file, "register #%d", expression->X_add_number);
        break;
    case O_symbol:
        operand("symbol", expression->X_add_symbol);
        symbolic = true;
        break;
    case O_uminus:
        fputs("uminus -<", file);
        print_symbol_value_1(file, expression->X_add_symbol, level + 1);
        fputc('>', file);
        symbolic = true;
        break;
    case O_add:
    case O_subtract:
        operand(operator_names[expression->X_op], expression->X_add_symbol);
        operand("", expression->X_op_symbol);
        symbolic = true;
        break;
    default:
        if (expression->X_op < O_max && operator_names[expression->X_op])
            fputs(operator_names[expression->X_op], file);
        else
            fprintf(file, "{unknown opcode %d}", expression->X_op);
    }
    if (symbolic && expression->X_add_number)
        fprintf(file, "\n%*s%lx", level * columns_per_level, "", long(expression->X_add_number));
}

void print_symbol_value_1(FILE* file, const symbolS* symbol, int level)
{
    const char* name = S_GET_NAME(symbol);
    fprintf(file, "sym %lx %s", reinterpret_cast<unsigned long>(symbol),
            name && *name ? name : "(unnamed)");
    if (symbol->sy_frag != &zero_address_frag)
        fprintf(file, " frag %lx", reinterpret_cast<unsigned long>(symbol->sy_frag));
    const struct {
        bool applies;
        const char* word;
    } words[] = {
        {symbol->written, " written"},
        {symbol->sy_resolved, " resolved"},
        {symbol->sy_resolving && !symbol->sy_resolved, " resolving"},
        {symbol->sy_used_in_reloc, " used-in-reloc"},
        {symbol->sy_used, " used"},
        {S_IS_LOCAL(symbol), " local"},
        {S_IS_EXTERNAL(symbol), " extern"},
        {S_IS_DEBUG(symbol), " debug"},
        {S_IS_DEFINED(symbol), " defined"},
    };
    for (const auto& w : words)
        if (w.applies)
            fputs(w.word, file);
    segT segment = S_GET_SEGMENT(symbol);
    fprintf(file, " %s", segment->name);
    if (symbol->sy_resolved) {
        if (segment != undefined_section && segment != expr_section)
            fprintf(file, " %lx", long(symbol->sy_value.X_add_number));
    } else if (level <= deepest_dump && segment != undefined_section) {
        fprintf(file, "\n%*s<", level * columns_per_level, "");
        print_expr_1(file, &symbol->sy_value, level + 1);
        fputc('>', file);
    }
}

void print_symbol_value(const symbolS* symbol)
{
    print_symbol_value_1(stderr, symbol);
    fputc('\n', stderr);
}

void print_expr(const expressionS* expression)
{
    print_expr_1(stderr, expression, 0);
    fputc('\n', stderr);
}

void symbol_print_statistics(FILE* stream)
{
    hash_print_statistics(stream, "symbol table", sy_hash);
}
