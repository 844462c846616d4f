// File functions that several modules use.
#pragma once

#include "core/errors.hpp"
#include "core/services.hpp"
#include "lisp/calls.hpp"

#include <dirent.h>
#include <initializer_list>
#include <optional>
#include <string>
#include <utility>

// ---- Names (file_names.cpp)

// A name ends at the first NUL in the string.
inline const char* name_text(Lisp_Object name)
{
    return as_string(name).data;
}

// Calls the first Lisp handler for one of NAMES with OPERATION and the ARGUMENTS, and returns its value.
// Without a handler, the result is empty, and the caller does the work. This may run Lisp: the caller
// protects its Lisp values.
template <class... Argument>
std::optional<Lisp_Object> ask_file_name_handler(Lisp_Object operation,
                                                 std::initializer_list<Lisp_Object> names,
                                                 Argument... arguments)
{
    for (Lisp_Object name : names)
        if (Lisp_Object handler = find_file_name_handler(name, operation); handler != nil)
            return call_lisp(handler, operation, arguments...);
    return {};
}

Lisp_Object file_name_as_directory(Lisp_Object name);
Lisp_Object directory_file_name(Lisp_Object name);
Lisp_Object unhandled_file_name_directory(Lisp_Object name); // where a subprocess can work
Lisp_Object expand_and_strip_dir_slash(Lisp_Object name, Lisp_Object directory);
std::string random_name_end();                           // six characters
std::string unused_file_name(const std::string& prefix); // PREFIX and six random characters
constexpr size_t longest_file_name = 1023;

// ---- What a file is (file_attributes.cpp)

Lisp_Object file_exists_p(Lisp_Object name);
Lisp_Object file_readable_p(Lisp_Object name);
Lisp_Object file_directory_p(Lisp_Object name);
Lisp_Object file_symlink_p(Lisp_Object name);
std::string symlink_text(const char* path); // empty: PATH is no link
void file_mode_string(const struct stat& status, char* ten_characters);

// ---- Buffers and their files

extern bool auto_saving_in_progress;
Lisp_Object write_region_internal(Lisp_Object start, Lisp_Object end, Lisp_Object filename,
                                  Lisp_Object append, Lisp_Object visit, Lisp_Object lock_name);
Lisp_Object verify_visited_file_modtime(Lisp_Object buffer);
Lisp_Object file_locked_p(Lisp_Object name); // t: this program has locked it
void take_file_lock_to_write(Lisp_Object truename);
// Locks the directory of PATH, so that editors save files there one after another. After two
// seconds, returns even without the lock. Closing the returned descriptor unlocks the directory.
int take_turn(const char* path);

// A hash of a text. The text can be added in parts of any size.
class text_digest {
    std::string part;
    uint64_t value = 1;

public:
    void add(const char* bytes, size_t size);
    uint64_t result() const;
};

// Records the state of B's visited file, which is at PATH. Without DIGEST, reads the file to compute it.
void note_visited_file(buffer* b, const char* path, const struct stat& status,
                       std::optional<uint64_t> digest = {});
Lisp_Object visited_file_changed_p(); // by others

// ---- Descriptors and directories

class owned_descriptor {
    int number;

public:
    explicit owned_descriptor(int number) : number(number) {}
    ~owned_descriptor() { close(); }
    owned_descriptor(const owned_descriptor&) = delete;
    owned_descriptor& operator=(const owned_descriptor&) = delete;
    operator int() const { return number; }
    int close() { return number < 0 ? 0 : os_close(std::exchange(number, -1)); }
    int release() { return std::exchange(number, -1); }
    void swap(owned_descriptor& other) { std::swap(number, other.number); }
};

DIR* os_opendir(const char* path);
dirent* os_readdir(DIR* directory); // null at the end

class open_directory {
    DIR* handle;

public:
    explicit open_directory(const char* path) : handle(os_opendir(path)) {}
    ~open_directory()
    {
        if (handle)
            closedir(handle);
    }
    open_directory(const open_directory&) = delete;
    open_directory& operator=(const open_directory&) = delete;
    explicit operator bool() const { return handle; }

    const dirent* next(); // null at the end
    // Whether ENTRY is a directory or a link to one.
    bool is_directory(const dirent* entry) const;
};
