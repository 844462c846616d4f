#include "link.hpp"

#include "constructor_sets.hpp"
#include "elf_library.hpp"
#include "emulation.hpp"
#include "input_files.hpp"
#include "messages.hpp"
#include "placement.hpp"
#include "script_commands.hpp"

static void compute_sizes(bool relax)
{
    reset_memory_regions();
    relax_again = false;
    lang_size_sections(main_list, abs_output_section, 0, 0, relax);
}

static void relax_sections()
{
    link_info.relax_pass = 1;
    do {
        lang_do_assignments(main_list, abs_output_section, 0);
        compute_sizes(true);
        ++link_info.relax_trip;
    } while (relax_again);
}

// The size of the headers is a guess until there are segments, and addresses may depend on it.
static void make_segments()
{
    int guess = bfd_sizeof_headers(state.output_bfd, &link_info);
    map_segments();
    if (bfd_sizeof_headers(state.output_bfd, &link_info) != guess)
        compute_sizes(false);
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

// Inputs may ask for the start and the size of output sections by the names of these symbols.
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

// The entry point is that symbol, or the start of the code.
static void lang_finish()
{
    bool warn = entry_symbol && !relocatable_link() && !shared_link();
    const char* name = entry_symbol ? entry_symbol : "start";
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, name, false, false, true);
    if (h && (h->type == bfd_link_hash_defined || h->type == bfd_link_hash_defweak) &&
        h->u.def.section->output_section) {
        asection* section = h->u.def.section;
        set_start_address(
            addressT(h->u.def.value + section->output_section->vma + section->output_offset));
    } else if (asection* text = bfd_get_section_by_name(state.output_bfd, ".text")) {
        if (warn)
            einfo("%P: warning: cannot find entry symbol %s; defaulting to %V\n", name, text->vma);
        set_start_address(addressT(text->vma));
    } else if (warn) {
        einfo("%P: warning: cannot find entry symbol %s; not setting start address\n", name);
    }
}

// The library looks at relocations only when all files are there.
static void check_relocs()
{
    for (input_statement* file : file_chain)
        if (!bfd_link_check_relocs(file->the_bfd, &link_info))
            config.make_executable = false; // it has said why
}

void lang_process()
{
    current_target = state.default_target;
    lang_for_each_statement(tetherlang_open_output);
    tetheremul_create_output_section_statements();
    lang_place_undefineds();

    current_target = state.default_target;
    open_input_bfds(main_list, false);
    tetheremul_after_open();
    check_relocs();
    lang_check();

    tetherctor_build_sets();
    lang_common();
    map_input_to_output_sections(main_list, nullptr);
    lang_place_orphans();
    tetheremul_before_allocation();

    // The program headers change the size of the headers.
    lang_record_phdrs();
    compute_sizes(false);
    if (command_line.relax)
        relax_sections();
    if (!config.split_sections())
        make_segments();
    tetheremul_after_allocation();

    lang_set_startof();
    lang_do_assignments(main_list, abs_output_section, 0);
    tetheremul_finish();
    lang_finish();
}
