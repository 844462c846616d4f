// What every event source reads: keyboards of terminals, the output of processes, and a pipe
// through which signal handlers end a wait.

#include "console/console.hpp"
#include "console/event.hpp"
#include "console/event_source.hpp"
#include "console/start_up_steps.hpp"
#include "console/tty_console.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "system/process.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <sys/ioctl.h>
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
    // A full pipe wakes the source as well.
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

static int change_masks(int descriptor, fd_set input_descriptor_masks::*mask, bool watched)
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

// ---- Keyboards

static void delete_console_without_input(Lisp_Object console)
{
    console_io_error_delete(console);
}

static time_t seconds_now()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

bool pasted_text::takes(unsigned char byte)
{
    // The sign of the end may never come. Who types after a pause is heard.
    if (is_dropped && seconds_now() - last_dropped > 2)
        *this = {};
    const char* sign = is_open ? "\033[201~" : "\033[200~";
    matched = byte == (unsigned char)sign[matched] ? matched + 1 : byte == '\033';
    bool is_taken = !is_dropped;
    if (is_dropped)
        last_dropped = seconds_now();
    if (sign[matched] == 0) {
        is_open = !is_open;
        is_dropped = false;
        matched = 0;
    }
    return is_taken;
}

void pasted_text::drop_rest(bool dropped)
{
    is_dropped = dropped && is_open;
    last_dropped = seconds_now();
}

void forget_typed_keys()
{
    if (!controlling_console_is_live())
        return;
    const console* c = as<console>(controlling_terminal_console);
    pasted_text& pasted = tty_data(c)->pasted;
    int descriptor = console_input_descriptor(c), waiting = 0;
    unsigned char bytes[256];
    while (ioctl(descriptor, FIONREAD, &waiting) == 0 && waiting > 0) {
        ptrdiff_t count = read(descriptor, bytes, std::min(size_t(waiting), sizeof bytes));
        if (count <= 0)
            break;
        for (ptrdiff_t i = 0; i < count; ++i)
            pasted.takes(bytes[i]);
    }
    pasted.drop_rest(true);
}

bool read_key_event_from_fd(event* e, console* c, int descriptor)
{
    unsigned char byte;
    ptrdiff_t count = read(descriptor, &byte, 1);
    // Another program took it, or made the terminal non-blocking. Or the editor was stopped here: when it
    // goes on, it has to see to its terminal first.
    if (count < 0 && (errno == EAGAIN || errno == EINTR))
        return false;
    if (count <= 0) {
        // Not here and now: the source is still at work with the console.
        queue_magic_eval_event(delete_console_without_input, to_lisp(c));
        unwatch_console_input(c);
        return false;
    }
    if (is_tty_console(c) && !tty_data(c)->pasted.takes(byte))
        return false;
    // What the terminal's own line editing takes for the Backspace key is that key here, too.
    if (byte == '\b' && c->ops == &tty_console_type && tty_data(c)->has_saved_modes &&
        tty_data(c)->saved_modes.c_cc[VERASE] == '\b')
        byte = 0177;
    byte_to_key_event(byte, e, c, true);
    return true;
}
