#include "link.hpp"

#include "constructor_sets.hpp"
#include "elf_library.hpp"
#include "emulation.hpp"
#include "input_files.hpp"
#include "messages.hpp"
#include "object_check.hpp"
#include "placement.hpp"
#include "script_commands.hpp"
#include "segments.hpp"

#include <algorithm>

static void compute_sizes(bool relax)
{
    exp_restore_symbols();
    section_before_dot = nullptr;
    reset_memory_regions();
    relax_again = false;
    lang_size_sections(main_list, abs_output_section, 0, 0, relax);
}

static void assign_symbols()
{
    exp_restore_symbols();
    section_before_dot = nullptr;
    reset_load_addresses();
    lang_do_assignments(main_list, abs_output_section, 0);
}

static void relax_sections()
{
    link_info.relax_pass = 1;
    do {
        assign_symbols();
        compute_sizes(true);
        ++link_info.relax_trip;
    } while (relax_again);
}

static void define_if_wanted(const std::string& name, addressT value)
{
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, name.c_str(), false, false, true);
    if (!h || h->type != bfd_link_hash_undefined)
        return;
    h->type = bfd_link_hash_defined;
    h->u.def.value = value;
    h->u.def.section = bfd_abs_section_ptr;
}

// Defines the symbols .startof.NAME and .sizeof.NAME, by which inputs refer to the address and size
// of the output section NAME.
static void lang_set_startof()
{
    if (relocatable_link())
        return;
    for (asection* section = state.output_bfd->sections; section; section = section->next) {
        define_if_wanted(std::string(".startof.") + section->name, addressT(section->vma));
        define_if_wanted(std::string(".sizeof.") + section->name, addressT(section->size));
    }
}

static void set_start_address(addressT address)
{
    if (!bfd_set_start_address(state.output_bfd, address))
        fatal("%P%F:%s: can't set start address\n", state.output_bfd->filename);
}

// Sets the start address: that of the entry symbol, or else of .text.
static void lang_finish()
{
    bool warn = entry_symbol && !relocatable_link() && !shared_link();
    const char* name = entry_symbol ? entry_symbol : "start";
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, name, false, false, true);
    if (is_defined(h) && h->u.def.section->output_section) {
        asection* section = h->u.def.section;
        const asection* output = section->output_section;
        if (warn && !bfd_is_abs_section(output) && !(output->flags & SEC_ALLOC))
            einfo("%P: warning: entry symbol %s is in section %s, which is not loaded\n", name,
                  output->name);
        set_start_address(addressT(h->u.def.value + output->vma + section->output_offset));
    } else if (asection* text = bfd_get_section_by_name(state.output_bfd, ".text")) {
        if (warn)
            einfo("%P: warning: cannot find entry symbol %s; defaulting to %V\n", name, text->vma);
        set_start_address(addressT(text->vma));
    } else if (warn) {
        einfo("%P: warning: cannot find entry symbol %s; not setting start address\n", name);
    }
}

// Lets the library check the relocations. All files must already be open.
static void check_relocs()
{
    for (input_statement* file : file_chain) {
        check_object(file->the_bfd);
        if (!bfd_link_check_relocs(file->the_bfd, &link_info))
            config.make_executable = false; // the library has reported why
    }
}

// Reports sections whose load addresses overlap: one would overwrite the other. For a memory image,
// this is an error. An ELF file contains both, and its loader may use other addresses.
static void check_load_addresses()
{
    bool elf = is_elf(state.output_bfd);
    if (elf && relocatable_link())
        return;
    flagword in_memory = SEC_LOAD | SEC_HAS_CONTENTS | (elf ? SEC_ALLOC : 0);
    std::vector<const asection*> loaded;
    for (asection* section = state.output_bfd->sections; section; section = section->next)
        if ((section->flags & in_memory) == in_memory && section->size)
            loaded.push_back(section);
    std::sort(loaded.begin(), loaded.end(),
              [](const asection* a, const asection* b) { return a->lma < b->lma; });
    for (size_t n = 1; n < loaded.size(); ++n) {
        const asection *first = loaded[n - 1], *second = loaded[n];
        if (second->lma < first->lma + first->size)
            einfo(elf ? "%P: warning: section %A overlaps section %A at load address 0x%v\n"
                      : "%X%P: section %A overlaps section %A at load address 0x%v\n",
                  second, first, second->lma);
    }
}

// Warns if a section without contents, such as .bss, shares addresses with one that has contents: the
// program would overwrite its own code or data. With NOLOAD, the script says that this is wanted.
static void check_addresses_without_contents()
{
    if (relocatable_link())
        return;
    std::vector<const asection*> with, without;
    for (asection* section = state.output_bfd->sections; section; section = section->next) {
        bool may_share = section->flags & (SEC_THREAD_LOCAL | SEC_NEVER_LOAD) ||
                         static_cast<output_section_statement*>(section->userdata)->is_overlaid;
        if (section->flags & SEC_ALLOC && section->size && !may_share)
            (section->flags & SEC_LOAD ? with : without).push_back(section);
    }
    for (const asection* section : without)
        for (const asection* other : with)
            if (section->vma < other->vma + other->size &&
                other->vma < section->vma + section->size)
                einfo("%P: warning: section %A overlaps section %A at address 0x%v\n", section,
                      other, std::max(section->vma, other->vma));
}

// Warns if sections of an already linked program move. Such a program has no relocations by which
// its code could be adjusted.
static void check_linked_programs()
{
    for (const input_statement* file : file_chain) {
        if (file->just_syms_flag || !(file->the_bfd->flags & EXEC_P) ||
            file->the_bfd->flags & (DYNAMIC | HAS_RELOC))
            continue;
        for (const asection* section = file->the_bfd->sections; section; section = section->next) {
            const asection* output = section->output_section;
            if (!(section->flags & SEC_ALLOC) || !section->size || !output ||
                bfd_is_abs_section(output) || output->vma + section->output_offset == section->vma)
                continue;
            einfo("%P: warning: %B is linked already: its section %A can't move to 0x%v\n",
                  file->the_bfd, section, output->vma + section->output_offset);
            break;
        }
    }
}

void lang_process()
{
    current_target = state.default_target;
    lang_for_each_statement(tetherlang_open_output);
    tetheremul_create_output_section_statements();
    lang_place_undefineds();

    current_target = state.default_target;
    open_input_bfds(main_list, false); // may read more scripts
    check_regions_are_declared();
    tetheremul_after_open();
    check_relocs();
    lang_check();

    tetherctor_build_sets();
    lang_common();
    map_input_to_output_sections(main_list, nullptr);
    lang_place_orphans();
    tetheremul_before_allocation();

    // SIZEOF_HEADERS includes the program headers, so record them first.
    lang_record_phdrs();
    compute_sizes(false);
    if (command_line.relax)
        relax_sections();
    while (plan_segments()) // addresses may depend on the size of the headers
        compute_sizes(false);
    if (!config.split_sections())
        record_segments();
    tetheremul_after_allocation();

    lang_set_startof();
    assign_symbols();
    check_load_addresses();
    check_addresses_without_contents();
    check_linked_programs();
    tetheremul_finish();
    lang_finish();
}
