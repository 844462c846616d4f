// hollin COMMAND [ARGUMENT...]: replaces this process with the command, which leads its own process
// group and has only the descriptors 0, 1 and 2.

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <unistd.h>

int main(int argc, char** argv)
{
    if (argc < 2) {
        std::fprintf(stderr, "Usage:  %s command [ arg ... ]\n", argv[0]);
        return 1;
    }
    close_range(3, ~0U, 0);
    setpgid(0, 0);
    execvp(argv[1], argv + 1);
    std::fprintf(stderr, "%s: %s not executed.  %s\n", argv[0], argv[1], std::strerror(errno));
    return 1;
}
