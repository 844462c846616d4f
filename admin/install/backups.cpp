#include "backups.hpp"

#include "messages.hpp"
#include "paths.hpp"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <dirent.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>

namespace {

struct word_kind {
    std::string_view word;
    backup_kind kind;
};

constexpr word_kind version_control_words[] = {
    {"never", backup_kind::simple},
    {"simple", backup_kind::simple},
    {"nil", backup_kind::numbered_if_existing},
    {"existing", backup_kind::numbered_if_existing},
    {"t", backup_kind::numbered},
    {"numbered", backup_kind::numbered},
};

constexpr int no_match = -1;
constexpr int ambiguous_match = -2;

// Returns the row with this word, else the only row that begins with it, else no_match or
// ambiguous_match.
int match_word(std::string_view word)
{
    int match = no_match;
    for (int row = 0; row < static_cast<int>(std::size(version_control_words)); ++row) {
        const std::string_view candidate = version_control_words[row].word;
        if (candidate == word)
            return row;
        if (candidate.starts_with(word))
            match = match == no_match ? row : ambiguous_match;
    }
    return match;
}

void report_bad_word(const char* kind, const std::string& word, int result)
{
    std::fprintf(stderr, "%s: %s %s `%s'\n", program_name,
                 result == no_match ? gettext("invalid") : gettext("ambiguous"), kind,
                 word.c_str());
}

struct numbered_name {
    std::string file;
    long number; // 0 if this is not the name of a numbered backup
};

// Splits "file.~7~" into "file" and 7.
numbered_name split_backup_name(const std::string& name)
{
    constexpr size_t most_digits = 18; // always fits into a long
    const size_t mark = name.rfind(".~", name.size() - std::min<size_t>(name.size(), 2));
    if (mark == name.npos || !name.ends_with('~') || name.size() < mark + 4)
        return {"", 0};
    const std::string digits = name.substr(mark + 2, name.size() - mark - 3);
    if (digits.size() > most_digits || digits.find_first_not_of("0123456789") != digits.npos)
        return {"", 0};
    return {name.substr(0, mark), std::strtol(digits.c_str(), nullptr, 10)};
}

// Returns the highest backup number of a file. Reads the directory only once for all files that are
// installed there.
long highest_backup_number(const std::string& file, const std::string& directory)
{
    static std::unordered_map<std::string, long> highest;
    static std::string known_directory;
    if (known_directory != directory) {
        known_directory = directory;
        highest.clear();
        const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(directory.c_str()), closedir);
        while (const dirent* entry = entries != nullptr ? readdir(entries.get()) : nullptr)
            if (const numbered_name found = split_backup_name(entry->d_name); found.number > 0)
                highest[found.file] = std::max(highest[found.file], found.number);
    }
    const auto known = highest.find(file);
    return known == highest.end() ? 0 : known->second;
}

} // namespace

backup_kind backup_kind_from_word(const std::string& word)
{
    if (word.empty())
        return backup_kind::numbered_if_existing;
    const int row = match_word(word);
    if (row < 0) {
        report_bad_word(gettext("version control type"), word, row);
        std::exit(EXIT_FAILURE);
    }
    return version_control_words[row].kind;
}

backup_name backup_name_for(const std::string& file, backup_kind kind, const std::string& suffix)
{
    std::string path = file;
    long number = kind == backup_kind::simple
                      ? 0
                      : highest_backup_number(last_component(path), directory_part(path));
    if (kind != backup_kind::numbered && number == 0)
        return {file + suffix, false};
    // Another program may have made a backup meanwhile.
    std::string name;
    struct stat status;
    do
        name = file + ".~" + std::to_string(++number) + "~";
    while (lstat(name.c_str(), &status) == 0);
    return {name, true};
}
