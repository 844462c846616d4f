#include "constructor_sets.hpp"

#include "map_file.hpp"
#include "messages.hpp"
#include "statements.hpp"

#include <algorithm>

namespace {

struct set_element {
    const char* name; // may be null
    asection* section;
    addressT value;
};

struct set_info {
    bfd_link_hash_entry* h;
    bfd_reloc_code_real_type reloc;
    std::vector<set_element> elements;
};

std::vector<set_info> sets;

set_info& set_of(bfd_link_hash_entry* h, bfd_reloc_code_real_type reloc)
{
    for (set_info& set : sets)
        if (set.h == h)
            return set;
    return sets.emplace_back(set_info{h, reloc, {}});
}

// The relocation type for entries of the set. If there is none, prints an error and returns null.
const reloc_howto_type* howto_of(const set_info& set)
{
    bfd* file = state.output_bfd;
    const reloc_howto_type* howto = bfd_reloc_type_lookup(file, set.reloc);
    if (!howto && !relocatable_link()) {
        file = set.elements.front().section->owner;
        howto = bfd_reloc_type_lookup(file, set.reloc);
    }
    if (!howto)
        einfo("%P%X: %s does not support reloc %s for set %s\n", file->xvec->name,
              bfd_get_reloc_code_name(set.reloc), set.h->root.string);
    return howto;
}

int width_of(const set_info& set, const reloc_howto_type* howto)
{
    unsigned size = bfd_get_reloc_size(const_cast<reloc_howto_type*>(howto));
    switch (size) {
    case 1:
        return BYTE;
    case 2:
        return SHORT;
    case 4:
        return LONG;
    case 8:
        return QUAD;
    default:
        einfo("%P%X: Unsupported size %d for set %s\n", size, set.h->root.string);
        return LONG;
    }
}

void build_set(const set_info& set)
{
    if (is_defined(set.h))
        return;
    const reloc_howto_type* howto = howto_of(set);
    if (!howto)
        return;
    int width = width_of(set, howto);
    lang_add_assignment(exp_assop('=', set.h->root.string, exp_nameop(NAME, ".")));
    lang_add_data(width, exp_intop(addressT(set.elements.size())));
    for (const set_element& element : set.elements) {
        if (relocatable_link())
            lang_add_reloc(set.reloc, howto, element.section, element.name,
                           exp_intop(element.value));
        else
            lang_add_data(width, exp_relop(element.section, element.value));
        if (config.map_file)
            map_set_element(set.h->root.string, element.name, element.section, element.value);
    }
    lang_add_data(width, exp_intop(0));
}

} // namespace

void tetherctor_add_set_entry(bfd_link_hash_entry* h, bfd_reloc_code_real_type reloc,
                              const char* name, asection* section, addressT value)
{
    set_info& set = set_of(h, reloc);
    if (set.reloc != reloc) {
        einfo("%P%X: Different relocs used in set %s\n", h->root.string);
        return;
    }
    if (!set.elements.empty()) {
        bfd* first = set.elements.front().section->owner;
        if (section->owner && first && section->owner->xvec != first->xvec) {
            einfo("%P%X: Different object file formats composing set %s\n", h->root.string);
            return;
        }
    }
    set.elements.push_back({name, section, value});
}

void tetherctor_build_sets()
{
    statement_list* outer = std::exchange(stat_ptr, &constructor_list);
    std::for_each(sets.rbegin(), sets.rend(), build_set);
    stat_ptr = outer;
}
