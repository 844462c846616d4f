// Reading directories.

#include "core/allocate.hpp"
#include "core/hash_tables.hpp"
#include "core/services.hpp"

#include <dirent.h>

Lisp_Object make_directory_name_table(const char* directory)
{
    Lisp_Object table = new_hashtable(100, hash_weakness::none, hash_test::equal);
    if (DIR* handle = opendir(directory)) {
        while (const dirent* entry = readdir(handle))
            puthash(string_from_external_text(entry->d_name), t, table);
        closedir(handle);
    }
    return table;
}
