#include "core/allocate.hpp"
#include "core/hash_tables.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/search.hpp"

#include <algorithm>
#include <fcntl.h>
#include <vector>

static constinit struct {
    symbol_global directory_files{"directory-files"};
} symbols;

const dirent* open_directory::next()
{
    const dirent* entry;
    do
        entry = os_readdir(handle);
    while (entry && entry->d_ino == 0); // deleted
    return entry;
}

bool open_directory::is_directory(const dirent* entry) const
{
    if (entry->d_type != DT_UNKNOWN && entry->d_type != DT_LNK)
        return entry->d_type == DT_DIR;
    struct stat status;
    return fstatat(dirfd(handle), entry->d_name, &status, 0) == 0 && S_ISDIR(status.st_mode);
}

Lisp_Object make_directory_name_table(const char* path)
{
    Lisp_Object table = new_hashtable(100, hash_weakness::none, hash_test::equal);
    if (open_directory directory{path})
        while (const dirent* entry = directory.next())
            puthash(string_from_external_text(entry->d_name), t, table);
    return table;
}

// (directory-files DIRECTORY &optional FULL MATCH NOSORT FILES-ONLY)
// Return a list of the names of all files in DIRECTORY, sorted unless NOSORT is non-nil.
// With FULL, the names are absolute. MATCH is a regular expression: only names
// that match it are listed. If FILES-ONLY is t, directories are left out; with
// any other value but nil, only directories are listed.
static Lisp_Object directory_files(Lisp_Object name, Lisp_Object full, Lisp_Object match,
                                   Lisp_Object nosort, Lisp_Object files_only)
{
    gc_protect guard(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.directory_files);
    if (handler != nil)
        return files_only == nil
                   ? call_lisp(handler, symbols.directory_files, name, full, match, nosort)
                   : call_lisp(handler, symbols.directory_files, name, full, match, nosort,
                               files_only);
    name = expand_file_name(name);
    open_directory directory(name_text(directory_file_name(name)));
    if (!directory)
        signal_file_error_errno("Opening directory", list_of_one(name));
    if (match != nil)
        check_string(match);

    std::string prefix = full == nil ? "" : name_text(name);
    if (!prefix.empty() && prefix.back() != '/')
        prefix += '/';
    std::vector<std::string> found;
    while (const dirent* entry = directory.next())
        if ((match == nil || match_regexp_in_text(match, entry->d_name, nil, 0, -1, false,
                                                  errb_mode::signal, true) >= 0) &&
            (files_only == nil || directory.is_directory(entry) == (files_only != t)))
            found.push_back(prefix + entry->d_name);
    if (nosort == nil)
        std::sort(found.begin(), found.end());
    Lisp_Object list = nil;
    for (size_t i = found.size(); i-- > 0;)
        list = cons(string_from_external_bytes(found[i].data(), int(found[i].size())), list);
    return list;
}

constinit primitive directory_primitives[] = {
    {"directory-files", directory_files, required(1)},
};

void register_symbols_directory()
{
    define_symbol_globals(symbols);
    define_primitives(directory_primitives);
    define_file_completion_primitives();
}
