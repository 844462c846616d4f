// keepwatch lists the files that processes hold open.

#include "devices.hpp"
#include "guarded_calls.hpp"
#include "listing.hpp"
#include "messages.hpp"
#include "mounts.hpp"
#include "options.hpp"
#include "scan.hpp"
#include "selection.hpp"
#include "settings.hpp"
#include "standard_streams.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <unistd.h>

static void store_name_and_ids(const char* invocation)
{
    const char* slash = std::strrchr(invocation, '/');
    Pn = slash ? slash + 1 : invocation;
    Mypid = getpid();
    Mygid = getgid();
    Setgid = getegid() != getgid();
    Myuid = getuid();
    Setuidroot = getuid() != 0 && geteuid() == 0;
}

static void print_pass()
{
    std::vector<lproc*> sorted;
    with_memory([&] { sorted.reserve(Lproc.size()); }, "WARNING -- no space for %d sort pointers\n",
                static_cast<int>(Lproc.size()));
    for (lproc& process : Lproc)
        sorted.push_back(&process);
    std::sort(sorted.begin(), sorted.end(),
              [](const lproc* a, const lproc* b) { return a->process_id < b->process_id; });
    for (lproc* process : sorted) {
        Lp = process;
        print_proc();
    }
}

// Ends the program if the output has failed: the disk is full, or the reader has ended.
static void check_listing()
{
    if (std::fflush(stdout) == 0 && !std::ferror(stdout))
        return;
    complain("can't write the listing: %s\n", std::strerror(errno));
    Exit(1);
}

static void end_pass()
{
    std::puts(Ffield ? "m" : "=======");
    check_listing();
    childx();
    sleep(RptTm);
    Hdr = 0;
    check_passwd = true;
}

int main(int argc, char** argv)
{
    occupy_closed_streams();
    store_name_and_ids(argc > 0 ? argv[0] : "keepwatch");
    const int first_name = read_options(argc, argv);
    if (!Selinet && !readmnt())
        Exit(1);
    if (first_name < argc && !ck_file_arg(first_name, argc, argv))
        usage(1, false, false);
    initialize();
    if (DCstate != cache_ignore)
        readdev(false);
    check_passwd = RptTm;

    for (;;) {
        gather_proc_info();
        print_pass();
        if (!RptTm)
            break;
        end_pass();
    }
    check_listing();
    Exit(all_names_found() ? 0 : 1);
}
