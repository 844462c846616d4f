// The type, attributes and permissions of files.

#include "core/allocate.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "system/times.hpp"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

static constinit struct {
    symbol_global file_exists_p{"file-exists-p"}, file_executable_p{"file-executable-p"},
        file_readable_p{"file-readable-p"}, file_writable_p{"file-writable-p"},
        file_symlink_p{"file-symlink-p"}, file_directory_p{"file-directory-p"},
        file_accessible_directory_p{"file-accessible-directory-p"},
        file_regular_p{"file-regular-p"}, file_modes{"file-modes"},
        set_file_modes{"set-file-modes"}, file_attributes{"file-attributes"};
} symbols;

// Returns the answer of the file name's handler. Without a handler, calls FUNCTION with the path.
template <class Function>
static Lisp_Object ask_about(Lisp_Object name, Lisp_Object operation, Function function,
                             bool strip_slash = false)
{
    check_string(name);
    name = strip_slash ? expand_and_strip_dir_slash(name, nil) : expand_file_name(name);
    gc_protect guard(name);
    auto value = ask_file_name_handler(operation, {name}, name);
    return value ? *value : function(name_text(name));
}

// ---- Existence and access

// (file-exists-p FILENAME)
// Return t if the file FILENAME exists.
Lisp_Object file_exists_p(Lisp_Object name)
{
    return ask_about(name, symbols.file_exists_p, [](const char* path) {
        struct stat status;
        return box_bool(os_stat(path, &status) == 0);
    });
}

// (file-executable-p FILENAME)
// Return t if you may run the file FILENAME, or enter it if it is a directory.
static Lisp_Object file_executable_p(Lisp_Object name)
{
    return ask_about(name, symbols.file_executable_p,
                     [](const char* path) { return box_bool(eaccess(path, X_OK) == 0); });
}

// (file-readable-p FILENAME)
// Return t if the file FILENAME exists and you may read it.
Lisp_Object file_readable_p(Lisp_Object name)
{
    return ask_about(name, symbols.file_readable_p, [](const char* path) {
        // With O_NONBLOCK, opening a pipe does not wait for its writer.
        owned_descriptor descriptor(os_open(path, O_RDONLY | O_NONBLOCK | O_NOCTTY));
        return box_bool(descriptor >= 0);
    });
}

// (file-writable-p FILENAME)
// Return t if you may write the file FILENAME, or create it.
static Lisp_Object file_writable_p(Lisp_Object name)
{
    return ask_about(name, symbols.file_writable_p, [](const char* path) {
        struct stat status;
        if (os_stat(path, &status) == 0)
            return box_bool(eaccess(path, W_OK) == 0);
        std::string text = path;
        return box_bool(eaccess(text.substr(0, text.rfind('/') + 1).c_str(), W_OK) == 0);
    });
}

// ---- Types and attributes

std::string symlink_text(const char* path)
{
    std::string text;
    ssize_t size;
    do {
        text.resize(text.empty() ? 100 : text.size() * 2);
        size = readlink(path, text.data(), text.size());
    } while (size == ssize_t(text.size()));
    text.resize(size_t(std::max<ssize_t>(size, 0)));
    return text;
}

// (file-symlink-p FILENAME)
// Return what FILENAME refers to if it is a symbolic link, else nil.
Lisp_Object file_symlink_p(Lisp_Object name)
{
    return ask_about(name, symbols.file_symlink_p, [](const char* path) {
        std::string text = symlink_text(path);
        return text.empty() ? nil : string_from_external_bytes(text.data(), int(text.size()));
    });
}

static Lisp_Object has_type(const char* path, mode_t type)
{
    struct stat status;
    return box_bool(os_stat(path, &status) == 0 && (status.st_mode & S_IFMT) == type);
}

// (file-directory-p FILENAME)
// Return t if FILENAME is a directory, or a link to one.
Lisp_Object file_directory_p(Lisp_Object name)
{
    return ask_about(
        name, symbols.file_directory_p, [](const char* path) { return has_type(path, S_IFDIR); },
        true);
}

// (file-regular-p FILENAME)
// Return t if FILENAME is a regular file or a link to one, not a directory or device.
static Lisp_Object file_regular_p(Lisp_Object name)
{
    return ask_about(
        name, symbols.file_regular_p, [](const char* path) { return has_type(path, S_IFREG); },
        true);
}

// (file-accessible-directory-p FILENAME)
// Return t if FILENAME is a directory that you may enter.
static Lisp_Object file_accessible_directory_p(Lisp_Object name)
{
    check_string(name);
    if (auto value = ask_file_name_handler(symbols.file_accessible_directory_p, {name}, name))
        return *value;
    return file_directory_p(name) == nil ? nil : file_executable_p(name);
}

// (file-attributes FILENAME)
// Return a list of twelve facts about the file FILENAME, or nil if it does not exist:
//  0. t if it is a directory, its target if it is a symbolic link, else nil;
//  1. how many names it has;
//  2. the user ID of its owner; 3. its group ID;
//  4. when it was last read; 5. when its text last changed; 6. when its text or
//     attributes last changed; these times are (HIGH LOW);
//  7. its size in bytes, -1 if that is too large a number;
//  8. its permissions, a string of ten characters as in "-rw-r--r--";
//  9. t if its group is not the editor's;
// 10. its inode number; 11. the ID of its device.
// Numbers too large for an integer lose their upper bits.
static Lisp_Object file_attributes(Lisp_Object name)
{
    return ask_about(name, symbols.file_attributes, [](const char* path) {
        struct stat status;
        if (lstat(path, &status) != 0)
            return nil;
        Lisp_Object kind = nil;
        if (S_ISDIR(status.st_mode)) {
            kind = t;
        } else if (S_ISLNK(status.st_mode)) {
            std::string text = symlink_text(path);
            kind = string_from_external_bytes(text.data(), int(text.size()));
        }
        char modes[10];
        file_mode_string(status, modes);
        bool size_fits = status.st_size <= most_positive_integer;
        Lisp_Object facts[] = {
            kind,
            box_int(int64_t(status.st_nlink)),
            box_int(status.st_uid),
            box_int(status.st_gid),
            time_to_lisp_list(status.st_atime),
            time_to_lisp_list(status.st_mtime),
            time_to_lisp_list(status.st_ctime),
            box_int(size_fits ? status.st_size : -1),
            string_from_bytes(modes, sizeof modes),
            box_bool(status.st_gid != getegid()),
            box_int(int64_t(status.st_ino)),
            box_int(int64_t(status.st_dev)),
        };
        return list(int(std::size(facts)), facts);
    });
}

// ---- Permissions

// (file-modes FILENAME)
// Return the permissions of FILENAME as an integer, or nil if it does not exist.
static Lisp_Object file_modes(Lisp_Object name)
{
    return ask_about(
        name, symbols.file_modes,
        [](const char* path) {
            struct stat status;
            return os_stat(path, &status) == 0 ? box_int(status.st_mode & 07777) : nil;
        },
        true);
}

// (set-file-modes FILENAME MODES)
// Give FILENAME the permissions MODES, an integer.
static Lisp_Object set_file_modes(Lisp_Object name, Lisp_Object modes)
{
    check_string(name);
    name = expand_file_name(name);
    check_integer(modes);
    gc_protect guard(name);
    if (auto value = ask_file_name_handler(symbols.set_file_modes, {name}, name, modes))
        return *value;
    if (chmod(name_text(name), mode_t(unbox_int(modes))) != 0)
        signal_file_error_errno("Doing chmod", list_of_one(name));
    return nil;
}

// (set-default-file-modes MODES)
// Limit the permissions of new files to MODES, an integer.
static Lisp_Object set_default_file_modes(Lisp_Object modes)
{
    check_integer(modes);
    umask(mode_t(~unbox_int(modes) & 0777));
    return nil;
}

// (default-file-modes)
// Return the permissions that new files can have, an integer.
static Lisp_Object default_file_modes()
{
    mode_t mask = umask(0);
    umask(mask);
    return box_int(~mask & 0777);
}

constinit primitive attribute_primitives[] = {
    {"file-exists-p", file_exists_p},
    {"file-executable-p", file_executable_p},
    {"file-readable-p", file_readable_p},
    {"file-writable-p", file_writable_p},
    {"file-symlink-p", file_symlink_p},
    {"file-directory-p", file_directory_p},
    {"file-accessible-directory-p", file_accessible_directory_p},
    {"file-regular-p", file_regular_p},
    {"file-modes", file_modes},
    {"set-file-modes", set_file_modes},
    {"set-default-file-modes", set_default_file_modes},
    {"default-file-modes", default_file_modes},
    {"file-attributes", file_attributes},
};

void define_file_attribute_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(attribute_primitives);
}
