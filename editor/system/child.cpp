// The start of a child process.
//
// All memory is allocated before the fork. Until it runs its program, the child shares the editor's memory, and
// only makes system calls.

#include "system/child.hpp"

#include "core/allocate.hpp"
#include "core/quit.hpp"
#include "system/files.hpp"
#include "text/buffer.hpp"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>

child_program prepare_child(Lisp_Object program, int count, const Lisp_Object* arguments)
{
    child_program result{{name_text(program)}, {}, {}, {}};
    for (int i = 0; i < count; ++i) {
        check_string(arguments[i]);
        result.arguments.emplace_back(name_text(arguments[i]));
    }
    Lisp_Object directory = unhandled_file_name_directory(current_buffer_record->directory);
    result.directory = name_text(expand_and_strip_dir_slash(directory, nil));
    return result;
}

// ---- In the child

struct child_start {
    char** arguments;
    char** environment;
    const char* directory;
    const int* descriptors;
    child_group group;
    sigset_t signal_mask;
};

static void write_text(int descriptor, const char* text)
{
    os_write_all(descriptor, text, std::strlen(text));
}

static int move_fd_above(int descriptor, int minimum)
{
    int result = fcntl(descriptor, F_DUPFD, minimum);
    if (result < 0) {
        const char* reason = std::strerror(errno);
        write_text(STDERR_FILENO, "Error while setting up child: ");
        write_text(STDERR_FILENO, reason);
        write_text(STDERR_FILENO, "\n");
        _exit(1);
    }
    return result;
}

// Ignored signals stay ignored, except the five below.
static void reset_signal_handlers()
{
    for (int number = 1; number < NSIG; ++number) {
        struct sigaction action;
        if (sigaction(number, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
            install_signal_handler(number, SIG_DFL);
    }
    for (int number : {SIGHUP, SIGINT, SIGQUIT, SIGPIPE, SIGXFSZ})
        install_signal_handler(number, SIG_DFL);
}

[[noreturn]] static void exec_in_child(child_start* start)
{
    if (start->group == child_group::session) {
        setsid();
    } else {
        setpgid(0, 0);
        // The child gives up the editor's terminal: reading from it in the background would stop the child.
        if (int terminal = open("/dev/tty", O_RDWR | O_CLOEXEC); terminal >= 0)
            ioctl(terminal, TIOCNOTTY);
    }
    // If this fails, the program runs in the directory where the editor was started.
    [[maybe_unused]] int result = chdir(start->directory);
    int moved[3];
    for (int i = 0; i < 3; ++i)
        moved[i] = move_fd_above(start->descriptors[i], 3);
    for (int i = 0; i < 3; ++i)
        dup2(moved[i], i);
    closefrom(3);
    reset_signal_handlers();
    sigprocmask(SIG_SETMASK, &start->signal_mask, nullptr);
    execvpe(start->arguments[0], start->arguments, start->environment);
    write_text(STDOUT_FILENO, "Cant't exec program ");
    write_text(STDOUT_FILENO, start->arguments[0]);
    write_text(STDOUT_FILENO, "\n");
    _exit(1);
}

// ---- In the editor

static std::vector<char*> pointers_to(std::vector<std::string>& texts)
{
    std::vector<char*> result;
    for (std::string& text : texts)
        result.push_back(text.data());
    result.push_back(nullptr);
    return result;
}

// After vfork(), the child shares the editor's memory until it starts its program. A signal handler in the child would
// set the editor's flags, so signals are blocked.
[[gnu::noinline]] static pid_t fork_blocking_signals(child_start* start)
{
    sigset_t all;
    sigfillset(&all);
    sigprocmask(SIG_SETMASK, &all, &start->signal_mask);
    pid_t pid = vfork();
    if (pid == 0)
        exec_in_child(start);
    int fork_errno = errno;
    sigprocmask(SIG_SETMASK, &start->signal_mask, nullptr);
    errno = fork_errno;
    return pid;
}

pid_t start_child(const child_program& program)
{
    // Waiting for events also reaps children, but a script in batch mode may never wait.
    reap_children();
    bool directory_exists = os_access(program.directory.c_str(), X_OK) == 0;
    std::vector<std::string> arguments = program.arguments,
                             environment =
                                 child_environment(directory_exists ? program.directory : "");
    std::vector<char*> argument_pointers = pointers_to(arguments),
                       environment_pointers = pointers_to(environment);
    child_start start{argument_pointers.data(),
                      environment_pointers.data(),
                      program.directory.c_str(),
                      program.descriptors,
                      program.group,
                      {}};
    pid_t pid = fork_blocking_signals(&start);
    if (pid < 0)
        signal_file_error_errno("Doing vfork", nil);
    return pid;
}

// ---- Waiting

static awaited_child* awaited_children;

awaited_child::awaited_child(pid_t pid) : pid(pid), next(awaited_children)
{
    awaited_children = this;
}
awaited_child::~awaited_child()
{
    awaited_child** link = &awaited_children;
    while (*link != this)
        link = &(*link)->next;
    *link = next;
}

void note_awaited_child_status(pid_t pid, int status)
{
    if (!WIFEXITED(status) && !WIFSIGNALED(status))
        return;
    for (awaited_child* child = awaited_children; child; child = child->next)
        if (child->pid == pid) {
            child->ended = true;
            child->status = status;
        }
}

void wait_for_sync_child(awaited_child& child)
{
    while (!child.ended) {
        quit_check();
        if (child.ended)
            return;
        int status;
        if (waitpid(child.pid, &status, 0) == child.pid)
            note_awaited_child_status(child.pid, status);
        else if (errno != EINTR)
            signal_file_error_errno("Waiting for a program", nil);
    }
}

void hang_up_awaited_children()
{
    for (const awaited_child* child = awaited_children; child; child = child->next)
        if (!child->ended)
            kill(-child->pid, SIGHUP);
}
