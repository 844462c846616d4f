// The emulation elf_i386: executables and shared objects of i386 System V.
#include "built_in_scripts.hpp"

#include "elf_library.hpp"
#include "emulation.hpp"
#include "file_search.hpp"
#include "frames.hpp"
#include "messages.hpp"
#include "needed_libraries.hpp"
#include "orphans.hpp"
#include "placement.hpp"
#include "script_commands.hpp"

#include <cstring>
#include <target_names.hpp>

// The dynamic linker, unless --dynamic-linker names another.
constexpr char default_interpreter[] = "/lib/ld-linux.so.2";

static void before_parse()
{
    tetherfile_output_architecture = bfd_arch_i386;
    config.dynamic_link = true;
}

static std::string get_script(bool* isfile)
{
    *isfile = false;
    if (relocatable_link())
        return elf_i386_script(config.build_constructors ? relocatable_constructors_script
                                                         : relocatable_script);
    if (!config.text_read_only)
        return elf_i386_script(unpaged_script);
    return elf_i386_script(config.magic_demand_paged && shared_link() ? shared_script
                                                                      : executable_script);
}

static bool open_dynamic_archive(const char* arch, const char* search, input_statement* entry)
{
    if (!entry->is_archive)
        return false;
    std::string name = std::string("lib") + entry->filename + arch + ".so";
    const char* path = keep(std::string(search) + "/" + name);
    if (!tetherfile_try_open_bfd(path, entry))
        return false;
    entry->filename = path;
    if (bfd_check_format(entry->the_bfd, bfd_object) && entry->the_bfd->flags & DYNAMIC)
        bfd_elf_set_dt_needed_name(entry->the_bfd, keep(name));
    return true;
}

static void after_open()
{
    if (!is_elf(state.output_bfd))
        return;
    setup_elf_link();
    if (!relocatable_link() && !shared_link())
        add_needed_libraries();
}

static void record_assignment(const etree_type* node)
{
    bool provide = node->node_class == etree_provide;
    if ((!provide && node->node_class != etree_assign) || strcmp(node->name, ".") == 0)
        return;
    if (provide && !bfd_link_hash_lookup(link_info.hash, node->name, false, false, false))
        return;
    if (!bfd_elf_record_link_assignment(state.output_bfd, &link_info, node->name, provide, false))
        fatal("%P%F: failed to record assignment to %s: %E\n", node->name);
}

static const char* or_null(const std::string& text)
{
    return text.empty() ? nullptr : keep(text);
}

static void record_needed()
{
    for (const input_statement* entry : file_chain)
        if (is_elf(entry->the_bfd) && entry->the_bfd->flags & DYNAMIC && !entry->just_syms_flag &&
            !is_unneeded(entry->the_bfd) &&
            bfd_elf_add_dt_needed_tag(entry->the_bfd, &link_info) < 0)
            fatal("%P%F: failed to set dynamic section sizes: %E\n");
}

// The global offset table begins with words for the dynamic linker. In static programs, these words
// must go: the object-file library computes the offsets of indirect functions (ifuncs) without
// them.
static void drop_words_of_dynamic_linker()
{
    for (const input_statement* entry : file_chain) {
        const asection* indirect = bfd_get_section_by_name(entry->the_bfd, ".igot.plt");
        asection* table = bfd_get_section_by_name(entry->the_bfd, ".got.plt");
        if (indirect && indirect->size && indirect->flags & SEC_LINKER_CREATED && table)
            table->size = 0;
    }
}

static void size_dynamic_sections()
{
    record_needed();
    std::string rpath =
        command_line.rpath.empty() ? environment("LD_RUN_PATH") : command_line.rpath;
    const char* const* filters = nullptr;
    if (!command_line.auxiliary_filters.empty()) {
        command_line.auxiliary_filters.push_back(nullptr);
        filters = command_line.auxiliary_filters.data();
    }
    asection* interp = nullptr;
    if (!bfd_elf_size_dynamic_sections(state.output_bfd, command_line.soname, or_null(rpath),
                                       command_line.filter_shlib, nullptr, nullptr, filters,
                                       &link_info, &interp))
        fatal("%P%F: failed to set dynamic section sizes: %E\n");
    if (interp) {
        const char* name =
            command_line.interpreter ? command_line.interpreter : default_interpreter;
        interp->contents = reinterpret_cast<bfd_byte*>(const_cast<char*>(name));
        interp->size = strlen(name) + 1;
        // The library makes a program header for .interp only if its output section has a size.
        interp->output_section->size = interp->size;
    } else if (!relocatable_link() && !shared_link()) {
        drop_words_of_dynamic_linker();
    }
}

// An input can contain a warning for those who link it. The warning is not copied to the output.
static void show_warnings()
{
    for (const input_statement* entry : file_chain) {
        asection* section = entry->just_syms_flag
                                ? nullptr
                                : bfd_get_section_by_name(entry->the_bfd, ".norvik.warning");
        if (!section)
            continue;
        std::string text(section->size, '\0');
        if (!bfd_get_section_contents(entry->the_bfd, section, text.data(), 0, text.size()))
            fatal("%F%B: Can't read contents of section .norvik.warning: %E\n", entry->the_bfd);
        link_callbacks.warning(&link_info, text.c_str(), nullptr, entry->the_bfd, nullptr, 0);
        section->size = 0;
        section->flags |= SEC_EXCLUDE;
    }
}

static void before_allocation()
{
    if (is_elf(state.output_bfd)) {
        _bfd_elf_tls_setup(state.output_bfd, &link_info);
        lang_for_each_statement([](statement* s) {
            if (s->type == lang_assignment_statement_enum)
                exp_for_each(static_cast<assignment_statement*>(s)->exp, record_assignment);
        });
        size_dynamic_sections();
    }
    show_warnings();
    strip_excluded_output_sections();
    drop_unused_frames();
    add_exception_table();
    if (is_elf(state.output_bfd) && !bfd_elf_size_dynsym_hash_dynstr(state.output_bfd, &link_info))
        fatal("%P%F: failed to set dynamic section sizes: %E\n");
}

extern const tether_emulation_xfer_struct tether_elf_i386_emulation = {
    .before_parse = before_parse,
    .syslib = syslib_default,
    .hll = hll_default,
    .after_parse = nullptr,
    .after_open = after_open,
    .after_allocation = nullptr,
    .set_output_arch = set_output_arch_default,
    .choose_target = tetheremul_default_target,
    .before_allocation = before_allocation,
    .get_script = get_script,
    .emulation_name = "elf_i386",
    .target_name = library_target,
    .finish = nullptr,
    .create_output_section_statements = nullptr,
    .open_dynamic_archive = open_dynamic_archive,
    .place_orphan = place_orphan,
    .set_symbols = nullptr,
    .parse_args = nullptr,
    .unrecognized_file = nullptr,
};
