// Creating, copying, renaming and deleting files and directories.

#include "core/allocate.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "lisp/catch.hpp"
#include "lisp/format.hpp"
#include "system/output_file.hpp"
#include "system/start_up_steps.hpp"

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <unistd.h>

static constinit struct {
    symbol_global copy_file{"copy-file"}, make_directory_internal{"make-directory-internal"},
        delete_directory{"delete-directory"}, delete_file{"delete-file"},
        rename_file{"rename-file"}, add_name_to_file{"add-name-to-file"},
        make_symbolic_link{"make-symbolic-link"}, yes_or_no_p{"yes-or-no-p"},
        file_error{"file-error"}, file_already_exists{"file-already-exists"}, anew{"anew"},
        moved{"moved"};
} symbols;

// ---- New names

// If NEW_NAME is a directory, the file keeps its own name there.
static Lisp_Object name_in_directory(Lisp_Object file, Lisp_Object new_name)
{
    if (file_directory_p(new_name) == nil)
        return new_name;
    gc_protect guard(file, new_name);
    file = file_name_nondirectory(directory_file_name(file));
    return concat_two_strings(file_name_as_directory(new_name), file);
}

static void check_new_name(Lisp_Object name, Lisp_Object ok, const char* action)
{
    bool ask = is_integer(ok);
    struct stat status;
    if ((ok != nil && !ask) || os_stat(name_text(name), &status) != 0)
        return;
    if (ask) {
        Lisp_Object question =
            format_to_lisp_string("File %s already exists; %s anyway? ", name_text(name), action);
        if (call_lisp_1(symbols.yes_or_no_p, question) != nil)
            return;
    }
    signal(symbols.file_already_exists,
           list_of_two(string_from_zstring("File already exists"), name));
}

// ---- Copying

static void copy_contents(int from, output_file& to, Lisp_Object file, Lisp_Object new_name)
{
    // Many file systems can share the data between both files. Any remaining data is read and written.
    constexpr size_t part_size = 1 << 25;
    while (copy_file_range(from, nullptr, to.to(), nullptr, part_size, 0) > 0)
        quit_check();
    constexpr int block_size = 65536;
    auto block = std::make_unique<char[]>(block_size);
    auto expect = [=](bool written) {
        if (written)
            return;
        int reason = errno;
        quit_check();
        errno = reason;
        signal_file_error_errno("I/O error", list_of_one(new_name));
    };
    while (ptrdiff_t count = read_allowing_quit(from, block.get(), block_size)) {
        if (count < 0)
            signal_file_error_errno("I/O error", list_of_one(file));
        expect(to.write(block.get(), size_t(count)));
    }
    expect(to.end_text());
}

// The set-user-id and set-group-id bits are only copied if the copy has the same owner and group.
static mode_t mode_of_copy(const struct stat& original, const struct stat& copy)
{
    bool same = original.st_uid == copy.st_uid && original.st_gid == copy.st_gid;
    return original.st_mode & (same ? 07777 : 0777);
}

static bool is_copied_anew(Lisp_Object ok)
{
    return ok == symbols.anew || ok == symbols.moved;
}

static void copy_open_file(int input, const struct stat& status, Lisp_Object file,
                           Lisp_Object new_name, Lisp_Object ok, bool keep_date)
{
    output_file output;
    // The copy of a private file must be private from the start.
    if (is_copied_anew(ok) ? !output.create_anew(name_text(new_name), input)
                           : !output.create(name_text(new_name), int(status.st_mode & 0666)))
        signal_file_error_errno("Opening output file", list_of_one(new_name));
    if (S_ISREG(status.st_mode) && !output.make_room(status.st_size))
        signal_file_error_errno("I/O error", list_of_one(new_name));
    copy_contents(input, output, file, new_name);
    struct stat copy;
    if (fstat(output.to(), &copy) == 0 && S_ISREG(copy.st_mode)) { // devices keep their permissions
        timespec times[] = {status.st_atim, status.st_mtim};
        if (keep_date && futimens(output.to(), times) != 0)
            signal_file_error_errno("I/O error", list_of_one(new_name));
        if (ok != symbols.anew)
            fchmod(output.to(), mode_of_copy(status, copy));
    }
    if (!output.finish())
        signal_file_error_errno("I/O error", list_of_one(new_name));
}

// (copy-file FILE NEWNAME &optional OK-IF-ALREADY-EXISTS KEEP-DATE)
// Copy FILE to NEWNAME, a name for the copy or a directory to put it in.
// The copy has the permissions of FILE and, if KEEP-DATE is non-nil, its dates.
// OK-IF-ALREADY-EXISTS says what to do if there is a file with the new name:
// nil means signal an error, an integer means ask whether to overwrite it, and
// any other value means overwrite it.
// Two values are special: with `anew' or `moved', a new file replaces NEWNAME,
// even if that is a link. With `anew', the permissions can differ from those of
// FILE: the owner of the copy can always read and write it. If the group or the
// access list of FILE cannot be copied, only the owner has access to the copy.
static Lisp_Object copy_file(Lisp_Object file, Lisp_Object new_name, Lisp_Object ok,
                             Lisp_Object keep_date)
{
    check_string(file);
    check_string(new_name);
    gc_protect guard(file, new_name);
    file = expand_file_name(file);
    new_name = expand_file_name(new_name);
    if (auto value = ask_file_name_handler(symbols.copy_file, {file, new_name}, file, new_name, ok,
                                           keep_date))
        return *value;
    if (!is_copied_anew(ok))
        new_name = name_in_directory(file, new_name);
    check_new_name(new_name, ok, "copy to it");

    // With O_NONBLOCK, opening a pipe does not wait for its writer.
    owned_descriptor input(os_open(name_text(file), O_RDONLY | O_NONBLOCK));
    struct stat status, old;
    if (input < 0 || fstat(input, &status) != 0)
        signal_file_error_errno("Opening input file", list_of_one(file));
    if (!is_copied_anew(ok) && os_stat(name_text(new_name), &old) == 0 &&
        old.st_dev == status.st_dev && old.st_ino == status.st_ino) {
        errno = 0;
        signal_file_error_errno("Input and output files are the same", list_of_two(file, new_name));
    }
    if (!S_ISREG(status.st_mode) && !S_ISCHR(status.st_mode)) {
        errno = EISDIR;
        signal_file_error_errno("Non-regular file", list_of_one(file));
    }
    fcntl(input, F_SETFL, 0);
    copy_open_file(input, status, file, new_name, ok, keep_date != nil);
    return nil;
}

// ---- Deleting

// (delete-file FILENAME)
// Delete the file FILENAME.
// If it has other names, the file itself remains.
static Lisp_Object delete_file(Lisp_Object name)
{
    check_string(name);
    name = expand_file_name(name);
    gc_protect guard(name);
    if (auto value = ask_file_name_handler(symbols.delete_file, {name}, name))
        return *value;
    if (unlink(name_text(name)) != 0)
        signal_file_error_errno("Removing old name", list_of_one(name));
    return nil;
}

// (delete-directory DIRECTORY)
// Delete DIRECTORY, which must be empty.
static Lisp_Object delete_directory(Lisp_Object name)
{
    check_string(name);
    name = directory_file_name(expand_file_name(name));
    gc_protect guard(name);
    if (auto value = ask_file_name_handler(symbols.delete_directory, {name}, name))
        return *value;
    if (rmdir(name_text(name)) != 0)
        signal_file_error_errno("Removing directory", list_of_one(name));
    return nil;
}

// ---- Other names

// To move FILE to another disk, `rename-file' copies it. Returns whether the copy can replace what is at PATH.
// If not, because PATH is a device or a mount point, `rename-file' writes the contents of FILE into it.
static bool can_be_replaced(const char* path, const char* file)
{
    struct stat old, moved;
    if (lstat(path, &old) != 0)
        return true;
    // If a directory is mounted twice, PATH and FILE can be names of the same file. Replacing PATH and then deleting
    // FILE would lose it. So return false: then `copy-file' notices that both are the same file, and signals an error.
    if (lstat(file, &moved) != 0 || (old.st_dev == moved.st_dev && old.st_ino == moved.st_ino))
        return false;
    return S_ISLNK(old.st_mode) || (S_ISREG(old.st_mode) && !is_mount_point(path));
}

// (rename-file FILE NEWNAME &optional OK-IF-ALREADY-EXISTS)
// Give FILE the name NEWNAME, or move it to NEWNAME if that is a directory.
// It is an error if the new name exists, unless OK-IF-ALREADY-EXISTS is non-nil;
// if that is an integer, ask first.
static Lisp_Object rename_file(Lisp_Object file, Lisp_Object new_name, Lisp_Object ok)
{
    check_string(file);
    check_string(new_name);
    gc_protect guard(file, new_name);
    file = expand_file_name(file);
    new_name = expand_file_name(new_name);
    if (auto value =
            ask_file_name_handler(symbols.rename_file, {file, new_name}, file, new_name, ok))
        return *value;
    new_name = name_in_directory(file, new_name);
    check_new_name(new_name, ok, "rename to it");
    if (std::rename(name_text(file), name_text(new_name)) == 0)
        return nil;
    if (errno != EXDEV)
        signal_file_error_errno("Renaming", list_of_two(file, new_name));
    bool replaces = can_be_replaced(name_text(new_name), name_text(file));
    copy_file(file, new_name, replaces ? symbols.moved : t, t);
    return delete_file(file);
}

// Whether TARGET is the file at PATH itself. Then a symbolic link to TARGET must not replace this file:
// the file would be lost, and the link would lead to itself.
static bool replaces_its_target(const std::string& path, std::string target)
{
    if (target[0] != '/')
        target.insert(0, path, 0, path.rfind('/') + 1);
    char file[PATH_MAX], leads_to[PATH_MAX];
    return symlink_text(path.c_str()).empty() && realpath(path.c_str(), file) &&
           realpath(target.c_str(), leads_to) && std::strcmp(file, leads_to) == 0;
}

// Makes a link at PATH with CREATE(path), in place of any old file. If that fails, the old file stays.
template <class Create> static bool create_link(const char* path, Create create)
{
    if (create(path) == 0)
        return true;
    if (errno != EEXIST)
        return false;
    std::string beside = unused_file_name(std::string(path) + ".new-");
    if (create(beside.c_str()) != 0)
        return false;
    bool renamed = std::rename(beside.c_str(), path) == 0;
    int reason = errno;
    unlink(beside.c_str()); // rename does nothing if both are names of the same file
    errno = reason;
    return renamed;
}

// (add-name-to-file FILE NEWNAME &optional OK-IF-ALREADY-EXISTS)
// Give FILE the additional name NEWNAME.
// It is an error if NEWNAME exists, unless OK-IF-ALREADY-EXISTS is non-nil; if
// that is an integer, ask first.
static Lisp_Object add_name_to_file(Lisp_Object file, Lisp_Object new_name, Lisp_Object ok)
{
    check_string(file);
    check_string(new_name);
    gc_protect guard(file, new_name);
    file = expand_file_name(file);
    new_name = expand_file_name(new_name);
    if (auto value =
            ask_file_name_handler(symbols.add_name_to_file, {file, new_name}, file, new_name, ok))
        return *value;
    check_new_name(new_name, ok, "make it a new name");
    const char* old_path = name_text(file);
    if (!create_link(name_text(new_name), [=](const char* path) { return link(old_path, path); }))
        signal_file_error_errno("Adding new name", list_of_two(file, new_name));
    return nil;
}

// (make-symbolic-link FILE LINKNAME &optional OK-IF-ALREADY-EXISTS)
// Make LINKNAME a symbolic link that refers to FILE.
// A relative FILE stays relative. It is an error if LINKNAME exists, unless
// OK-IF-ALREADY-EXISTS is non-nil; if that is an integer, ask first.
static Lisp_Object make_symbolic_link(Lisp_Object file, Lisp_Object link_name, Lisp_Object ok)
{
    check_string(file);
    check_string(link_name);
    gc_protect guard(file, link_name);
    if (name_text(file)[0] == '~')
        file = expand_file_name(file);
    link_name = expand_file_name(link_name);
    if (auto value = ask_file_name_handler(symbols.make_symbolic_link, {file, link_name}, file,
                                           link_name, ok))
        return *value;
    check_new_name(link_name, ok, "make it a link");
    const char* target = name_text(file);
    if (replaces_its_target(name_text(link_name), target)) {
        errno = EEXIST;
        signal_file_error_errno("Making symbolic link", list_of_two(file, link_name));
    }
    if (!create_link(name_text(link_name), [=](const char* path) { return symlink(target, path); }))
        signal_file_error_errno("Making symbolic link", list_of_two(file, link_name));
    return nil;
}

// ---- Directories and disks

// (make-directory-internal DIRECTORY)
// Create the directory DIRECTORY.
// Its parent must exist.
static Lisp_Object make_directory_internal(Lisp_Object name)
{
    check_string(name);
    name = expand_file_name(name);
    gc_protect guard(name);
    if (auto value = ask_file_name_handler(symbols.make_directory_internal, {name}, name))
        return *value;
    if (std::strlen(name_text(name)) > longest_file_name)
        return signal(symbols.file_error,
                      list_of_three(string_from_zstring("Creating directory"),
                                    string_from_zstring("pathame too long"), name));
    if (mkdir(name_text(name), 0777) != 0)
        signal_file_error_errno("Creating directory", list_of_one(name));
    return nil;
}

// (unix-sync)
// Have the system write all cached data to the disks.
static Lisp_Object unix_sync()
{
    sync();
    return nil;
}

constinit primitive file_operation_primitives[] = {
    {"copy-file", copy_file, required(2), interactive("fFile to copy: \nFCopy it to: \np")},
    {"delete-file", delete_file, interactive("fDelete file: ")},
    {"delete-directory", delete_directory, interactive("DDelete directory: ")},
    {"rename-file", rename_file, required(2), interactive("fFile to rename: \nFNew name: \np")},
    {"add-name-to-file", add_name_to_file, required(2),
     interactive("fExisting file: \nFAdditional name: \np")},
    {"make-symbolic-link", make_symbolic_link, required(2),
     interactive("FTarget of the link: \nFName of the link: \np")},
    {"make-directory-internal", make_directory_internal},
    {"unix-sync", unix_sync, interactive("")},
};

void define_file_operation_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(file_operation_primitives);
}
