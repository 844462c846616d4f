#include "map_file.hpp"

#include "link.hpp"
#include "messages.hpp"
#include "script_commands.hpp"

#include <library_messages.hpp>
#include <unordered_map>

void pad_to_column(FILE* stream, size_t used, size_t column)
{
    if (used < column)
        fprintf(stream, "%*s", int(column - used), "");
}

// Prints a name in a field of WIDTH. A name that fills the field gets its own line.
static void print_name(std::string_view name, size_t width)
{
    minfo("%s", std::string(name).c_str());
    size_t used = name.size();
    if (used >= width - 1) {
        minfo("\n");
        used = 0;
    }
    pad_to_column(config.map_file, used, width);
}

static void print_heading_once(bool* printed, const char* text)
{
    if (!std::exchange(*printed, true))
        minfo("%s", text);
}

// The file that needs or defines the symbol.
static bfd* cause_of(const bfd_link_hash_entry* h)
{
    switch (h->type) {
    case bfd_link_hash_defined:
    case bfd_link_hash_defweak:
        return h->u.def.section->owner;
    case bfd_link_hash_undefined:
    case bfd_link_hash_undefweak:
        return h->u.undef.abfd;
    case bfd_link_hash_common:
        return h->u.c.p->section->owner;
    default:
        return nullptr;
    }
}

void map_archive_member(bfd* member, const char* symbol)
{
    static bool heading;
    print_heading_once(&heading, "Archive member included       because of file (symbol)\n\n");
    print_name(shown_name(member), 30);
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, symbol, false, false, true);
    if (!h) {
        minfo("(%s)\n", symbol);
        return;
    }
    if (bfd* cause = cause_of(h))
        minfo("%B ", cause);
    minfo("(%T)\n", symbol);
}

void map_common_symbol(const char* name, addressT size, bfd* file)
{
    static bool heading;
    print_heading_once(&heading, "\nAllocating common symbols\n"
                                 "Common symbol       size              file\n\n");
    print_name(demangle(name), 20);
    minfo("0x%-16x%B\n", size, file);
}

void map_set_element(const char* set, const char* name, asection* section, addressT value)
{
    static bool heading;
    print_heading_once(&heading, "\nSet                 Symbol\n\n");
    print_name(set, 20);
    if (name)
        minfo("%T\n", name);
    else
        minfo("%G\n", section->owner, section, value);
}

namespace {

constexpr size_t address_column = 16;

// Defined symbols by section, in the order of the link's symbol table.
std::unordered_map<const asection*, std::vector<bfd_link_hash_entry*>> symbols_in;

bool remember_symbol(bfd_link_hash_entry* h, void*)
{
    if (is_defined(h))
        symbols_in[h->u.def.section].push_back(h);
    return true;
}

class statement_printer {
public:
    void print_list(const statement_list& list, output_section_statement* os)
    {
        for (statement* s = list.head; s; s = s->next) {
            set_position(&s->where);
            print(s, os);
        }
        set_position(nullptr);
    }

private:
    addressT print_dot = 0; // the address after what was printed so far

    static void print_blanks() { pad_to_column(config.map_file, 0, address_column); }

    void print(statement* s, output_section_statement* os);
    void print_output_section(output_section_statement* os);
    void print_assignment(const assignment_statement* s, output_section_statement* os);
    void print_wild(const wild_statement* s, output_section_statement* os);
    void print_input_section(const asection* section);
    void print_data(const data_statement* s);
    void print_reloc(const reloc_statement* s);
    void print_padding(const padding_statement* s);

    addressT start_of(const placed_statement* s)
    {
        auto address = addressT(s->output_section->vma + s->output_offset);
        print_dot = address + s->size;
        return address;
    }
};

void statement_printer::print_output_section(output_section_statement* os)
{
    addressT before = print_dot;
    if (os != abs_output_section) {
        minfo("\n");
        if (asection* section = os->bfd_section; section && !(section->flags & SEC_EXCLUDE)) {
            print_dot = addressT(section->vma);
            print_name(os->name, address_column);
            minfo("0x%V %W", section->vma, section->size);
            if (os->load_base || section->lma != section->vma)
                minfo(" load address 0x%V", section->lma);
        } else {
            minfo("%s", os->name);
        }
        minfo("\n");
    }
    print_list(os->children, os);
    if (os == abs_output_section || !os->bfd_section)
        return;
    if (takes_memory(os))
        section_before_dot = os;
    else
        print_dot = before;
}

void statement_printer::print_assignment(const assignment_statement* s,
                                         output_section_statement* os)
{
    print_blanks();
    etree_value_type value =
        exp_fold_tree(s->exp, os, lang_final_phase_enum, print_dot, &print_dot);
    if (value.valid)
        minfo("0x%V", value.value + section_address(value.section));
    else
        minfo("*undef*   ");
    print_blanks();
    exp_print_tree(s->exp);
    minfo("\n");
}

void statement_printer::print_wild(const wild_statement* s, output_section_statement* os)
{
    minfo(" %s(%s)\n", s->filename ? s->filename : "*", s->section_name ? s->section_name : "*");
    print_list(s->children, os);
}

void statement_printer::print_input_section(const asection* section)
{
    if (!section->size)
        return;
    const asection* output = section->output_section;
    if (!output) {
        minfo(" %s\n", section->name);
        return;
    }
    print_name(std::string(" ") + section->name, address_column);
    auto address = addressT(output->vma + section->output_offset);
    minfo("0x%V %W %B\n", address, section->size, section->owner);
    if (section->rawsize && section->rawsize != section->size) {
        pad_to_column(config.map_file, 0, 27);
        minfo("%W (size before relaxing)\n", section->rawsize);
    }
    if (auto symbols = symbols_in.find(section); symbols != symbols_in.end())
        for (const bfd_link_hash_entry* h : symbols->second) {
            print_blanks();
            minfo("0x%V                %T\n", address + h->u.def.value, h->root.string);
        }
    print_dot = address + addressT(section->size);
}

void statement_printer::print_data(const data_statement* s)
{
    const char* name = s->width == QUAD    ? "QUAD"
                       : s->width == LONG  ? "LONG"
                       : s->width == SHORT ? "SHORT"
                                           : "BYTE";
    print_blanks();
    minfo("0x%V %W %s 0x%v", start_of(s), s->size, name, s->value);
    if (s->exp->node_class != etree_value) {
        minfo(" ");
        exp_print_tree(s->exp);
    }
    minfo("\n");
}

void statement_printer::print_reloc(const reloc_statement* s)
{
    print_blanks();
    minfo("0x%V %W RELOC %s %s+", start_of(s), s->size, s->howto->name,
          s->name ? s->name : s->section->name);
    exp_print_tree(s->addend_exp);
    minfo("\n");
}

void statement_printer::print_padding(const padding_statement* s)
{
    print_name(" *fill*", address_column);
    minfo("0x%V %W", start_of(s), s->size);
    if (s->fill)
        minfo(" %u", s->fill);
    minfo("\n");
}

void statement_printer::print(statement* s, output_section_statement* os)
{
    switch (s->type) {
    case lang_output_section_statement_enum:
        print_output_section(static_cast<output_section_statement*>(s));
        break;
    case lang_assignment_statement_enum:
        print_assignment(static_cast<assignment_statement*>(s), os);
        break;
    case lang_input_statement_enum:
        if (const char* name = static_cast<input_statement*>(s)->filename)
            minfo("LOAD %s\n", name);
        break;
    case lang_address_statement_enum: {
        auto start = static_cast<address_statement*>(s);
        minfo("Address of section %s set to ", start->section_name);
        exp_print_tree(start->address);
        minfo("\n");
        break;
    }
    case lang_wild_statement_enum:
        print_wild(static_cast<wild_statement*>(s), os);
        break;
    case lang_input_section_enum:
        print_input_section(static_cast<input_section_statement*>(s)->section);
        break;
    case lang_object_symbols_statement_enum:
        minfo(" CREATE_OBJECT_SYMBOLS\n");
        break;
    case lang_fill_statement_enum:
        minfo(" FILL mask 0x%x\n", static_cast<fill_statement*>(s)->fill);
        break;
    case lang_data_statement_enum:
        print_data(static_cast<data_statement*>(s));
        break;
    case lang_reloc_statement_enum:
        print_reloc(static_cast<reloc_statement*>(s));
        break;
    case lang_target_statement_enum:
        minfo("TARGET(%s)\n", static_cast<target_statement*>(s)->target);
        break;
    case lang_output_statement_enum:
        minfo("OUTPUT(%s%s%s)\n", static_cast<output_statement*>(s)->name, output_target ? " " : "",
              output_target ? output_target : "");
        break;
    case lang_padding_statement_enum:
        print_padding(static_cast<padding_statement*>(s));
        break;
    case lang_group_statement_enum:
        minfo("START GROUP\n");
        print_list(static_cast<group_statement*>(s)->children, os);
        minfo("END GROUP\n");
        break;
    case lang_constructors_statement_enum:
        if (constructor_list.head) {
            minfo(" CONSTRUCTORS\n");
            print_list(constructor_list, os);
        }
        break;
    }
}

} // namespace

void lang_map()
{
    minfo("\nMemory Configuration\n\n%-16s %-18s %-18s\n", "Name", "Origin", "Length");
    for (const memory_region* region : memory_regions)
        minfo("%-16s 0x%V        0x%V\n", region->name, region->origin, region->length);
    minfo("\nLinker script and memory map\n\n");
    bfd_link_hash_traverse(link_info.hash, remember_symbol, nullptr);
    exp_restore_symbols(); // undoes the script's assignments, because printing repeats them
    section_before_dot = nullptr;
    statement_printer().print_list(main_list, abs_output_section);
}
