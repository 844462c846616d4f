#include "backups.hpp"

#include "messages.hpp"
#include "paths.hpp"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <memory>
#include <string_view>
#include <sys/stat.h>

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

// The row that is WORD, or the only one that begins with it.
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

// The number in NAME when that is PREFIX, digits and a tilde, else 0.
long backup_number_of(std::string_view name, std::string_view prefix)
{
    constexpr size_t most_digits = 18; // what always fits
    if (!name.starts_with(prefix) || !name.ends_with('~'))
        return 0;
    const std::string digits(name.substr(prefix.size(), name.size() - prefix.size() - 1));
    if (digits.size() > most_digits || digits.find_first_not_of("0123456789") != digits.npos)
        return 0;
    return std::strtol(digits.c_str(), nullptr, 10);
}

long highest_backup_number(const std::string& prefix, const std::string& directory)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(directory.c_str()), closedir);
    long highest = 0;
    if (entries == nullptr)
        return highest;
    while (const dirent* entry = readdir(entries.get()))
        if (std::strlen(entry->d_name) > prefix.size())
            highest = std::max(highest, backup_number_of(entry->d_name, prefix));
    return highest;
}

std::string numbered_backup_name(const std::string& file, long number)
{
    return file + ".~" + std::to_string(number) + "~";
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

std::string backup_name_for(const std::string& file, backup_kind kind, const std::string& suffix)
{
    if (kind == backup_kind::simple)
        return file + suffix;
    std::string path = file;
    const std::string prefix = last_component(path) + ".~";
    long number = highest_backup_number(prefix, directory_part(path));
    if (kind == backup_kind::numbered_if_existing && number == 0)
        return file + suffix;
    // A directory that can be written but not read hides its backups: never take one's place.
    std::string name;
    struct stat status;
    do
        name = numbered_backup_name(file, ++number);
    while (lstat(name.c_str(), &status) == 0);
    return name;
}
