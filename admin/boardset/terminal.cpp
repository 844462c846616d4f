#include "terminal.hpp"

#include "diagnostics.hpp"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <curses.h>
#include <fcntl.h>
#include <term.h>
#include <termios.h>
#include <unistd.h>

static bool is_described;

bool read_terminal_description()
{
    const char* type = std::getenv("TERM");
    if (!type)
        type = "unknown";
    int result = 0;
    is_described = setupterm(const_cast<char*>(type), STDOUT_FILENO, &result) == OK;
    if (!is_described) {
        if (result == 0)
            Pstderr("can't find %s in terminfo database: \n", type);
        else if (result == -1)
            Pstderr("can't find terminfo database for %s:\n", type);
        else
            Pstderr("unknown return value %d from setupterm: \n", result);
        return false;
    }
    if (terminal_lines() > 0)
        return true;
    Pstderr("lines capability not set for TERM type \"%s\"\n"
            "set ROWS, stty rows & columns, or lines# in above terminfo file\n",
            type);
    return false;
}

int terminal_lines()
{
    return is_described ? tigetnum("lines") : 0;
}

static void put_capability(const char* name)
{
    const char* sequence = is_described ? tigetstr(name) : nullptr;
    if (sequence && sequence != reinterpret_cast<const char*>(-1))
        putp(sequence);
    std::fflush(stdout);
}

void ClearTheScreen()
{
    put_capability("clear");
}

// Reads one key without echo. Uses /dev/tty, because standard input may be a file of commands.
static char read_key()
{
    termios before;
    const int terminal = open("/dev/tty", O_RDONLY | O_CLOEXEC);
    const bool is_terminal = !tcgetattr(terminal, &before);
    if (is_terminal) {
        termios now = before;
        now.c_lflag &= ~(ICANON | ECHO | ISIG);
        now.c_cc[VMIN] = 1;
        now.c_cc[VTIME] = 0;
        tcsetattr(terminal, TCSADRAIN, &now);
    }
    char key = 0;
    if (terminal >= 0 && read(terminal, &key, 1) < 0)
        key = 0;
    if (is_terminal)
        tcsetattr(terminal, TCSADRAIN, &before);
    if (terminal >= 0)
        close(terminal);
    if (!is_terminal)
        return key;
    // Now that the terminal is restored, send the signal of a key such as Ctrl-C.
    constexpr struct {
        int place, signal;
    } signal_keys[] = {{VINTR, SIGINT}, {VQUIT, SIGQUIT}, {VSUSP, SIGTSTP}};
    for (const auto& row : signal_keys)
        if (key && before.c_lflag & ISIG && static_cast<cc_t>(key) == before.c_cc[row.place])
            kill(0, row.signal);
    return key;
}

void pause_for_more()
{
    put_capability("smso");
    std::fputs("--More--", stdout);
    put_capability("rmso");
    if (read_key() != '\n')
        std::fputs("\r        \r", stdout);
}
