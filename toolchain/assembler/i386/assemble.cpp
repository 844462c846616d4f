// Assembles one instruction: prefixes, mnemonic and operands, with the destination last. An
// instruction with an error is reported and dropped.
#include "instruction.hpp"
#include "target.hpp"

#include "../object_file.hpp"
#include "../sections.hpp"

#include <algorithm>
#include <cctype>
#include <string>

i386_insn insn;

static hash_control op_hash, prefix_hash;

void enter(hash_control& table, const char* name, const void* value)
{
    if (const char* failure = hash_insert(table, name, value))
        koda_fatal("Internal Error:  Can't hash %s: %s", name, failure);
}

// For cmov, the table has only one name of each condition. This adds the others.
static void enter_names_of_cmov()
{
    constexpr struct {
        const char *name, *other;
    } conditions[] = {{"a", "nbe"}, {"ae", "nb"}, {"ae", "nc"}, {"b", "c"},   {"b", "nae"},
                      {"be", "na"}, {"e", "z"},   {"g", "nle"}, {"ge", "nl"}, {"l", "nge"},
                      {"le", "ng"}, {"ne", "nz"}, {"np", "po"}, {"p", "pe"}};
    for (const auto& condition : conditions) {
        const void* run = hash_find(op_hash, ("cmov" + std::string(condition.name)).c_str());
        enter(op_hash, notes.copy("cmov" + std::string(condition.other)), run);
    }
}

void md_begin()
{
    op_hash = hash_new();
    prefix_hash = hash_new();
    const insn_template* start = i386_optab.data();
    const insn_template* end = start + i386_optab.size();
    for (const insn_template* t = start; t != end; start = t) {
        while (t != end && strcmp(t->name, start->name) == 0)
            ++t;
        auto run = notes.make<templates>();
        *run = {start, t};
        enter(op_hash, start->name, run);
    }
    enter_names_of_cmov();
    for (const prefix_entry& entry : i386_prefixtab)
        enter(prefix_hash, entry.prefix_name, &entry);
    operands_begin();
    for (segT segment : {text_section, data_section, bss_section})
        record_alignment(segment, 2);
}

void i386_print_statistics(FILE* stream)
{
    hash_print_statistics(stream, "i386 opcode", op_hash);
    hash_print_statistics(stream, "i386 register", reg_hash);
    hash_print_statistics(stream, "i386 prefix", prefix_hash);
}

static bool is_string_instruction(const insn_template* t)
{
    switch (t->base_opcode) {
    case 0xa4:
    case 0xa6:
    case 0xaa:
    case 0xac:
    case 0xae:
    case 0x6c:
    case 0x6e:
    case 0xd7:
        return true;
    }
    return false;
}

// With a rep prefix, bsf is tzcnt, nop is pause, and ret is unchanged.
static bool may_follow_rep(const insn_template* t)
{
    constexpr uint32_t bsf = 0xfbc, nop = 0x90, ret = 0xc3;
    return t->base_opcode == bsf || t->base_opcode == nop || t->base_opcode == ret;
}

// Returns false after reporting an error.
static bool add_written_prefix(const char* name)
{
    auto prefix = static_cast<const prefix_entry*>(hash_find(prefix_hash, name));
    if (!prefix) {
        koda_bad("no such opcode prefix ('%s')", name);
        return false;
    }
    for (int n = 0; n < insn.prefixes; ++n) {
        if (insn.prefix[n] == prefix->prefix_code) {
            koda_bad("same prefix used twice; you don't really want this!");
            return false;
        }
    }
    if (!add_prefix(prefix->prefix_code)) {
        koda_bad("too many opcode prefixes");
        return false;
    }
    return true;
}

// Reads prefixes, each followed by a '/' or a blank, and the mnemonic. Returns the mnemonic, or an
// empty string after reporting an error.
static std::string parse_mnemonic(char*& p)
{
    for (;; ++p) {
        std::string word;
        for (; isalnum(static_cast<unsigned char>(*p)); ++p)
            word += char(tolower(*p));
        bool blank = *p == ' ' || *p == '\t';
        if (*p && !blank && *p != '/' && insn.prefixes == 0) {
            koda_bad("invalid character %s in opcode", output_invalid(*p));
            return {};
        }
        if (word.empty()) {
            koda_bad(*p == '/' ? "expecting prefix; got nothing" : "expecting opcode; got nothing");
            return {};
        }
        bool is_prefix = *p == '/' || (blank && isalpha(static_cast<unsigned char>(p[1])) &&
                                       hash_find(prefix_hash, word.c_str()));
        if (!is_prefix)
            return word;
        if (!add_written_prefix(word.c_str()))
            return {};
    }
}

static const templates* find_templates(std::string mnemonic)
{
    auto find = [&] { return static_cast<const templates*>(hash_find(op_hash, mnemonic.c_str())); };
    if (const templates* exact = find())
        return exact;
    // Don't read fistll, which does not exist, as fistl with a suffix.
    if (mnemonic.starts_with('f') && mnemonic.ends_with("ll"))
        return nullptr;
    char suffix = mnemonic.back();
    mnemonic.pop_back();
    if (suffix == 'b' || suffix == 'w' || suffix == 'l') {
        insn.suffix = suffix;
        return find();
    }
    // For 16-bit integers, compilers write filds, fists and fistps. The table has them as fild,
    // fist and fistp.
    constexpr uint32_t word_integer = 0xdf;
    const templates* found = suffix == 's' ? find() : nullptr;
    return found && found->start->base_opcode == word_integer ? found : nullptr;
}

// The operands that the string instruction with this opcode always has.
static std::string_view fixed_operands(uint32_t opcode)
{
    switch (opcode) {
    case 0xa4: // movs
    case 0xa6: // cmps
        return " (%esi) (%si) (%edi) (%di) ";
    case 0xaa: // stos
    case 0xae: // scas
        return " (%edi) (%di) %al %ax %eax ";
    case 0xac: // lods
        return " (%esi) (%si) %al %ax %eax ";
    case 0x6c: // ins
        return " (%edi) (%di) (%dx) %dx ";
    case 0x6e: // outs
        return " (%esi) (%si) (%dx) %dx ";
    default: // xlat
        return " (%ebx) (%bx) ";
    }
}

// Reads the operands of a string instruction. They can only choose the segment of the source.
// Wrong operands are ignored, with a warning.
static bool take_source_segment(char* operands, uint32_t opcode)
{
    constexpr std::string_view sources = " (%esi) (%si) (%ebx) (%bx) ";
    for (char* p = strtok(operands, ", \t"); p; p = strtok(nullptr, ", \t")) {
        std::transform(p, p + strlen(p), p, tolower);
        char* place = p;
        const reg_entry* reg = parse_register(&place);
        bool is_segment = reg && reg->reg_type & (ot_sreg2 | ot_sreg3) && *place == ':';
        int segment = is_segment ? reg->reg_num : none;
        std::string word = " " + std::string(segment == none ? p : place + 1) + " ";
        bool is_source = sources.find(word) != std::string_view::npos;
        if (fixed_operands(opcode).find(word) == std::string_view::npos ||
            (!is_source && segment != none && segment != es_segment)) {
            koda_warn("`%s' is ignored: the operands of this instruction are fixed", p);
            break;
        }
        if (is_source && segment != none)
            insn.seg = segment;
    }
    return add_segment_prefix(ds_segment);
}

static void assemble(char* line)
{
    insn = {};
    insn.seg = none;
    std::string mnemonic = parse_mnemonic(line);
    if (mnemonic.empty())
        return;
    const templates* candidates = find_templates(mnemonic);
    if (!candidates) {
        koda_bad("no such 386 instruction: `%s'", mnemonic.c_str());
        return;
    }
    bool string = is_string_instruction(candidates->start);
    for (int n = 0; n < insn.prefixes; ++n) {
        bool fits = string || (insn.prefix[n] == REPE_PREFIX && may_follow_rep(candidates->start));
        if ((insn.prefix[n] == REPE_PREFIX || insn.prefix[n] == REPNE_PREFIX) && !fits) {
            koda_bad("expecting string instruction after rep/repne");
            return;
        }
    }
    while (*line == ' ' || *line == '\t')
        ++line;
    if (*line && !(string ? take_source_segment(line, candidates->start->base_opcode)
                          : parse_operands(line)))
        return;
    if (match_template(candidates) && encode_instruction())
        output_instruction();
}

void md_assemble(char* line)
{
    char* saved = input_line_pointer;
    assemble(line);
    input_line_pointer = saved;
}
