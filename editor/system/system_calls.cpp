// System calls, which continue after an interrupting signal; times; random numbers.

#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "system/files.hpp"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <sys/time.h>
#include <sys/times.h>
#include <unistd.h>

template <class Call> static auto retried(Call call)
{
    decltype(call()) result;
    do
        result = call();
    while (result < 0 && errno == EINTR);
    return result;
}

int os_open(const char* path, int flags, int mode)
{
    return retried([=] { return open(path, flags, mode); });
}

int open_allowing_quit(const char* path, int flags)
{
    int result;
    do {
        quit_check();
        result = open(path, flags);
    } while (result < 0 && errno == EINTR);
    return result;
}

int os_close(int descriptor)
{
    // An interrupted close has still closed the descriptor.
    int result = close(descriptor);
    return result < 0 && errno == EINTR ? 0 : result;
}

ptrdiff_t os_read(int descriptor, void* buffer, size_t size)
{
    return retried([=] { return read(descriptor, buffer, size); });
}

ptrdiff_t read_allowing_quit(int descriptor, void* buffer, size_t size)
{
    ptrdiff_t result;
    do {
        quit_check();
        result = read(descriptor, buffer, size);
    } while (result < 0 && errno == EINTR);
    return result;
}

static ptrdiff_t write_everything(int descriptor, const void* data, size_t size, bool allow_quit)
{
    const char* bytes = static_cast<const char*>(data);
    size_t written = 0;
    while (written < size) {
        if (allow_quit)
            quit_check();
        ptrdiff_t count = write(descriptor, bytes + written, size - written);
        if (count >= 0)
            written += size_t(count);
        else if (errno != EINTR)
            return written ? ptrdiff_t(written) : -1;
    }
    return ptrdiff_t(written);
}

ptrdiff_t os_write_all(int descriptor, const void* data, size_t size)
{
    return write_everything(descriptor, data, size, false);
}
ptrdiff_t write_allowing_quit(int descriptor, const void* data, size_t size)
{
    return write_everything(descriptor, data, size, true);
}

DIR* os_opendir(const char* path)
{
    DIR* directory;
    do
        directory = opendir(path);
    while (!directory && errno == EINTR);
    return directory;
}

dirent* os_readdir(DIR* directory)
{
    dirent* entry;
    do {
        errno = 0;
        entry = readdir(directory);
    } while (!entry && errno == EINTR);
    return entry;
}

int os_access(const char* path, int mode)
{
    return access(path, mode);
}
int os_stat(const char* path, struct stat* result)
{
    return stat(path, result);
}

bool is_same_file(const char* path, const char* other_path)
{
    struct stat first, second;
    return os_stat(path, &first) == 0 && os_stat(other_path, &second) == 0 &&
           first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

void make_descriptor_nonblocking(int descriptor)
{
    fcntl(descriptor, F_SETFL, fcntl(descriptor, F_GETFL) | O_NONBLOCK);
}

void stop_own_process_group()
{
    kill(0, SIGTSTP);
    // If the user types `kill %1` now, the shell sends SIGTERM and continues the program in the background. Then end
    // at once: using the terminal from there would stop the program again.
    end_if_signalled();
}

// ---- stdio

int os_fclose(FILE* file)
{
    return std::fclose(file);
}

template <class Transfer> static size_t transfer_all(size_t count, FILE* file, Transfer transfer)
{
    size_t done = 0;
    for (;;) {
        errno = 0;
        done += transfer(done, count - done);
        if (done == count || !std::ferror(file) || errno != EINTR)
            return done;
        std::clearerr(file);
    }
}

size_t os_fread_all(void* buffer, size_t item_size, size_t count, FILE* file)
{
    return transfer_all(count, file, [&](size_t done, size_t rest) {
        return std::fread(static_cast<char*>(buffer) + done * item_size, item_size, rest, file);
    });
}

size_t os_fwrite_all(const void* data, size_t item_size, size_t count, FILE* file)
{
    return transfer_all(count, file, [&](size_t done, size_t rest) {
        return std::fwrite(static_cast<const char*>(data) + done * item_size, item_size, rest,
                           file);
    });
}

// ---- Times

static struct {
    double ticks_per_second;
    tms used;
    timeval clock;
} start;

void process_times_init()
{
    start.ticks_per_second = double(sysconf(_SC_CLK_TCK));
    times(&start.used);
    gettimeofday(&start.clock, nullptr);
}

void process_times_since_start(double* user, double* system, double* real)
{
    tms used;
    timeval clock;
    times(&used);
    gettimeofday(&clock, nullptr);
    *user = double(used.tms_utime - start.used.tms_utime) / start.ticks_per_second;
    *system = double(used.tms_stime - start.used.tms_stime) / start.ticks_per_second;
    *real = double(clock.tv_sec - start.clock.tv_sec) +
            double(clock.tv_usec - start.clock.tv_usec) / 1e6;
}

// ---- Random numbers

void seed_random_generator(int seed)
{
    srandom(unsigned(seed));
}
int random_28_bits()
{
    return int(random() & value_mask);
}
