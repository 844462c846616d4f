// Names under which replaced files are kept.
#pragma once

#include <string>

enum class backup_kind { none, simple, numbered_if_existing, numbered };

// The kind that a version-control word, which may be shortened, stands for.
// An unknown or ambiguous word ends the program.
backup_kind backup_kind_from_word(const std::string& word);

struct backup_name {
    std::string path;
    bool is_numbered; // such a backup never takes another one's place
};

backup_name backup_name_for(const std::string& file, backup_kind kind, const std::string& suffix);
