#include "core/allocate.hpp"
#include "core/quit.hpp"
#include "core/variables.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"

#include <algorithm>

using std::string;

static Lisp_Object ignored_extensions;

static constinit struct {
    symbol_global file_name_completion{"file-name-completion"},
        file_name_all_completions{"file-name-all-completions"},
        completion_ignore_case{"completion-ignore-case"};
} symbols;

static bool ignore_case()
{
    return symbol_value_or_nil(symbols.completion_ignore_case) != nil;
}

// The length of the common beginning of A and B in bytes.
static int common_length(const string& a, const string& b)
{
    int length = int(std::min(a.size(), b.size()));
    int difference = compare_completion_prefix(a.c_str(), b.c_str(), length, ignore_case());
    return difference < 0 ? length : difference;
}

static bool has_ignored_extension(const string& name)
{
    for (Lisp_Object tail = ignored_extensions; is_cons(tail); tail = cdr_of(tail)) {
        if (!is_string(car_of(tail)))
            continue;
        string extension = name_text(car_of(tail));
        if (name.size() >= extension.size() &&
            compare_completion_prefix(name.c_str() + name.size() - extension.size(),
                                      extension.c_str(), int(extension.size()), ignore_case()) < 0)
            return true;
    }
    return false;
}

// Calls FUNCTION with each name in DIRECTORY that begins with TYPED. Names of directories get a slash. SKIP_IGNORED
// leaves out files with ignored extensions, "." and "..", and names that `completion-regexp-list' rejects.
template <class Function>
static void for_each_match(Lisp_Object directory_name, const string& typed, bool skip_ignored,
                           Function function)
{
    open_directory directory(name_text(directory_file_name(directory_name)));
    if (!directory)
        signal_file_error_errno("Opening directory", list_of_one(directory_name));
    while (const dirent* entry = directory.next()) {
        quit_check();
        string name = entry->d_name;
        if (name.size() < typed.size() || common_length(typed, name) < int(typed.size()))
            continue;
        bool is_directory = directory.is_directory(entry);
        if (skip_ignored &&
            (is_directory ? name == "." || name == ".."
                          : name.size() > typed.size() && has_ignored_extension(name)))
            continue;
        if (skip_ignored && completion_regexp_rejects(name.c_str()))
            continue;
        function(is_directory ? name + '/' : name);
    }
}

// The common beginning of all matches, with the letter case of the best one.
struct common_completion {
    const string& typed;
    string best;
    int length = 0, matches = 0;

    void add(const string& match)
    {
        if (matches++ == 0) {
            best = match;
            length = int(match.size());
            return;
        }
        length = std::min(length, common_length(best, match));
        if (ignore_case() && is_better(match))
            best = match;
    }

private:
    // The best match is, in this order of importance: one with the letter case that was typed; one that has nothing
    // after the common beginning; the first in alphabetical order, so that the order in the directory has no effect.
    bool is_better(const string& match) const
    {
        bool as_typed = match.starts_with(typed), whole = is_whole(match);
        if (as_typed != best.starts_with(typed))
            return as_typed;
        return whole != is_whole(best) ? whole : match < best;
    }

    bool is_whole(const string& match) const
    {
        return int(match.size()) - match.ends_with('/') <= length;
    }
};

// (file-name-completion FILE DIRECTORY)
// Return the common beginning of all file names in DIRECTORY that begin with FILE.
// Return t if FILE is the only one, nil if there is none. Names of
// directories end in a slash. Files with an extension of
// `completion-ignored-extensions' only count if there are no others.
static Lisp_Object file_name_completion(Lisp_Object file, Lisp_Object directory)
{
    gc_protect guard(file, directory);
    if (auto value =
            ask_file_name_handler(symbols.file_name_completion, {directory, file}, file, directory))
        return *value;
    check_string(file);
    directory = expand_file_name(directory);
    string typed = name_text(file);
    common_completion completion{typed, {}};
    for (bool skip_ignored : {true, false})
        if (completion.matches == 0)
            for_each_match(directory, typed, skip_ignored,
                           [&](const string& match) { completion.add(match); });
    if (completion.matches == 0)
        return nil;
    if (completion.matches == 1 && completion.length == int(typed.size()))
        return t;
    return string_from_external_bytes(completion.best.data(), completion.length);
}

// (file-name-all-completions FILE DIRECTORY)
// Return a list of the names of all files in DIRECTORY that begin with FILE.
// Names of directories end in a slash.
static Lisp_Object file_name_all_completions(Lisp_Object file, Lisp_Object directory)
{
    Lisp_Object found = nil;
    gc_protect guard(file, directory, found);
    if (auto value =
            ask_file_name_handler(symbols.file_name_all_completions, {directory}, file, directory))
        return *value;
    check_string(file);
    directory = expand_file_name(directory);
    for_each_match(directory, name_text(file), false, [&](const string& match) {
        found = cons(string_from_external_bytes(match.data(), int(match.size())), found);
    });
    return found;
}

constinit primitive completion_primitives[] = {
    {"file-name-completion", file_name_completion},
    {"file-name-all-completions", file_name_all_completions},
};

constinit forwarded_variable completion_variables[] = {
    // *Endings of file names that completion offers only if there are no other names.
    {"completion-ignored-extensions", ignored_extensions},
};

void define_file_completion_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(completion_primitives);
}

void register_variables_directory()
{
    ignored_extensions = nil;
    define_forwarded_variables(completion_variables);
}
