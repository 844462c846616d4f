#include "output_file.hpp"

#include "frames.hpp"
#include "messages.hpp"
#include "segments.hpp"
#include "statements.hpp"

#include <algorithm>
#include <cstring>
#include <iterator>

static bfd_link_order* new_link_order(asection* section, bfd_link_order_type type, addressT offset,
                                      addressT size)
{
    check(section->owner == state.output_bfd);
    bfd_link_order* order = bfd_new_link_order(state.output_bfd, section);
    if (!order)
        fatal("%P%F: bfd_new_link_order failed\n");
    order->type = type;
    order->offset = offset;
    order->size = size;
    return order;
}

// Fills SIZE bytes of the section by repeating BYTES.
static void add_pattern(asection* section, addressT offset, addressT size, const bfd_byte* bytes,
                        unsigned length)
{
    bfd_link_order* order = new_link_order(section, bfd_data_link_order, offset, size);
    order->u.data.size = length;
    order->u.data.contents = static_cast<bfd_byte*>(stat_alloc.allocate(length, 1));
    memcpy(order->u.data.contents, bytes, length);
}

// Fills SIZE bytes by repeating those of VALUE, the most significant first.
static void add_fill(asection* section, addressT offset, addressT size, addressT value)
{
    bfd_byte bytes[4];
    bfd_putb32(value, bytes);
    unsigned length = value > 0xffff ? 4 : value > 0xff ? 2 : 1;
    add_pattern(section, offset, size, bytes + 4 - length, length);
}

// If the output format has no byte order, the command line decides, or else the first input.
static bool is_big_endian()
{
    if (state.output_bfd->xvec->byteorder != BFD_ENDIAN_UNKNOWN)
        return bfd_big_endian(state.output_bfd);
    if (command_line.endian != ENDIAN_UNSET)
        return command_line.endian == ENDIAN_BIG;
    return file_chain.empty() || !bfd_little_endian(file_chain.front()->the_bfd);
}

static void write_data(const data_statement* data)
{
    if (!(data->output_section->flags & SEC_HAS_CONTENTS))
        return;
    bfd_byte bytes[8] = {};
    bfd_put_bits(data->value, bytes, int(data->size * 8), is_big_endian());
    add_pattern(data->output_section, data->output_offset, data->size, bytes, data->size);
}

static void write_reloc(const reloc_statement* reloc)
{
    bfd_link_order* order =
        new_link_order(reloc->output_section,
                       reloc->name ? bfd_symbol_reloc_link_order : bfd_section_reloc_link_order,
                       reloc->output_offset, reloc->size);
    auto relocation = make<bfd_link_order_reloc>();
    relocation->reloc = reloc->reloc;
    relocation->addend = reloc->addend_value;
    if (reloc->name) {
        relocation->u.name = reloc->name;
    } else if (reloc->section->owner == state.output_bfd) {
        relocation->u.section = reloc->section;
    } else {
        relocation->u.section = reloc->section->output_section;
        relocation->addend += reloc->section->output_offset;
    }
    order->u.reloc.p = relocation;
}

static void write_section(const input_section_statement* input)
{
    asection* section = input->section;
    asection* output = section->output_section;
    if (input->ifile->just_syms_flag || section->flags & SEC_EXCLUDE ||
        !(output->flags & SEC_HAS_CONTENTS))
        return;
    auto offset = addressT(section->output_offset);
    auto size = addressT(section->size);
    if (section->flags & SEC_NEVER_LOAD)
        add_fill(output, offset, size, 0);
    else
        new_link_order(output, bfd_indirect_link_order, offset, size)->u.indirect.section = section;
}

static void build_link_order(statement* s)
{
    switch (s->type) {
    case lang_data_statement_enum:
        write_data(static_cast<data_statement*>(s));
        break;
    case lang_reloc_statement_enum:
        write_reloc(static_cast<reloc_statement*>(s));
        break;
    case lang_input_section_enum:
        write_section(static_cast<input_section_statement*>(s));
        break;
    case lang_padding_statement_enum: {
        auto padding = static_cast<padding_statement*>(s);
        if (padding->output_section->flags & SEC_HAS_CONTENTS)
            add_fill(padding->output_section, padding->output_offset, padding->size, padding->fill);
        break;
    }
    default:
        break;
    }
}

// A new output section like SECTION, named by the first letters of NAME and a number.
static asection* clone_section(asection* section, const char* name, int* counter)
{
    bfd* output = state.output_bfd;
    const char* clone_name;
    do
        clone_name = keep(std::string(name).substr(0, 5) + std::to_string((*counter)++));
    while (bfd_get_section_by_name(output, clone_name));
    asection* clone = bfd_make_section_anyway(output, clone_name);
    bfd_link_hash_entry* h = bfd_link_hash_lookup(link_info.hash, clone_name, true, true, false);
    if (!clone || !h)
        fatal("%F%P: can't split section %s: %E\n", name);
    h->type = bfd_link_hash_defweak; // other relocatable outputs may have the same name
    h->u.def.section = clone;
    h->u.def.value = 0;
    clone->flags = section->flags;
    clone->vma = section->vma;
    clone->user_set_vma = section->user_set_vma;
    clone->lma = section->lma;
    clone->output_section = clone;
    clone->output_offset = section->output_offset;
    clone->alignment_power = section->alignment_power;
    return clone;
}

struct entries {
    unsigned relocs = 0;
    unsigned lines = 0;
};

static entries entries_of(const bfd_link_order* order)
{
    entries result;
    bool keeps_lines = link_info.strip == strip_none || link_info.strip == strip_some;
    if (order->type == bfd_indirect_link_order) {
        const asection* section = order->u.indirect.section;
        if (relocatable_link())
            result.relocs = section->reloc_count;
        if (keeps_lines)
            result.lines = section->lineno_count;
    } else if (order->type != bfd_data_link_order && relocatable_link()) {
        result.relocs = 1;
    }
    return result;
}

// Moves all link orders after LAST to a clone of SECTION.
static asection* cut_section(asection* section, const char* name, int* counter,
                             bfd_link_order* last)
{
    bfd_link_order* order = last->next;
    asection* clone = clone_section(section, name, counter);
    clone->map_head.link_order = order;
    clone->map_tail.link_order = section->map_tail.link_order;
    section->map_tail.link_order = last;
    last->next = nullptr;
    bfd_vma cut = order->offset;
    clone->size = section->size - cut;
    section->size = cut;
    clone->vma = section->vma + cut;
    clone->lma = section->lma + cut;
    for (; order; order = order->next) {
        order->offset -= cut;
        if (order->type == bfd_indirect_link_order) {
            order->u.indirect.section->output_section = clone;
            order->u.indirect.section->output_offset = order->offset;
        }
    }
    return clone;
}

static void split_section(asection* section)
{
    const char* name = section->name;
    int counter = 0;
    entries total;
    bfd_link_order* before = nullptr;
    for (bfd_link_order* order = section->map_head.link_order; order; order = order->next) {
        entries added = entries_of(order);
        bool full = config.split_by_reloc && (total.relocs + added.relocs > config.split_by_reloc ||
                                              total.lines + added.lines > config.split_by_reloc);
        // Padding stays with what it follows, so that the clone keeps the alignment of its start.
        bool is_padding = order->type == bfd_data_link_order;
        if (before && !is_padding && (full || config.split_by_file)) {
            section = cut_section(section, name, &counter, before);
            total = {};
        }
        total.relocs += added.relocs;
        total.lines += added.lines;
        before = order;
    }
}

// Linkers, loaders, debuggers and the unwinder know these sections by their names.
static bool must_stay_whole(const asection* section)
{
    constexpr std::string_view tables[] = {
        ".init",       ".fini",       ".ctors",    ".dtors",        ".preinit_array",
        ".init_array", ".fini_array", ".eh_frame", ".eh_frame_hdr",
    };
    return section->flags & SEC_DEBUGGING ||
           std::find(std::begin(tables), std::end(tables), section->name) != std::end(tables);
}

static void split_sections()
{
    std::vector<asection*> sections;
    for (asection* section = state.output_bfd->sections; section; section = section->next)
        if (!must_stay_whole(section))
            sections.push_back(section);
    for (asection* section : sections)
        split_section(section);
}

void tetherwrite()
{
    bfd_set_error(bfd_error_no_error); // probing formats can leave an error
    lang_for_each_statement(build_link_order);
    if (config.split_sections()) {
        split_sections();
        plan_segments();
        record_segments();
    }
    if (bfd_final_link(state.output_bfd, &link_info)) {
        write_exception_table();
        return;
    }
    if (bfd_get_error() != bfd_error_no_error)
        fatal("%F%P: final link failed: %E\n");
    xexit(1);
}
