// What every event source watches: terminals, the output of processes, and a pipe through which
// signal handlers end a wait.

#include "console/console.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "system/process.hpp"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <unistd.h>

struct input_descriptor_masks input_descriptor_masks;

static struct {
    int read_end, write_end;
    int exists;
} wakeup_pipe;

// ---- The signal-event pipe

void signal_event_pipe_create()
{
    wakeup_pipe = {};
    input_descriptor_masks = {};
    if (!initialized)
        return;
    int ends[2];
    if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) < 0) {
        std::perror("Tessel: can't open pipe");
        std::exit(-1);
    }
    wakeup_pipe = {ends[0], ends[1], 1};
    FD_SET(ends[0], &input_descriptor_masks.mask_all_input);
}

void poke_signal_event_pipe()
{
    if (!wakeup_pipe.exists)
        return;
    int saved = errno;
    // If this fails, the pipe is full, which ends the wait anyway.
    [[maybe_unused]] ptrdiff_t written = write(wakeup_pipe.write_end, "", 1);
    errno = saved;
}

void empty_signal_event_pipe()
{
    char bytes[128];
    while (os_read(wakeup_pipe.read_end, bytes, sizeof bytes) > 0) {
    }
}

int signal_event_pipe_read_end()
{
    return wakeup_pipe.read_end;
}

// ---- What is watched

static int change_masks(int descriptor, fd_set input_descriptor_masks::* mask, bool watched)
{
    lisp_assert(descriptor >= 0);
    if (descriptor >= MAXDESC)
        signal_error_formatted("Too many open files to watch one more");
    for (fd_set* set : {&input_descriptor_masks.mask_all_input,
                        &input_descriptor_masks.mask_non_signal, &(input_descriptor_masks.*mask)})
        if (watched)
            FD_SET(descriptor, set);
        else
            FD_CLR(descriptor, set);
    return descriptor;
}

int fd_masks_add_console(console* c)
{
    return change_masks(console_input_descriptor(c), &input_descriptor_masks::mask_console, true);
}

int fd_masks_remove_console(console* c)
{
    return change_masks(console_input_descriptor(c), &input_descriptor_masks::mask_console, false);
}

int fd_masks_add_process(process* p)
{
    return change_masks(p->infd, &input_descriptor_masks::mask_process, true);
}

int fd_masks_remove_process(process* p)
{
    return change_masks(p->infd, &input_descriptor_masks::mask_process, false);
}

bool has_input(int descriptor)
{
    fd_set only;
    FD_ZERO(&only);
    FD_SET(descriptor, &only);
    return select_input_descriptors(only) > 0;
}

int select_input_descriptors(fd_set mask)
{
    for (;;) {
        fd_set ready = mask;
        timeval no_time{};
        int count = select(MAXDESC, &ready, nullptr, nullptr, &no_time);
        if (count >= 0)
            return count;
        if (errno != EINTR) {
            print_to_stderr("tessel: select failed: errno = %d\n", errno);
            return 0;
        }
    }
}
