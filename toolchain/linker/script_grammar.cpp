// A recursive-descent parser: each rule of the grammar is a function with the rule's name.
// Functions change the scanner's state for parts that need other tokens.
#include "script_grammar.hpp"

#include "emulation.hpp"
#include "file_search.hpp"
#include "messages.hpp"
#include "mri_scripts.hpp"
#include "script_commands.hpp"

#include <cstring>

bool had_script;

static const char* error_context; // the kind of script, for messages; may be null

[[noreturn]] static void syntax_error(const char* problem = "parse error")
{
    if (tetherfile_assumed_script)
        einfo("%P:%s: file format not recognized; treating as linker script\n",
              current_position().file);
    if (error_context)
        fatal("%P%F:%S: %s in %s\n", problem, error_context);
    fatal("%P%F:%S: %s\n", problem);
}

namespace {

// Limits the depth of a rule that can contain itself.
class nested_rule {
public:
    nested_rule()
    {
        constexpr int deepest = 5000;
        if (++depth > deepest)
            syntax_error("parser stack overflow");
    }
    nested_rule(const nested_rule&) = delete;
    ~nested_rule() { --depth; }

private:
    static inline int depth;
};

} // namespace

static bool next_is(int code)
{
    return peek().code == code;
}

static bool accept(int code)
{
    if (!next_is(code))
        return false;
    take();
    return true;
}

static token expect(int code)
{
    if (!next_is(code))
        syntax_error();
    return take();
}

static const char* name()
{
    return expect(NAME).name;
}

static const char* name_in_parentheses()
{
    expect('(');
    const char* result = name();
    expect(')');
    return result;
}

static void include(void (*parse)())
{
    tetherfile_open_command_file(name());
    parse();
    expect(END);
}

// ---- Expressions

static etree_type* exp();

static etree_type* exp_in_parentheses()
{
    expect('(');
    etree_type* result = exp();
    expect(')');
    return result;
}

static bool reads_length; // while the LENGTH of a memory region is read

// LENGTH = 4096M does not fit into 32 bits, and becomes 0xffffffff.
static addressT value_of(const token& number)
{
    constexpr addressT last_address = 0xffffffff;
    if (number.integer <= last_address)
        return addressT(number.integer);
    if (!reads_length)
        fatal("%P%F:%S: number does not fit into 32 bits\n");
    return last_address;
}

static etree_type* operand()
{
    nested_rule rule;
    token first = take();
    switch (first.code) {
    case '-':
    case '!':
    case '~':
        return exp_unop(first.code, operand());
    case '+':
        return operand();
    case '(': {
        etree_type* result = exp();
        expect(')');
        return result;
    }
    case NEXT:
    case ABSOLUTE:
    case ALIGN_K:
        return exp_unop(first.code, exp_in_parentheses());
    case BLOCK:
        return exp_unop(ALIGN_K, exp_in_parentheses());
    case DEFINED:
    case SIZEOF:
    case ADDR:
    case LOADADDR:
        return exp_nameop(first.code, name_in_parentheses());
    case SIZEOF_HEADERS:
        return exp_nameop(first.code, nullptr);
    case MAX:
    case MIN: {
        expect('(');
        etree_type* left = exp();
        expect(',');
        etree_type* right = exp();
        expect(')');
        return exp_binop(first.code, left, right);
    }
    case INT:
        return exp_intop(value_of(first));
    case NAME:
        return exp_nameop(NAME, first.name);
    default:
        syntax_error();
    }
}

// The precedence of a binary operator; 0 for other tokens.
static int rank_of(int code)
{
    constexpr struct {
        int code, rank;
    } ranks[] = {
        {OROR, 1},   {ANDAND, 2}, {'|', 3}, {'^', 4},  {'&', 5},  {EQ, 6},
        {NE, 6},     {'<', 7},    {'>', 7}, {LE, 7},   {GE, 7},   {LSHIFT, 8},
        {RSHIFT, 8}, {'+', 9},    {'-', 9}, {'*', 10}, {'/', 10}, {'%', 10},
    };
    for (const auto& entry : ranks)
        if (entry.code == code)
            return entry.rank;
    return 0;
}

static etree_type* binary_exp(int lowest_rank)
{
    etree_type* left = operand();
    for (int rank; (rank = rank_of(peek().code)) >= lowest_rank;) {
        int code = take().code;
        left = exp_binop(code, left, binary_exp(rank + 1));
    }
    return left;
}

static etree_type* exp()
{
    etree_type* condition = binary_exp(1);
    if (!accept('?'))
        return condition;
    nested_rule rule;
    etree_type* then = exp();
    expect(':');
    return exp_trinop('?', condition, then, exp());
}

static etree_type* mustbe_exp()
{
    scan_as expression(EXPRESSION);
    return exp();
}

static addressT constant(const char* what)
{
    return exp_get_vma(mustbe_exp(), 0, what, lang_first_phase_enum);
}

// ---- Statements

static void end()
{
    if (!accept(';') && !accept(','))
        syntax_error();
}

// The operator of a compound assignment; '=' for a plain one, 0 for other tokens.
static int assignment_operator(int code)
{
    switch (code) {
    case '=':
        return '=';
    case PLUSEQ:
        return '+';
    case MINUSEQ:
        return '-';
    case MULTEQ:
        return '*';
    case DIVEQ:
        return '/';
    case LSHIFTEQ:
        return LSHIFT;
    case RSHIFTEQ:
        return RSHIFT;
    case ANDEQ:
        return '&';
    case OREQ:
        return '|';
    default:
        return 0;
    }
}

static void assignment_to(const char* dst)
{
    int op = assignment_operator(take().code);
    if (!op)
        syntax_error();
    etree_type* value = mustbe_exp();
    if (op != '=')
        value = exp_binop(op, exp_nameop(NAME, dst), value);
    lang_add_assignment(exp_assop('=', dst, value));
    end();
}

static void provide()
{
    expect(PROVIDE);
    expect('(');
    const char* dst = name();
    expect('=');
    etree_type* value = mustbe_exp();
    expect(')');
    lang_add_assignment(exp_provide(dst, value));
    end();
}

// Parses section patterns for FILE (null: every file) up to CLOSE.
static void file_name_list(const char* file, int close)
{
    do {
        token pattern = take();
        if (pattern.code == NAME)
            lang_add_wild(pattern.name, file);
        else if (pattern.code == '*' || pattern.code == '?')
            lang_add_wild(pattern.code == '*' ? "*" : "?", file);
        else
            syntax_error();
        accept(',');
    } while (!accept(close));
}

static void statement_in_section()
{
    token first = take();
    switch (first.code) {
    case ';':
        break;
    case NAME:
        if (accept('('))
            file_name_list(first.name, ')');
        else if (assignment_operator(peek().code))
            assignment_to(first.name);
        else
            lang_add_wild(nullptr, first.name);
        break;
    case '*':
        expect('(');
        file_name_list(nullptr, ')');
        break;
    case '?':
        expect('(');
        file_name_list("?", ')');
        break;
    case '[':
        file_name_list(nullptr, ']');
        break;
    case CREATE_OBJECT_SYMBOLS:
        add_statement<object_symbols_statement>();
        break;
    case CONSTRUCTORS:
        add_statement<constructors_statement>();
        break;
    case QUAD:
    case LONG:
    case SHORT:
    case BYTE: {
        expect('(');
        etree_type* value = mustbe_exp();
        expect(')');
        lang_add_data(first.code, value);
        break;
    }
    case FILL: {
        expect('(');
        addressT value = constant("fill value");
        expect(')');
        lang_add_fill(value);
        break;
    }
    default:
        syntax_error();
    }
}

static void section_body()
{
    scan_as script(SCRIPT);
    expect('{');
    while (!next_is('}'))
        if (next_is(PROVIDE))
            provide();
        else
            statement_in_section();
    expect('}');
}

// ---- Output sections

static section_type type_of(int code)
{
    switch (code) {
    case NOLOAD:
        return noload_section;
    case DSECT:
        return dsect_section;
    case COPY:
        return copy_section;
    case INFO:
        return info_section;
    case OVERLAY:
        return overlay_section;
    default:
        return normal_section;
    }
}

// An optional type in parentheses.
static section_type atype()
{
    if (!accept('('))
        return normal_section;
    section_type type = type_of(take().code);
    if (type == normal_section)
        syntax_error();
    expect(')');
    return type;
}

static bool type_follows()
{
    return next_is('(') && second_is({NOLOAD, DSECT, COPY, INFO, OVERLAY});
}

// The optional address and type of a section, and the colon.
static etree_type* opt_exp_with_type(section_type* type)
{
    etree_type* address = nullptr;
    if (accept(BIND)) {
        address = exp_in_parentheses();
        if (accept(BLOCK))
            exp_in_parentheses();
    } else if (!next_is(':') && !type_follows()) {
        address = exp();
    }
    *type = atype();
    expect(':');
    return address;
}

static etree_type* opt_at()
{
    return accept(AT) ? exp_in_parentheses() : nullptr;
}

static const char* memspec_opt()
{
    return accept('>') ? name() : default_region;
}

static std::vector<phdr_name> phdr_opt()
{
    std::vector<phdr_name> names;
    while (accept(':'))
        names.push_back({name(), false});
    return names;
}

static addressT fill_opt()
{
    return accept('=') ? constant("fill value") : 0;
}

static void output_section(const char* section_name)
{
    scan_as expression(EXPRESSION);
    section_type type;
    etree_type* address = opt_exp_with_type(&type);
    etree_type* load_base = opt_at();
    if (!next_is('{'))
        syntax_error();
    lang_enter_output_section_statement(section_name, address, type, 0, nullptr, nullptr,
                                        load_base);
    section_body();
    const char* region = memspec_opt();
    std::vector<phdr_name> phdrs = phdr_opt();
    lang_leave_output_section_statement(fill_opt(), region, std::move(phdrs));
    accept(',');
}

static void overlay()
{
    expect(OVERLAY);
    scan_as expression(EXPRESSION);
    etree_type* address = next_is(':') ? nullptr : exp();
    expect(':');
    bool nocrossrefs = accept(NOCROSSREFS);
    etree_type* load_base = opt_at();
    expect('{');
    lang_enter_overlay(address, load_base, nocrossrefs);
    while (!accept('}')) {
        lang_enter_overlay_section(name());
        section_body();
        std::vector<phdr_name> phdrs = phdr_opt();
        lang_leave_overlay_section(fill_opt(), std::move(phdrs));
        accept(',');
    }
    const char* region = memspec_opt();
    std::vector<phdr_name> phdrs = phdr_opt();
    lang_leave_overlay(fill_opt(), region, std::move(phdrs));
    accept(',');
}

static void sec_or_group_p1();

static void section_group()
{
    expect(GROUP);
    {
        scan_as expression(EXPRESSION);
        section_type type;
        lang_add_assignment(exp_assop('=', ".", opt_exp_with_type(&type)));
    }
    sec_or_group_p1();
}

static void entry()
{
    expect(ENTRY);
    lang_add_entry(name_in_parentheses(), false);
}

static void sec_or_group_p1()
{
    nested_rule rule;
    expect('{');
    while (!accept('}')) {
        if (next_is(NAME)) {
            const char* first = take().name;
            if (assignment_operator(peek().code))
                assignment_to(first);
            else
                output_section(first);
        } else if (next_is(OVERLAY)) {
            overlay();
        } else if (next_is(GROUP)) {
            section_group();
        } else if (next_is(ENTRY)) {
            entry();
        } else {
            provide();
        }
    }
}

// ---- Memory and program headers

static void memory_attributes()
{
    std::string letters;
    while (!accept(')'))
        if (accept('!'))
            letters += '!';
        else
            letters += name();
    lang_check_attributes(letters.c_str());
}

static addressT region_value(int keyword, const char* what)
{
    expect(keyword);
    expect('=');
    return constant(what);
}

static void memory()
{
    expect('{');
    do {
        memory_region* region = lang_memory_region_lookup(name());
        region->is_declared = true;
        if (accept('('))
            memory_attributes();
        expect(':');
        region->origin = region->current = region_value(ORIGIN, "origin");
        accept(',');
        reads_length = true;
        region->length = region_value(LENGTH, "length");
        reads_length = false;
        accept(',');
    } while (!accept('}'));
}

static etree_type* phdr_type()
{
    constexpr const char* names[] = {"PT_NULL", "PT_LOAD",  "PT_DYNAMIC", "PT_INTERP",
                                     "PT_NOTE", "PT_SHLIB", "PT_PHDR"};
    etree_type* type = exp();
    if (type->node_class == etree_name && type->node_code == NAME)
        for (addressT n = 0; n < std::size(names); ++n)
            if (strcmp(type->name, names[n]) == 0)
                return exp_intop(n);
    return type;
}

static void phdr()
{
    lang_phdr header{};
    header.name = name();
    scan_as expression(EXPRESSION);
    header.type = exp_get_vma(phdr_type(), 0, "program header type", lang_final_phase_enum);
    while (!accept(';')) {
        if (accept(AT)) {
            header.at = exp_in_parentheses();
            continue;
        }
        const char* qualifier = name();
        etree_type* value = next_is('(') ? exp_in_parentheses() : nullptr;
        if (!value && strcmp(qualifier, "FILEHDR") == 0)
            header.filehdr = true;
        else if (!value && strcmp(qualifier, "PHDRS") == 0)
            header.phdrs = true;
        else if (value && strcmp(qualifier, "FLAGS") == 0)
            header.flags = value;
        else
            einfo("%X%P:%S: PHDRS syntax error at `%s'\n", qualifier);
    }
    lang_new_phdr(header);
}

// ---- Versions

static version_patterns vers_defns()
{
    version_patterns patterns;
    while (next_is(VERS_IDENTIFIER)) {
        patterns.push_back(take().name);
        expect(';');
    }
    if (patterns.empty())
        syntax_error();
    return patterns;
}

static void vers_node()
{
    const char* tag = expect(VERS_TAG).name;
    version_patterns globals, locals;
    expect('{');
    if (accept(GLOBAL)) {
        expect(':');
        globals = vers_defns();
    } else if (next_is(VERS_IDENTIFIER)) {
        globals = vers_defns();
        if (!next_is('}'))
            syntax_error();
    }
    if (accept(LOCAL)) {
        expect(':');
        locals = vers_defns();
    }
    expect('}');
    std::vector<const char*> depends;
    while (next_is(VERS_TAG))
        depends.push_back(take().name);
    expect(';');
    lang_register_vers_node(tag, globals, locals, depends);
}

static void version()
{
    scan_as versions(VERS_START);
    expect('{');
    do
        vers_node();
    while (!accept('}'));
}

static void version_script_file()
{
    scan_as versions(VERS_SCRIPT);
    error_context = "VERSION script";
    do
        vers_node();
    while (!accept(END_OF_INPUT));
    error_context = nullptr;
}

// ---- Linker scripts

// Parses a list of inputs in parentheses. Shared libraries in AS_NEEDED (...) are linked only if
// something refers to them.
static void input_list(bool as_needed)
{
    nested_rule rule;
    expect('(');
    do {
        token file = take();
        if (file.code == NAME && strcmp(file.name, "AS_NEEDED") == 0 && next_is('('))
            input_list(true);
        else if (file.code == NAME)
            lang_add_input_file(file.name, lang_input_file_is_search_file_enum)->as_needed =
                as_needed;
        else if (file.code == LNAME)
            lang_add_input_file(file.name, lang_input_file_is_l_enum)->as_needed = as_needed;
        else
            syntax_error();
        accept(',');
    } while (!accept(')'));
}

static void output_format()
{
    expect('(');
    const char* format = name();
    const char* big = nullptr;
    const char* little = nullptr;
    if (accept(',')) {
        big = name();
        expect(',');
        little = name();
    }
    expect(')');
    lang_add_output_format(format, big, little, true);
}

static void high_level_library()
{
    expect('(');
    if (accept(')')) {
        tetheremul_hll(nullptr);
        return;
    }
    do {
        tetheremul_hll(name());
        accept(',');
    } while (!accept(')'));
}

static void low_level_library()
{
    expect('(');
    while (!accept(')')) {
        tetheremul_syslib(name());
        accept(',');
    }
}

static void nocrossrefs()
{
    std::vector<const char*> sections;
    expect('(');
    while (!accept(')')) {
        sections.push_back(name());
        accept(',');
    }
    lang_add_nocrossref(std::move(sections));
}

static void ifile_list();

static void ifile_p1()
{
    switch (peek().code) {
    case NAME: {
        const char* dst = take().name;
        assignment_to(dst);
        return;
    }
    case PROVIDE:
        provide();
        return;
    case ENTRY:
        entry();
        return;
    }
    switch (take().code) {
    case ';':
        break;
    case MEMORY:
        memory();
        break;
    case SECTIONS:
        sec_or_group_p1();
        break;
    case PHDRS:
        expect('{');
        while (!accept('}'))
            phdr();
        break;
    case STARTUP:
        lang_startup(name_in_parentheses());
        break;
    case HLL:
        high_level_library();
        break;
    case SYSLIB:
        low_level_library();
        break;
    case FLOAT:
    case NOFLOAT:
        break;
    case VERSION:
        version();
        break;
    case TARGET_K:
        lang_add_target(name_in_parentheses());
        break;
    case SEARCH_DIR:
        tetherfile_add_library_path(name_in_parentheses(), false);
        break;
    case OUTPUT:
        lang_add_output(name_in_parentheses(), true);
        break;
    case OUTPUT_FORMAT:
        output_format();
        break;
    case OUTPUT_ARCH:
        tetherfile_set_output_arch(name_in_parentheses());
        break;
    case FORCE_COMMON_ALLOCATION:
        command_line.force_common_definition = true;
        break;
    case INPUT:
        input_list(false);
        break;
    case GROUP:
        lang_enter_group();
        input_list(false);
        lang_leave_group();
        break;
    case MAP: // ignored
        name_in_parentheses();
        break;
    case INCLUDE:
        include(ifile_list);
        break;
    case NOCROSSREFS:
        nocrossrefs();
        break;
    default:
        syntax_error();
    }
}

static bool input_ends()
{
    return next_is(END) || next_is(END_OF_INPUT);
}

static void ifile_list()
{
    while (!input_ends())
        ifile_p1();
}

static void script_file()
{
    scan_as both(BOTH);
    ifile_list();
    expect(END_OF_INPUT);
}

// ---- MRI scripts

static void names_with_commas(void (*use)(const char*))
{
    do
        use(name());
    while (accept(','));
}

// A name and a value, with a comma, an equal sign or neither in between.
static void name_and_value(void (*use)(const char*, etree_type*))
{
    const char* first = name();
    if (!accept('='))
        accept(',');
    use(first, exp());
}

static void mri_alias_command()
{
    const char* wanted = name();
    expect(',');
    if (next_is(INT))
        mri_alias(wanted, nullptr, value_of(take()));
    else
        mri_alias(wanted, name(), 0);
}

static void mri_script_lines();

static void mri_script_command()
{
    token command = take();
    switch (command.code) {
    case NAME:
        fatal("%P%F: unrecognised keyword in MRI style script '%s'\n", command.name);
    case CHIP:
        exp();
        if (accept(','))
            exp();
        break;
    case LIST:
        config.map_filename = "-";
        break;
    case ORDER:
        while (next_is(NAME) || next_is(','))
            if (!accept(','))
                mri_order(name());
        break;
    case ENDWORD:
        break;
    case CASE:
        if (next_is(NAME))
            names_with_commas([](const char*) {});
        break;
    case PUBLIC:
        name_and_value(mri_public);
        break;
    case FORMAT:
        mri_format(name());
        break;
    case SECT:
        name_and_value(mri_output_section);
        break;
    case ALIGN_K:
        name_and_value(mri_align);
        break;
    case ALIGNMOD:
        name_and_value(mri_alignmod);
        break;
    case ABSOLUTE:
        names_with_commas(mri_only_load);
        break;
    case LOAD:
        names_with_commas(mri_load);
        break;
    case EXTERN:
        names_with_commas(tetherlang_add_undef);
        break;
    case NAMEWORD:
        mri_name(name());
        break;
    case ALIAS:
        mri_alias_command();
        break;
    case BASE:
        mri_base(exp());
        break;
    case TRUNCATE: // ignored: symbols keep their length
        expect(INT);
        break;
    case INCLUDE:
        include(mri_script_lines);
        break;
    case START:
        lang_add_entry(name(), false);
        break;
    default:
        syntax_error();
    }
}

// One command per line; the last line needs no newline.
static void mri_script_lines()
{
    while (!input_ends()) {
        if (!next_is(NEWLINE))
            mri_script_command();
        if (!input_ends())
            expect(NEWLINE);
    }
}

static void mri_script_file()
{
    scan_as mri(MRI);
    error_context = "MRI style script";
    mri_script_lines();
    expect(END_OF_INPUT);
    mri_draw_tree();
    error_context = nullptr;
}

static void defsym_expr()
{
    scan_as defsym(DEFSYMEXP);
    const char* symbol = name();
    expect('=');
    lang_add_assignment(exp_assop('=', symbol, exp()));
    expect(END_OF_INPUT);
}

void yyparse(parser_input kind)
{
    switch (kind) {
    case input_script:
        script_file();
        break;
    case input_mri_script:
        mri_script_file();
        break;
    case input_version_script:
        version_script_file();
        break;
    case input_defsym:
        defsym_expr();
        break;
    }
}

void parse_script_file(const char* name, parser_input kind)
{
    tetherfile_open_command_file(name);
    // A version script does not replace the built-in script.
    had_script |= kind != input_version_script;
    yyparse(kind);
}
