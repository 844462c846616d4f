#include "expressions.hpp"

#include "messages.hpp"
#include "segments.hpp"
#include "statements.hpp"

#include <cstring>
#include <unordered_map>

static etree_type* new_node(etree_type node)
{
    auto result = make<etree_type>();
    *result = node;
    return result;
}

// Returns NODE, or its value if that is known already.
static etree_type* folded(etree_type node, output_section_statement* current)
{
    etree_value_type result = exp_fold_tree(&node, current, lang_first_phase_enum, 0);
    return result.valid ? exp_intop(result.value) : new_node(node);
}

etree_type* exp_intop(addressT value)
{
    return new_node({.node_code = INT, .node_class = etree_value, .value = value});
}

etree_type* exp_relop(asection* section, addressT value)
{
    return new_node(
        {.node_code = REL, .node_class = etree_rel, .value = value, .section = section});
}

etree_type* exp_binop(int code, etree_type* lhs, etree_type* rhs)
{
    return folded({.node_code = code, .node_class = etree_binary, .lhs = lhs, .rhs = rhs},
                  abs_output_section);
}

etree_type* exp_trinop(int code, etree_type* cond, etree_type* lhs, etree_type* rhs)
{
    return folded(
        {.node_code = code, .node_class = etree_trinary, .cond = cond, .lhs = lhs, .rhs = rhs},
        abs_output_section);
}

etree_type* exp_unop(int code, etree_type* child)
{
    return folded({.node_code = code, .node_class = etree_unary, .rhs = child}, abs_output_section);
}

etree_type* exp_nameop(int code, const char* name)
{
    return new_node({.node_code = code, .node_class = etree_name, .name = name});
}

etree_type* exp_assop(int code, const char* dst, etree_type* src)
{
    return new_node({.node_code = code, .node_class = etree_assign, .rhs = src, .name = dst});
}

etree_type* exp_provide(const char* dst, etree_type* src)
{
    return new_node({.node_code = '=', .node_class = etree_provide, .rhs = src, .name = dst});
}

addressT section_address(const output_section_statement* section)
{
    return section && section->bfd_section ? addressT(section->bfd_section->vma) : 0;
}

// The context in which a tree is evaluated.
namespace {
struct folding {
    output_section_statement* current;
    lang_phase_type phase;
    addressT dot;
    addressT* dot_out;

    etree_value_type fold(etree_type* tree) const;
    etree_value_type unary(const etree_type* tree) const;
    etree_value_type binary(const etree_type* tree) const;
    etree_value_type name(const etree_type* tree) const;
    etree_value_type symbol(const char* name) const;
    etree_value_type section(const etree_type* tree) const;
    etree_value_type assign(etree_type* tree) const;
    void move_dot(const etree_type* tree) const;

    // Returns an address as a value relative to the current section. Outside of sections, a shared
    // object uses section_before_dot instead, so that the address moves with the object.
    etree_value_type relative(addressT address) const
    {
        output_section_statement* base = current;
        if (current == abs_output_section && shared_link() && section_before_dot)
            base = section_before_dot;
        return {address - section_address(base), base, true};
    }
};
} // namespace

static etree_value_type absolute(addressT value)
{
    return {value, abs_output_section, true, true};
}

static addressT address_of(const etree_value_type& value)
{
    return value.value + section_address(value.section);
}

static void make_absolute(etree_value_type& value)
{
    value = absolute(value.is_number ? value.value : address_of(value));
}

static addressT round_up(addressT value, addressT multiple)
{
    return multiple ? (value + multiple - 1) / multiple * multiple : value;
}

etree_value_type folding::unary(const etree_type* tree) const
{
    etree_value_type result = fold(tree->rhs);
    if (!result.valid)
        return result;
    bool first = phase == lang_first_phase_enum;
    switch (tree->node_code) {
    case ALIGN_K:
        return first ? etree_value_type() : relative(round_up(dot, result.value));
    case NEXT:
        return phase == lang_allocating_phase_enum ? absolute(round_up(dot, result.value))
                                                   : etree_value_type();
    case ABSOLUTE:
        if (first)
            return {};
        return absolute(address_of(result));
    case '!':
        make_absolute(result);
        result.value = !result.value;
        return result;
    case '-':
        make_absolute(result);
        result.value = -result.value;
        return result;
    case '~':
        make_absolute(result);
        result.value = ~result.value;
        return result;
    default:
        check(false);
        return {};
    }
}

// Divides signed numbers. In 32 bits, the smallest one divided by -1 would overflow.
static addressT divide(int code, addressT left, addressT right)
{
    if (!right)
        fatal(code == '%' ? "%F%S %% by zero\n" : "%F%S / by zero\n");
    int64_t a = int32_t(left);
    int64_t b = int32_t(right);
    return addressT(code == '%' ? a % b : a / b);
}

static addressT compute(int code, addressT a, addressT b)
{
    switch (code) {
    case '%':
    case '/':
        return divide(code, a, b);
    case '+':
        return a + b;
    case '-':
        return a - b;
    case '*':
        return a * b;
    case '&':
        return a & b;
    case '^':
        return a ^ b;
    case '|':
        return a | b;
    case LSHIFT:
        return a << (b % 32);
    case RSHIFT:
        return a >> (b % 32);
    case EQ:
        return a == b;
    case NE:
        return a != b;
    case '<':
        return a < b;
    case '>':
        return a > b;
    case LE:
        return a <= b;
    case GE:
        return a >= b;
    case ANDAND:
        return a && b;
    case OROR:
        return a || b;
    case MAX:
        return a < b ? b : a;
    case MIN:
        return a > b ? b : a;
    default:
        check(false);
        return 0;
    }
}

static bool compares(int code)
{
    return code == EQ || code == NE || code == '<' || code == '>' || code == LE || code == GE ||
           code == MAX || code == MIN;
}

etree_value_type folding::binary(const etree_type* tree) const
{
    etree_value_type left = fold(tree->lhs);
    if (!left.valid)
        return left;
    etree_value_type right = fold(tree->rhs);
    if (!right.valid)
        return right;
    int code = tree->node_code;
    // If the output can't move, `start = .' outside of sections defines a number. `. - start' is a
    // distance all the same.
    bool is_fixed = right.section == abs_output_section && !shared_link() && !relocatable_link();
    bool is_distance = code == '-' && (!right.is_number || is_fixed);
    bool same_section = left.section == right.section;
    // In `MAX(., 0x200)', the number is an offset in the section, as in `. = 0x200'.
    bool has_offset =
        same_section && left.is_number != right.is_number && (is_distance || compares(code));
    auto operand = [&](const etree_value_type& value) {
        return value.is_number && !has_offset ? value.value : address_of(value);
    };
    addressT result = compute(code, operand(left), operand(right));
    bool in_section = current != abs_output_section;
    if (is_distance || (left.is_number && right.is_number))
        return {result, same_section && in_section ? left.section : abs_output_section, true, true};
    bool keeps_section = code == '+' || code == '-' || code == MAX || code == MIN;
    if (!keeps_section || !(in_section || shared_link()))
        return absolute(result);
    etree_value_type address = left.is_number ? right : left;
    address.value = result - section_address(address.section);
    return address;
}

static bfd_link_hash_entry* find_symbol(const char* name)
{
    return bfd_wrapped_link_hash_lookup(state.output_bfd, &link_info, name, false, false, true);
}

etree_value_type folding::symbol(const char* name) const
{
    bfd_link_hash_entry* h = find_symbol(name);
    if (is_defined(h)) {
        asection* section = h->u.def.section;
        if (bfd_is_abs_section(section))
            return absolute(addressT(h->u.def.value));
        // Sections of shared objects are not in the output.
        if (section->output_section)
            if (auto home =
                    static_cast<output_section_statement*>(section->output_section->userdata))
                return {addressT(h->u.def.value + section->output_offset), home, true};
    }
    if (phase == lang_final_phase_enum)
        fatal("%F%S: undefined symbol `%s' referenced in expression\n", name);
    return {};
}

etree_value_type folding::section(const etree_type* tree) const
{
    const char* what = tree->node_code == SIZEOF ? "SIZEOF"
                       : tree->node_code == ADDR ? "ADDR"
                                                 : "LOADADDR";
    output_section_statement* os = lang_output_section_find(tree->name);
    if (!os)
        fatal("%F%P: %s uses undefined section %s\n", what, tree->name);
    if (!os->processed)
        fatal("%F%P: %s forward reference of section %s\n", what, tree->name);
    if (tree->node_code == SIZEOF)
        return absolute(os->bfd_section ? addressT(os->bfd_section->size) : 0);
    if (tree->node_code == LOADADDR && os->bfd_section &&
        os->bfd_section->lma != section_address(os))
        return absolute(addressT(os->bfd_section->lma));
    return {0, os, true};
}

etree_value_type folding::name(const etree_type* tree) const
{
    // The types in PHDRS are evaluated with lang_final_phase_enum, but usually before the output
    // file is open. Names have no values then.
    if (phase == lang_first_phase_enum || !state.output_bfd)
        return {};
    switch (tree->node_code) {
    case NAME:
        return strcmp(tree->name, ".") == 0 ? relative(dot) : symbol(tree->name);
    case SIZEOF_HEADERS:
        return absolute(headers_size());
    case DEFINED: {
        bfd_link_hash_entry* h = find_symbol(tree->name);
        return absolute(is_defined(h) || (h && h->type == bfd_link_hash_common));
    }
    case SIZEOF:
    case ADDR:
    case LOADADDR:
        return section(tree);
    default:
        check(false);
        return {};
    }
}

void folding::move_dot(const etree_type* tree) const
{
    if (tree->node_class == etree_provide)
        fatal("%F%S can not PROVIDE assignment to location counter\n");
    // Inside a section, the allocating phase inserts padding for the assignment. In the final
    // phase, the padding moves the counter, so the assignment must not move it again.
    bool moves = phase == lang_allocating_phase_enum ||
                 (phase == lang_final_phase_enum && current == abs_output_section);
    if (!moves || !dot_out)
        return;
    etree_value_type value =
        folding{current, lang_allocating_phase_enum, dot, nullptr}.fold(tree->rhs);
    if (!value.valid)
        fatal("%F%S invalid assignment to location counter\n");
    addressT next = address_of(value);
    if (current != abs_output_section && next < dot)
        fatal("%F%S cannot move location counter backwards (from %V to %V)\n", dot, next);
    *dot_out = next;
}

output_section_statement* section_before_dot;

// The input files' symbols that a script has redefined, each with its original definition.
static std::unordered_map<bfd_link_hash_entry*, bfd_link_hash_entry> changed_symbols;

void exp_restore_symbols()
{
    for (auto& [h, input] : changed_symbols) {
        h->type = input.type;
        h->u.def = input.u.def;
    }
}

// Whether the symbol is undefined or common. bfd_link_hash_new counts as undefined: the library
// gives that type to an undefined symbol that a script will define.
static bool is_missing(const bfd_link_hash_entry* h)
{
    return h->type == bfd_link_hash_new || h->type == bfd_link_hash_undefined ||
           h->type == bfd_link_hash_undefweak || h->type == bfd_link_hash_common;
}

etree_value_type folding::assign(etree_type* tree) const
{
    if (strcmp(tree->name, ".") == 0) {
        move_dot(tree);
        return relative(dot_out ? *dot_out : dot);
    }
    etree_value_type value = fold(tree->rhs);
    if (!value.valid)
        return value;
    bool provide = tree->node_class == etree_provide;
    bfd_link_hash_entry* h =
        bfd_link_hash_lookup(link_info.hash, tree->name, !provide, false, false);
    if (!h) {
        if (!provide)
            fatal("%P%F:%s: hash creation failed\n", tree->name);
        return value;
    }
    // PROVIDE defines only missing symbols, but updates those that it defined in an earlier pass.
    if (provide && !tree->provided && !is_missing(h))
        return value;
    tree->provided = provide;
    if (!h->ldscript_def && is_defined(h))
        changed_symbols.try_emplace(h, *h);
    h->type = bfd_link_hash_defined;
    h->u.def.value = value.value;
    h->u.def.section = value.section && value.section->bfd_section ? value.section->bfd_section
                                                                   : bfd_abs_section_ptr;
    h->linker_def = 0;
    h->ldscript_def = 1;
    return value;
}

etree_value_type folding::fold(etree_type* tree) const
{
    if (!tree)
        return {};
    switch (tree->node_class) {
    case etree_value:
        return {tree->value, current, true, true};
    case etree_rel:
        if (phase != lang_final_phase_enum)
            return {};
        return relative(addressT(tree->section->output_section->vma + tree->section->output_offset +
                                 tree->value));
    case etree_trinary: {
        etree_value_type condition = fold(tree->cond);
        if (!condition.valid)
            return condition;
        return fold(condition.value ? tree->lhs : tree->rhs);
    }
    case etree_unary:
        return unary(tree);
    case etree_binary:
        return binary(tree);
    case etree_name:
        return name(tree);
    case etree_assign:
    case etree_provide:
        return assign(tree);
    }
    check(false);
    return {};
}

etree_value_type exp_fold_tree(etree_type* tree, output_section_statement* current,
                               lang_phase_type phase, addressT dot, addressT* dot_out)
{
    return folding{current, phase, dot, dot_out}.fold(tree);
}

addressT exp_get_vma(etree_type* tree, addressT fallback, const char* what, lang_phase_type phase)
{
    if (!tree)
        return fallback;
    etree_value_type result = exp_fold_tree(tree, abs_output_section, phase, 0);
    if (!result.valid)
        fatal("%F%S nonconstant expression for %s\n", what);
    return result.value;
}

static constexpr struct {
    int code;
    const char* text;
} token_texts[] = {
    {INT, "int"},
    {REL, "relocateable"},
    {NAME, "NAME"},
    {PLUSEQ, "+="},
    {MINUSEQ, "-="},
    {MULTEQ, "*="},
    {DIVEQ, "/="},
    {LSHIFTEQ, "<<="},
    {RSHIFTEQ, ">>="},
    {ANDEQ, "&="},
    {OREQ, "|="},
    {OROR, "||"},
    {ANDAND, "&&"},
    {EQ, "=="},
    {NE, "!="},
    {LE, "<="},
    {GE, ">="},
    {LSHIFT, "<<"},
    {RSHIFT, ">>"},
    {ALIGN_K, "ALIGN"},
    {SIZEOF_HEADERS, "SIZEOF_HEADERS"},
    {NEXT, "NEXT"},
    {SIZEOF, "SIZEOF"},
    {ADDR, "ADDR"},
    {LOADADDR, "LOADADDR"},
    {DEFINED, "DEFINED"},
    {ABSOLUTE, "ABSOLUTE"},
    {MAX, "MAX"},
    {MIN, "MIN"},
};

static void print_token(int code)
{
    for (const auto& entry : token_texts)
        if (entry.code == code) {
            minfo("%s", entry.text);
            return;
        }
    minfo("%c", code);
}

void exp_print_tree(const etree_type* tree)
{
    switch (tree->node_class) {
    case etree_binary:
        minfo("(");
        exp_print_tree(tree->lhs);
        print_token(tree->node_code);
        exp_print_tree(tree->rhs);
        minfo(")");
        break;
    case etree_trinary:
        exp_print_tree(tree->cond);
        minfo("?");
        exp_print_tree(tree->lhs);
        minfo(":");
        exp_print_tree(tree->rhs);
        break;
    case etree_unary:
        print_token(tree->node_code);
        minfo("(");
        exp_print_tree(tree->rhs);
        minfo(")");
        break;
    case etree_name:
        if (tree->node_code == NAME) {
            minfo("%s", tree->name);
            break;
        }
        print_token(tree->node_code);
        if (tree->name)
            minfo("(%s)", tree->name);
        break;
    case etree_assign:
        minfo("%s", tree->name);
        print_token(tree->node_code);
        exp_print_tree(tree->rhs);
        break;
    case etree_provide:
        minfo("PROVIDE (%s, ", tree->name);
        exp_print_tree(tree->rhs);
        minfo(")");
        break;
    case etree_value:
        minfo("0x%v", tree->value);
        break;
    case etree_rel:
        if (tree->section->owner)
            minfo("%B:", tree->section->owner);
        minfo("%s+0x%v", tree->section->name, tree->value);
        break;
    }
}
