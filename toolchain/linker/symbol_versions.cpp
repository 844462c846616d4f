// Symbol versions, in the form in which the library looks symbols up in them.
#include "messages.hpp"
#include "script_commands.hpp"

#include <cstring>
#include <fnmatch.h>

static constexpr unsigned unassigned = ~0u; // the library gives names their place

// The next pattern for SYMBOL after PREVIOUS, or the first one.
static bfd_elf_version_expr* match_version(bfd_elf_version_expr_head* head,
                                           bfd_elf_version_expr* previous, const char* symbol)
{
    bfd_elf_version_expr* pattern = previous ? previous->next : head->list;
    while (pattern && fnmatch(pattern->pattern, symbol, 0) != 0)
        pattern = pattern->next;
    return pattern;
}

static bool has_pattern(const bfd_elf_version_expr_head& head, const char* pattern)
{
    for (const bfd_elf_version_expr* known = head.list; known; known = known->next)
        if (strcmp(known->pattern, pattern) == 0)
            return true;
    return false;
}

static void add_patterns(bfd_elf_version_expr_head& head, const version_patterns& patterns)
{
    for (const char* pattern : patterns) {
        for (bfd_elf_version_tree* node = link_info.version_info; node; node = node->next)
            if (has_pattern(node->globals, pattern) || has_pattern(node->locals, pattern))
                einfo("%X%P: duplicate expression `%s' in version information\n", pattern);
        auto added = make<bfd_elf_version_expr>();
        added->pattern = pattern;
        added->literal = !strpbrk(pattern, "*?[\\");
        added->mask = BFD_ELF_VERSION_C_TYPE;
        added->next = head.list;
        head.list = added;
        head.mask = BFD_ELF_VERSION_C_TYPE;
    }
    head.remaining = head.list;
}

static bfd_elf_version_tree* find_version(const char* name)
{
    bfd_elf_version_tree* node = link_info.version_info;
    while (node && strcmp(node->name, name) != 0)
        node = node->next;
    return node;
}

void lang_register_vers_node(const char* name, const version_patterns& globals,
                             const version_patterns& locals,
                             const std::vector<const char*>& depends)
{
    if (find_version(name))
        einfo("%X%P: duplicate version tag `%s'\n", name);
    auto node = make<bfd_elf_version_tree>();
    node->name = name;
    node->name_indx = unassigned;
    node->match = match_version;
    add_patterns(node->globals, globals);
    add_patterns(node->locals, locals);
    for (const char* needed : depends) {
        auto dependency = make<bfd_elf_version_deps>();
        dependency->version_needed = find_version(needed);
        dependency->next = node->deps;
        if (dependency->version_needed)
            node->deps = dependency;
        else
            einfo("%X%P: unable to find version dependency `%s'\n", needed);
    }

    bfd_elf_version_tree** last = &link_info.version_info;
    unsigned number = 1;
    for (; *last; last = &(*last)->next)
        ++number;
    node->vernum = number;
    *last = node;
}
