// The reader works directly in the buffer: it ends a name with a NUL, and restores the byte later.
#include "statements.hpp"

#include "conditionals.hpp"
#include "directives.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "listing.hpp"
#include "options.hpp"

#include <cctype>
#include <macro.hpp>
#include <string>
#include <utility>

char* input_line_pointer;
char* buffer_limit;
symbolS* line_label;
bool mri_pending_align;
std::array<unsigned char, 256> lex_type;

static hash_control po_hash;

static void pop_insert(std::span<const pseudo_typeS> table, const char* name, bool may_exist)
{
    for (const pseudo_typeS& row : table) {
        const char* failure = hash_insert(po_hash, row.poc_name, &row);
        if (failure && !(may_exist && strcmp(failure, "exists") == 0))
            koda_fatal("error constructing %s pseudo-op table: %s", name, failure);
    }
}

void read_begin()
{
    // If a name is in several tables, the first one wins.
    po_hash = hash_new();
    pop_insert(md_pseudo_table, "md", false);
    pop_insert(elf_pseudo_table, "obj", true);
    pop_insert(standard_directives, "standard", true);

    for (int c = 0; c < 256; ++c)
        lex_type[size_t(c)] = c < 128 && isalpha(c)   ? LEX_NAME | LEX_BEGIN_NAME
                              : c < 128 && isdigit(c) ? LEX_NAME
                                                      : 0;
    for (unsigned char c : {'$', '.', '_'})
        lex_type[c] = LEX_NAME | LEX_BEGIN_NAME;
    if (flag_mri)
        lex_type['?'] = LEX_NAME | LEX_BEGIN_NAME;
    for (unsigned char c : {'\0', '\n', ';', '"', '\\'})
        lex_type[c] = LEX_MAY_END;
}

void read_print_statistics(FILE* stream)
{
    hash_print_statistics(stream, "pseudo-op table", po_hash);
}

void read_next_buffer()
{
    buffer_limit = input_scrub_next_buffer(&input_line_pointer);
}

static void skip_statement()
{
    while (input_line_pointer < buffer_limit && !is_end_of_line(*input_line_pointer++))
        ;
}

// In MRI mode, most statements start at an even address. After an odd number of bytes, this adds
// one byte, and moves the statement's label after it.
static void align_after_odd_bytes()
{
    if (!mri_pending_align)
        return;
    do_align(1, nullptr, 0, 0);
    mri_pending_align = false;
    if (line_label && line_label->sy_mri_common) {
        line_label->sy_value.X_add_number = S_GET_VALUE(mri_common_symbol);
    } else if (line_label) {
        line_label->sy_frag = frag_now;
        S_SET_VALUE(line_label, offsetT(frag_now_fix()));
    }
}

// Returns false if the source ends here.
static bool read_directive(const char* name, char after_name)
{
    auto row = static_cast<const pseudo_typeS*>(hash_find(po_hash, name + 1));
    if (!row) {
        koda_bad("Unknown pseudo-op:  `%s'", name);
        *input_line_pointer = after_name;
        s_ignore(0);
        return true;
    }
    if (!(row->flags & may_be_odd))
        align_after_odd_bytes();
    *input_line_pointer = after_name;
    if (after_name == ' ' || after_name == '\t')
        ++input_line_pointer;
    row->poc_handler(row->poc_val);
    return !(row->flags & ends_source);
}

// Where the statement at P ends: a ';' in a string does not end it.
static char* end_of_statement(char* p)
{
    for (bool quoted = false;; ++p) {
        while (!(lex_type[static_cast<unsigned char>(*p)] & LEX_MAY_END))
            ++p;
        if (*p == '\n' || (*p == ';' && !quoted) || p >= buffer_limit)
            return p;
        if (*p == '"')
            quoted = !quoted;
        else if (*p == '\\' && quoted && p[1] != '\n')
            ++p;
    }
}

static void read_instruction(char* statement, char after_name)
{
    *input_line_pointer = after_name;
    input_line_pointer = end_of_statement(input_line_pointer);
    char end = std::exchange(*input_line_pointer, '\0');
    if (macro_defined) {
        sb expansion;
        const char* error = nullptr;
        if (check_macro(statement, expansion, '\0', error)) {
            if (error)
                koda_bad("%s", error);
            *input_line_pointer++ = end;
            input_scrub_include_sb(expansion, input_line_pointer);
            read_next_buffer();
            return;
        }
    }
    align_after_odd_bytes();
    md_assemble(statement);
    *input_line_pointer++ = end;
}

// Returns false if the source ends here.
static bool read_named_statement()
{
    if (ignore_input()) {
        skip_statement();
        return true;
    }
    char* name = input_line_pointer;
    char c = get_symbol_end();
    if (c == ':') {
        line_label = colon(name);
        *input_line_pointer++ = ':';
        skip_blank();
        return true;
    }
    if (c == '=' || ((c == ' ' || c == '\t') && input_line_pointer[1] == '=')) {
        input_line_pointer += c != '=';
        equals(name);
        demand_empty_rest_of_line();
        return true;
    }
    for (char* p = name; *p; ++p)
        if (*p >= 'A' && *p <= 'Z')
            *p |= 0x20;
    if (*name == '.')
        return read_directive(name, c);
    read_instruction(name, c);
    return true;
}

// Reads a label like 1: or 1$:. Returns whether there was one.
static bool read_numbered_label()
{
    char* p = input_line_pointer;
    unsigned number = 0;
    for (; *p >= '0' && *p <= '9'; ++p)
        number = number * 10 + unsigned(*p - '0');
    auto label = int(number);
    if (*p == '$' && p[1] == ':') {
        if (dollar_label_defined(label))
            koda_fatal("label \"%d$\" redefined", label);
        define_dollar_label(label);
        colon(dollar_label_name(label, 0).c_str());
        input_line_pointer = p + 2;
    } else if (*p == ':') {
        fb_label_instance_inc(label);
        colon(fb_label_name(label, 0).c_str());
        input_line_pointer = p + 1;
    } else {
        return false;
    }
    skip_blank();
    return true;
}

// Reads a label or a statement. Returns false if the source ends here.
static bool read_statement()
{
    if (is_end_of_line(input_line_pointer[-1])) {
        if (input_line_pointer[-1] == '\n')
            bump_line_counters();
        line_label = nullptr;
    }
    char c = *input_line_pointer;
    if (c == ' ' || c == '\t' || c == '\f' || c == '\0')
        c = *++input_line_pointer;
    if (listing)
        listing_newline(input_line_pointer);
    if (is_name_beginner(c))
        return read_named_statement();
    if (is_end_of_line(c)) {
        ++input_line_pointer;
        return true;
    }
    if (ignore_input())
        skip_statement();
    else if (c < '0' || c > '9' || !read_numbered_label())
        ignore_rest_of_line();
    return true;
}

void read_a_source_file(const char* name)
{
    input_scrub_new_file(name);
    listing_file(name);
    listing_newline("");
    for (read_next_buffer(); buffer_limit; read_next_buffer())
        while (input_line_pointer < buffer_limit)
            if (!read_statement() &&
                !input_scrub_leave_include(&input_line_pointer, &buffer_limit)) {
                input_scrub_close();
                return;
            }
    input_scrub_close();
}

std::string read_name()
{
    char* start = input_line_pointer;
    char c = get_symbol_end();
    std::string name = start;
    *input_line_pointer = c;
    return name;
}

bool skip_comma()
{
    skip_blank();
    if (*input_line_pointer != ',')
        return false;
    ++input_line_pointer;
    skip_blank();
    return true;
}

bool is_it_end_of_statement()
{
    skip_blank();
    return is_end_of_line(*input_line_pointer);
}

void demand_empty_rest_of_line()
{
    skip_blank();
    if (is_end_of_line(*input_line_pointer))
        ++input_line_pointer;
    else
        ignore_rest_of_line();
}

void ignore_rest_of_line()
{
    char c = *input_line_pointer;
    if (!is_end_of_line(c)) {
        if (isprint(static_cast<unsigned char>(c)))
            koda_bad("Rest of line ignored. First ignored character is `%c'.", c);
        else
            koda_bad("Rest of line ignored. First ignored character valued 0x%x.",
                     static_cast<unsigned char>(c));
    }
    s_ignore(0);
}

void s_ignore(int)
{
    skip_statement();
}

offsetT absolute_value(const expressionS& value)
{
    if (value.X_op == O_constant)
        return value.X_add_number;
    if (value.X_op != O_absent)
        koda_bad("bad or irreducible absolute expression; zero assumed");
    return 0;
}

offsetT get_absolute_expression()
{
    expressionS value;
    expression(&value);
    return absolute_value(value);
}

static segT get_segmented_expression(expressionS* result)
{
    segT segment = expression(result);
    if (result->X_op == O_illegal || result->X_op == O_absent || result->X_op == O_big) {
        koda_bad("expected address expression; zero assumed");
        *result = {};
        result->X_op = O_constant;
        segment = absolute_section;
    }
    return segment;
}

segT get_known_segmented_expression(expressionS* result)
{
    segT segment = get_segmented_expression(result);
    if (segment != undefined_section)
        return segment;
    const symbolS* symbol = result->X_add_symbol;
    if (symbol && S_GET_SEGMENT(symbol) != expr_section)
        koda_warn("symbol \"%s\" undefined; zero assumed", readable_name(symbol));
    else
        koda_warn("some symbol undefined; zero assumed");
    *result = {};
    result->X_op = O_constant;
    return absolute_section;
}

char* demand_copy_string(int* length)
{
    *length = 0;
    skip_blank();
    if (*input_line_pointer != '"') {
        koda_warn("Missing string");
        ignore_rest_of_line();
        return nullptr;
    }
    ++input_line_pointer;
    std::string text;
    for (int c; (c = next_char_of_string()) <= 255;)
        text += char(c);
    *length = int(text.size());
    return notes.copy(text);
}

char* demand_copy_C_string(int* length)
{
    char* text = demand_copy_string(length);
    if (text && memchr(text, '\0', size_t(*length))) {
        koda_bad("This string may not contain '\\0'");
        s_ignore(0);
        *length = 0;
        return nullptr;
    }
    return text;
}

void equals(const char* name)
{
    input_line_pointer += input_line_pointer[1] == '=' ? 2 : 1;
    while (*input_line_pointer == ' ' || *input_line_pointer == '\t')
        ++input_line_pointer;
    if (strcmp(name, ".") == 0) {
        expressionS target;
        segT segment = get_known_segmented_expression(&target);
        do_org(segment, &target, 0);
        return;
    }
    pseudo_set(symbol_find_or_make(name));
}

static void set_number(symbolS* symbol, segT segment, const expressionS& value)
{
    S_SET_VALUE(symbol, value.X_add_number);
    symbol->sy_value.X_unsigned = value.X_unsigned;
    symbol->sy_value.X_negative = value.X_negative;
    S_SET_SEGMENT(symbol, segment);
    symbol->sy_frag = &zero_address_frag;
}

void pseudo_set(symbolS* symbol)
{
    expressionS value;
    expression(&value);
    if (symbol->bsym->flags & BSF_SECTION_SYM) {
        koda_bad("symbol `%s' already defined", S_GET_NAME(symbol));
        return;
    }
    const char* invalid = value.X_op == O_illegal  ? "illegal expression"
                          : value.X_op == O_absent ? "missing expression"
                          : value.X_op != O_big    ? nullptr
                          : value.X_add_number > 0 ? "bignum number invalid"
                                                   : "floating point number invalid";
    if (invalid) {
        koda_bad("%s; zero assumed", invalid);
        value = {};
        value.X_op = O_constant;
    }

    symbol = symbol_for_setting(symbol);
    const symbolS* base = value.X_add_symbol;
    if (value.X_op == O_constant) {
        set_number(symbol, absolute_section, value);
    } else if (value.X_op == O_register) {
        set_number(symbol, reg_section, value);
    } else if (value.X_op == O_symbol && base->sy_value.X_op == O_constant &&
               is_normal_section(S_GET_SEGMENT(base))) {
        S_SET_VALUE(symbol, wrapping_add(base->sy_value.X_add_number, value.X_add_number));
        S_SET_SEGMENT(symbol, S_GET_SEGMENT(base));
        symbol->sy_frag = base->sy_frag;
        if (value.X_add_number == 0)
            copy_symbol_attributes(symbol, base);
    } else {
        symbol->sy_value = value;
        S_SET_SEGMENT(symbol, expr_section);
        symbol->sy_frag = &zero_address_frag;
    }
}

bool get_line_sb(sb& line)
{
    if (input_line_pointer[-1] == '\n')
        bump_line_counters();
    if (input_line_pointer >= buffer_limit) {
        read_next_buffer();
        if (!buffer_limit)
            return false;
    }
    char* start = input_line_pointer;
    char* p = end_of_statement(start);
    sb_add_buffer(line, start, int(p - start));
    if (*p == ';')
        ++p;
    for (; p < buffer_limit && *p == '\n'; ++p)
        if (p != start && p[-1] == '\n')
            bump_line_counters();
    input_line_pointer = p;
    return true;
}
