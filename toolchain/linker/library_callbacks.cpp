// Functions that the library calls while it adds symbols and relocates.
#include "constructor_sets.hpp"
#include "cross_references.hpp"
#include "input_files.hpp"
#include "map_file.hpp"
#include "messages.hpp"
#include "script_commands.hpp"

#include <cstring>
#include <unordered_set>

static bool add_archive_element(bfd_link_info*, bfd* member, const char* symbol, bfd**)
{
    auto file = make<input_statement>();
    file->type = lang_input_statement_enum;
    file->filename = member->filename;
    file->local_sym_name = member->filename;
    file->the_bfd = member;
    tetherlang_add_file(file);
    if (config.map_file)
        map_archive_member(member, symbol);
    if (state.trace_files || state.trace_file_tries)
        info_msg("%I\n", file);
    return true;
}

static bool is_being_discarded(const asection* section)
{
    return !bfd_is_abs_section(section) && section->output_section &&
           bfd_is_abs_section(section->output_section);
}

static void multiple_definition(bfd_link_info*, bfd_link_hash_entry* h, bfd* file,
                                asection* section, bfd_vma value)
{
    asection* old_section = nullptr;
    bfd_vma old_value = 0;
    if (is_defined(h)) {
        old_section = h->u.def.section;
        old_value = h->u.def.value;
    }
    if (is_being_discarded(section))
        return;
    if (old_section && is_being_discarded(old_section)) {
        // If the old definition is from a -R file, the program's own definition replaces it.
        if (old_section->sec_info_type == SEC_INFO_TYPE_JUST_SYMS) {
            h->u.def.section = section;
            h->u.def.value = value;
        }
        return;
    }
    einfo("%X%C: multiple definition of `%T'\n", file, section, value, h->root.string);
    if (old_section && old_section->owner)
        einfo("%D: first defined here\n", old_section->owner, old_section, old_value);
}

static void multiple_common(bfd_link_info*, bfd_link_hash_entry* h, bfd* file,
                            bfd_link_hash_type type, bfd_vma size)
{
    if (!config.warn_common)
        return;
    const char* new_one;
    const char* old_one;
    bfd* old_file = nullptr;
    if (h->type != bfd_link_hash_common) {
        check(type == bfd_link_hash_common);
        new_one = "common of `%T' overridden by definition";
        old_one = "defined";
        if (is_defined(h))
            old_file = h->u.def.section->owner;
    } else {
        old_file = h->u.c.p->section->owner;
        if (type != bfd_link_hash_common) {
            new_one = "definition of `%T' overriding common";
            old_one = "common is";
        } else if (h->u.c.size > size) {
            new_one = "common of `%T' overridden by larger common";
            old_one = "larger common is";
        } else if (h->u.c.size < size) {
            new_one = "common of `%T' overriding smaller common";
            old_one = "smaller common is";
        } else {
            new_one = "multiple common of `%T'";
            old_one = "previous common is";
        }
    }
    einfo((std::string("%B: warning: ") + new_one + "\n").c_str(), file, h->root.string);
    if (old_file)
        einfo("%B: warning: %s here\n", old_file, old_one);
}

// Makes a new symbol undefined, but does not put it on the library's list of undefined symbols: the
// linker will define it.
static void make_undefined(bfd_link_hash_entry* h, bfd* file)
{
    if (h->type != bfd_link_hash_new)
        return;
    h->type = bfd_link_hash_undefined;
    h->u.undef.abfd = file;
}

static void add_to_set(bfd_link_info*, bfd_link_hash_entry* h, bfd_reloc_code_real_type reloc,
                       bfd* file, asection* section, bfd_vma value)
{
    if (config.warn_constructors)
        einfo("%P: warning: global constructor %s used\n", h->root.string);
    if (!config.build_constructors)
        return;
    tetherctor_add_set_entry(h, reloc, nullptr, section, addressT(value));
    make_undefined(h, file);
}

static void constructor_callback(bfd_link_info*, bool is_constructor, const char* name, bfd* file,
                                 asection* section, bfd_vma value)
{
    if (config.warn_constructors)
        einfo("%P: warning: global constructor %s used\n", name);
    if (!config.build_constructors)
        return;
    if (!bfd_reloc_type_lookup(state.output_bfd, BFD_RELOC_CTOR) &&
        (relocatable_link() || !bfd_reloc_type_lookup(file, BFD_RELOC_CTOR)))
        fatal("%P%F: BFD backend error: BFD_RELOC_CTOR unsupported\n");
    std::string set = is_constructor ? "__CTOR_LIST__" : "__DTOR_LIST__";
    if (char leading = bfd_get_symbol_leading_char(file))
        set.insert(0, 1, leading);
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, set.c_str(), true, true, true);
    if (!h)
        fatal("%P%F: bfd_link_hash_lookup failed: %E\n");
    make_undefined(h, file);
    tetherctor_add_set_entry(h, BFD_RELOC_CTOR, name, section, addressT(value));
}

static void warning_callback(bfd_link_info*, const char* text, const char* symbol, bfd* file,
                             asection* section, bfd_vma address)
{
    if (!config.warn_multiple_gp && strcmp(text, "using multiple gp values") == 0)
        return;
    if (section) {
        einfo("%C: %s\n", file, section, address, text);
        return;
    }
    if (!file) {
        einfo("%P: %s\n", text);
        return;
    }
    if (symbol) {
        asymbol** symbols = symbols_of(file);
        for (section = file->sections; section; section = section->next)
            for (const arelent* reloc : relocs_of(file, section, symbols))
                if (reloc->sym_ptr_ptr && strcmp((*reloc->sym_ptr_ptr)->name, symbol) == 0) {
                    einfo("%C: %s\n", file, section, reloc->address, text);
                    return;
                }
    }
    einfo("%B: %s\n", file, text);
}

static void undefined_symbol(bfd_link_info*, const char* name, bfd* file, asection* section,
                             bfd_vma address, bool)
{
    constexpr int most_reports = 5; // successive reports about one symbol
    static std::unordered_set<std::string> reported;
    static std::string last;
    static int count;

    if (config.warn_once && !reported.insert(name).second)
        return;
    if (last != name) {
        last = name;
        count = 0;
    }
    if (count > most_reports)
        return;
    bool more = count++ == most_reports;
    if (section && more)
        einfo("%D: more undefined references to `%T' follow\n", file, section, address, name);
    else if (section)
        einfo("%X%C: undefined reference to `%T'\n", file, section, address, name);
    else if (more)
        einfo("%B: more undefined references to `%T' follow\n", file, name);
    else
        einfo("%X%B: undefined reference to `%T'\n", file, name);
}

// Begins a message about a relocation.
static void reloc_place(bfd* file, asection* section, bfd_vma address)
{
    if (file)
        einfo("%X%C:", file, section, address);
    else
        einfo("%P%X: generated");
}

static void reloc_overflow(bfd_link_info*, bfd_link_hash_entry* h, const char* name,
                           const char* reloc_name, bfd_vma addend, bfd* file, asection* section,
                           bfd_vma address)
{
    reloc_place(file, section, address);
    einfo(" relocation truncated to fit: %s %T", reloc_name, h ? h->root.string : name);
    if (addend)
        einfo("+%v", addend);
    einfo("\n");
}

static void reloc_dangerous(bfd_link_info*, const char* message, bfd* file, asection* section,
                            bfd_vma address)
{
    reloc_place(file, section, address);
    einfo("dangerous relocation: %s\n", message);
}

static void unattached_reloc(bfd_link_info*, const char* name, bfd* file, asection* section,
                             bfd_vma address)
{
    reloc_place(file, section, address);
    einfo(" reloc refers to symbol `%T' which is not being output\n", name);
}

static bool notice(bfd_link_info*, bfd_link_hash_entry* h, bfd_link_hash_entry*, bfd* file,
                   asection* section, bfd_vma address, flagword)
{
    // If H is null, the call is about a whole file: a library that is linked only if it is needed.
    // ADDRESS is then no address, but says whether the library is needed.
    if (!h && address == notice_not_needed)
        forget_crefs(file);
    if (!h || section->flags & SEC_LINKER_CREATED)
        return true;
    const char* name = h->root.string;
    if (!link_info.notice_all ||
        (link_info.notice_hash && bfd_hash_lookup(link_info.notice_hash, name, false, false)))
        einfo("%B: %s %s\n", file, bfd_is_und_section(section) ? "reference to" : "definition of",
              name);
    if (command_line.cref)
        add_cref(name, file, section);
    return true;
}

const bfd_link_callbacks link_callbacks = {
    .add_archive_element = add_archive_element,
    .multiple_definition = multiple_definition,
    .multiple_common = multiple_common,
    .add_to_set = add_to_set,
    .constructor = constructor_callback,
    .warning = warning_callback,
    .undefined_symbol = undefined_symbol,
    .reloc_overflow = reloc_overflow,
    .reloc_dangerous = reloc_dangerous,
    .unattached_reloc = unattached_reloc,
    .notice = notice,
    .einfo = library_einfo,
    .info = library_info,
    .minfo = library_minfo,
    .override_segment_assignment = nullptr,
    .examine_strtab = nullptr,
    .ctf_new_symbol = nullptr,
    .ctf_new_dynsym = nullptr,
    .emit_ctf = nullptr,
};
