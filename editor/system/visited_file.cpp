// A buffer remembers the date, the size and a digest of its visited file, to notice changes by others.
//
// The library asks the user if `visited-file-changed-p' returns t: `find-file' whether to read the file again,
// `ask-user-about-supersession-threat' whether to change a text that is not modified yet, and `save-buffer-to-file'
// whether to overwrite the file. If the file changes after that, `write-region-internal' fails.

#include "core/allocate.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "system/times.hpp"
#include "text/buffer.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <functional>
#include <optional>
#include <sys/stat.h>
#include <vector>

static constinit struct {
    symbol_global verify_visited_file_modtime{"verify-visited-file-modtime"},
        set_visited_file_modtime{"set-visited-file-modtime"},
        set_buffer_modtime{"set-buffer-modtime"}, file_newer_than_file_p{"file-newer-than-file-p"};
} symbols;

void text_digest::add(const char* bytes, size_t size)
{
    constexpr size_t part_size = 65536;
    while (size > 0) {
        size_t count = std::min(size, part_size - part.size());
        part.append(bytes, count);
        bytes += count;
        size -= count;
        if (part.size() == part_size) {
            value = result();
            part.clear();
        }
    }
}

uint64_t text_digest::result() const
{
    return value * 0x100000001b3 ^ std::hash<std::string>()(part);
}

static std::optional<uint64_t> digest_of(const char* path)
{
    owned_descriptor file(os_open(path, O_RDONLY | O_NONBLOCK | O_NOCTTY));
    text_digest digest;
    std::vector<char> block(65536);
    ptrdiff_t count;
    while ((count = os_read(file, block.data(), block.size())) > 0)
        digest.add(block.data(), size_t(count));
    if (count < 0)
        return {};
    return digest.result();
}

void note_visited_file(buffer* b, const char* path, const struct stat& status,
                       std::optional<uint64_t> digest)
{
    // Files in /proc have size 0 although they contain text. Reading them may have an effect, so don't read them, here
    // or in later checks.
    bool may_be_in_proc = status.st_size == 0 && digest != text_digest().result();
    if (!S_ISREG(status.st_mode) || may_be_in_proc)
        digest.reset();
    else if (!digest)
        digest = digest_of(path);
    b->visited = {digest ? visited_file::text : visited_file::status,
                  status.st_mtim.tv_sec,
                  status.st_mtim.tv_nsec,
                  status.st_size,
                  status.st_mode,
                  digest.value_or(0)};
}

static bool has_known_text(const visited_file& old, const char* path, const struct stat& now)
{
    return old.known == visited_file::text && S_ISREG(now.st_mode) && now.st_size == old.size &&
           digest_of(path) == old.digest;
}

// NOW is the present state of the file at PATH.
static bool is_unchanged(const visited_file& old, const char* path, const struct stat& now)
{
    if (old.known == visited_file::no_file ||
        (old.known >= visited_file::status && now.st_size != old.size))
        return false;
    // Some file systems only keep even seconds.
    if (std::llabs(now.st_mtime - old.seconds) > 1)
        return false;
    // Others may write a text of the same size within the same second. So this reads the file if its exact date has
    // changed. Nanoseconds of 0 are ignored: some file systems store only whole seconds.
    int64_t nanoseconds = now.st_mtim.tv_nsec;
    bool same_date =
        now.st_mtime == old.seconds && (nanoseconds == old.nanoseconds || nanoseconds == 0);
    return same_date || old.known != visited_file::text || has_known_text(old, path, now);
}

// (verify-visited-file-modtime BUFFER)
// Return t if the file that BUFFER visits was not changed by others since it was read or written.
// Also return t if BUFFER visits no file, or if the file's date was not recorded.
Lisp_Object verify_visited_file_modtime(Lisp_Object object)
{
    if (!is<buffer>(object))
        signal_wrong_type(predicates.bufferp, object);
    const buffer* b = as<buffer>(object);
    if (!is_string(b->file_name) || b->visited.known == visited_file::nothing)
        return t;
    if (auto value =
            ask_file_name_handler(symbols.verify_visited_file_modtime, {b->file_name}, object))
        return *value;
    const char* path = name_text(b->file_name);
    struct stat now;
    if (os_stat(path, &now) == 0)
        return box_bool(is_unchanged(b->visited, path, now));
    bool is_missing = errno == ENOENT || errno == EACCES || errno == ENOTDIR;
    return box_bool(is_missing && b->visited.known == visited_file::no_file);
}

// (visited-file-changed-p)
// Return t if others have changed the text of the current buffer's file, or removed the file.
// If they only wrote the same text again, remember the new date and return nil.
Lisp_Object visited_file_changed_p()
{
    buffer* b = current_buffer_record;
    if (verify_visited_file_modtime(to_lisp(b)) != nil)
        return nil;
    const char* path = name_text(b->file_name);
    struct stat now;
    if (os_stat(path, &now) != 0 || !has_known_text(b->visited, path, now))
        return t;
    note_visited_file(b, path, now, b->visited.digest);
    return nil;
}

// (clear-visited-file-modtime)
// Forget when the visited file was last changed: the next save does not ask about changes.
static Lisp_Object clear_visited_file_modtime()
{
    current_buffer_record->visited = {};
    return nil;
}

// (visited-file-modtime)
// Return when the visited file was last changed, as far as the current buffer knows.
// The value is (HIGH . LOW), and (0 . 0) if that is not known.
static Lisp_Object visited_file_modtime()
{
    return time_to_lisp_pair(current_buffer_record->visited.lisp_date());
}

// (set-visited-file-modtime &optional TIME)
// Remember that the visited file was last changed at TIME; by default, look at its date.
// TIME is (HIGH . LOW) or (HIGH LOW).
static Lisp_Object set_visited_file_modtime(Lisp_Object time)
{
    buffer* b = current_buffer_record;
    undo_forget_saved_states(b);
    if (time != nil) {
        b->visited = visited_file::of_lisp_date(time_halves(time));
        return nil;
    }
    Lisp_Object name = expand_file_name(b->file_name), buffer = to_lisp(b);
    gc_protect guard(name, buffer);
    if (auto value = ask_file_name_handler(symbols.set_visited_file_modtime, {name}, nil))
        return *value;
    struct stat status;
    if (os_stat(name_text(name), &status) == 0)
        note_visited_file(b, name_text(name), status);
    return nil;
}

// (set-buffer-modtime BUFFER &optional TIME)
// Remember that the file that BUFFER visits was last changed at TIME.
// TIME is a number of seconds or (HIGH . LOW). By default, it is the date of the
// file, or the current time if there is no such file.
static Lisp_Object set_buffer_modtime(Lisp_Object object, Lisp_Object time)
{
    if (!is<buffer>(object))
        signal_wrong_type(predicates.bufferp, object);
    buffer* b = as<buffer>(object);
    bool is_pair = is_cons(time) && is_integer(car_of(time)) && is_integer(cdr_of(time));
    if (is_pair || is_integer(time)) {
        b->visited =
            visited_file::of_lisp_date(is_pair ? time_halves(time) : uint32_t(unbox_int(time)));
        return nil;
    }
    struct stat status;
    if (is_string(b->file_name)) {
        Lisp_Object name = expand_file_name(b->file_name);
        gc_protect guard(name, object);
        if (file_exists_p(name) != nil) {
            if (auto value = ask_file_name_handler(symbols.set_buffer_modtime, {name}, nil))
                return *value;
            if (os_stat(name_text(name), &status) == 0) {
                note_visited_file(b, name_text(name), status);
                return nil;
            }
        }
    }
    b->visited = visited_file::of_lisp_date(uint32_t(std::time(nullptr)));
    return nil;
}

// (file-newer-than-file-p FILE1 FILE2)
// Return t if FILE1 was changed later than FILE2.
// A file that does not exist is older than every other.
static Lisp_Object file_newer_than_file_p(Lisp_Object first, Lisp_Object second)
{
    check_string(first);
    check_string(second);
    gc_protect guard(first, second);
    first = expand_and_strip_dir_slash(first, nil);
    second = expand_and_strip_dir_slash(second, nil);
    if (auto value =
            ask_file_name_handler(symbols.file_newer_than_file_p, {first, second}, first, second))
        return *value;
    struct stat status, other;
    if (os_stat(name_text(first), &status) != 0)
        return nil;
    auto time = [](const struct stat& s) { return std::pair(s.st_mtim.tv_sec, s.st_mtim.tv_nsec); };
    return box_bool(os_stat(name_text(second), &other) != 0 || time(status) > time(other));
}

constinit primitive visited_file_primitives[] = {
    {"verify-visited-file-modtime", verify_visited_file_modtime},
    {"visited-file-changed-p", visited_file_changed_p},
    {"clear-visited-file-modtime", clear_visited_file_modtime},
    {"visited-file-modtime", visited_file_modtime},
    {"set-visited-file-modtime", set_visited_file_modtime, required(0)},
    {"set-buffer-modtime", set_buffer_modtime, required(1)},
    {"file-newer-than-file-p", file_newer_than_file_p},
};

void define_visited_file_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(visited_file_primitives);
}
