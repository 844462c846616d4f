#include "placement.hpp"

#include "emulation.hpp"
#include "input_files.hpp"
#include "map_file.hpp"
#include "messages.hpp"
#include "orphans.hpp"
#include "script_commands.hpp"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <fnmatch.h>

static output_section_statement* default_common_section;

// Creates the output sections that EXP refers to, so that they are in the order of mention.
static void exp_init_os(etree_type* exp)
{
    exp_for_each(exp, [](etree_type* node) {
        if (node->node_class != etree_name || !node->name ||
            (node->node_code != ADDR && node->node_code != LOADADDR && node->node_code != SIZEOF))
            return;
        if (output_section_statement* os = lang_output_section_find(node->name))
            init_os(os);
    });
}

// Connects OS with SECTION of the output file, or with a new section if SECTION is null.
static void use_output_section(output_section_statement* os, asection* section)
{
    os->bfd_section = section ? section : bfd_make_section_anyway(state.output_bfd, os->name);
    if (!os->bfd_section)
        fatal("%P%F: output format %s cannot represent section called %s\n",
              state.output_bfd->xvec->name, os->name);
    os->bfd_section->output_section = os->bfd_section;
    os->bfd_section->output_offset = 0;
    os->bfd_section->userdata = os;
}

void init_os(output_section_statement* os)
{
    if (os->bfd_section)
        return;
    if (strcmp(os->name, "/DISCARD/") == 0)
        fatal("%P%F: Illegal use of `%s' section", os->name);
    use_output_section(os, bfd_get_section_by_name(state.output_bfd, os->name));
    exp_init_os(os->addr_tree);
    exp_init_os(os->load_base);
}

static bool is_discarded(asection* section, output_section_statement* os)
{
    // The library gives these flags to .stabstr sections that it has merged into another section.
    constexpr flagword merged = SEC_EXCLUDE | SEC_KEEP;
    return (!relocatable_link() && section->flags & (SEC_EXCLUDE | SEC_GROUP)) ||
           (section->flags & merged) == merged || strcmp(os->name, "/DISCARD/") == 0 ||
           ((link_info.strip == strip_debugger || link_info.strip == strip_all) &&
            section->flags & SEC_DEBUGGING);
}

// Adds the flags of an input section to OS. The output is read-only only if all inputs are, and
// mergeable only if all have the same kind of elements.
static void add_flags(output_section_statement* os, asection* section)
{
    constexpr flagword mergeable = SEC_MERGE | SEC_STRINGS;
    asection* output = os->bfd_section;
    flagword flags = section->flags & ~flagword(SEC_NEVER_LOAD);
    if (!relocatable_link())
        flags &= ~flagword(SEC_LINK_ONCE | SEC_LINK_DUPLICATES | mergeable);
    bool first = !output->linker_has_input;
    output->linker_has_input = true;
    if (first) {
        output->entsize = flags & mergeable ? section->entsize : 0;
    } else {
        flagword different = (output->flags ^ flags) & (SEC_READONLY | mergeable);
        if (output->entsize != section->entsize || different & mergeable) {
            different |= mergeable;
            output->entsize = 0;
        }
        output->flags &= ~different;
        flags &= ~different;
    }
    output->flags |= flags;
    if (first)
        bfd_init_private_section_data(section->owner, section, state.output_bfd, output,
                                      &link_info);
    if (os->sectype == noload_section) {
        output->flags &= ~flagword(SEC_LOAD | SEC_HAS_CONTENTS);
        output->flags |= SEC_NEVER_LOAD;
    } else if (os->sectype != normal_section) {
        output->flags &= ~flagword(SEC_ALLOC);
    }
}

void wild_doit(statement_list& list, asection* section, output_section_statement* os,
               input_statement* file)
{
    if (is_discarded(section, os)) {
        if (!section->output_section)
            section->output_section = bfd_abs_section_ptr;
        return;
    }
    if (section->output_section) // the first pattern wins
        return;
    init_os(os);
    asection* output = os->bfd_section;
    auto placed = new_statement<input_section_statement>();
    placed->section = section;
    placed->ifile = file;
    list.append(placed);
    section->output_section = output;
    add_flags(os, section);
    if (relocatable_link()) // only the final link leaves out excluded sections
        section->flags &= ~flagword(SEC_EXCLUDE);
    output->alignment_power = std::max(output->alignment_power, section->alignment_power);
    if (os->section_alignment != -1)
        output->alignment_power = unsigned(os->section_alignment);
}

// A relocatable output keeps its section groups for a later link, so their sections must not be
// combined with others.
static bool stays_in_group(const asection* section)
{
    return relocatable_link() &&
           (section->flags & SEC_GROUP || bfd_is_group_section(section->owner, section));
}

const char* name_for_scripts(const asection* section)
{
    bool indirect = section->flags & SEC_LINKER_CREATED && strcmp(section->name, ".igot.plt") == 0;
    return indirect ? ".got.plt" : section->name;
}

static void wild_file(wild_statement* wild, input_statement* file, output_section_statement* os)
{
    if (file->just_syms_flag || !file->the_bfd)
        return;
    const char* pattern = wild->section_name;
    bool wildcards = pattern && is_pattern(pattern);
    for (asection* section = file->the_bfd->sections; section; section = section->next) {
        const char* name = name_for_scripts(section);
        if (pattern && (wildcards ? fnmatch(pattern, name, 0) : strcmp(pattern, name)) != 0)
            continue;
        if (!stays_in_group(section) || is_discarded(section, os))
            wild_doit(wild->children, section, os, file);
    }
}

bool is_function_table(std::string_view pattern)
{
    return pattern.starts_with(".init_array") || pattern.starts_with(".fini_array");
}

static unsigned long priority_of(const asection* section)
{
    const char* number = strrchr(section->name, '.') + 1;
    return isdigit(uint8_t(*number)) ? strtoul(number, nullptr, 10) : ~0ul;
}

void sort_by_priority(statement_list& inputs)
{
    std::vector<input_section_statement*> sorted;
    for (statement* s = inputs.head; s; s = s->next) {
        if (s->type != lang_input_section_enum)
            return;
        sorted.push_back(static_cast<input_section_statement*>(s));
    }
    std::stable_sort(sorted.begin(), sorted.end(), [](const auto* a, const auto* b) {
        return priority_of(a->section) < priority_of(b->section);
    });
    inputs.clear();
    for (input_section_statement* s : sorted) {
        s->next = nullptr;
        inputs.append(s);
    }
}

static void map_wild(wild_statement* wild, output_section_statement* os)
{
    const char* name = wild->filename;
    if (name && !is_pattern(name)) {
        input_statement* named = lookup_name(name);
        if (named->the_bfd && bfd_get_format(named->the_bfd) == bfd_archive) {
            for (input_statement* file : file_chain)
                if (file->the_bfd->my_archive == named->the_bfd)
                    wild_file(wild, file, os);
        } else {
            wild_file(wild, named, os);
        }
    } else {
        for (input_statement* file : file_chain)
            if (!name || fnmatch(name, file->filename, FNM_FILE_NAME) == 0)
                wild_file(wild, file, os);
    }
    if (wild->section_name && is_function_table(wild->section_name))
        sort_by_priority(wild->children);
    if (wild->section_name && strcmp(wild->section_name, "COMMON") == 0 && !default_common_section)
        default_common_section = os;
}

void map_input_to_output_sections(statement_list& list, output_section_statement* os)
{
    for (statement* s = list.head; s; s = s->next) {
        switch (s->type) {
        case lang_wild_statement_enum:
            map_wild(static_cast<wild_statement*>(s), os);
            break;
        case lang_output_section_statement_enum: {
            auto section = static_cast<output_section_statement*>(s);
            map_input_to_output_sections(section->children, section);
            break;
        }
        case lang_group_statement_enum:
        case lang_constructors_statement_enum:
            map_input_to_output_sections(*children_of(s), os);
            break;
        case lang_address_statement_enum: {
            auto start = static_cast<address_statement*>(s);
            output_section_statement* named =
                lang_output_section_statement_lookup(start->section_name);
            init_os(named);
            named->addr_tree = start->address;
            break;
        }
        case lang_target_statement_enum:
        case lang_output_statement_enum:
            break;
        case lang_assignment_statement_enum:
            if (os)
                init_os(os);
            exp_init_os(static_cast<assignment_statement*>(s)->exp);
            break;
        default:
            if (os)
                init_os(os);
        }
    }
}

namespace {
struct end_of_memory {
    statement** place; // in main_list
    memory_region* region;
};
} // namespace

// The end of the script's sections in memory. New sections go there, before symbols such as `end',
// and into the region of the last one: in the default region, they would start at address 0.
static end_of_memory find_end()
{
    end_of_memory end = {main_list.tail, nullptr};
    for (statement* s = main_list.head; s; s = s->next) {
        if (s->type == lang_assignment_statement_enum) {
            if (static_cast<assignment_statement*>(s)->region) // the end of an overlay
                end.place = &s->next;
        } else if (s->type == lang_output_section_statement_enum) {
            auto os = static_cast<output_section_statement*>(s);
            asection* section = os->bfd_section;
            if (section && section->flags & SEC_ALLOC)
                end = {&s->next, os->region};
            else if (section && !section->linker_has_input) // has data from the script
                end.place = &s->next;
        }
    }
    return end;
}

static output_section_statement* section_at_end(const char* name, end_of_memory& end)
{
    output_section_statement* os = lang_output_section_find(name);
    if (!os) {
        os = make_output_section(name);
        os->unnamed = true;
        os->region = end.region;
        // Other orphans may follow the last one that was added here, because they belong to it.
        while (*end.place && (*end.place)->type == lang_output_section_statement_enum &&
               static_cast<output_section_statement*>(*end.place)->unnamed)
            end.place = &(*end.place)->next;
        statement_list added;
        added.append(os);
        main_list.insert(end.place, added);
    }
    return os;
}

// Puts an orphan into the output section of the same name. If there is none, adds one at the end.
static void place_at_end(input_statement* file, asection* section, end_of_memory& end)
{
    output_section_statement* os = section_at_end(section->name, end);
    if (!os->addr_tree && !os->bfd_section && (relocatable_link() || !(section->flags & SEC_ALLOC)))
        os->addr_tree = exp_intop(0);
    wild_doit(os->children, section, os, file);
}

static void place_alone(input_statement* file, asection* section)
{
    output_section_statement* os = new_output_section(section->name);
    use_output_section(os, nullptr);
    os->addr_tree = exp_intop(0);
    wild_doit(os->children, section, os, file);
}

static void place_common(input_statement* file, asection* section, end_of_memory& end)
{
    if (relocatable_link() && !command_line.force_common_definition)
        return;
    if (!default_common_section)
        default_common_section = section_at_end(".bss", end);
    wild_doit(inputs_of(default_common_section), section, default_common_section, file);
}

void lang_place_orphans()
{
    end_of_memory end = find_end();
    for (input_statement* file : file_chain)
        for (asection* section = file->the_bfd->sections; section; section = section->next) {
            if (section->output_section || stays_in_group(section))
                continue;
            if (strcmp(section->name, "COMMON") == 0)
                place_common(file, section, end);
            else if (!tetheremul_place_orphan(file, section))
                place_at_end(file, section, end);
        }
    // Place sections of groups last, so that no other section with the same name joins them.
    for (input_statement* file : file_chain)
        for (asection* section = file->the_bfd->sections; section; section = section->next)
            if (!section->output_section && stays_in_group(section))
                place_alone(file, section);
}

// Allocates H if it is a common symbol that is aligned to at least 2 to the power of *POWER.
static bool lang_one_common(bfd_link_hash_entry* h, void* power)
{
    if (h->type == bfd_link_hash_warning)
        h = h->u.i.link;
    if (h->type != bfd_link_hash_common ||
        h->u.c.p->alignment_power < *static_cast<unsigned*>(power))
        return true;
    asection* section = h->u.c.p->section;
    addressT size = addressT(h->u.c.size);
    if (!bfd_define_common_symbol(state.output_bfd, &link_info, h))
        fatal("%P%F: could not define common symbol `%T': %E\n", h->root.string);
    if (config.map_file)
        map_common_symbol(h->root.string, size, section->owner);
    return true;
}

void lang_common()
{
    if (relocatable_link() && !command_line.force_common_definition)
        return;
    for (unsigned power = config.sort_common ? 4 : 0;; --power) {
        bfd_link_hash_traverse(link_info.hash, lang_one_common, &power);
        if (!power)
            break;
    }
}

static bool holds_something(output_section_statement* os)
{
    bool found = false;
    lang_for_each_statement(
        [&](statement* s) {
            if (s->type == lang_input_section_enum)
                found |= !(static_cast<input_section_statement*>(s)->section->flags & SEC_EXCLUDE);
            else
                found |= s->type != lang_wild_statement_enum;
        },
        os->children);
    return found;
}

void strip_excluded_output_sections()
{
    if (relocatable_link())
        return;
    for (output_section_statement* os : output_sections) {
        asection* section = os->bfd_section;
        if (!section || os == abs_output_section || !section->linker_has_input ||
            holds_something(os))
            continue;
        section->flags |= SEC_EXCLUDE;
        bfd_section_list_remove(state.output_bfd, section);
        --state.output_bfd->section_count;
    }
    _bfd_fix_excluded_sec_syms(state.output_bfd, &link_info);
}
