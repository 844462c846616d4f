#include "mri_scripts.hpp"

#include "messages.hpp"
#include "script_commands.hpp"

#include <algorithm>
#include <cstring>

namespace {

struct section_name {
    const char* name;
    etree_type* value = nullptr; // an address or an alignment
    const char* alias = nullptr;
    bool ok_to_load = false;
};

// A name that is mentioned again moves to the end, and its new entry replaces the old one.
struct section_names : std::vector<section_name> {
    void mention(section_name entry)
    {
        std::erase_if(*this,
                      [&](const section_name& old) { return strcmp(old.name, entry.name) == 0; });
        push_back(entry);
    }

    section_name* find(const char* name)
    {
        auto found = std::find_if(begin(), end(), [&](const section_name& entry) {
            return strcmp(entry.name, name) == 0;
        });
        return found == end() ? nullptr : &*found;
    }

    etree_type* value_of(const char* name)
    {
        section_name* found = find(name);
        return found ? found->value : nullptr;
    }
};

section_names order, only_load, addresses, aliases, alignment, subalignment;
etree_type* base; // address of the next section only
bool done_tree;

} // namespace

void mri_output_section(const char* name, etree_type* vma)
{
    addresses.mention({name, vma});
}

void mri_only_load(const char* name)
{
    only_load.mention({name});
}

void mri_order(const char* name)
{
    order.mention({name});
}

void mri_alias(const char* want, const char* is, addressT number)
{
    aliases.mention({is ? is : keep(std::to_string(int32_t(number))), nullptr, want});
}

void mri_align(const char* name, etree_type* exp)
{
    alignment.mention({name, exp});
}

void mri_alignmod(const char* name, etree_type* exp)
{
    subalignment.mention({name, exp});
}

void mri_base(etree_type* exp)
{
    base = exp;
}

void mri_load(const char* name)
{
    base = nullptr;
    lang_add_input_file(name, lang_input_file_is_file_enum);
}

void mri_name(const char* name)
{
    lang_add_output(name, true);
}

void mri_format(const char* name)
{
    constexpr struct {
        const char *name, *target;
    } formats[] = {{"S", "srec"}, {"IEEE", "ieee"}, {"COFF", "coff-m68k"}};
    for (const auto& format : formats)
        if (strcmp(name, format.name) == 0) {
            lang_add_output_format(format.target, nullptr, nullptr, true);
            return;
        }
    fatal("%P%F: unknown format type %s\n", name);
}

void mri_public(const char* name, etree_type* exp)
{
    lang_add_assignment(exp_assop('=', name, exp));
}

// The output sections in order, with their addresses.
static section_names planned_sections()
{
    section_names plan = order;
    for (const section_name& entry : addresses)
        if (section_name* known = plan.find(entry.name))
            known->value = entry.value;
        else
            plan.push_back(entry);
    if (plan.empty())
        plan = only_load;
    for (section_name& entry : plan)
        entry.ok_to_load = only_load.empty() || only_load.find(entry.name);
    return plan;
}

void mri_draw_tree()
{
    if (std::exchange(done_tree, true))
        return;
    for (const section_name& section : planned_sections()) {
        if (!base)
            base = section.value ? section.value : exp_nameop(NAME, ".");
        lang_enter_output_section_statement(
            section.name, base, section.ok_to_load ? normal_section : noload_section, 1,
            alignment.value_of(section.name), subalignment.value_of(section.name), nullptr);
        base = nullptr;
        lang_add_wild(section.name, nullptr);
        for (const section_name& alias : aliases)
            if (strcmp(alias.alias, section.name) == 0)
                lang_add_wild(alias.name, nullptr);
        lang_leave_output_section_statement(0, default_region, {});
    }
}
