#include "verify_routine.hpp"

#include "programs.hpp"
#include "resmgr.hpp"
#include "root.hpp"

#include <cerrno>
#include <unistd.h>
#include <vector>

static std::vector<std::string> key_as_arguments(int key)
{
    std::vector<std::string> arguments;
    std::string name, value;
    for (int i = 0; !RMnextparam(key, i, name); ++i) {
        int status = RMgetvals(key, name, 0, value);
        if (status == needs_type)
            status = RMgetvals(key, name + ",s", 0, value);
        if (!status)
            arguments.push_back(name + '=' + value);
    }
    return arguments;
}

static int put_answer(int key, std::string line)
{
    while (!line.empty() && line.back() == '\n')
        line.pop_back();
    const size_t equals = line.find('=');
    if (equals == std::string::npos || equals + 1 == line.size())
        return 0;
    const std::string name = line.substr(0, equals);
    const int status = RMputvals_d(key, name, line.substr(equals + 1), ' ');
    return status == needs_type ? RMputvals_d(key, name + ",s", line.substr(equals + 1), '\1')
                                : status;
}

int run_verify_routine(const std::string& driver, int key)
{
    const std::string program = at("/etc/conf/verify.d/" + driver);
    if (access(at("/etc/conf/mod.d/" + driver).c_str(), F_OK))
        return ENOENT;
    if (access(program.c_str(), X_OK))
        return errno == ENOENT ? ENOSYS : EPERM;

    std::vector<std::string> words = key_as_arguments(key);
    words.insert(words.begin(), program);
    int problem = 0;
    const int status = run_program(words, [&](const char* line) {
        if (const int failure = put_answer(key, line))
            problem = failure;
    });
    // The exit status is not an error number: most programs return 1 if there is no board.
    return status ? EIO : problem;
}
