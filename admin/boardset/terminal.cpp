#include "terminal.hpp"

#include "diagnostics.hpp"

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

// Keys come one by one and unseen while this lives.
class single_keys {
public:
    single_keys()
    {
        is_terminal = !tcgetattr(STDIN_FILENO, &before);
        termios now = before;
        now.c_lflag &= ~(ICANON | ECHO);
        now.c_cc[VMIN] = 1;
        now.c_cc[VTIME] = 0;
        if (is_terminal)
            tcsetattr(STDIN_FILENO, TCSADRAIN, &now);
    }
    ~single_keys()
    {
        if (is_terminal)
            tcsetattr(STDIN_FILENO, TCSADRAIN, &before);
    }

private:
    termios before{};
    bool is_terminal;
};

static char read_key()
{
    const single_keys keys;
    char key = 0;
    const int terminal = open("/dev/tty", O_RDONLY | O_CLOEXEC);
    if (terminal < 0)
        return key;
    if (read(terminal, &key, 1) < 0)
        key = 0;
    close(terminal);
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
