// The statements of the link: a tree, built while the command line and the scripts are read. The
// link goes through it several times: to load the inputs, assign sections, compute addresses, and
// write the output.
#pragma once

#include "expressions.hpp"

#include <functional>

struct input_statement;
struct lang_phdr;
struct memory_region;

enum statement_enum {
    lang_output_section_statement_enum,
    lang_assignment_statement_enum,
    lang_input_statement_enum,
    lang_address_statement_enum,
    lang_wild_statement_enum,
    lang_input_section_enum,
    lang_object_symbols_statement_enum,
    lang_fill_statement_enum,
    lang_data_statement_enum,
    lang_reloc_statement_enum,
    lang_target_statement_enum,
    lang_output_statement_enum,
    lang_padding_statement_enum,
    lang_group_statement_enum,
    lang_constructors_statement_enum,
};

struct statement {
    statement* next;
    statement_enum type;
    script_position where;
};

// Does not own its statements. It must not move, since an empty list points to itself.
struct statement_list {
    statement* head = nullptr;
    statement** tail = &head;

    statement_list() = default;
    statement_list(const statement_list&) = delete;

    void append(statement* added)
    {
        *tail = added;
        tail = &added->next;
    }

    // Moves the statements of OTHER into this list, at the link PLACE.
    void insert(statement** place, statement_list& other);

    void clear()
    {
        head = nullptr;
        tail = &head;
    }
};

enum section_type {
    normal_section,
    dsect_section,
    copy_section,
    noload_section,
    info_section,
    overlay_section,
};

struct phdr_name {
    const char* name;
    bool used;
};

struct output_section_statement : statement {
    static constexpr statement_enum kind = lang_output_section_statement_enum;

    const char* name;
    statement_list children;
    asection* bfd_section; // null until the output has it
    flagword flags;        // forced by the script
    section_type sectype;
    bool processed; // its size and address are known
    bool misplaced; // reported to be outside of its region
    bool unnamed;   // the script does not mention it
    memory_region* region;
    etree_type* addr_tree;
    etree_type* load_base;
    addressT block_value = 1;
    addressT fill;
    int subsection_alignment = -1; // exponents of powers of two; -1: none
    int section_alignment = -1;
    std::vector<phdr_name> phdrs; // empty: those of the section before
    lang_phdr* loaded_by;         // the program header that sets its load address, if any
    // True for all sections of an overlay except the first. Their load address comes from
    // load_base, even if loaded_by is set.
    bool is_overlaid;
};

struct assignment_statement : statement {
    static constexpr statement_enum kind = lang_assignment_statement_enum;
    etree_type* exp;
    // Outside of sections, an assignment to "." sets the next free address of this region. Null
    // means the default region.
    memory_region* region;
};

struct input_statement : statement {
    static constexpr statement_enum kind = lang_input_statement_enum;

    const char* filename;
    const char* local_sym_name; // for messages
    bfd* the_bfd;
    asymbol** asymbols; // null until they are read
    const char* target; // the file's format; null: use current_target
    bool is_archive;    // a library given with -l
    bool search_dirs_flag;
    bool just_syms_flag;
    bool dynamic; // -l may find a shared object
    bool whole_archive;
    bool as_needed;
    bool loaded;
    bool real; // there is a file to open
};

struct address_statement : statement {
    static constexpr statement_enum kind = lang_address_statement_enum;
    const char* section_name;
    etree_type* address;
};

// Null patterns match everything.
struct wild_statement : statement {
    static constexpr statement_enum kind = lang_wild_statement_enum;
    const char* section_name;
    const char* filename;
    statement_list children;
};

struct input_section_statement : statement {
    static constexpr statement_enum kind = lang_input_section_enum;
    asection* section;
    input_statement* ifile;
};

struct object_symbols_statement : statement {
    static constexpr statement_enum kind = lang_object_symbols_statement_enum;
};

struct fill_statement : statement {
    static constexpr statement_enum kind = lang_fill_statement_enum;
    addressT fill;
};

// A statement that puts bytes of its own into an output section.
struct placed_statement : statement {
    asection* output_section;
    addressT output_offset;
    addressT size;
};

struct data_statement : placed_statement {
    static constexpr statement_enum kind = lang_data_statement_enum;
    int width; // a token: QUAD, LONG, SHORT or BYTE
    etree_type* exp;
    addressT value;
};

struct reloc_statement : placed_statement {
    static constexpr statement_enum kind = lang_reloc_statement_enum;
    bfd_reloc_code_real_type reloc;
    const reloc_howto_type* howto;
    asection* section;
    const char* name; // the symbol's name; null: the relocation refers to `section`
    etree_type* addend_exp;
    addressT addend_value;
};

struct target_statement : statement {
    static constexpr statement_enum kind = lang_target_statement_enum;
    const char* target;
};

struct output_statement : statement {
    static constexpr statement_enum kind = lang_output_statement_enum;
    const char* name;
};

struct padding_statement : placed_statement {
    static constexpr statement_enum kind = lang_padding_statement_enum;
    addressT fill;
};

struct group_statement : statement {
    static constexpr statement_enum kind = lang_group_statement_enum;
    statement_list children;
};

struct constructors_statement : statement {
    static constexpr statement_enum kind = lang_constructors_statement_enum;
};

extern statement_list main_list;
extern statement_list constructor_list; // what each CONSTRUCTORS statement contains
extern statement_list* stat_ptr;        // new statements are added here

extern std::vector<output_section_statement*> output_sections; // in order of creation
extern std::vector<input_statement*> input_files;              // in order of mention
extern std::vector<input_statement*> file_chain;               // in order of loading
extern output_section_statement* abs_output_section;
extern const char* entry_symbol;
extern bool entry_from_cmdline;
extern bool lang_has_input_file;
extern bool delete_output_file_on_failure;
extern std::vector<const char*> undefined_symbols; // of -u and EXTERN
extern const char* output_target;                  // null: not chosen yet

template <class T> T* new_statement()
{
    T* result = make<T>();
    result->type = T::kind;
    result->where = current_position();
    return result;
}

template <class T> T* add_statement()
{
    T* result = new_statement<T>();
    stat_ptr->append(result);
    return result;
}

// The list of statements in PARENT; null if it cannot have one.
statement_list* children_of(statement* parent);
void lang_for_each_statement(const std::function<void(statement*)>& visit,
                             statement_list& list = main_list);

enum lang_input_file_enum_type {
    lang_input_file_is_l_enum,
    lang_input_file_is_symbols_only_enum,
    lang_input_file_is_marker_enum,
    lang_input_file_is_search_file_enum,
    lang_input_file_is_file_enum,
};

void lang_init();
void lang_final();
input_statement* new_input_file(const char* name, lang_input_file_enum_type kind,
                                const char* target);
input_statement* lang_add_input_file(const char* name, lang_input_file_enum_type kind,
                                     const char* target = nullptr);
void lang_add_output(const char* name, bool from_script);
void lang_add_output_format(const char* name, const char* big, const char* little,
                            bool from_script);
void lang_add_target(const char* name);
void lang_add_entry(const char* name, bool from_cmdline);
void tetherlang_add_undef(const char* name);
void lang_add_wild(const char* section_pattern, const char* file_pattern);
void lang_section_start(const char* section_name, etree_type* address);
void lang_add_fill(addressT value);
void lang_add_data(int width, etree_type* exp);
void lang_add_reloc(bfd_reloc_code_real_type reloc, const reloc_howto_type* howto,
                    asection* section, const char* name, etree_type* addend);
void lang_add_assignment(etree_type* exp);
void lang_enter_group();
void lang_leave_group();
void lang_startup(const char* name);

output_section_statement* lang_output_section_find(const char* name);
output_section_statement* make_output_section(const char* name); // in no statement_list yet
output_section_statement* new_output_section(const char* name);
output_section_statement* lang_output_section_statement_lookup(const char* name);
void lang_enter_output_section_statement(const char* name, etree_type* address,
                                         section_type sectype, addressT block_value,
                                         etree_type* align, etree_type* subalign,
                                         etree_type* load_base);
void lang_leave_output_section_statement(addressT fill, const char* memspec,
                                         std::vector<phdr_name> phdrs);
