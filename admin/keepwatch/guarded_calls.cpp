#include "guarded_calls.hpp"

#include "messages.hpp"
#include "platform/kernel_records.hpp"
#include "settings.hpp"

#include <cctype>
#include <cerrno>
#include <csetjmp>
#include <csignal>
#include <cstring>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int longest_path = 1024; // including the terminating NUL
constexpr int longest_answer = 1024;

int Cpid;                        // 0: no child
int Pipes[4] = {-1, -1, -1, -1}; // requests: read and write end; answers: read and write end
sigjmp_buf Jmp_buf;

struct request_head {
    int operation;
    int path_length;
};

struct answer_head {
    int result;
    int error;
};

void handleint(int)
{
    siglongjmp(Jmp_buf, 1);
}

// The usual handler. During a guarded call, SIGPIPE is ignored, because the child may be dead.
void (*usual_sigpipe)(int);

void start_alarm()
{
    usual_sigpipe = std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGALRM, handleint);
    alarm(TmLimit);
}

void stop_alarm()
{
    alarm(0);
    std::signal(SIGALRM, SIG_DFL);
    std::signal(SIGPIPE, usual_sigpipe);
}

bool transfer(ssize_t (*call)(int, void*, std::size_t), int file, void* bytes, std::size_t length)
{
    char* next = static_cast<char*>(bytes);
    while (length > 0) {
        const ssize_t moved = call(file, next, length);
        if (moved <= 0)
            return false;
        next += moved;
        length -= moved;
    }
    return true;
}

bool receive(int file, void* bytes, std::size_t length)
{
    return transfer(read, file, bytes, length);
}

bool send(int file, const void* bytes, std::size_t length)
{
    return transfer([](int to, void* from, std::size_t count) { return write(to, from, count); },
                    file, const_cast<void*>(bytes), length);
}

int perform(int operation, const char* path, void* answer, int answer_length)
{
    if (operation == operation_readlink)
        return readlink(path, static_cast<char*>(answer), answer_length);
    if (operation == operation_lstat && answer_length == sizeof(struct stat))
        return lstat(path, static_cast<struct stat*>(answer));
    errno = EINVAL;
    return -1;
}

[[noreturn]] void serve(int requests, int answers)
{
    if (dup2(requests, 0) < 0 || dup2(answers, 1) < 0 || close_range(2, ~0U, 0) != 0)
        _exit(0);
    for (;;) {
        request_head head;
        char path[longest_path];
        int answer_length;
        char answer[longest_answer];
        if (!receive(0, &head, sizeof head) || head.path_length < 1 ||
            head.path_length > longest_path || !receive(0, path, head.path_length) ||
            path[head.path_length - 1] || !receive(0, &answer_length, sizeof answer_length) ||
            answer_length < 1 || answer_length > longest_answer)
            _exit(0);
        std::memset(answer, 0, sizeof answer);
        answer_head result;
        errno = 0;
        result.result = perform(head.operation, path, answer, answer_length);
        result.error = errno;
        if (!send(1, &result, sizeof result) || !send(1, answer, answer_length))
            _exit(0);
    }
}

void start_child()
{
    if (pipe(Pipes) != 0 || pipe(Pipes + 2) != 0)
        fatal("can't open pipes: %s\n", std::strerror(errno));
    Cpid = fork();
    if (Cpid < 0) {
        Cpid = 0;
        fatal("can't fork: %s\n", std::strerror(errno));
    }
    if (Cpid == 0)
        serve(Pipes[0], Pipes[3]);
    close(Pipes[0]);
    close(Pipes[3]);
    Pipes[0] = Pipes[3] = -1;
}

void close_pipes()
{
    for (int& end : Pipes) {
        if (end >= 0)
            close(end);
        end = -1;
    }
}

bool exchange(int operation, const char* path, answer_head& result, void* answer, int answer_length)
{
    const request_head head{operation, static_cast<int>(std::strlen(path)) + 1};
    return send(Pipes[1], &head, sizeof head) && send(Pipes[1], path, head.path_length) &&
           send(Pipes[1], &answer_length, sizeof answer_length) &&
           receive(Pipes[2], &result, sizeof result) && receive(Pipes[2], answer, answer_length);
}

} // namespace

void childx()
{
    if (Cpid > 1) {
        kill(Cpid, SIGINT);
        kill(Cpid, SIGKILL);
        // The file system may keep the child from ending: do not wait long.
        constexpr int most_milliseconds = 100;
        int waited = 0;
        while (waitpid(Cpid, nullptr, WNOHANG) == 0 && ++waited < most_milliseconds)
            usleep(1000);
        if (waited == most_milliseconds)
            warn("WARNING -- child process %d may be hung.\n", Cpid);
    }
    Cpid = 0;
    close_pipes();
}

int doinchild(guarded_operation operation, const char* path, void* answer, int answer_length)
{
    if (answer_length > longest_answer)
        fatal("doinchild error; response buffer too large: %d\n", answer_length);
    if (std::strlen(path) >= longest_path) {
        errno = ENAMETOOLONG;
        return -1;
    }
    if (sigsetjmp(Jmp_buf, 1) != 0) {
        stop_alarm();
        childx();
        errno = ETIMEDOUT;
        return 1;
    }
    if (Fovhd) {
        start_alarm();
        errno = 0;
        const int result = perform(operation, path, answer, answer_length);
        const int error = errno;
        stop_alarm();
        errno = error;
        return result;
    }

    if (!Cpid)
        start_child();
    start_alarm();
    answer_head result;
    const bool complete = exchange(operation, path, result, answer, answer_length);
    stop_alarm();
    if (!complete) {
        childx();
        errno = ECHILD;
        return -1;
    }
    errno = result.error;
    return result.result;
}

int statsafely(const char* path, struct stat& status)
{
    if (Fblock) {
        warn("avoiding stat(%s): -b was specified.\n", path);
        errno = EAGAIN;
        return 1;
    }
    return doinchild(operation_lstat, path, &status, sizeof status);
}

// Replaces each link in the path with its target. Links in the targets stay.
static std::optional<std::string> without_links(const std::string& path)
{
    std::string result;
    for (std::size_t begin = 0; begin < path.size();) {
        const std::size_t end = std::min(path.find('/', begin + 1), path.size());
        char target[longest_path];
        const int length =
            doinchild(operation_readlink, path.substr(0, end).c_str(), target, longest_path - 1);
        if (length <= 0 || (length == 1 && errno == ETIMEDOUT)) {
            result.append(path, begin, end - begin);
        } else if (target[0] == '/') {
            result.assign(target, length);
        } else {
            if (!result.ends_with('/') && (!result.empty() || path[0] == '/'))
                result += '/';
            result.append(target, length);
        }
        if (end >= longest_path || result.size() >= longest_path) {
            warn("path too long: %s\n", path.c_str());
            return std::nullopt;
        }
        begin = end;
    }
    return result;
}

std::optional<std::string> Readlink(const std::string& path)
{
    if (Fblock) {
        warn("avoiding readlink(%s): -b was specified.\n", path.c_str());
        return path;
    }
    return with_memory(
        [&]() -> std::optional<std::string> {
            // The system follows at most 40 links, and each round replaces at least one.
            std::string current = path;
            for (int round = 0; round < 40; round++) {
                std::optional<std::string> next = without_links(current);
                if (!next || *next == current)
                    return next;
                current = std::move(*next);
            }
            warn("path too long: %s\n", path.c_str());
            return std::nullopt;
        },
        "no Readlink string space for %s\n", path.c_str());
}

void dropgid()
{
    if (!Setuidroot && Setgid) {
        if (setgid(Mygid) != 0)
            fatal("can't setgid(%u): %s\n", Mygid, std::strerror(errno));
        Setgid = 0;
    }
}

int is_readable(const char* path, int warn_user)
{
    if (access(path, R_OK) == 0)
        return 1;
    if (warn_user == 1)
        warn("WARNING: access %s: %s\n", path, std::strerror(errno));
    return 0;
}

const char* x2dev(const char* text, std::uint32_t& device)
{
    if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X'))
        text += 2;
    std::uint32_t value = 0;
    int digits = 0;
    for (; std::isxdigit(static_cast<unsigned char>(*text)); text++, digits++) {
        const int letter = std::tolower(static_cast<unsigned char>(*text));
        value = value << 4 | (letter > '9' ? letter - 'a' + 10 : letter - '0');
    }
    if (digits < 1 || digits > 8 || (*text && *text != ' ' && *text != ','))
        return nullptr;
    device = value;
    return text;
}

std::uint32_t kernel_device(dev_t device)
{
    return kernel::device_number(major(device), minor(device));
}
