#include "programs.hpp"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

// The output goes to a file in memory. A pipe would stay open until every daemon that the
// program starts has ended.
int run_program(std::vector<std::string> words, const std::function<void(const char*)>& take_line)
{
    std::vector<char*> arguments;
    for (std::string& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);

    const int file = memfd_create("output", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    const pid_t child = file < 0 ? -1 : fork();
    if (child == 0) {
        // The new program must not read the front end's next commands from standard input.
        dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO);
        dup2(file, STDOUT_FILENO);
        execvp(arguments[0], arguments.data());
        _exit(127);
    }
    if (child < 0) {
        close(file);
        return -1;
    }
    int status = -1;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR)
        continue;

    // From now on, daemons that the program has started can't write to the file.
    fcntl(file, F_ADD_SEALS, F_SEAL_WRITE);
    FILE* output = fdopen(file, "r");
    std::rewind(output);
    char line[1024];
    while (std::fgets(line, sizeof line, output))
        take_line(line);
    std::fclose(output);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
