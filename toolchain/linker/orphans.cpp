// Orphans are input sections that match no pattern of the script. An orphan goes into the output
// section with its name. If there is no such section, a new one is added. It follows the orphan's
// neighbour: an output section of the script for the same kind of contents.
#include "orphans.hpp"

#include "placement.hpp"
#include "script_commands.hpp"

#include <cctype>
#include <cstring>

static bool starts_with(const char* name, std::string_view prefix)
{
    return strncmp(name, prefix.data(), prefix.size()) == 0;
}

static output_section_statement* first_relocation_section()
{
    for (output_section_statement* os : output_sections)
        if (os->bfd_section && os->bfd_section->flags & SEC_ALLOC && starts_with(os->name, ".rel"))
            return os;
    return nullptr;
}

static output_section_statement* section_before(const statement* wanted)
{
    output_section_statement* before = nullptr;
    for (statement* s = main_list.head; s && s != wanted; s = s->next)
        if (s->type == lang_output_section_statement_enum)
            before = static_cast<output_section_statement*>(s);
    return before;
}

static output_section_statement* neighbour_of(const asection* section)
{
    flagword flags = section->flags;
    bool relocations = starts_with(section->name, ".rel");
    // Thread-local sections must be adjacent, those with contents first.
    bool thread_local_data = flags & SEC_THREAD_LOCAL;
    if (thread_local_data && flags & SEC_HAS_CONTENTS)
        if (const output_section_statement* rest = lang_output_section_find(".tbss"))
            return section_before(rest);
    const struct {
        bool suits;
        const char* name;
    } choices[] = {
        {thread_local_data, ".tdata"},
        {thread_local_data, ".data"},
        {starts_with(section->name, ".note") && flags & SEC_LOAD, ".interp"},
        {!(flags & SEC_HAS_CONTENTS), ".bss"},
        {!(flags & SEC_READONLY), ".data"},
        {relocations, nullptr},
        {flags & SEC_READONLY && !(flags & SEC_CODE), ".rodata"},
        {(flags & SEC_READONLY) != 0, ".text"},
    };
    for (const auto& choice : choices) {
        if (!choice.suits)
            continue;
        output_section_statement* neighbour =
            choice.name ? lang_output_section_find(choice.name) : first_relocation_section();
        if (neighbour)
            return neighbour;
    }
    return nullptr;
}

static const char* free_name(const char* name)
{
    std::string result = name;
    for (int number = 0; bfd_get_section_by_name(state.output_bfd, result.c_str()); ++number)
        result = name + std::to_string(number);
    return keep(result);
}

static bool is_identifier(std::string_view name)
{
    for (char c : name)
        if (!isalnum(uint8_t(c)) && c != '_')
            return false;
    return true;
}

static void add_symbol_here(output_section_statement* os, const std::string& name)
{
    auto assignment = new_statement<assignment_statement>();
    assignment->exp = exp_assop('=', keep(name), exp_nameop(NAME, "."));
    os->children.append(assignment);
}

statement_list& inputs_of(output_section_statement* os)
{
    statement_list* inputs = &os->children;
    for (statement* s = os->children.head; s; s = s->next)
        if (s->type == lang_wild_statement_enum)
            inputs = &static_cast<wild_statement*>(s)->children;
    return *inputs;
}

// Adds the output section NAME. If NAME is a C identifier, the section begins with the symbol
// __start_NAME and ends with __stop_NAME, except with -r.
static output_section_statement* add_section_after(output_section_statement* neighbour,
                                                   const char* name)
{
    output_section_statement* os = make_output_section(name);
    os->unnamed = true;
    os->region = neighbour->region;
    if (relocatable_link())
        os->addr_tree = exp_intop(0);
    bool has_symbols = config.build_constructors && is_identifier(name);
    if (has_symbols)
        add_symbol_here(os, std::string("__start_") + name);
    auto pattern = new_statement<wild_statement>();
    pattern->section_name = name;
    os->children.append(pattern);
    if (has_symbols)
        add_symbol_here(os, std::string("__stop_") + name);

    statement_list added;
    added.append(os);
    main_list.insert(&neighbour->next, added);
    return os;
}

static void place_in(output_section_statement* os, input_statement* file, asection* section)
{
    wild_doit(inputs_of(os), section, os, file);
    if (is_function_table(os->name))
        sort_by_priority(inputs_of(os));
}

static void place_after(output_section_statement* neighbour, input_statement* file,
                        asection* section, const char* name)
{
    output_section_statement* os = add_section_after(neighbour, free_name(name));
    place_in(os, file, section);
    if (os->bfd_section && neighbour->bfd_section) {
        bfd_section_list_remove(state.output_bfd, os->bfd_section);
        bfd_section_list_insert_after(state.output_bfd, neighbour->bfd_section, os->bfd_section);
    }
}

static bool can_hold(const output_section_statement* os, const asection* section)
{
    constexpr flagword kind = SEC_LOAD | SEC_ALLOC;
    return !os->bfd_section || !os->bfd_section->linker_has_input ||
           os->sectype != normal_section || !((os->bfd_section->flags ^ section->flags) & kind);
}

// A program calls only the functions in .init_array, not those in .init_array.00101. And it has only
// one block of thread-local data.
static const char* name_of_output(const asection* section)
{
    const char* name = name_for_scripts(section);
    if (!relocatable_link())
        for (std::string_view whole : {".init_array", ".fini_array", ".tdata", ".tbss"})
            if (starts_with(name, whole) && name[whole.size()] == '.')
                return whole.data();
    return name;
}

bool place_orphan(input_statement* file, asection* section)
{
    if (!(section->flags & SEC_ALLOC))
        return false;
    const char* name = name_of_output(section);
    output_section_statement* home = lang_output_section_find(name);
    if (home && !can_hold(home, section))
        home = nullptr;
    if (!home && !relocatable_link() && !shared_link() &&
        starts_with(section->name, ".norvik.warning."))
        home = lang_output_section_find(".text");
    if (home) {
        place_in(home, file, section);
        return true;
    }
    output_section_statement* neighbour = neighbour_of(section);
    if (neighbour)
        place_after(neighbour, file, section, name);
    return neighbour;
}
