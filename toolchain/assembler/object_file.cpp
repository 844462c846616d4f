// Writing the object file: joins each section's fragments, gives them addresses, and passes
// sections, symbols, relocations and contents to the object library.
#include "object_file.hpp"

#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "options.hpp"
#include "relaxation.hpp"
#include "sections.hpp"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

static broken_word* broken_words; // the last one first
static int new_broken_words;      // how many of them have no jump table yet

void write_print_statistics()
{
    fprintf(stderr, "fixups: %d\n", n_fixups);
}

void record_alignment(segT segment, int power)
{
    if (segment != absolute_section && unsigned(power) > bfd_section_alignment(segment))
        bfd_set_section_alignment(segment, unsigned(power));
}

void number_to_chars_littleendian(char* bytes, offsetT value, int count)
{
    for (; count > 0; --count, value >>= 8)
        *bytes++ = char(value);
}

void queue_broken_word(char* bytes, const expressionS& difference)
{
    auto word = notes.make<broken_word>();
    word->next_broken_word = broken_words;
    word->frag = frag_now;
    word->segment = now_seg;
    word->word_goes_here = bytes;
    word->add = difference.X_add_symbol;
    word->sub = difference.X_op_symbol;
    word->addnum = difference.X_add_number;
    koda_where(&word->file, &word->line);
    broken_words = word;
    ++new_broken_words;
}

void reserve_broken_words()
{
    if (new_broken_words == 0 || now_seg == absolute_section)
        return;
    int size = md_short_jump_size + new_broken_words * md_long_jump_size;
    new_broken_words = 0;
    frag_grow(size);
    fragS* table = frag_now;
    table->fr_opcode = frag_var(rs_broken_word, size, size, 0, nullptr, 0, nullptr);
    table->fr_words = broken_words;
    for (broken_word* word = broken_words; word && !word->dispfrag; word = word->next_broken_word)
        word->dispfrag = table;
}

// ---- Variable parts

static void cvt_frag_to_fill(fragS* fragment)
{
    if (fragment->fr_type == rs_fill)
        return;
    addressT end = fragment->fr_address + addressT(fragment->fr_fix);
    auto size = int(fragment->fr_next->fr_address - end);
    switch (fragment->fr_type) {
    case rs_machine_dependent:
        md_convert_frag(fragment);
        koda_check(fragment->fr_next->fr_address ==
                   fragment->fr_address + addressT(fragment->fr_fix));
        frag_wane(fragment);
        break;
    case rs_broken_word:
        fragment->fr_fix += size;
        frag_wane(fragment);
        break;
    default:
        check_final_size(fragment);
        if (fragment->fr_type == rs_align_code)
            i386_align_code(fragment, size);
        fragment->fr_offset = size / fragment->fr_var;
        fragment->fr_type = rs_fill;
    }
}

static bool holds_only_zeros(const fragS* fragment)
{
    const char* bytes = fragment->fr_literal;
    int count = fragment->fr_fix + (fragment->fr_offset ? fragment->fr_var : 0);
    return std::all_of(bytes, bytes + count, [](char c) { return c == 0; });
}

static void size_seg(segT segment)
{
    segment_info_type* info = seg_info(segment);
    addressT size = 0;
    int64_t bytes = 0; // 64 bits, since addresses wrap at 4 GB
    const fragS* filled = nullptr;
    for (fragS* fragment = first_fragment(segment); fragment; fragment = fragment->fr_next) {
        cvt_frag_to_fill(fragment);
        size = fragment->fr_address + addressT(fragment->fr_fix);
        bytes += fragment->fr_fix + int64_t(fragment->fr_offset) * fragment->fr_var;
        if (info->bss && !filled && !holds_only_zeros(fragment))
            filled = fragment;
    }
    if (bytes > UINT32_MAX)
        koda_fatal("section `%s' is larger than 4 GB", segment->name);
    if (info->bss && (filled || info->fix_root))
        koda_bad_where(info->fix_root ? info->fix_root->fx_file : filled->fr_file,
                       info->fix_root ? info->fix_root->fx_line : filled->fr_line,
                       "attempt to store a value in section `%s', which has no contents",
                       segment->name);
    flagword flags = bfd_section_flags(segment) & ~flagword(SEC_HAS_CONTENTS | SEC_RELOC);
    if (size && !info->bss)
        flags |= SEC_HAS_CONTENTS;
    if (info->fix_root)
        flags |= SEC_RELOC;
    koda_check(bfd_set_section_flags(segment, flags));
    koda_check(bfd_set_section_size(segment, size));
}

// ---- Jump tables

// Fills in a .word whose value does not fit into 16 bits: writes the distance to a long jump
// instead (see broken_word).
static void write_word(broken_word* word)
{
    addressT jump = word->use_jump ? word->use_jump->jump : word->jump;
    auto offset = offsetT(jump - present_address(word->sub));
    if (offset < -32768 || offset > 65535)
        koda_bad_where(word->file, word->line,
                       "Value of %ld too large for field of %d bytes at %lu", long(offset), 2,
                       long(jump));
    number_to_chars_littleendian(word->word_goes_here, offset, 2);
}

static void write_jump_table(fragS* table)
{
    int jumps = 0;
    for_words_of(table, [&](broken_word* word) { jumps += word->added == 1; });
    if (jumps == 0)
        return;
    char* bytes = table->fr_opcode;
    addressT address = table->fr_address + addressT(bytes - table->fr_literal);
    md_create_short_jump(bytes, address,
                         address + addressT(md_short_jump_size + jumps * md_long_jump_size));
    bytes += md_short_jump_size;
    address += md_short_jump_size;
    for_words_of(table, [&](broken_word* word) {
        if (word->added != 1)
            return;
        subseg_change(S_GET_SEGMENT(word->add), 0);
        md_create_long_jump(bytes, address, present_address(word->add) + addressT(word->addnum),
                            table, word->add, word->addnum);
        word->jump = address;
        bytes += md_long_jump_size;
        address += md_long_jump_size;
    });
    for_words_of(table, [](broken_word* word) {
        if (word->added != 0)
            write_word(word);
    });
}

static void finish_broken_words()
{
    const fragS* table = nullptr;
    for (broken_word* word = broken_words; word; word = word->next_broken_word) {
        if (word->dispfrag && word->dispfrag != table) {
            table = word->dispfrag;
            write_jump_table(word->dispfrag);
        }
        if (word->added != 0)
            continue;
        expressionS value = {word->add, word->sub, word->addnum, O_subtract, false, false};
        subseg_change(word->segment, 0);
        fixS* fixup = fix_new_exp(word->frag, int(word->word_goes_here - word->frag->fr_literal), 2,
                                  &value, false, BFD_RELOC_16);
        fixup->fx_file = word->file;
        fixup->fx_line = word->line;
    }
}

// ---- Symbols

static const fixS* find_use(const symbolS* symbol)
{
    const fixS* use = nullptr;
    for_sections([&](segT segment) {
        for (const fixS* fixup = seg_info(segment)->fix_root; fixup && !use; fixup = fixup->fx_next)
            if (fixup->fx_addsy == symbol || fixup->fx_subsy == symbol)
                use = fixup;
    });
    return use;
}

// Many local labels can have the same number, so the message shows a line that uses this one.
static void report_missing_label(const symbolS* symbol, const char* readable)
{
    constexpr char message[] = "local label %s is not defined";
    if (const fixS* use = find_use(symbol))
        koda_bad_where(use->fx_file, use->fx_line, message, readable);
    else
        koda_bad(message, readable);
}

// Makes the symbol final. Returns whether the object's symbol table needs it.
static bool finish_symbol(symbolS* symbol)
{
    if (symbol->sy_mri_common) {
        if (S_IS_EXTERNAL(symbol))
            koda_bad("%s: global symbols not supported in common sections", S_GET_NAME(symbol));
        return false;
    }
    resolve_symbol_value(symbol);
    if (is_equated_to_undefined(symbol))
        return false;
    const char* name = S_GET_NAME(symbol);
    if (!S_IS_DEFINED(symbol) && name) {
        const char* readable = decode_local_label_name(name);
        if (readable != name)
            report_missing_label(symbol, readable);
    }
    if (!S_IS_DEFINED(symbol) && S_GET_VALUE(symbol) != 0)
        S_SET_SEGMENT(symbol, bfd_com_section_ptr);
    bool punt = false;
    elf_frob_symbol(symbol, &punt);
    if (!S_IS_EXTERNAL(symbol) && (punt || S_IS_LOCAL(symbol)) && !symbol->sy_used_in_reloc)
        return false;
    symbol->bsym->value = addressT(S_GET_VALUE(symbol));
    return true;
}

static void set_symtab()
{
    std::vector<asymbol*> kept;
    for (symbolS* symbol = symbol_rootP; symbol; symbol = symbol->sy_next) {
        if (finish_symbol(symbol)) {
            symbol->written = true;
            kept.push_back(symbol->bsym);
        } else {
            symbol_remove(symbol, &symbol_rootP, &symbol_lastP);
        }
    }
    auto table = static_cast<asymbol**>(
        bfd_alloc(stdoutput, std::max<size_t>(kept.size(), 1) * sizeof(asymbol*)));
    std::copy(kept.begin(), kept.end(), table);
    koda_check(bfd_set_symtab(stdoutput, table, unsigned(kept.size())));
    symbol_table_frozen = true;
}

// ---- Contents

// Collects a section's bytes and writes them in large pieces.
class section_writer {
public:
    explicit section_writer(segT s) : segment(s) { buffer.reserve(piece); }
    ~section_writer() { flush(); }

    void append(const char* bytes, size_t count)
    {
        if (buffer.size() + count > piece)
            flush();
        if (count > piece)
            write(bytes, count);
        else
            buffer.append(bytes, count);
    }

    void fill(const char* unit, size_t size, size_t times)
    {
        if (size == 1) {
            for (size_t some; times > 0; times -= some) {
                if (buffer.size() == piece)
                    flush();
                some = std::min(times, piece - buffer.size());
                buffer.append(some, *unit);
            }
        } else {
            for (; times > 0; --times)
                append(unit, size);
        }
    }

private:
    void write(const char* bytes, size_t count)
    {
        if (bfd_set_section_contents(stdoutput, segment, bytes, offset, count)) {
            offset += file_ptr(count);
            return;
        }
        koda_perror("FATAL: Can't write %s", bfd_get_filename(stdoutput));
        xexit(1);
    }
    void flush()
    {
        if (!buffer.empty())
            write(buffer.data(), buffer.size());
        buffer.clear();
    }

    static constexpr size_t piece = 1 << 20;
    segT segment;
    std::string buffer;
    file_ptr offset = 0;
};

static void write_contents(segT segment)
{
    if (!(bfd_section_flags(segment) & SEC_HAS_CONTENTS))
        return;
    section_writer writer(segment);
    for (fragS* fragment = first_fragment(segment); fragment; fragment = fragment->fr_next) {
        koda_check(fragment->fr_type == rs_fill && fragment->fr_offset >= 0);
        auto fixed = size_t(fragment->fr_fix);
        writer.append(fragment->fr_literal, fixed);
        if (fragment->fr_offset > 0 && fragment->fr_var > 0)
            writer.fill(fragment->fr_literal + fixed, size_t(fragment->fr_var),
                        size_t(fragment->fr_offset));
    }
}

// ---- Writing the object

// -Z writes an object in spite of errors.
static void warn_of_errors()
{
    int errors = had_errors();
    int warnings = had_warnings();
    auto plural = [](int count) { return count == 1 ? "" : "s"; };
    if ((errors || warnings) && flag_always_generate_output)
        koda_warn("%d error%s, %d warning%s, generating bad object file.\n", errors, plural(errors),
                  warnings, plural(warnings));
}

static void close_fragments()
{
    for (frchainS* chain = frchain_root; chain; chain = chain->frch_next) {
        fragS* last = chain->frch_last;
        frag_wane(last);
        last->fr_fix = int(chain->next_free - last->fr_literal);
    }
}

// Joins a section's subsegments into one list, ordered by their numbers.
static void chain_frchains_together(segT segment)
{
    segment_info_type* info = seg_info(segment);
    fragS* last = nullptr;
    for (frchainS* chain = info->frchainP; chain && chain->frch_seg == segment;
         chain = chain->frch_next) {
        if (last)
            last->fr_next = chain->frch_root;
        last = chain->frch_last;
        if (chain->fix_root) {
            (info->fix_root ? info->fix_tail->fx_next : info->fix_root) = chain->fix_root;
            info->fix_tail = chain->fix_tail;
        }
    }
}

static void remove_inner_sections()
{
    for (segT segment : {reg_section, expr_section}) {
        bfd_section_list_remove(stdoutput, segment);
        --stdoutput->section_count;
    }
    unsigned index = 0;
    for_sections([&](segT segment) { segment->index = index++; });
}

static void dump_everything()
{
    for (symbolS* symbol = symbol_rootP; symbol; symbol = symbol->sy_next)
        print_symbol_value(symbol);
    for_sections([](segT segment) {
        for (fixS* fixup = seg_info(segment)->fix_root; fixup; fixup = fixup->fx_next)
            print_fixup(fixup);
    });
}

void write_object_file()
{
    warn_of_errors();
    close_fragments();
    remove_inner_sections();
    for_sections(chain_frchains_together);
    frags_chained = true;

    relax_sections();
    for_sections(size_seg);
    finish_broken_words();

    for (symbolS* symbol = symbol_rootP; symbol; symbol = symbol->sy_next)
        resolve_symbol_value(symbol);
    for_sections(adjust_reloc_syms);
    set_symtab();
    elf_frob_file();
    for_sections(write_relocs);
    if (flag_debug)
        dump_everything();
    for_sections(write_contents);
}
