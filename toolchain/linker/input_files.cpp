#include "input_files.hpp"

#include "elf_library.hpp"
#include "emulation.hpp"
#include "file_search.hpp"
#include "messages.hpp"
#include "script_grammar.hpp"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <output_check.hpp>
#include <unordered_map>

const char* current_target;

// Ends the link if the output would overwrite an input.
static void check_inputs(const char* output)
{
    std::vector<std::string> names;
    for (const input_statement* file : input_files)
        if (file->real && !file->is_archive)
            names.push_back(file->filename);
    if (std::string lost = overwritten_input(output, names); !lost.empty())
        fatal("%P%F: `%s' is both an input and the output\n", lost.c_str());
}

static bfd* open_output(const char* name)
{
    check_inputs(name);
    if (!output_target)
        output_target = current_target ? current_target : state.default_target;
    const bfd_target* target = bfd_find_target(output_target, nullptr);
    if (target && target->flavour == bfd_target_elf_flavour && holds_source(name))
        fatal("%P%F: the output would overwrite the text file `%s'\n", name);
    if (!target)
        fatal("%P%F: target %s not found\n", output_target);
    bfd_set_error(bfd_error_system_call);
    int file = state.output_descriptor = create_output(name, O_RDWR);
    bfd* output = file < 0 ? nullptr : bfd_fdopenw(name, output_target, file);
    if (!output)
        fatal("%P%F: cannot open output file %s: %E\n", name);
    state.output_bfd = output;
    delete_output_file_on_failure = true;
    if (!bfd_set_format(output, bfd_object))
        fatal("%P%F:%s: can not make object file: %E\n", name);
    if (!bfd_set_arch_mach(output, tetherfile_output_architecture, tetherfile_output_machine))
        fatal("%P%F:%s: can not set architecture: %E\n", name);
    link_info.output_bfd = output;
    link_info.hash = bfd_link_hash_table_create(output);
    if (!link_info.hash)
        fatal("%P%F: can not create link hash table: %E\n");
    bfd_set_gp_size(output, unsigned(state.g_switch_value));
    return output;
}

static void set_flag(bfd* file, flagword flag, bool on)
{
    file->flags = on ? file->flags | flag : file->flags & ~flag;
}

void tetherlang_open_output(statement* s)
{
    if (s->type == lang_target_statement_enum) {
        current_target = static_cast<target_statement*>(s)->target;
    } else if (s->type == lang_output_statement_enum) {
        check(!state.output_bfd);
        bfd* output = open_output(static_cast<output_statement*>(s)->name);
        tetheremul_set_output_arch();
        set_flag(output, D_PAGED, config.magic_demand_paged && !relocatable_link());
        set_flag(output, WP_TEXT, config.text_read_only);
        if (link_info.traditional_format)
            set_flag(output, BFD_TRADITIONAL_FORMAT, true);
    }
}

void lang_place_undefineds()
{
    for (const char* name : undefined_symbols) {
        bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, name, true, false, true);
        if (!h)
            fatal("%P%F: bfd_link_hash_lookup failed: %E");
        if (h->type != bfd_link_hash_new)
            continue;
        h->type = bfd_link_hash_undefined;
        h->u.undef.abfd = nullptr;
        bfd_link_add_undef(link_info.hash, h);
    }
}

// Of link-once sections with the same name, only the first is linked. Returns true for the others.
static bool duplicate_section(bfd* file, asection* section)
{
    static std::unordered_map<std::string_view, asection*> first_ones;
    auto [known, added] = first_ones.try_emplace(section->name, section);
    if (added)
        return false;
    asection* first = known->second;
    switch (section->flags & SEC_LINK_DUPLICATES) {
    case SEC_LINK_DUPLICATES_DISCARD:
        break;
    case SEC_LINK_DUPLICATES_ONE_ONLY:
        einfo("%P: %B: warning: ignoring duplicate section `%s'\n", file, section->name);
        break;
    default:
        if (section->size != first->size)
            einfo("%P: %B: warning: duplicate section `%s' has different size\n", file,
                  section->name);
    }
    section->output_section = bfd_abs_section_ptr;
    section->kept_section = first;
    return true;
}

static void section_already_linked(bfd* file, asection* section, input_statement* entry)
{
    constexpr char own_prefix[] = ".norvik.linkonce.";
    if (entry->just_syms_flag) {
        bfd_link_just_syms(file, section, &link_info);
        return;
    }
    bool elf = bfd_get_flavour(file) == bfd_target_elf_flavour;
    if (strncmp(section->name, own_prefix, sizeof own_prefix - 1) == 0)
        duplicate_section(file, section);
    else if (elf) // the library's function also handles section groups
        bfd_section_already_linked(file, section, &link_info);
    else if (section->flags & SEC_LINK_ONCE)
        duplicate_section(file, section);
}

void tetherlang_add_file(input_statement* entry)
{
    bfd* file = entry->the_bfd;
    file_chain.push_back(entry);
    check(file != state.output_bfd && !file->link.next &&
          link_info.input_bfds_tail != &file->link.next);
    *link_info.input_bfds_tail = file;
    link_info.input_bfds_tail = &file->link.next;
    file->usrdata = entry;
    bfd_set_gp_size(file, unsigned(state.g_switch_value));
    for (asection* section = file->sections; section; section = section->next)
        section_already_linked(file, section, entry);
}

static void load_symbols(input_statement* entry, statement_list* place);

// The file of STARTUP has its place before all other inputs. If a script among the inputs names it,
// the linker has already passed this place.
static void load_startup_file()
{
    input_statement* startup = input_files.front();
    if (!startup->real || startup->loaded)
        return;
    size_t others = file_chain.size();
    startup->target = current_target;
    load_symbols(startup, nullptr);
    std::rotate(file_chain.begin(), file_chain.begin() + others, file_chain.end());
}

// Reads an input that is neither object nor archive as a script. Its statements go to PLACE.
static void load_script(input_statement* entry, statement_list* place, char** matching)
{
    bfd* file = entry->the_bfd;
    if (bfd_get_error() == bfd_error_file_ambiguously_recognized) {
        einfo("%B: file not recognized: %E\n", file);
        einfo("%B: matching formats:", file);
        for (char** format = matching; *format; ++format)
            einfo(" %s", *format);
        fatal("%F\n");
    }
    struct stat status;
    bool empty = bfd_stat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_size == 0;
    if (empty) // an object left by a full disk or an interrupt
        bfd_set_error(bfd_error_file_truncated);
    if (bfd_get_error() != bfd_error_file_not_recognized || !place)
        fatal("%F%B: file not recognized: %E\n", file);
    bfd_close(file);
    entry->the_bfd = nullptr;
    if (tetheremul_unrecognized_file(entry))
        return;
    statement_list* outer = std::exchange(stat_ptr, place);
    tetherfile_assumed_script = true;
    parse_script_file(entry->filename, input_script);
    tetherfile_assumed_script = false;
    stat_ptr = outer;
    load_startup_file();
}

static void load_whole_archive(bfd* archive)
{
    for (bfd* member = nullptr; (member = bfd_openr_next_archived_file(archive, member));) {
        if (!bfd_check_format(member, bfd_object))
            fatal("%F%B: object %B in archive is not object\n", archive, member);
        bfd* substitute = member;
        if (!link_callbacks.add_archive_element(&link_info, member, "--whole-archive", &substitute))
            abort();
        if (!bfd_link_add_symbols(member, &link_info))
            fatal("%F%B: could not read symbols: %E\n", archive);
    }
}

static void load_symbols(input_statement* entry, statement_list* place)
{
    if (entry->loaded)
        return;
    tetherfile_open_file(entry);
    bfd* file = entry->the_bfd;
    char** matching = nullptr;
    if (!bfd_check_format(file, bfd_archive) &&
        !bfd_check_format_matches(file, bfd_object, &matching)) {
        load_script(entry, place, matching);
        entry->loaded = true;
        return;
    }
    if (bfd_get_format(file) == bfd_object) {
        if (entry->just_syms_flag && file->flags & DYNAMIC)
            fatal("%F%P: %B: -R needs fixed addresses, which a shared object does not have\n",
                  file);
        if (entry->as_needed)
            bfd_elf_set_dyn_lib_class(file, DYN_AS_NEEDED);
        tetherlang_add_file(entry);
        if (state.trace_files || state.trace_file_tries)
            info_msg("%I\n", entry);
    } else if (entry->whole_archive) {
        load_whole_archive(file);
        entry->loaded = true;
        return;
    }
    if (!bfd_link_add_symbols(file, &link_info))
        fatal("%F%B: could not read symbols: %E\n", file);
    entry->loaded = true;
}

static input_statement* find_input(const char* name)
{
    for (input_statement* file : input_files)
        if (file->filename && strcmp(file->filename, name) == 0)
            return file;
    return nullptr;
}

input_statement* lookup_name(const char* name)
{
    input_statement* found = find_input(name);
    if (!found)
        found = new_input_file(name, lang_input_file_is_file_enum, state.default_target);
    if (found->real)
        load_symbols(found, nullptr);
    return found;
}

// Searches the archives of a group until there are no new undefined symbols.
static void open_group(statement_list& children)
{
    bfd_link_hash_entry* last;
    do {
        last = link_info.hash->undefs_tail;
        open_input_bfds(children, true);
    } while (last != link_info.hash->undefs_tail);
}

static void open_input(statement_list& list, input_statement* file, bool force)
{
    if (!file->target)
        file->target = current_target;
    if (force && file->loaded && file->the_bfd && bfd_get_format(file->the_bfd) == bfd_archive &&
        !file->whole_archive)
        file->loaded = false;
    statement_list script;
    load_symbols(file, &script);
    list.insert(&file->next, script);
}

void open_input_bfds(statement_list& list, bool force)
{
    for (statement* s = list.head; s; s = s->next) {
        if (s->type == lang_group_statement_enum) {
            open_group(static_cast<group_statement*>(s)->children);
            continue;
        }
        if (s->type == lang_target_statement_enum) {
            current_target = static_cast<target_statement*>(s)->target;
        } else if (s->type == lang_input_statement_enum) {
            if (auto file = static_cast<input_statement*>(s); file->real)
                open_input(list, file, force);
        } else if (s->type == lang_wild_statement_enum) {
            const char* name = static_cast<wild_statement*>(s)->filename;
            // The script places sections of the file NAME. Load it here only if it is not an input:
            // loading inputs here would change their order, which matters for archives.
            if (name && !is_pattern(name) && !find_input(name))
                lookup_name(name);
        }
        if (statement_list* children = children_of(s))
            open_input_bfds(*children, force);
    }
}

// Whether the input adds 64-bit code, which cannot run in a 32-bit program.
static bool adds_64_bit_code(const input_statement* entry)
{
    bool has_64_bits = bfd_get_mach(entry->the_bfd) & (bfd_mach_x86_64 | bfd_mach_x64_32);
    if (entry->just_syms_flag || !has_64_bits || !is_elf(state.output_bfd) ||
        bfd_get_arch_size(state.output_bfd) != 32)
        return false;
    for (const asection* section = entry->the_bfd->sections; section; section = section->next)
        if (section->flags & SEC_CODE && section->size)
            return true;
    return false;
}

void lang_check()
{
    bfd* output = state.output_bfd;
    for (input_statement* entry : file_chain) {
        bfd* file = entry->the_bfd;
        if (bfd_arch_get_compatible(file, output, false)) {
            bfd_merge_private_bfd_data(file, &link_info);
            continue;
        }
        einfo(adds_64_bit_code(entry) ? "%X%P: " : "%P: warning: ");
        einfo("%s architecture of input file `%B' is incompatible with %s output\n",
              bfd_printable_name(file), file, bfd_printable_name(output));
    }
}
