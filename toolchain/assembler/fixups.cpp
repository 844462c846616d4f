// Fixups are recorded while the source is read. When the object is written, adjust_reloc_syms() and
// write_relocs() turn them into numbers and relocations.
#include "fixups.hpp"

#include "i386/target.hpp"
#include "input_stack.hpp"
#include "sections.hpp"
#include "symbols.hpp"

#include <vector>

int n_fixups;
bool frags_chained;

static fixS* fix_new_internal(fragS* fragment, int where, int size, symbolS* add_symbol,
                              symbolS* sub_symbol, offsetT offset, bool pcrel, int r_type)
{
    auto fixup = notes.make<fixS>();
    fixup->fx_frag = fragment;
    fixup->fx_where = where;
    fixup->fx_size = uint8_t(size);
    fixup->fx_pcrel = pcrel;
    fixup->fx_r_type = r_type;
    fixup->fx_addsy = add_symbol;
    fixup->fx_subsy = sub_symbol;
    fixup->fx_offset = offset;
    koda_where(&fixup->fx_file, &fixup->fx_line);
    ++n_fixups;

    auto append = [fixup](fixS*& root, fixS*& tail) {
        (root ? tail->fx_next : root) = fixup;
        tail = fixup;
    };
    if (frags_chained) {
        segment_info_type* info = seg_info(now_seg);
        append(info->fix_root, info->fix_tail);
    } else {
        append(frchain_now->fix_root, frchain_now->fix_tail);
    }
    return fixup;
}

fixS* fix_new(fragS* fragment, int where, int size, symbolS* add_symbol, offsetT offset, bool pcrel,
              int r_type)
{
    return fix_new_internal(fragment, where, size, add_symbol, nullptr, offset, pcrel, r_type);
}

fixS* fix_new_exp(fragS* fragment, int where, int size, const expressionS* value, bool pcrel,
                  int r_type)
{
    symbolS* add = nullptr;
    symbolS* sub = nullptr;
    offsetT offset = value->X_add_number;
    switch (value->X_op) {
    case O_absent:
        offset = 0;
        break;
    case O_constant:
        break;
    case O_symbol_rva:
        r_type = BFD_RELOC_RVA;
        [[fallthrough]];
    case O_symbol:
        add = value->X_add_symbol;
        break;
    case O_uminus:
        sub = value->X_add_symbol;
        break;
    case O_subtract:
        add = value->X_add_symbol;
        sub = value->X_op_symbol;
        break;
    default:
        add = make_expr_symbol(value);
        offset = 0;
    }
    return fix_new_internal(fragment, where, size, add, sub, offset, pcrel, r_type);
}

static bool is_link_once(segT segment)
{
    constexpr std::string_view prefix = ".norvik.linkonce";
    return (bfd_section_flags(segment) & SEC_LINK_ONCE) ||
           std::string_view(segment->name).starts_with(prefix);
}

// Whether the relocation must refer to the symbol itself instead of its section.
static bool must_keep_symbol(const fixS* fixup, segT segment)
{
    const symbolS* symbol = fixup->fx_addsy;
    segT home = S_GET_SEGMENT(symbol);
    // If the relocation refers to the section, the field holds the symbol's offset in the section.
    // A field of 1 or 2 bytes may be too small for that.
    bool is_short = fixup->fx_pcrel && fixup->fx_size < 4;
    return !S_IS_DEFINED(symbol) || S_IS_COMMON(symbol) ||
           (home != segment && (is_short || is_link_once(home))) ||
           (symbol->bsym->flags & BSF_SECTION_SYM) || !tc_i386_fix_adjustable(fixup);
}

void adjust_reloc_syms(segT segment)
{
    for (fixS* fixup = seg_info(segment)->fix_root; fixup; fixup = fixup->fx_next) {
        if (fixup->fx_done)
            continue;
        if (!fixup->fx_addsy) {
            fixup->fx_addsy = &abs_symbol;
            continue;
        }
        fixup->fx_addsy = symbol_for_output(fixup->fx_addsy);
        resolve_symbol_value(fixup->fx_addsy);
        if (fixup->fx_subsy)
            resolve_symbol_value(fixup->fx_subsy);
        while (is_equated_to_undefined(fixup->fx_addsy)) {
            const expressionS& equal = fixup->fx_addsy->sy_value;
            fixup->fx_offset = wrapping_add(fixup->fx_offset, equal.X_add_number);
            fixup->fx_addsy = equal.X_add_symbol;
            resolve_symbol_value(fixup->fx_addsy);
        }
        symbolS* symbol = fixup->fx_addsy;
        if (symbol->sy_mri_common)
            continue;
        if (S_GET_SEGMENT(symbol) == absolute_section) {
            // The symbol of a relocation is written to the object file. The nameless symbol of an
            // expression must not be written there, so abs_symbol replaces it.
            const char* file;
            unsigned line;
            if (fixup->fx_pcrel && expr_symbol_where(symbol, &file, &line)) {
                fixup->fx_offset = wrapping_add(fixup->fx_offset, S_GET_VALUE(symbol));
                fixup->fx_addsy = &abs_symbol;
            } else {
                symbol->sy_used_in_reloc |= fixup->fx_pcrel;
            }
            continue;
        }
        if (!must_keep_symbol(fixup, segment)) {
            fixup->fx_offset = wrapping_add(fixup->fx_offset, S_GET_VALUE(symbol));
            fixup->fx_addsy = section_symbol(S_GET_SEGMENT(symbol));
        }
        fixup->fx_addsy->sy_used_in_reloc = true;
    }
}

static addressT file_address(const fixS* fixup)
{
    return fixup->fx_frag->fr_address + addressT(fixup->fx_where);
}

// Subtracts the value of fx_subsy from the number, or reports that this is impossible.
static void subtract_symbol(fixS* fixup, offsetT* number)
{
    symbolS* sub = fixup->fx_subsy;
    resolve_symbol_value(sub);
    segT sub_segment = S_GET_SEGMENT(sub);
    symbolS* add = fixup->fx_addsy;
    if (!add || S_GET_SEGMENT(add) == absolute_section) {
        if (add)
            *number = wrapping_add(*number, S_GET_VALUE(add));
        fixup->fx_addsy = nullptr;
        if (sub_segment == absolute_section) {
            *number = wrapping_subtract(*number, S_GET_VALUE(sub));
            fixup->fx_subsy = nullptr;
        } else {
            koda_bad_where(fixup->fx_file, fixup->fx_line, "Negative of non-absolute symbol %s",
                           readable_name(sub));
        }
    } else if (S_GET_SEGMENT(add) == sub_segment && is_normal_section(sub_segment)) {
        *number = wrapping_add(*number, wrapping_subtract(S_GET_VALUE(add), S_GET_VALUE(sub)));
        fixup->fx_addsy = fixup->fx_subsy = nullptr;
        if (fixup->fx_pcrel)
            koda_warn_where(fixup->fx_file, fixup->fx_line, "%s", target_is_distance);
        fixup->fx_pcrel = false;
    } else if (sub_segment == absolute_section) {
        *number = wrapping_subtract(*number, S_GET_VALUE(sub));
    } else {
        koda_bad_where(fixup->fx_file, fixup->fx_line,
                       "Can't emit reloc {- %s-seg symbol \"%s\"} @ file address %lu.",
                       sub_segment->name, readable_name(sub), long(file_address(fixup)));
    }
}

// Reports a number that does not fit into its field. With HAS_SIGN, as for distances in code, it
// must fit as a signed number; otherwise, as a signed or an unsigned one.
static void check_overflow(const fixS* fixup, offsetT number, bool has_sign)
{
    if (fixup->fx_size >= 4)
        return;
    uint32_t above = ~0u << (8 * fixup->fx_size);
    uint32_t sign = 1u << (8 * fixup->fx_size - 1);
    if ((number & (has_sign ? above | sign : above)) && (number & (above | sign)) != (above | sign))
        koda_bad_where(fixup->fx_file, fixup->fx_line,
                       "Value of %ld too large for field of %d bytes at %lu", long(number),
                       fixup->fx_size, long(file_address(fixup)));
}

// Stores the known part of each value. Fixups without fx_done then need a relocation.
static void fixup_segment(segT segment)
{
    for (fixS* fixup = seg_info(segment)->fix_root; fixup; fixup = fixup->fx_next) {
        i386_validate_fix(fixup);
        bool in_code = fixup->fx_pcrel;
        offsetT number = fixup->fx_offset;
        if (fixup->fx_addsy && fixup->fx_addsy->sy_mri_common) {
            const expressionS& place = fixup->fx_addsy->sy_value;
            number = wrapping_add(number, place.X_add_number);
            fixup->fx_offset = number;
            fixup->fx_addsy = place.X_add_symbol;
        }
        if (fixup->fx_subsy)
            subtract_symbol(fixup, &number);

        if (symbolS* add = fixup->fx_addsy) {
            if (S_GET_SEGMENT(add) == segment && fixup->fx_pcrel && !S_IS_WEAK(add) &&
                !names_linker_table(fixup->fx_r_type)) {
                number = wrapping_add(
                    number, wrapping_subtract(S_GET_VALUE(add), offsetT(md_pcrel_from(fixup))));
                fixup->fx_pcrel = false;
                fixup->fx_addsy = nullptr;
            } else if (S_GET_SEGMENT(add) == absolute_section && !fixup->fx_pcrel) {
                number = wrapping_add(number, S_GET_VALUE(add));
                fixup->fx_addsy = nullptr;
            }
        }
        offsetT in_field = number;
        if (fixup->fx_pcrel) {
            // The linker counts distances from the start of the field, the processor from its end.
            in_field = wrapping_subtract(number, fixup->fx_size);
            number = wrapping_subtract(number, offsetT(md_pcrel_from(fixup)));
            if (!fixup->fx_addsy)
                fixup->fx_addsy = &abs_symbol;
        }
        check_overflow(fixup, in_field, in_code);
        if (!fixup->fx_done) {
            md_apply_fix3(fixup, number);
            fixup->fx_done = !fixup->fx_addsy && !fixup->fx_pcrel;
        }
    }
}

void write_relocs(segT segment)
{
    fixup_segment(segment);

    std::vector<arelent*> made;
    for (fixS* fixup = seg_info(segment)->fix_root; fixup; fixup = fixup->fx_next) {
        if (fixup->fx_done)
            continue;
        arelent* relocation = tc_gen_reloc(fixup);
        if (!relocation)
            continue;
        asymbol* symbol = *relocation->sym_ptr_ptr;
        if ((symbol->flags & BSF_SECTION_SYM) && symbol->section->owner)
            symbol->flags |= BSF_SECTION_SYM_USED;
        made.push_back(relocation);
        char* reason = nullptr;
        switch (bfd_install_relocation(stdoutput, relocation, fixup->fx_frag->fr_literal,
                                       fixup->fx_frag->fr_address, segment, &reason)) {
        case bfd_reloc_ok:
            break;
        case bfd_reloc_overflow:
            koda_bad_where(fixup->fx_file, fixup->fx_line, "relocation overflow");
            break;
        default:
            koda_fatal("%s:%u: bad return from bfd_install_relocation", fixup->fx_file,
                       fixup->fx_line);
        }
    }
    // A section without relocations must not have SEC_RELOC, or it gets an empty relocation table.
    flagword flags = bfd_section_flags(segment) & ~flagword(SEC_RELOC);
    bfd_set_section_flags(segment, made.empty() ? flags : flags | SEC_RELOC);
    if (made.empty())
        return;
    auto table = static_cast<arelent**>(notes.allocate(made.size() * sizeof(arelent*)));
    std::copy(made.begin(), made.end(), table);
    bfd_set_reloc(stdoutput, segment, table, unsigned(made.size()));
}

void print_fixup(const fixS* fixup)
{
    fprintf(stderr, "fix %lx %s:%d", reinterpret_cast<unsigned long>(fixup), fixup->fx_file,
            int(fixup->fx_line));
    if (fixup->fx_pcrel)
        fputs(" pcrel", stderr);
    if (fixup->fx_done)
        fputs(" done", stderr);
    fprintf(stderr, "\n    size=%d frag=%lx where=%ld offset=%lx addnumber=%lx", fixup->fx_size,
            reinterpret_cast<unsigned long>(fixup->fx_frag), long(fixup->fx_where),
            long(fixup->fx_offset), 0L);
    fprintf(stderr, "\n    %s (%d)",
            bfd_get_reloc_code_name(bfd_reloc_code_real_type(fixup->fx_r_type)), fixup->fx_r_type);
    if (fixup->fx_addsy) {
        fputs("\n   +<", stderr);
        print_symbol_value_1(stderr, fixup->fx_addsy);
        fputs(">", stderr);
    }
    if (fixup->fx_subsy) {
        fputs("\n   -<", stderr);
        print_symbol_value_1(stderr, fixup->fx_subsy);
        fputs(">", stderr);
    }
    fputc('\n', stderr);
}
