// Moves the location counter over the statements: first to give sections their sizes and addresses,
// then to assign symbols when all addresses are known.
#include "link.hpp"

#include "messages.hpp"
#include "script_commands.hpp"

#include <algorithm>

bool relax_again;

static bool is_in_memory(const output_section_statement* os)
{
    flagword flags = os->bfd_section->flags;
    if (flags & SEC_EXCLUDE && !relocatable_link())
        return false;
    if (flags & SEC_THREAD_LOCAL && !(flags & SEC_LOAD))
        return false;
    return flags & SEC_ALLOC || os->sectype != normal_section;
}

// Objects often have empty sections. If the script does not mention them, their alignment must not
// move a symbol such as `end'.
bool takes_memory(const output_section_statement* os)
{
    return is_in_memory(os) && (os->bfd_section->size || !os->unnamed);
}

namespace {

struct sizing {
    output_section_statement* os;
    addressT fill;
    addressT dot;
    bool relax;

    // Points at the current statement; padding is inserted before it.
    statement** place = nullptr;

    void list(statement_list& list);

    addressT offset() const { return dot - section_address(os); }

    void pad_to(addressT next)
    {
        if (next == dot)
            return;
        auto padding = new_statement<padding_statement>();
        padding->output_section = os->bfd_section;
        padding->output_offset = offset();
        padding->size = next - dot;
        padding->fill = fill;
        padding->next = *place;
        *place = padding;
        place = &padding->next;
        dot = next;
    }

    void output_section(output_section_statement* inner);
    void check_region(output_section_statement* inner);
    void input_section(input_section_statement* s);
    void assignment(const assignment_statement* s);
    void data(placed_statement* s);
};

addressT start_of(output_section_statement* os, addressT dot)
{
    if (os == abs_output_section)
        return 0;
    if (os->addr_tree) {
        etree_value_type value =
            exp_fold_tree(os->addr_tree, abs_output_section, lang_allocating_phase_enum, dot, &dot);
        if (!value.valid)
            fatal("%F%S: non constant address expression for section %s\n", os->name);
        dot = value.value + section_address(value.section);
    } else {
        // `. = ALIGN(16)' also moves a section that follows one of its own region, or none.
        const memory_region* region = region_of(os);
        const output_section_statement* before = section_before_dot;
        bool follows = !before || (region_of(before) == region && !before->misplaced);
        if (!follows || dot < region->current || dot - region->origin >= region->length)
            dot = region->current;
        if (os->section_alignment == -1) {
            auto aligned = addressT(align_power(dot, os->bfd_section->alignment_power));
            if (config.warn_section_align && aligned != dot && !os->processed)
                einfo("%P: warning: changing start of section %s by %u bytes\n", os->name,
                      aligned - dot);
            dot = aligned;
        }
    }
    return os->section_alignment == -1 ? dot : addressT(align_power(dot, os->section_alignment));
}

// Reports a section that is not within its region. The ends need 64 bits, because they can be 2^32.
void sizing::check_region(output_section_statement* inner)
{
    constexpr uint64_t all_addresses = uint64_t(1) << 32;
    memory_region* region = region_of(inner);
    region->current = dot;
    uint64_t end = inner->bfd_section->vma + inner->bfd_section->size;
    uint64_t limit =
        region->length == ~addressT(0) ? all_addresses : uint64_t(region->origin) + region->length;
    if ((end >= region->origin && end <= limit) || !inner->bfd_section->size)
        return;
    region->current = region->origin;
    if (std::exchange(inner->misplaced, true)) // report only once, not in each pass
        return;
    if (inner->addr_tree)
        einfo("%X%P: address 0x%v of %B section %s is not within region %s\n", dot,
              state.output_bfd, inner->name, region->name);
    else
        einfo("%X%P: region %s is full (%B section %s)\n", region->name, state.output_bfd,
              inner->name);
}

void sizing::output_section(output_section_statement* inner)
{
    asection* section = inner->bfd_section;
    if (!section || inner == abs_output_section)
        return;
    if (section->flags & SEC_EXCLUDE && !relocatable_link()) {
        bfd_set_section_vma(section, dot);
        inner->processed = true;
        return;
    }
    addressT start = start_of(inner, dot);
    bfd_set_section_vma(section, start);
    section->output_offset = 0;
    sizing contents{inner, inner->fill, start, relax};
    contents.list(inner->children);
    addressT end = contents.dot;
    if (inner->block_value > 1)
        end = (end + inner->block_value - 1) / inner->block_value * inner->block_value;
    section->size = end - start;
    inner->processed = true;
    if (takes_memory(inner)) {
        dot = end;
        section_before_dot = inner;
        check_region(inner);
    }
    if (is_in_memory(inner))
        set_load_address(inner, lang_allocating_phase_enum);
}

void sizing::input_section(input_section_statement* s)
{
    asection* section = s->section;
    if (s->ifile->just_syms_flag) {
        section->output_offset = section->vma - section_address(os);
        return;
    }
    if (relax) {
        bool again = false;
        if (!bfd_relax_section(section->owner, section, &link_info, &again))
            fatal("%P%F: can't relax section: %E\n");
        relax_again |= again;
    }
    if (os->subsection_alignment != -1)
        section->alignment_power = unsigned(os->subsection_alignment);
    if (!(section->flags & SEC_EXCLUDE)) {
        pad_to(addressT(align_power(dot, section->alignment_power)));
        os->bfd_section->alignment_power =
            std::max(os->bfd_section->alignment_power, section->alignment_power);
    }
    section->output_offset = offset();
    dot += addressT(section->size);
}

void sizing::assignment(const assignment_statement* s)
{
    addressT next = dot;
    exp_fold_tree(s->exp, os, lang_allocating_phase_enum, dot, &next);
    if (os == abs_output_section) {
        if (next == dot)
            return;
        memory_region* region = s->region ? s->region : lang_memory_region_lookup(default_region);
        dot = region->current = next;
        return;
    }
    // The script sets symbols or reserves space in this section, so it takes memory even without
    // inputs. At address 0, symbols are not enough: debugging sections are there.
    if (!os->bfd_section->linker_has_input &&
        (os->sectype == normal_section || os->sectype == noload_section) &&
        (next != dot || section_address(os) != 0))
        os->bfd_section->flags |= SEC_ALLOC | os->flags;
    pad_to(next);
}

void sizing::data(placed_statement* s)
{
    s->output_section = os->bfd_section;
    s->output_offset = offset();
    dot += s->size;
    if (os->flags & SEC_NEVER_LOAD)
        os->bfd_section->flags |= SEC_ALLOC | SEC_NEVER_LOAD;
    else
        os->bfd_section->flags |= SEC_HAS_CONTENTS | SEC_ALLOC | SEC_LOAD;
}

void sizing::list(statement_list& list)
{
    for (place = &list.head; *place;) {
        statement* s = *place;
        set_position(&s->where);
        switch (s->type) {
        case lang_padding_statement_enum: // from the previous pass
            *place = s->next;
            continue;
        case lang_output_section_statement_enum:
            output_section(static_cast<output_section_statement*>(s));
            break;
        case lang_assignment_statement_enum:
            assignment(static_cast<assignment_statement*>(s));
            break;
        case lang_input_section_enum:
            input_section(static_cast<input_section_statement*>(s));
            break;
        case lang_object_symbols_statement_enum:
            link_info.create_object_symbols_section = os->bfd_section;
            break;
        case lang_fill_statement_enum:
            fill = static_cast<fill_statement*>(s)->fill;
            break;
        case lang_data_statement_enum:
        case lang_reloc_statement_enum:
            data(static_cast<placed_statement*>(s));
            break;
        default:
            if (statement_list* children = children_of(s)) {
                sizing inner{os, fill, dot, relax};
                inner.list(*children);
                dot = inner.dot;
            }
        }
        place = &s->next;
    }
    list.tail = place;
    set_position(nullptr);
}

} // namespace

addressT lang_size_sections(statement_list& list, output_section_statement* os, addressT fill,
                            addressT dot, bool relax)
{
    sizing walk{os, fill, dot, relax};
    walk.list(list);
    return walk.dot;
}

static addressT final_value(etree_type* exp, addressT dot, const char* failure)
{
    etree_value_type value =
        exp_fold_tree(exp, abs_output_section, lang_final_phase_enum, dot, &dot);
    if (!value.valid)
        fatal(failure);
    return value.value + section_address(value.section);
}

addressT lang_do_assignments(statement_list& list, output_section_statement* os, addressT dot)
{
    for (statement* s = list.head; s; s = s->next) {
        set_position(&s->where);
        switch (s->type) {
        case lang_output_section_statement_enum: {
            auto inner = static_cast<output_section_statement*>(s);
            asection* section = inner->bfd_section;
            if (!section)
                break;
            lang_do_assignments(inner->children, inner, addressT(section->vma));
            if (takes_memory(inner)) {
                dot = addressT(section->vma + section->size);
                section_before_dot = inner;
            }
            if (is_in_memory(inner))
                set_load_address(inner, lang_final_phase_enum);
            break;
        }
        case lang_assignment_statement_enum:
            exp_fold_tree(static_cast<assignment_statement*>(s)->exp, os, lang_final_phase_enum,
                          dot, &dot);
            break;
        case lang_input_section_enum: {
            auto input = static_cast<input_section_statement*>(s);
            if (!input->ifile->just_syms_flag)
                dot += addressT(input->section->size);
            break;
        }
        case lang_data_statement_enum: {
            auto data = static_cast<data_statement*>(s);
            data->value = final_value(data->exp, dot, "%F%P: invalid data statement\n");
            dot += data->size;
            break;
        }
        case lang_reloc_statement_enum: {
            auto reloc = static_cast<reloc_statement*>(s);
            reloc->addend_value =
                final_value(reloc->addend_exp, dot, "%F%P: invalid reloc statement\n");
            dot += reloc->size;
            break;
        }
        case lang_padding_statement_enum:
            dot += static_cast<padding_statement*>(s)->size;
            break;
        default:
            if (statement_list* children = children_of(s))
                dot = lang_do_assignments(*children, os, dot);
        }
    }
    set_position(nullptr);
    return dot;
}
