// Chooses names for the backups of replaced files.
#pragma once

#include <string>

enum class backup_kind { none, simple, numbered_if_existing, numbered };

// The word may be abbreviated: "num" means "numbered". Ends the program if the word is unknown or
// ambiguous.
backup_kind backup_kind_from_word(const std::string& word);

struct backup_name {
    std::string path;
    bool is_numbered; // such a backup never replaces another one
};

backup_name backup_name_for(const std::string& file, backup_kind kind, const std::string& suffix);
