#include "file_search.hpp"

#include "emulation.hpp"
#include "messages.hpp"

#include <cctype>
#include <cerrno>
#include <cstring>

std::vector<search_directory> search_directories;
static std::vector<std::string> architectures; // suffixes of library names

bfd_architecture tetherfile_output_architecture;
unsigned long tetherfile_output_machine;

void tetherfile_add_library_path(const char* name, bool cmdline)
{
    search_directories.push_back({name, cmdline});
}

void tetherfile_add_arch(const char* name)
{
    std::string suffix = name;
    for (char& c : suffix)
        c = char(tolower(uint8_t(c)));
    architectures.push_back(suffix);
}

void tetherfile_set_output_arch(const char* name)
{
    const bfd_arch_info_type* architecture = bfd_scan_arch(name);
    if (!architecture)
        fatal("%P%F: cannot represent machine `%s'\n", name);
    tetherfile_output_architecture = architecture->arch;
    tetherfile_output_machine = architecture->mach;
}

bool tetherfile_try_open_bfd(const char* path, input_statement* entry)
{
    entry->the_bfd = bfd_openr(path, entry->target);
    if (entry->the_bfd)
        entry->the_bfd->flags |= BFD_DECOMPRESS;
    if (state.trace_file_tries)
        info_msg("attempt to open %s %s\n", path, entry->the_bfd ? "succeeded" : "failed");
    if (!entry->the_bfd && bfd_get_error() == bfd_error_invalid_target)
        fatal("%F%P: invalid BFD target `%s'\n", entry->target);
    return entry->the_bfd;
}

static bool open_file_search(const std::string& arch, input_statement* entry)
{
    if (!entry->is_archive && tetherfile_try_open_bfd(entry->filename, entry))
        return true;
    for (const search_directory& directory : search_directories) {
        if (entry->is_archive && entry->dynamic && !relocatable_link() &&
            tetheremul_open_dynamic_archive(arch.c_str(), directory.name, entry))
            return true;
        std::string path = std::string(directory.name) + "/";
        if (entry->is_archive)
            path += std::string("lib") + entry->filename + arch + ".a";
        else if (*entry->filename == '/' || *entry->filename == '.')
            path = entry->filename;
        else
            path += entry->filename;
        if (tetherfile_try_open_bfd(path.c_str(), entry)) {
            entry->filename = keep(path);
            return true;
        }
    }
    return false;
}

void tetherfile_open_file(input_statement* entry)
{
    if (entry->the_bfd)
        return;
    if (!entry->search_dirs_flag) {
        if (tetherfile_try_open_bfd(entry->filename, entry))
            return;
    } else {
        // If there are no directories to search, nothing else sets the error for the message below.
        bfd_set_error(bfd_error_system_call);
        errno = ENOENT;
        for (const std::string& arch : architectures)
            if (open_file_search(arch, entry))
                return;
    }
    fatal("%F%P: cannot open %s: %E\n", entry->local_sym_name);
}

static FILE* try_open(const std::string& name)
{
    FILE* stream = fopen(name.c_str(), "r");
    if (state.trace_file_tries)
        info_msg("%s%s\n", stream ? "opened script file " : "cannot find script file ",
                 name.c_str());
    return stream;
}

static FILE* find_command_file(const char* name)
{
    if (FILE* stream = try_open(name))
        return stream;
    for (const search_directory& directory : search_directories)
        if (FILE* stream = try_open(std::string(directory.name) + "/" + name))
            return stream;
    return nullptr;
}

void tetherfile_open_command_file(const char* name)
{
    FILE* stream = find_command_file(name);
    if (!stream) {
        bfd_set_error(bfd_error_system_call);
        fatal("%P%F: cannot open linker script file %s: %E\n", name);
    }
    lex_push_file(stream, keep(name));
    fclose(stream);
}
