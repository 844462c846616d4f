// Sections that share their addresses (overlays), and sections that must not refer to each other.
#include "messages.hpp"
#include "script_commands.hpp"

#include <cctype>

std::vector<std::vector<const char*>> nocrossref_lists;

void lang_add_nocrossref(std::vector<const char*> sections)
{
    nocrossref_lists.push_back(std::move(sections));
}

// The overlay being read.
static struct {
    bool open;
    etree_type* vma; // address of the next member
    etree_type* lma; // load address of the next member
    etree_type* largest;
    bool nocrossrefs;
    std::vector<output_section_statement*> members;
} overlay;

void lang_enter_overlay(etree_type* vma, etree_type* lma, bool nocrossrefs)
{
    check(!overlay.open);
    overlay = {true, vma, lma, nullptr, nocrossrefs, {}};
}

void lang_enter_overlay_section(const char* name)
{
    lang_enter_output_section_statement(name, overlay.vma, normal_section, 0, nullptr, nullptr,
                                        overlay.lma);
    etree_type* size = exp_nameop(SIZEOF, name);
    if (overlay.members.empty()) {
        // All members have the address of the first one; their load addresses follow each other.
        overlay.vma = exp_nameop(ADDR, name);
        overlay.lma = exp_nameop(LOADADDR, name);
        overlay.largest = size;
    } else {
        overlay.largest = exp_binop(MAX, overlay.largest, size);
    }
    overlay.lma = exp_binop('+', overlay.lma, size);
    output_section_statement* member = lang_output_section_find(name);
    member->is_overlaid = !overlay.members.empty();
    overlay.members.push_back(member);
}

void lang_leave_overlay_section(addressT fill, std::vector<phdr_name> phdrs)
{
    lang_leave_output_section_statement(fill, default_region, std::move(phdrs));
    const char* name = overlay.members.back()->name;
    std::string clean;
    for (const char* c = name; *c; ++c)
        if (isalnum(uint8_t(*c)) || *c == '_')
            clean += *c;
    etree_type* start = exp_nameop(LOADADDR, name);
    lang_add_assignment(exp_assop('=', keep("__load_start_" + clean), start));
    lang_add_assignment(exp_assop('=', keep("__load_stop_" + clean),
                                  exp_binop('+', start, exp_nameop(SIZEOF, name))));
}

void lang_leave_overlay(addressT fill, const char* memspec, std::vector<phdr_name> phdrs)
{
    std::vector<const char*> names;
    for (output_section_statement* member : overlay.members) {
        member->region = lang_memory_region_lookup(memspec);
        if (!member->fill)
            member->fill = fill;
        if (member->phdrs.empty())
            member->phdrs = phdrs;
        names.push_back(member->name);
    }
    if (overlay.nocrossrefs)
        lang_add_nocrossref(std::move(names));
    if (!overlay.members.empty()) {
        auto end = add_statement<assignment_statement>();
        end->exp = exp_assop('=', ".", exp_binop('+', overlay.vma, overlay.largest));
        end->region = lang_memory_region_lookup(memspec);
    }
    overlay = {};
}
