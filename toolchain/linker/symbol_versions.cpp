// Passes symbol versions to the object-file library.
#include "messages.hpp"
#include "script_commands.hpp"

#include <cstring>
#include <fnmatch.h>
#include <unordered_map>
#include <unordered_set>

static constexpr unsigned unassigned = ~0u; // name_indx until the library sets it

using literal_names = std::unordered_map<std::string_view, bfd_elf_version_expr*>;

// The patterns without wildcards in each list. They take precedence over those with wildcards.
static std::unordered_map<const bfd_elf_version_expr_head*, literal_names> literals;

// Returns the next pattern after PREVIOUS that matches SYMBOL. If PREVIOUS is null, returns the
// first one.
static bfd_elf_version_expr* match_version(bfd_elf_version_expr_head* head,
                                           bfd_elf_version_expr* previous, const char* symbol)
{
    if (!previous) {
        const literal_names& names = literals[head];
        if (auto found = names.find(symbol); found != names.end())
            return found->second;
    }
    bfd_elf_version_expr* pattern =
        previous && !previous->literal ? previous->next : head->remaining;
    while (pattern && fnmatch(pattern->pattern, symbol, 0) != 0)
        pattern = pattern->next;
    return pattern;
}

static void add_patterns(bfd_elf_version_expr_head& head, const version_patterns& patterns,
                         bool literal)
{
    for (const char* pattern : patterns) {
        if (is_pattern(pattern) == literal)
            continue;
        auto added = make<bfd_elf_version_expr>();
        added->pattern = pattern;
        added->literal = literal;
        added->mask = BFD_ELF_VERSION_C_TYPE;
        added->next = head.list;
        head.list = added;
        head.mask = BFD_ELF_VERSION_C_TYPE;
        if (literal)
            literals[&head].try_emplace(pattern, added);
    }
}

static void set_patterns(bfd_elf_version_expr_head& head, const version_patterns& patterns)
{
    add_patterns(head, patterns, false);
    head.remaining = head.list;
    add_patterns(head, patterns, true);
}

// Reports patterns that were used before.
static void check_patterns(const version_patterns& globals, const version_patterns& locals)
{
    static std::unordered_set<std::string_view> known;
    for (const version_patterns* patterns : {&globals, &locals})
        for (const char* pattern : *patterns)
            if (known.contains(pattern))
                einfo("%X%P: duplicate expression `%s' in version information\n", pattern);
    known.insert(globals.begin(), globals.end());
    known.insert(locals.begin(), locals.end());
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
    check_patterns(globals, locals);
    set_patterns(node->globals, globals);
    set_patterns(node->locals, locals);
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
