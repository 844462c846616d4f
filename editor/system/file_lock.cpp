// Lock files: an editor that changes the text of a file tells the others so.
//
// The lock of a file has its name, with "!" for the slashes, and holds the process id of the editor
// that changes it. One more file, the superlock, exists while a lock changes hands.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <ctime>
#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

using std::string;

static Lisp_Object lock_directory, superlock_file;

static constinit struct {
    symbol_global ask_about_supersession{"ask-user-about-supersession-threat"},
        ask_about_lock{"ask-user-about-lock"}, get_file_buffer{"get-file-buffer"};
} symbols;

static bool locking_is_on()
{
    return lock_directory != nil && superlock_file != nil;
}

static string lock_path(Lisp_Object file)
{
    check_string(lock_directory);
    string path = name_text(lock_directory), name = name_text(file);
    if (path.empty() || path.back() != '/')
        path += '/';
    std::replace(name.begin(), name.end(), '/', '!');
    return path + name;
}

// ---- One lock

// FLAGS beside O_WRONLY. Everybody's editor must be able to take the file over. False: errno tells
// why.
static bool write_shared_file(const char* path, int flags, const string& text)
{
    owned_descriptor file(os_open(path, O_WRONLY | O_NOFOLLOW | flags, 0666));
    if (file < 0)
        return false;
    fchmod(file, 0666);
    os_write_all(file, text.data(), text.size());
    return true;
}

static bool write_lock_file(const string& path, int flags)
{
    return write_shared_file(path.c_str(), flags, std::to_string(getpid()) + ' ');
}

// It appears with its text: whoever read an empty one would take it for damaged, and remove it.
static bool create_lock_file(const string& path)
{
    string draft = path.substr(0, path.rfind('/') + 1) + "new-" + std::to_string(getpid());
    if (!write_lock_file(draft, O_CREAT))
        return false;
    bool created = link(draft.c_str(), path.c_str()) == 0;
    int reason = errno;
    unlink(draft.c_str());
    errno = reason;
    bool has_links = created || reason == EEXIST || reason == ENOENT;
    return has_links ? created : write_lock_file(path, O_CREAT | O_EXCL);
}

// 0 if it cannot be read.
static int read_lock_owner_pid(const string& path)
{
    char text[20];
    owned_descriptor file(os_open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK));
    if (file < 0)
        return 0;
    ptrdiff_t size = os_read(file, text, sizeof text);
    int owner = 0;
    if (size > 0)
        std::from_chars(text, text + size, owner);
    errno = 0;
    return std::max(owner, 0);
}

// The process that holds the lock, or 0: then the lock is gone. -1: it cannot be removed.
static int live_lock_owner(const string& path)
{
    int owner = read_lock_owner_pid(path);
    if (owner == 0 && errno == ENOENT)
        return 0;
    if (owner != 0 && (kill(owner, 0) == 0 || errno == EPERM))
        return owner;
    return unlink(path.c_str()) == 0 ? 0 : -1;
}

// 0: this process has the lock now; -1: nobody can; else the process that has it.
static int try_claim_lock(const string& path)
{
    while (!create_lock_file(path)) {
        if (errno == ENOENT && mkdir(name_text(lock_directory), 0700) == 0)
            continue; // the first lock of this user
        if (errno != EEXIST)
            return -1;
        if (int owner = live_lock_owner(path))
            return owner == getpid() ? 0 : owner;
    }
    return 0;
}

// This process does: a signal may end it meanwhile, and then it gives its locks back.
static bool uses_superlock;

// Nobody keeps it longer than a few milliseconds: an editor that does has died, and its superlock no
// longer counts.
static void take_superlock(const string& path)
{
    constexpr int longest_seconds = 2, attempts_per_second = 10;
    for (int attempt = 0; !uses_superlock; ++attempt) {
        uses_superlock = true;
        const char* superlock = name_text(superlock_file);
        struct stat status;
        if (write_shared_file(superlock, O_CREAT | O_EXCL, path) || errno != EEXIST ||
            (lstat(superlock, &status) == 0 &&
             std::time(nullptr) - status.st_mtime > longest_seconds) ||
            attempt == longest_seconds * attempts_per_second)
            return;
        uses_superlock = false;
        // Reading the directory makes a network file system look again.
        open_directory{name_text(lock_directory)};
        timespec rest{0, 1000000000 / attempts_per_second};
        nanosleep(&rest, nullptr);
        quit_check();
    }
}

static void release_superlock()
{
    unlink(name_text(superlock_file));
    uses_superlock = false;
}

// The name of the user whose editor made the lock, or nil.
static Lisp_Object lock_owner_name(const string& path)
{
    struct stat status;
    if (lstat(path.c_str(), &status) != 0)
        return nil;
    const passwd* user = getpwuid(status.st_uid);
    return user ? string_from_external_text(user->pw_name) : nil;
}

// ---- Locking

// Programs without a user that write to the same file take turns: nobody could answer a question, and
// each needs the lock for a moment only.
static int claim_lock_in_turn(const string& path)
{
    constexpr int longest_seconds = 10, attempts_per_second = 100;
    int owner = try_claim_lock(path);
    for (int attempt = 0; owner > 0 && attempt < longest_seconds * attempts_per_second; ++attempt) {
        timespec rest{0, 1000000000 / attempts_per_second};
        nanosleep(&rest, nullptr);
        quit_check();
        owner = try_claim_lock(path);
    }
    return owner;
}

static void take_lock(Lisp_Object file, int (*claim)(const string& path))
{
    if (!locking_is_on())
        return;
    check_string(file);
    Lisp_Object visiting = nil;
    gc_protect guard(file, visiting);
    file = expand_file_name(file);
    string path = lock_path(file);
    // A buffer that got there by a link is not known by the file's true name.
    Lisp_Object truename = current_buffer_record->file_truename;
    visiting = is_string(truename) && string_equal(truename, file) != nil
                   ? current_buffer()
                   : call_lisp_1(symbols.get_file_buffer, file);
    buffer* b = visiting == nil ? current_buffer_record : as<buffer>(visiting);
    if (visiting != nil && verify_visited_file_modtime(visiting) == nil &&
        file_exists_p(file) != nil) {
        Lisp_Object question[] = {symbols.ask_about_supersession, file};
        gc_protect_array question_guard(question, 2);
        call_lisp_in_buffer(b, 2, question);
    }
    if (claim(path) <= 0)
        return;
    Lisp_Object question[] = {symbols.ask_about_lock, file, lock_owner_name(path)};
    gc_protect_array question_guard(question, 3);
    if (call_lisp_in_buffer(b->live() ? b : current_buffer_record, 3, question) == nil)
        return;
    check_string(superlock_file);
    take_superlock(path);
    write_lock_file(path, 0);
    release_superlock();
}

void take_file_lock(Lisp_Object file)
{
    take_lock(file, try_claim_lock);
}

void take_file_lock_to_write(Lisp_Object file)
{
    take_lock(file, noninteractive ? claim_lock_in_turn : try_claim_lock);
}

void release_file_lock(Lisp_Object file)
{
    if (!locking_is_on())
        return;
    check_string(file);
    check_string(superlock_file);
    string path = lock_path(expand_file_name(file));
    if (read_lock_owner_pid(path) != getpid())
        return;
    take_superlock(path);
    if (read_lock_owner_pid(path) == getpid())
        unlink(path.c_str());
    release_superlock();
}

static bool may_hold_lock(const buffer* b)
{
    return is_modified(b) && is_string(b->file_truename);
}

void unlock_buffer_if_modified(buffer* b)
{
    if (may_hold_lock(b))
        release_file_lock(b->file_truename);
}

void release_locks_of_modified_buffers()
{
    for (Lisp_Object tail = buffer_name_list; is_cons(tail); tail = cdr_of(tail))
        unlock_buffer_if_modified(as<buffer>(cdr_of(car_of(tail))));
    if (uses_superlock) // the program is ending in the middle of it
        release_superlock();
}

// (lock-buffer &optional FILE)
// Lock FILE if the current buffer has changes that are not saved.
// By default, it is the file that the buffer visits.
static Lisp_Object lock_buffer(Lisp_Object file)
{
    const buffer* b = current_buffer_record;
    if (file == nil)
        file = b->file_truename;
    check_string(file);
    if (is_modified(b))
        take_file_lock(file);
    return nil;
}

// (unlock-buffer)
// Unlock the file that the current buffer visits if the buffer has changes that are not saved.
static Lisp_Object unlock_buffer()
{
    unlock_buffer_if_modified(current_buffer_record);
    return nil;
}

// (file-locked-p &optional FILENAME)
// Return nil if no editor is changing FILENAME, t if this one is, else the name of the user who is.
Lisp_Object file_locked_p(Lisp_Object name)
{
    if (!locking_is_on())
        return nil;
    check_string(name);
    string path = lock_path(expand_file_name(name));
    int owner = live_lock_owner(path);
    return owner <= 0 ? nil : owner == getpid() ? t : lock_owner_name(path);
}

constinit primitive lock_primitives[] = {
    {"lock-buffer", lock_buffer, required(0)},
    {"unlock-buffer", unlock_buffer},
    {"file-locked-p", file_locked_p, required(0)},
};

constinit forwarded_variable lock_variables[] = {
    // The directory that holds the lock files; nil: files are not locked.
    {"lock-directory", lock_directory},
    // The file that exists while an editor takes over or removes a lock; nil: files are not locked.
    {"superlock-file", superlock_file},
};

void register_symbols_file_lock()
{
    define_symbol_globals(symbols);
    define_primitives(lock_primitives);
}

void register_variables_file_lock()
{
    lock_directory = superlock_file = nil;
    define_forwarded_variables(lock_variables);
}
