// Lock files show which files are being changed by an editor.
//
// A lock file has the name of the locked file, with "!" for each slash, and contains the process id of the
// editor. The superlock is one more file, which exists while an editor takes over or removes a lock.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <pwd.h>
#include <sstream>
#include <sys/file.h>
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

// ---- Whether the owner of a lock is running

// The fields of /proc/PROCESS/stat after the program's name, which may contain anything.
static string process_status(int process)
{
    char text[512] = "";
    owned_descriptor file(
        os_open(("/proc/" + std::to_string(process) + "/stat").c_str(), O_RDONLY));
    if (file >= 0)
        os_read(file, text, sizeof text - 1);
    const char* name_end = std::strrchr(text, ')');
    return name_end ? name_end + 1 : "";
}

// Whether the process with this STATUS began after the lock FILE was written. If so, the editor that wrote it has
// ended, and a later process has got the same id.
static bool began_after(const string& status, const struct stat& file)
{
    constexpr int fields_before_start = 19, coarsest_file_time = 2;
    std::istringstream fields(status);
    string skipped;
    for (int i = 0; i < fields_before_start; ++i)
        fields >> skipped;
    int64_t ticks;
    if (!(fields >> ticks))
        return false;
    timespec now, since_boot;
    clock_gettime(CLOCK_REALTIME, &now);
    clock_gettime(CLOCK_BOOTTIME, &since_boot);
    int64_t start = now.tv_sec - since_boot.tv_sec + ticks / sysconf(_SC_CLK_TCK);
    return start > file.st_mtime + coarsest_file_time;
}

// Whether PROCESS still runs and may have written the lock FILE. A zombie, with the status Z, has ended.
static bool may_have_written(int process, const struct stat& file)
{
    string status = process_status(process);
    return !status.starts_with(" Z") && !began_after(status, file) &&
           (kill(process, 0) == 0 || errno == EPERM);
}

// ---- One lock

static string lock_path(Lisp_Object file)
{
    check_string(lock_directory);
    string path = name_text(lock_directory), name = name_text(file);
    if (path.empty() || path.back() != '/')
        path += '/';
    std::replace(name.begin(), name.end(), '/', '!');
    return path + name;
}

// All users may write the file, so that their editors can take it over.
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

enum class lock_owner { none, this_editor, another, unknown };

static lock_owner read_lock_owner(const string& path)
{
    char text[20];
    struct stat status;
    owned_descriptor file(os_open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK));
    if (file < 0 || fstat(file, &status) != 0)
        return errno == ENOENT ? lock_owner::none : lock_owner::unknown;
    int process = 0;
    ptrdiff_t size = os_read(file, text, sizeof text);
    if (size > 0)
        std::from_chars(text, text + size, process);
    if (process <= 0)
        return lock_owner::unknown;
    if (process == getpid())
        return lock_owner::this_editor;
    return may_have_written(process, status) ? lock_owner::another : lock_owner::unknown;
}

// Removes a lock whose owner is not running. If that fails, the owner is unknown.
static lock_owner live_lock_owner(const string& path)
{
    lock_owner owner = read_lock_owner(path);
    return owner == lock_owner::unknown && unlink(path.c_str()) == 0 ? lock_owner::none : owner;
}

// False: another editor has the lock. True: this editor has it now, or the lock file cannot be created.
static bool try_claim_lock(const string& path)
{
    while (!write_lock_file(path, O_CREAT | O_EXCL)) {
        if (errno == ENOENT && mkdir(name_text(lock_directory), 0700) == 0)
            continue; // the first lock creates the directory
        if (errno != EEXIST)
            return true;
        lock_owner owner = live_lock_owner(path);
        if (owner != lock_owner::none)
            return owner != lock_owner::another;
    }
    return true;
}

// If a signal ends the program while this is true, the superlock must be released.
static bool uses_superlock;

// An editor holds the superlock for a few milliseconds. If the superlock is older than LONGEST_SECONDS, its editor has
// died, and this editor takes the superlock over.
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
        // Opening the directory refreshes what a network file system has cached.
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

// Calls CLAIM until it returns true, but gives up after LONGEST_SECONDS.
template <class Claim> static bool claim_in_turn(int longest_seconds, Claim claim)
{
    constexpr int attempts_per_second = 100;
    for (int attempt = 0; !claim(); ++attempt) {
        if (attempt == longest_seconds * attempts_per_second)
            return false;
        timespec rest{0, 1000000000 / attempts_per_second};
        nanosleep(&rest, nullptr);
        quit_check();
    }
    return true;
}

// Batch runs that write to the same file wait for each other, because nobody could answer a question.
static bool claim_lock_in_turn(const string& path)
{
    return claim_in_turn(10, [&] { return try_claim_lock(path); });
}

int take_turn(const char* path)
{
    char* resolved = realpath(path, nullptr);
    string directory = resolved ? resolved : path;
    free(resolved);
    directory.resize(directory.rfind('/') + 1);
    owned_descriptor turn(os_open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // If others keep the directory locked, the file is saved anyway.
    claim_in_turn(2, [&] { return flock(turn, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK; });
    return turn.release();
}

static void take_lock(Lisp_Object file, bool (*claim)(const string& path))
{
    if (!locking_is_on())
        return;
    check_string(file);
    Lisp_Object visiting = nil;
    gc_protect guard(file, visiting);
    file = expand_file_name(file);
    string path = lock_path(file);
    // FILE may be the true name of the current buffer's file. If the buffer visits it by the name of a link,
    // `get-file-buffer' would not find the buffer.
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
    if (claim(path))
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
    if (read_lock_owner(path) != lock_owner::this_editor)
        return;
    take_superlock(path);
    if (read_lock_owner(path) == lock_owner::this_editor)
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
    if (uses_superlock) // a signal came while the superlock was held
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
    lock_owner owner = live_lock_owner(path);
    return owner == lock_owner::this_editor ? t
           : owner == lock_owner::another   ? lock_owner_name(path)
                                            : nil;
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
