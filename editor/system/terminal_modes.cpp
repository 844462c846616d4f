#include "system/terminal_modes.hpp"

#include "core/services.hpp"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <iterator>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

static bool same_modes(const termios& a, const termios& b)
{
    return a.c_iflag == b.c_iflag && a.c_oflag == b.c_oflag && a.c_cflag == b.c_cflag &&
           a.c_lflag == b.c_lflag && std::memcmp(a.c_cc, b.c_cc, sizeof a.c_cc) == 0;
}

// Returns -1 if NAME is not a terminal: it may be a user's file, which must not be written to.
int open_terminal(const char* name)
{
    int descriptor = os_open(name, O_RDWR | O_NOCTTY | O_CLOEXEC);
    if (descriptor < 0 || isatty(descriptor))
        return descriptor;
    os_close(descriptor);
    return -1;
}

static bool is_closed_terminal(int descriptor)
{
    return !isatty(descriptor) && errno == EIO;
}

static void leave_terminal()
{
    int nothing = os_open("/dev/null", O_RDWR | O_CLOEXEC);
    for (int descriptor : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (nothing >= 0 && isatty(descriptor))
            dup2(nothing, descriptor);
    os_close(nothing);
}

bool hung_up_terminal_is_closed()
{
    // A terminal window that runs the editor without a shell closes the terminal only after the editor has ended.
    // So don't wait for that.
    if (tcgetsid(STDIN_FILENO) == getpid()) {
        leave_terminal();
        return true;
    }
    // If a shell started the editor, SIGHUP may arrive a moment before the terminal is closed. Wait up to a second.
    pollfd watched[] = {{STDIN_FILENO, 0, 0}, {STDERR_FILENO, 0, 0}};
    constexpr timespec a_second{1, 0};
    sigset_t all; // blocked during the wait, because a second SIGHUP would end it early
    sigfillset(&all);
    ppoll(watched, std::size(watched), &a_second, &all);
    return is_closed_terminal(STDIN_FILENO) || is_closed_terminal(STDERR_FILENO);
}

bool read_terminal_modes(int descriptor, termios* modes)
{
    return tcgetattr(descriptor, modes) == 0;
}

// tcsetattr() reports success even if it changed only some of the modes. So this function reads the modes back, and
// tries again if they are wrong.
void restore_terminal_modes(int descriptor, const termios& modes)
{
    for (int attempt = 0; attempt < 10; ++attempt) {
        if (tcsetattr(descriptor, TCSADRAIN, &modes) < 0) {
            if (errno != EINTR)
                return;
            continue;
        }
        termios now;
        if (tcgetattr(descriptor, &now) == 0 && same_modes(now, modes))
            return;
    }
}

void set_editor_terminal_modes(int descriptor, const termios& found,
                               const editor_terminal_modes& wanted)
{
    termios modes = found;
    modes.c_iflag = (modes.c_iflag | IGNBRK) & ~tcflag_t(ICRNL | ISTRIP | IXON);
    if (wanted.flow_control)
        modes.c_iflag = (modes.c_iflag | IXON) & ~tcflag_t(IXANY);
    modes.c_oflag &= ~tcflag_t(ONLCR | TABDLY);
    if (wanted.eight_bits)
        modes.c_cflag = (modes.c_cflag | CS8) & ~tcflag_t(PARENB);
    // Without NOFLSH, an interrupt would discard output that is on its way to the screen.
    modes.c_lflag = (modes.c_lflag | ISIG | NOFLSH) & ~tcflag_t(ICANON | ECHO | IEXTEN);

    cc_t interrupt =
        wanted.interrupt_character < 0 ? cc_t(_POSIX_VDISABLE) : cc_t(wanted.interrupt_character);
    modes.c_cc[VINTR] = modes.c_cc[VQUIT] = interrupt;
    modes.c_cc[VMIN] = 1;
    modes.c_cc[VTIME] = 0;
    for (int unwanted : {VSWTC, VSUSP, VREPRINT})
        modes.c_cc[unwanted] = _POSIX_VDISABLE;
    restore_terminal_modes(descriptor, modes);
    if (!wanted.flow_control)
        tcflow(descriptor, TCOON); // a C-s that was typed before would block all output
}

bool terminal_has_eight_bits(int descriptor)
{
    termios modes;
    return tcgetattr(descriptor, &modes) == 0 && (modes.c_cflag & CSIZE) == CS8;
}

speed_t terminal_speed_code(int descriptor)
{
    termios modes;
    return tcgetattr(descriptor, &modes) == 0 ? cfgetospeed(&modes) : B9600;
}

int bits_per_second(speed_t code)
{
    static constexpr int speeds[] = {0,   50,   75,   110,  135,  150,  200,   300,
                                     600, 1200, 1800, 2400, 4800, 9600, 19200, 38400};
    int speed = code < std::size(speeds) ? speeds[code] : 9600;
    return speed == 0 ? 1200 : speed;
}

void terminal_window_size(int descriptor, int* columns, int* rows)
{
    winsize size{};
    if (ioctl(descriptor, TIOCGWINSZ, &size) < 0)
        size = {};
    *columns = size.ws_col;
    *rows = size.ws_row;
}

bool set_descriptor_window_size(int descriptor, int rows, int columns)
{
    winsize size{};
    size.ws_row = (unsigned short)rows;
    size.ws_col = (unsigned short)columns;
    return ioctl(descriptor, TIOCSWINSZ, &size) == 0;
}
