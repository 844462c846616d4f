// A fragment can end with a part of variable size, such as a jump. At first, each of these parts is
// as short as possible. Then the addresses and sizes of all fragments are updated repeatedly, until
// no size changes. Jumps never shrink.
#include "relaxation.hpp"

#include "i386/target.hpp"
#include "options.hpp"

#include <algorithm>
#include <map>
#include <vector>

// Without a limit, a .org or .space whose size depends on itself could grow forever.
constexpr unsigned most_changes = 100;

static int padding(const fragS* fragment, addressT address)
{
    addressT size = -address & ((1u << fragment->fr_offset) - 1);
    return fragment->fr_subtype != 0 && size > fragment->fr_subtype ? 0 : int(size);
}

// The distance from the end of the fixed part to the target of .org.
static offsetT distance_to_org(const fragS* fragment, addressT end)
{
    addressT target = addressT(fragment->fr_offset);
    if (fragment->fr_symbol)
        target += present_address(fragment->fr_symbol);
    return offsetT(target - end);
}

static int size_of_jump(fragS* fragment, addressT end, addressT stretch)
{
    symbolS* target = fragment->fr_symbol;
    addressT to = present_address(target) + addressT(fragment->fr_offset);
    // This pass has not moved later fragments yet. Assume that they move as far as this one.
    if (target->sy_frag->fr_order > fragment->fr_order)
        to += stretch;
    auto aim = offsetT(to - end);
    const relax_type* state = &md_relax_table[fragment->fr_subtype];
    while (state->rlx_more && (aim < 0 ? aim < state->rlx_backward : aim > state->rlx_forward)) {
        fragment->fr_subtype = unsigned(state->rlx_more);
        state = &md_relax_table[fragment->fr_subtype];
    }
    return 1 + state->rlx_length;
}

static bool is_too_far(const broken_word* word, segT segment)
{
    if (word->added != 0 || S_GET_SEGMENT(word->add) != segment ||
        S_GET_SEGMENT(word->sub) != segment)
        return false;
    auto offset =
        offsetT(present_address(word->add) + addressT(word->addnum) - present_address(word->sub));
    return offset < -32767 || offset > 32766;
}

// WORDS are .word directives whose targets are too far away. Gives each a jump in TABLE that leads
// to its target. Words with the same target share a jump.
static void assign_jumps(fragS* table, const std::vector<broken_word*>& words)
{
    std::map<addressT, broken_word*> jumps;
    auto target = [](const broken_word* word) {
        return present_address(word->add) + addressT(word->addnum);
    };
    for_words_of(table, [&](broken_word* word) {
        if (word->added == 1)
            jumps.emplace(target(word), word);
    });
    for (broken_word* word : words) {
        if (flag_warn_displacement)
            koda_warn_where(word->file, word->line, ".word %s-%s+%d didn't fit",
                            readable_name(word->add), readable_name(word->sub), word->addnum);
        auto [jump, added] = jumps.emplace(target(word), word);
        word->added = added ? 1 : 2;
        word->use_jump = added ? nullptr : jump->second;
    }
}

static int size_of_jump_table(fragS* table, segT segment)
{
    std::vector<broken_word*> distant;
    for_words_of(table, [&](broken_word* word) {
        if (is_too_far(word, segment))
            distant.push_back(word);
    });
    if (!distant.empty())
        assign_jumps(table, distant);
    int jumps = 0;
    for_words_of(table, [&](broken_word* word) { jumps += word->added == 1; });
    return jumps ? md_short_jump_size + jumps * md_long_jump_size : 0;
}

// Returns the new size of FRAGMENT's variable part. END is the address after the fixed part, and
// NOW is the present size.
static int size_of_variable_part(fragS* fragment, segT segment, addressT end, addressT stretch,
                                 int now)
{
    switch (fragment->fr_type) {
    case rs_align:
    case rs_align_code: {
        int size = padding(fragment, end);
        return size - size % fragment->fr_var;
    }
    case rs_machine_dependent:
        return size_of_jump(fragment, end, stretch);
    case rs_broken_word:
        return size_of_jump_table(fragment, segment);
    case rs_org:
    case rs_space: {
        int size = fragment->fr_type == rs_org ? distance_to_org(fragment, end)
                                               : int(present_address(fragment->fr_symbol));
        size = std::max(size, 0);
        if (size != now && ++fragment->fr_subtype > most_changes)
            return now;
        return size;
    }
    case rs_open:
    case rs_fill:
        break;
    }
    koda_fatal("Case value %ld unexpected at line %d of file \"%s\"\n", long(fragment->fr_type),
               __LINE__, __FILE__);
}

// Assigns the first addresses, with every variable part as short as possible.
static void place_fragments(segT segment)
{
    addressT address = 0;
    unsigned order = 0;
    for (fragS* fragment = first_fragment(segment); fragment; fragment = fragment->fr_next) {
        fragment->fr_address = address;
        fragment->fr_order = order++;
        if (fragment->fr_type == rs_machine_dependent)
            md_estimate_size_before_relax(fragment, segment);
        address += addressT(fragment->fr_fix);
        if (fragment->fr_type == rs_fill)
            address += addressT(fragment->fr_offset) * addressT(fragment->fr_var);
        else if (fragment->fr_type == rs_align || fragment->fr_type == rs_align_code)
            address += addressT(padding(fragment, address));
        else if (fragment->fr_type == rs_machine_dependent)
            ++address;
    }
}

// Updates addresses and sizes in one pass. Returns whether a size changed.
static bool pass_over(segT segment)
{
    bool changed = false;
    addressT stretch = 0;
    for (fragS* fragment = first_fragment(segment); fragment; fragment = fragment->fr_next) {
        addressT former = fragment->fr_address;
        fragment->fr_address += stretch;
        if (fragment->fr_type == rs_fill)
            continue;
        auto fixed = addressT(fragment->fr_fix);
        auto now = int(fragment->fr_next->fr_address - former - fixed);
        int size =
            size_of_variable_part(fragment, segment, fragment->fr_address + fixed, stretch, now);
        if (size != now) {
            stretch += addressT(size - now);
            changed = true;
        }
    }
    return changed;
}

// If a jump grows, an earlier jump over it may have to grow too. pass_over() notices this only in
// the next pass. This function goes backwards, so that long chains of such jumps grow at once.
static void grow_earlier_jumps(segT segment)
{
    std::vector<fragS*> fragments;
    for (fragS* f = first_fragment(segment); f; f = f->fr_next)
        fragments.push_back(f);
    size_t nearest_padding = fragments.size();
    // growth[n] is the total growth of fragment n and all later fragments.
    std::vector<addressT> growth(fragments.size() + 1);
    for (size_t n = fragments.size(); n-- > 0;) {
        fragS* fragment = fragments[n];
        growth[n] = growth[n + 1];
        if (fragment->fr_type == rs_machine_dependent) {
            size_t target = fragment->fr_symbol->sy_frag->fr_order;
            // Ignore jumps over padding, which may absorb the growth.
            if (target <= n || target > nearest_padding)
                continue;
            int former = md_relax_table[fragment->fr_subtype].rlx_length;
            size_of_jump(fragment, fragment->fr_address + addressT(fragment->fr_fix),
                         growth[n + 1] - growth[target]);
            growth[n] += addressT(md_relax_table[fragment->fr_subtype].rlx_length - former);
        } else if (fragment->fr_type != rs_fill) {
            nearest_padding = n;
        }
    }
}

// Returns whether a size changed.
static bool relax_segment(segT segment)
{
    bool changed = false;
    while (pass_over(segment)) {
        grow_earlier_jumps(segment);
        changed = true;
    }
    return changed;
}

void relax_sections()
{
    for_sections([](segT segment) {
        subseg_change(segment, 0); // place_fragments() adds fixups to the current section
        place_fragments(segment);
    });
    // A distance in one section may determine a size in another.
    for (bool changed = true; changed;) {
        changed = false;
        for_sections([&](segT segment) { changed |= relax_segment(segment); });
    }
}

void check_final_size(fragS* fragment)
{
    addressT end = fragment->fr_address + addressT(fragment->fr_fix);
    const char* file = fragment->fr_file;
    unsigned line = fragment->fr_line;
    if (fragment->fr_type == rs_org) {
        if (distance_to_org(fragment, end) < 0)
            koda_bad_where(file, line, "attempt to .org backwards ignored");
    } else if (fragment->fr_type == rs_space) {
        resolve_symbol_value(fragment->fr_symbol);
        if (S_GET_SEGMENT(fragment->fr_symbol) != absolute_section)
            koda_bad_where(file, line, ".space specifies non-absolute value");
        else if (S_GET_VALUE(fragment->fr_symbol) < 0)
            koda_warn_where(file, line, ".space or .fill with negative value, ignored");
    } else if (int size = padding(fragment, end); size % fragment->fr_var != 0) {
        koda_bad_where(file, line, "alignment padding (%lu bytes) not a multiple of %ld",
                       long(size), long(fragment->fr_var));
        return;
    }
    if ((fragment->fr_type == rs_org || fragment->fr_type == rs_space) &&
        fragment->fr_subtype > most_changes)
        koda_bad_where(file, line, "the size of this space depends on itself");
}
