#include "statements.hpp"

#include "messages.hpp"
#include "script_commands.hpp"

#include <cstring>
#include <unordered_map>

statement_list main_list;
statement_list constructor_list;
statement_list* stat_ptr = &main_list;
std::vector<output_section_statement*> output_sections;
std::vector<input_statement*> input_files;
std::vector<input_statement*> file_chain;
output_section_statement* abs_output_section;
const char* entry_symbol;
bool entry_from_cmdline;
bool lang_has_input_file;
bool delete_output_file_on_failure;
std::vector<const char*> undefined_symbols;
const char* output_target;

std::pmr::memory_resource& stat_alloc = *new std::pmr::monotonic_buffer_resource;

static std::vector<statement_list*> outer_lists; // the lists around stat_ptr, innermost last
static input_statement* first_file;              // placeholder for the file of STARTUP
static bool had_output_filename;
static output_section_statement* current_output_section; // the one that is being read

const char* keep(std::string_view text)
{
    auto copy = static_cast<char*>(stat_alloc.allocate(text.size() + 1, 1));
    memcpy(copy, text.data(), text.size());
    copy[text.size()] = '\0';
    return copy;
}

void statement_list::insert(statement** place, statement_list& other)
{
    if (!other.head)
        return;
    *other.tail = *place;
    if (!*place)
        tail = other.tail;
    *place = other.head;
    other.clear();
}

statement_list* children_of(statement* parent)
{
    switch (parent->type) {
    case lang_output_section_statement_enum:
        return &static_cast<output_section_statement*>(parent)->children;
    case lang_wild_statement_enum:
        return &static_cast<wild_statement*>(parent)->children;
    case lang_group_statement_enum:
        return &static_cast<group_statement*>(parent)->children;
    case lang_constructors_statement_enum:
        return &constructor_list;
    default:
        return nullptr;
    }
}

void lang_for_each_statement(const std::function<void(statement*)>& visit, statement_list& list)
{
    for (statement* s = list.head; s; s = s->next) {
        visit(s);
        if (statement_list* children = children_of(s))
            lang_for_each_statement(visit, *children);
    }
}

static void enter_list(statement_list& list)
{
    outer_lists.push_back(stat_ptr);
    stat_ptr = &list;
}

static void leave_list()
{
    stat_ptr = outer_lists.back();
    outer_lists.pop_back();
}

void lang_init()
{
    first_file = lang_add_input_file(nullptr, lang_input_file_is_marker_enum);
    lang_has_input_file = false;
    abs_output_section = lang_output_section_statement_lookup(BFD_ABS_SECTION_NAME);
    abs_output_section->bfd_section = bfd_abs_section_ptr;
}

void lang_final()
{
    add_statement<output_statement>()->name = state.output_filename;
}

input_statement* new_input_file(const char* name, lang_input_file_enum_type kind,
                                const char* target)
{
    auto file = new_statement<input_statement>();
    file->filename = name;
    file->local_sym_name = name;
    if (kind == lang_input_file_is_l_enum) {
        file->is_archive = true;
        file->local_sym_name = keep(std::string("-l") + name);
    }
    file->just_syms_flag = kind == lang_input_file_is_symbols_only_enum;
    file->search_dirs_flag =
        kind != lang_input_file_is_symbols_only_enum && kind != lang_input_file_is_file_enum;
    file->real = kind != lang_input_file_is_marker_enum;
    file->dynamic = config.dynamic_link;
    file->whole_archive = state.whole_archive;
    file->target = target;
    input_files.push_back(file);
    return file;
}

input_statement* lang_add_input_file(const char* name, lang_input_file_enum_type kind,
                                     const char* target)
{
    lang_has_input_file = true;
    input_statement* file = new_input_file(name, kind, target);
    stat_ptr->append(file);
    return file;
}

// The command line overrides scripts, and the first script overrides later ones.
void lang_add_output(const char* name, bool from_script)
{
    if (had_output_filename && from_script)
        return;
    state.output_filename = name;
    had_output_filename = true;
}

void lang_add_output_format(const char* name, const char* big, const char* little, bool from_script)
{
    if (output_target && from_script)
        return;
    if (command_line.endian == ENDIAN_BIG && big)
        name = big;
    else if (command_line.endian == ENDIAN_LITTLE && little)
        name = little;
    output_target = name;
}

void lang_add_target(const char* name)
{
    add_statement<target_statement>()->target = name;
}

// The command line overrides scripts, and the last script overrides earlier ones.
void lang_add_entry(const char* name, bool from_cmdline)
{
    if (entry_symbol && entry_from_cmdline && !from_cmdline)
        return;
    entry_symbol = name;
    entry_from_cmdline = from_cmdline;
}

void tetherlang_add_undef(const char* name)
{
    undefined_symbols.push_back(name);
}

void lang_add_wild(const char* section_pattern, const char* file_pattern)
{
    auto wild = add_statement<wild_statement>();
    wild->section_name = section_pattern;
    wild->filename = file_pattern;
    if (file_pattern)
        lang_has_input_file = true;
}

void lang_section_start(const char* section_name, etree_type* address)
{
    auto start = add_statement<address_statement>();
    start->section_name = section_name;
    start->address = address;
}

void lang_add_fill(addressT value)
{
    add_statement<fill_statement>()->fill = value;
}

void lang_add_data(int width, etree_type* exp)
{
    auto data = add_statement<data_statement>();
    data->width = width;
    data->size = width == QUAD ? 8 : width == LONG ? 4 : width == SHORT ? 2 : 1;
    data->exp = exp;
}

void lang_add_reloc(bfd_reloc_code_real_type code, const reloc_howto_type* howto, asection* section,
                    const char* name, etree_type* addend)
{
    auto reloc = add_statement<reloc_statement>();
    reloc->reloc = code;
    reloc->howto = howto;
    reloc->size = bfd_get_reloc_size(const_cast<reloc_howto_type*>(howto));
    reloc->section = section;
    reloc->name = name;
    reloc->addend_exp = addend;
}

void lang_add_assignment(etree_type* exp)
{
    add_statement<assignment_statement>()->exp = exp;
}

void lang_enter_group()
{
    enter_list(add_statement<group_statement>()->children);
}

void lang_leave_group()
{
    leave_list();
}

void lang_startup(const char* name)
{
    if (first_file->real)
        fatal("%P%Fmultiple STARTUP files\n");
    first_file->filename = name;
    first_file->local_sym_name = name;
    first_file->real = true;
    lang_has_input_file = true;
}

// The first section with each name.
static std::unordered_map<std::string_view, output_section_statement*> sections_by_name;

output_section_statement* lang_output_section_find(const char* name)
{
    auto found = sections_by_name.find(name);
    return found == sections_by_name.end() ? nullptr : found->second;
}

output_section_statement* lang_output_section_statement_lookup(const char* name)
{
    output_section_statement* found = lang_output_section_find(name);
    return found ? found : new_output_section(name);
}

output_section_statement* make_output_section(const char* name)
{
    auto section = new_statement<output_section_statement>();
    section->name = name;
    output_sections.push_back(section);
    sections_by_name.try_emplace(name, section);
    return section;
}

output_section_statement* new_output_section(const char* name)
{
    output_section_statement* section = make_output_section(name);
    stat_ptr->append(section);
    return section;
}

// The exponent of the smallest power of two that is at least EXP; -1 if EXP is null.
static int power_of(etree_type* exp, const char* what)
{
    if (!exp)
        return -1;
    addressT value = exp_get_vma(exp, 0, what, lang_first_phase_enum);
    int power = 0;
    while (power < 31 && (addressT(1) << power) < value)
        ++power;
    return power;
}

void lang_enter_output_section_statement(const char* name, etree_type* address,
                                         section_type sectype, addressT block_value,
                                         etree_type* align, etree_type* subalign,
                                         etree_type* load_base)
{
    output_section_statement* section = lang_output_section_statement_lookup(name);
    if (!section->addr_tree)
        section->addr_tree = address;
    section->sectype = sectype;
    section->flags = sectype == noload_section ? SEC_NEVER_LOAD : SEC_NO_FLAGS;
    section->block_value = block_value ? block_value : 1;
    section->load_base = load_base;
    section->section_alignment = power_of(align, "section alignment");
    section->subsection_alignment = power_of(subalign, "subsection alignment");
    enter_list(section->children);
    current_output_section = section;
}

void lang_leave_output_section_statement(addressT fill, const char* memspec,
                                         std::vector<phdr_name> phdrs)
{
    current_output_section->fill = fill;
    current_output_section->region = lang_memory_region_lookup(memspec);
    current_output_section->phdrs = std::move(phdrs);
    leave_list();
}
