// Finds the libraries that the linked shared objects need.
#include "needed_libraries.hpp"

#include "elf_library.hpp"
#include "file_search.hpp"
#include "messages.hpp"
#include "statements.hpp"

#include <algorithm>
#include <fstream>
#include <glob.h>
#include <set>
#include <sstream>
#include <sys/stat.h>

// The soname of a shared object, or else its file name.
static const char* name_of(const input_statement* entry)
{
    const char* soname = is_elf(entry->the_bfd) && bfd_get_format(entry->the_bfd) == bfd_object
                             ? bfd_elf_get_dt_soname(entry->the_bfd)
                             : nullptr;
    return soname ? soname : entry->filename;
}

static bool is_linked(const char* needed)
{
    for (const input_statement* entry : file_chain) {
        if (is_unneeded(entry->the_bfd))
            continue;
        if (strcmp(entry->filename, needed) == 0 || strcmp(name_of(entry), needed) == 0)
            return true;
        if (entry->search_dirs_flag && !strchr(needed, '/') &&
            strcmp(lbasename(entry->filename), needed) == 0)
            return true;
    }
    return false;
}

static struct stat stat_of(bfd* file)
{
    struct stat result;
    if (bfd_stat(file, &result) != 0)
        fatal("%F%P:%B: bfd_stat failed: %E\n", file);
    return result;
}

// Warns if ENTRY is another version of the needed library.
static void check_versions(const bfd_link_needed_list* needed, const input_statement* entry)
{
    const char* suffix = strstr(needed->name, ".so.");
    if (strchr(needed->name, '/') || !suffix)
        return;
    const char* name = lbasename(name_of(entry));
    if (strncmp(name, needed->name, size_t(suffix + 4 - needed->name)) == 0)
        einfo("%P: warning: %s, needed by %B, may conflict with %s\n", needed->name, needed->by,
              name);
}

// Links the library at PATH unless that is done already. Returns false if it is not suitable.
static bool try_needed(const bfd_link_needed_list* needed, const std::string& path)
{
    bfd* file = bfd_openr(keep(path), state.output_bfd->xvec->name);
    if (!file)
        return false;
    if (!bfd_check_format(file, bfd_object) || !(file->flags & DYNAMIC) ||
        !bfd_arch_get_compatible(file, state.output_bfd, false)) {
        bfd_close(file);
        return false;
    }
    struct stat found = stat_of(file);
    for (const input_statement* entry : file_chain) {
        if (is_unneeded(entry->the_bfd))
            continue;
        struct stat known = stat_of(entry->the_bfd);
        if (known.st_dev == found.st_dev && known.st_ino == found.st_ino)
            return true;
        check_versions(needed, entry);
    }
    bfd_elf_set_dyn_lib_class(file, DYN_DT_NEEDED);
    if (!bfd_link_add_symbols(file, &link_info))
        fatal("%F%B: could not read symbols: %E\n", file);
    return true;
}

static bool search_needed(const bfd_link_needed_list* needed, std::string_view path)
{
    while (!path.empty()) {
        size_t end = std::min(path.find(':'), path.size());
        std::string candidate(path.substr(0, end));
        if (!candidate.empty())
            candidate += '/';
        if (try_needed(needed, candidate + needed->name))
            return true;
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return false;
}

// The directories in the loader's configuration file, each followed by a colon. A line can include
// other files by a pattern.
static std::string loader_path(const char* filename)
{
    std::string path;
    std::ifstream file(filename);
    for (std::string line; std::getline(file, line);) {
        line.resize(std::min(line.find('#'), line.size()));
        std::replace_if(line.begin(), line.end(), [](char c) { return c == ',' || c == ':'; }, ' ');
        std::istringstream words(line);
        for (std::string word; words >> word;) {
            if (word != "include") {
                path += word + ':';
                continue;
            }
            glob_t found{};
            if (words >> word && glob(word.c_str(), 0, nullptr, &found) == 0)
                for (size_t n = 0; n < found.gl_pathc; ++n)
                    path += loader_path(found.gl_pathv[n]);
            globfree(&found);
        }
    }
    return path;
}

static bool find_needed(const bfd_link_needed_list* needed)
{
    if (search_needed(needed, command_line.rpath_link) || search_needed(needed, command_line.rpath))
        return true;
    if (command_line.rpath_link.empty() && command_line.rpath.empty() &&
        search_needed(needed, environment("LD_RUN_PATH")))
        return true;
    if (search_needed(needed, environment("LD_LIBRARY_PATH")))
        return true;
    for (const search_directory& directory : search_directories)
        if (!directory.cmdline &&
            try_needed(needed, std::string(directory.name) + "/" + needed->name))
            return true;
    static const std::string path = loader_path("/etc/ld.so.conf");
    return search_needed(needed, path);
}

void add_needed_libraries()
{
    std::set<std::string_view> seen;
    for (const bfd_link_needed_list* needed = bfd_elf_get_needed_list(state.output_bfd, &link_info);
         needed; needed = needed->next)
        if (seen.insert(needed->name).second && !is_linked(needed->name) && !find_needed(needed))
            einfo("%P: warning: %s, needed by %B, not found (try using --rpath)\n", needed->name,
                  needed->by);
}
