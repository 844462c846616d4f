// boardset configures network boards: it reads the drivers' board-configuration files, and answers
// commands from users and from a graphical front end.
//
// The resource manager (resmgr) has a numbered key for each board. The link kit has the files from
// which the kernel and its modules are built. A board's element is its name, such as net0 or abc_0.

#include "board_files.hpp"
#include "boot_check.hpp"
#include "command_loop.hpp"
#include "diagnostics.hpp"
#include "loading.hpp"
#include "platform/root.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "terminal.hpp"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

// If errors are pending, prints those that were not shown yet, and makes the program fail.
static void report_pending_errors()
{
    // Ignore a reader that has closed the pipe, but report a full disk.
    if (std::fflush(stdout) != 0 ? errno != EPIPE : std::ferror(stdout))
        failed("can't write all of the output");
    if (!OpGotError)
        return;
    std::fflush(stdout);
    if (tclmode)
        Pstderr("{BOARDSET: %s}\n", ErrorMessage.c_str());
    else if (bequiet)
        Pstderr("%s\n", ErrorMessage.c_str());
    ClearError();
    close_log();
    std::fflush(nullptr);
    _exit(1);
}

// In Tcl mode, a program reads the replies: one list for each command. So turn off prompts, paging,
// additional output and most other options.
static void set_tcl_mode()
{
    aflag = cflag = candomore = hflag = iflag = moremode = qflag = fflag = 0;
    errorsarefatal = Dflag = cfgdebug = dangerousdetect = zflag = 0;
    nflag = bequiet = 1;
}

static void derive_settings()
{
    if (Dflag && !bequiet)
        notice("cfgdebug now %d", cfgdebug);
    if (fflag && !cflag)
        bequiet = 0;
    if (!isatty(STDIN_FILENO) || !isatty(STDOUT_FILENO))
        nflag = 1;
    if (tclmode)
        set_tcl_mode();
    else if (!zflag && !read_terminal_description())
        candomore = 0;
}

static int check_single_file()
{
    read1bcfg(single_file);
    if (bcfgfileindex == 0)
        return 1;
    Pstdout("boardset: no errors found in %s\n", single_file.c_str());
    ClearError(); // an error in another file, such as a missing Master file, doesn't count
    return 0;
}

int main(int argc, char** argv)
{
    std::atexit(close_log);
    std::atexit(report_pending_errors);
    PrimeErrorBuffer(1, "Initialization of boardset failed");
    read_options(argc, argv);
    derive_settings();

    cm_bustypes = getbustypes();
    if (cm_bustypes < 0)
        fatal("couldn't read CM_BUSTYPES");
    if (zflag) {
        ClearError();
        return CheckResmgrAndDevs(boot_check_argument);
    }
    if (fflag && !cflag)
        return check_single_file();
    if (fflag) {
        read1bcfg(single_file);
    } else if (!qflag) {
        LoadDirHierarchy(at("/etc/inst/nd/mdi"));
        LoadDirHierarchy(at("/etc/inst/nics/drivers"));
    }
    GetCommands();
    return 0;
}
