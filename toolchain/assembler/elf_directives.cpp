// ELF directives, and the final changes to symbols and sections before the object is written.
#include "elf_directives.hpp"

#include "directives.hpp"
#include "input_stack.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "sections.hpp"
#include "stabs.hpp"

#include <bit>
#include <elf.h>
#include <string>
#include <utility>

// ---- Symbols

// The object library's ELF symbol, which its public headers do not declare.
struct elf_symbol {
    asymbol symbol;
    bfd_vma st_value; // the alignment of a common symbol
    bfd_vma st_size;
    unsigned long st_name;
    unsigned char st_info;
    unsigned char st_other;
};

static elf_symbol* elf_part(const symbolS* symbol)
{
    return reinterpret_cast<elf_symbol*>(symbol->bsym);
}

void elf_s_set_size(symbolS* symbol, offsetT size)
{
    elf_part(symbol)->st_size = addressT(size);
}

void elf_s_set_align(symbolS* symbol, offsetT align)
{
    elf_part(symbol)->st_value = addressT(align);
}

void elf_copy_symbol_attributes(symbolS* destination, const symbolS* source)
{
    elf_part(destination)->st_size = elf_part(source)->st_size;
    if (source->sy_obj.size)
        destination->sy_obj.size = source->sy_obj.size;
    elf_part(destination)->st_other = elf_part(source)->st_other;
}

void elf_begin()
{
    for (segT segment : {text_section, data_section, bss_section})
        symbol_table_insert(section_symbol(segment));
}

void elf_file_symbol(const char* name)
{
    symbolS* symbol = symbol_new(name, absolute_section, 0, &zero_address_frag);
    symbol->bsym->flags |= BSF_FILE;
    if (symbol != symbol_rootP) {
        symbol_remove(symbol, &symbol_rootP, &symbol_lastP);
        symbol_insert(symbol, symbol_rootP, &symbol_rootP);
    }
}

// ---- Sections

static segT previous_section;
static int previous_subsection;

void obj_elf_section_change_hook()
{
    previous_section = now_seg;
    previous_subsection = now_subseg;
}

static void obj_elf_data(int)
{
    obj_elf_section_change_hook();
    s_data(0);
}

static void obj_elf_text(int)
{
    obj_elf_section_change_hook();
    s_text(0);
}

static void obj_elf_previous(int)
{
    if (previous_section) {
        subseg_set(std::exchange(previous_section, nullptr), previous_subsection);
        demand_empty_rest_of_line();
    } else {
        koda_bad(".previous without corresponding .section; ignored");
        s_ignore(0);
    }
}

// The type and attributes that a .section directive gives; 0: none.
struct section_kind {
    unsigned type = 0;
    unsigned attributes = 0;
    // True if the attribute letters are "". Then @progbits does not imply the letter a.
    bool no_letters = false;
};

static const struct special_section {
    const char* name;
    section_kind kind;
} special_sections[] = {
    {".bss", {SHT_NOBITS, SHF_ALLOC + SHF_WRITE}},
    {".comment", {SHT_PROGBITS, 0}},
    {".data", {SHT_PROGBITS, SHF_ALLOC + SHF_WRITE}},
    {".data1", {SHT_PROGBITS, SHF_ALLOC + SHF_WRITE}},
    {".debug", {SHT_PROGBITS, 0}},
    {".fini", {SHT_PROGBITS, SHF_ALLOC + SHF_EXECINSTR}},
    {".init", {SHT_PROGBITS, SHF_ALLOC + SHF_EXECINSTR}},
    {".line", {SHT_PROGBITS, 0}},
    {".note", {SHT_NOTE, 0}},
    {".rodata", {SHT_PROGBITS, SHF_ALLOC}},
    {".rodata1", {SHT_PROGBITS, SHF_ALLOC}},
    {".text", {SHT_PROGBITS, SHF_ALLOC + SHF_EXECINSTR}},
};

// Skips WORD if it is next in the input, and returns whether it was.
static bool accept_word(const char* word)
{
    size_t length = strlen(word);
    if (strncmp(input_line_pointer, word, length) != 0 ||
        is_part_of_name(input_line_pointer[length]))
        return false;
    input_line_pointer += length;
    return true;
}

// Reads operands like "aw",@progbits. Returns an error message or nullptr.
static const char* read_letters(section_kind* kind)
{
    kind->no_letters = input_line_pointer[1] == '"';
    while (*++input_line_pointer != '"') {
        switch (*input_line_pointer) {
        case 'a':
            kind->attributes |= SHF_ALLOC;
            break;
        case 'w':
            kind->attributes |= SHF_WRITE;
            break;
        case 'x':
            kind->attributes |= SHF_EXECINSTR;
            break;
        default:
            return "Bad .section directive: want a,w,x in string";
        }
    }
    ++input_line_pointer;
    if (!skip_comma())
        return nullptr;
    if (*input_line_pointer == '@') {
        ++input_line_pointer;
        if (accept_word("progbits")) {
            kind->type = SHT_PROGBITS;
            return nullptr;
        }
        if (accept_word("nobits")) {
            kind->type = SHT_NOBITS;
            return nullptr;
        }
    }
    return "Unrecognized section type";
}

// Reads operands like #alloc,#write. Returns an error message or nullptr.
static const char* read_words(section_kind* kind)
{
    do {
        skip_blank();
        if (*input_line_pointer != '#')
            return "Bad .section directive";
        ++input_line_pointer;
        if (accept_word("write"))
            kind->attributes |= SHF_WRITE;
        else if (accept_word("alloc"))
            kind->attributes |= SHF_ALLOC;
        else if (accept_word("execinstr"))
            kind->attributes |= SHF_EXECINSTR;
        else
            return "Unrecognized section attribute";
    } while (skip_comma());
    return nullptr;
}

// Applies the type and attributes of a well-known section. Returns false if NAME is not one.
static bool apply_special_section(const char* name, section_kind* kind)
{
    for (const special_section& special : special_sections) {
        if (strcmp(name, special.name) != 0)
            continue;
        if (kind->type == 0)
            kind->type = special.kind.type;
        else if (kind->type != special.kind.type)
            koda_warn("Setting incorrect section type for %s", name);
        bool allocated_note = kind->attributes == SHF_ALLOC && strcmp(name, ".note") == 0;
        if ((kind->attributes & ~special.kind.attributes) != 0 && !allocated_note)
            koda_warn("Setting incorrect section attributes for %s", name);
        kind->attributes |= special.kind.attributes;
        return true;
    }
    return false;
}

static void set_kind(segT segment, section_kind kind)
{
    bool special = apply_special_section(segment->name, &kind);
    flagword flags = SEC_RELOC;
    if (!(kind.attributes & SHF_WRITE))
        flags |= SEC_READONLY;
    if (kind.attributes & SHF_ALLOC)
        flags |= SEC_ALLOC | SEC_LOAD;
    if (kind.attributes & SHF_EXECINSTR)
        flags |= SEC_CODE;
    if (!special && kind.type == SHT_PROGBITS && !kind.no_letters)
        flags |= SEC_ALLOC | SEC_LOAD;
    if (kind.type == SHT_NOBITS) {
        flags = (flags | SEC_ALLOC) & ~flagword(SEC_LOAD);
        seg_info(segment)->bss = true;
    }
    bfd_set_section_flags(segment, flags);
}

static std::string read_section_name()
{
    int length;
    if (*input_line_pointer == '"') {
        const char* name = demand_copy_C_string(&length);
        return name ? name : "";
    }
    char* start = input_line_pointer;
    input_line_pointer += strcspn(start, "\n\t,; ");
    std::string name(start, input_line_pointer);
    if (name.empty()) {
        koda_warn("Missing section name");
        s_ignore(0);
    }
    return name;
}

static void obj_elf_section(int)
{
    skip_blank();
    std::string name = read_section_name();
    if (name.empty())
        return;
    obj_elf_section_change_hook();
    if (flag_readonly_data_in_text && name == data_section->name) {
        subseg_set(text_section, 1000);
        s_ignore(0);
        return;
    }
    bool known = bfd_get_section_by_name(stdoutput, name.c_str()) != nullptr;
    segT segment = subseg_new(name.c_str(), 0);
    if (known) {
        s_ignore(0);
        return;
    }

    section_kind kind;
    const char* complaint = nullptr;
    if (skip_comma())
        complaint = *input_line_pointer == '"' ? read_letters(&kind) : read_words(&kind);
    set_kind(segment, kind);
    if (symbolS* symbol = symbol_find(segment->name))
        symbol->bsym = segment->symbol;
    else
        symbol_table_insert(section_symbol(segment));
    if (complaint) {
        koda_warn("%s", complaint);
        s_ignore(0);
    } else {
        demand_empty_rest_of_line();
    }
}

// ---- Directives for symbols

void allocate_in_bss(symbolS* symbol, offsetT size, int align, int subsegment)
{
    section_keeper keeper;
    record_alignment(bss_section, align);
    subseg_set(bss_section, subsegment);
    if (align)
        frag_align(align, 0, 0);
    symbol->sy_frag = frag_now;
    S_SET_VALUE(symbol, offsetT(frag_now_fix()));
    S_SET_SEGMENT(symbol, bss_section);
    elf_s_set_size(symbol, size);
    *frag_var(rs_fill, 1, 1, 0, nullptr, size, nullptr) = 0;
}

// A common symbol that was declared .local or .weak is allocated in this object's .bss.
static void local_common(symbolS* symbol, offsetT size, offsetT align)
{
    if (align != 0 && !std::has_single_bit(unsigned(align))) {
        koda_bad("Common alignment not a power of 2");
        s_ignore(0);
        return;
    }
    allocate_in_bss(symbol, size, align ? std::countr_zero(unsigned(align)) : 0, 0);
    S_CLEAR_EXTERNAL(symbol);
    symbol->bsym->flags |= BSF_OBJECT;
    demand_empty_rest_of_line();
}

static void make_common(symbolS* symbol, offsetT size, offsetT align)
{
    S_SET_VALUE(symbol, size);
    elf_s_set_align(symbol, align);
    S_SET_EXTERNAL(symbol);
    S_SET_SEGMENT(symbol, bfd_com_section_ptr);
    symbol->bsym->flags |= BSF_OBJECT;
    demand_empty_rest_of_line();
}

static void obj_elf_common(int)
{
    std::string name = read_name();
    if (!skip_comma()) {
        koda_bad("Expected comma after symbol-name");
        s_ignore(0);
        return;
    }
    offsetT size = get_absolute_expression();
    if (size < 0) {
        koda_bad(".COMMon length (%d.) <0! Ignored.", size);
        s_ignore(0);
        return;
    }
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (S_IS_DEFINED(symbol) && !S_IS_COMMON(symbol)) {
        koda_bad("Ignoring attempt to re-define symbol");
        s_ignore(0);
        return;
    }
    offsetT present = S_GET_VALUE(symbol);
    if (present != 0 && present != size) {
        koda_warn("Length of .comm \"%s\" is already %ld. Not changed to %d.", name.c_str(),
                  long(present), size);
        size = present;
    }

    offsetT align = 0;
    if (skip_comma()) {
        if (*input_line_pointer == '"') {
            ++input_line_pointer;
            if (*input_line_pointer == '.')
                ++input_line_pointer;
            char* word = input_line_pointer;
            if (!accept_word("bss") && !accept_word("data")) {
                input_line_pointer += strcspn(word, "\"\n");
                koda_bad("bad .common segment %s", std::string(word, input_line_pointer).c_str());
                s_ignore(0);
                return;
            }
            if (*input_line_pointer == '"')
                ++input_line_pointer;
            make_common(symbol, size, size);
            return;
        }
        align = get_absolute_expression();
        if (align < 0) {
            koda_warn("Common alignment negative; 0 assumed");
            align = 0;
        }
    }
    if (symbol->local)
        local_common(symbol, size, align);
    else
        make_common(symbol, size, align);
}

template <class F> static void for_listed_symbols(F use)
{
    do {
        symbolS* symbol = symbol_find_or_make(read_name().c_str());
        symbol->local = true;
        use(symbol);
    } while (skip_comma() && *input_line_pointer != '\n');
    demand_empty_rest_of_line();
}

static void obj_elf_local(int)
{
    for_listed_symbols(S_CLEAR_EXTERNAL);
}

static void obj_elf_weak(int)
{
    for_listed_symbols(S_SET_WEAK);
}

static void obj_elf_size(int)
{
    std::string name = read_name();
    if (!skip_comma()) {
        koda_bad("expected comma after name `%s' in .size directive", name.c_str());
        s_ignore(0);
        return;
    }
    expressionS size;
    expression(&size);
    if (size.X_op == O_absent) {
        koda_bad("missing expression in .size directive");
        set_constant(&size, 0);
    }
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (size.X_op == O_constant) {
        elf_s_set_size(symbol, size.X_add_number);
    } else {
        symbol->sy_obj.size = notes.make<expressionS>();
        *symbol->sy_obj.size = size;
    }
    demand_empty_rest_of_line();
}

static void obj_elf_type(int)
{
    symbolS* symbol = symbol_find_or_make(read_name().c_str());
    skip_comma();
    if (*input_line_pointer == '#' || *input_line_pointer == '@')
        ++input_line_pointer;
    std::string kind = read_name();
    if (kind == "function" || kind == "STT_FUNC")
        symbol->bsym->flags |= BSF_FUNCTION;
    else if (kind == "object" || kind == "STT_OBJECT")
        symbol->bsym->flags |= BSF_OBJECT;
    else
        koda_bad("ignoring unrecognized symbol type \"%s\"", kind.c_str());
    demand_empty_rest_of_line();
}

static void obj_elf_symver(int)
{
    std::string name = read_name();
    symbolS* symbol = symbol_find_or_make(name.c_str());
    if (symbol->sy_obj.versioned_name) {
        koda_bad("multiple .symver directives for symbol `%s'", name.c_str());
        s_ignore(0);
        return;
    }
    skip_blank();
    if (*input_line_pointer != ',') {
        koda_bad("expected comma after name in .symver");
        s_ignore(0);
        return;
    }
    ++input_line_pointer;
    std::string versioned = read_name();
    while (*input_line_pointer == '@') {
        versioned += *input_line_pointer++;
        if (is_name_beginner(*input_line_pointer))
            versioned += read_name();
    }
    if (versioned.find('@') == versioned.npos) {
        koda_bad("missing version name in `%s' for symbol `%s'", versioned.c_str(), name.c_str());
        s_ignore(0);
        return;
    }
    symbol->sy_obj.versioned_name = notes.copy(versioned);
    demand_empty_rest_of_line();
}

static void obj_elf_line(int)
{
    new_logical_line(nullptr, get_absolute_expression());
    demand_empty_rest_of_line();
}

// ---- Notes

static void obj_elf_ident(int)
{
    static segT comment_section;
    section_keeper keeper;
    if (comment_section) {
        subseg_set(comment_section, 0);
    } else {
        comment_section = subseg_new(".comment", 0);
        bfd_set_section_flags(comment_section, SEC_READONLY | SEC_HAS_CONTENTS);
        frag_append_1_char(0);
    }
    stringer(1);
}

static void obj_elf_version(int)
{
    skip_blank();
    if (*input_line_pointer != '"') {
        koda_bad("Expected quoted string");
        s_ignore(0);
        return;
    }
    // The name is copied without decoding escapes.
    const char* name = ++input_line_pointer;
    input_line_pointer += strcspn(name, "\"\n");
    auto length = int(input_line_pointer - name);
    if (*input_line_pointer == '"')
        ++input_line_pointer;
    else
        koda_bad("Expected quoted string");

    {
        section_keeper keeper;
        segT note = subseg_new(".note", 0);
        bfd_set_section_flags(note, SEC_READONLY | SEC_HAS_CONTENTS);
        int padded = (length + 1 + 3) & ~3;
        char* bytes = frag_more(12 + padded);
        number_to_chars_littleendian(bytes, padded, 4);
        number_to_chars_littleendian(bytes + 4, 0, 4);
        number_to_chars_littleendian(bytes + 8, 1, 4); // the type: NT_VERSION
        memset(bytes + 12, 0, size_t(padded));
        memcpy(bytes + 12, name, size_t(length));
    }
    demand_empty_rest_of_line();
}

static constexpr pseudo_typeS directives[] = {
    {"comm", obj_elf_common, 0},
    {"ident", obj_elf_ident, 0},
    {"local", obj_elf_local, 0},
    {"previous", obj_elf_previous, 0},
    {"section", obj_elf_section, 0},
    {"section.s", obj_elf_section, 0},
    {"sect", obj_elf_section, 0},
    {"sect.s", obj_elf_section, 0},
    {"size", obj_elf_size, 0},
    {"type", obj_elf_type, 0},
    {"version", obj_elf_version, 0},
    {"weak", obj_elf_weak, 0},
    {"line", obj_elf_line, 0},
    {"symver", obj_elf_symver, 0},
    {"2byte", cons, 2},
    {"4byte", cons, 4},
    {"8byte", cons, 8},
    {"data", obj_elf_data, 0},
    {"text", obj_elf_text, 0},
};
const std::span<const pseudo_typeS> elf_pseudo_table = directives;

// ---- Before writing

static void finish_size(symbolS* symbol)
{
    const expressionS* size = std::exchange(symbol->sy_obj.size, nullptr);
    if (!size)
        return;
    auto value_of = [](symbolS* part) {
        // The symbol for "." is not in the symbol table, so it must be resolved here.
        resolve_symbol_value(part);
        return S_GET_VALUE(part);
    };
    offsetT value = size->X_add_number;
    if (size->X_op == O_subtract || size->X_op == O_symbol)
        value = wrapping_add(value, value_of(size->X_add_symbol));
    if (size->X_op == O_subtract)
        value = wrapping_subtract(value, value_of(size->X_op_symbol));
    else if (size->X_op != O_symbol)
        koda_bad(".size expression too complicated to fix up");
    elf_s_set_size(symbol, value);
}

static void finish_version(symbolS* symbol, bool* punt)
{
    const char* versioned = std::exchange(symbol->sy_obj.versioned_name, nullptr);
    if (!versioned)
        return;
    if (!S_IS_DEFINED(symbol)) {
        if (strstr(versioned, "@@")) {
            koda_bad("invalid attempt to declare external version name as default in symbol `%s'",
                     versioned);
            *punt = true;
        }
        S_SET_NAME(symbol, versioned);
        return;
    }
    symbolS* second = symbol_find_or_make(versioned);
    S_SET_SEGMENT(second, S_GET_SEGMENT(symbol));
    // The value of `symbol' includes the fragment's address. Subtract it here, because resolving
    // `second' will add it.
    S_SET_VALUE(second,
                wrapping_subtract(S_GET_VALUE(symbol), offsetT(symbol->sy_frag->fr_address)));
    second->sy_frag = symbol->sy_frag;
    second->sy_resolved = false;
    copy_symbol_attributes(second, symbol);
    if (S_IS_WEAK(symbol))
        S_SET_WEAK(second);
    if (S_IS_EXTERNAL(symbol))
        S_SET_EXTERNAL(second);
}

void elf_frob_symbol(symbolS* symbol, bool* punt)
{
    finish_size(symbol);
    finish_version(symbol, punt);
    if (S_IS_WEAK(symbol) && S_IS_COMMON(symbol))
        koda_bad("Symbol `%s' can not be both weak and common", S_GET_NAME(symbol));
}

constexpr int stab_entry_size = 12;

void obj_elf_init_stab_section(segT segment)
{
    record_alignment(segment, 2);
    char* entry = frag_more(stab_entry_size);
    memset(entry, 0, stab_entry_size);
    const char* file;
    unsigned line;
    koda_where(&file, &line);
    std::string strings = std::string(segment->name) + "str";
    number_to_chars_littleendian(
        entry, offsetT(get_stab_string_offset(file ? file : "", strings.c_str())), 4);
    seg_info(segment)->stabu = entry;
}

// Completes the header entry of each section of stabs: the number of other entries, and the size of
// their strings.
void elf_frob_file()
{
    for (segT segment = stdoutput->sections; segment; segment = segment->next) {
        std::string_view name = segment->name;
        if (!name.starts_with(".stab") || name.ends_with("str"))
            continue;
        char* entry = seg_info(segment)->stabu;
        if (!entry)
            continue; // made by .section, without a header entry
        segT strings = bfd_get_section_by_name(stdoutput, (std::string(name) + "str").c_str());
        number_to_chars_littleendian(entry + 6,
                                     offsetT(bfd_section_size(segment) / stab_entry_size) - 1, 2);
        number_to_chars_littleendian(entry + 8, strings ? offsetT(bfd_section_size(strings)) : 0,
                                     4);
    }
}
