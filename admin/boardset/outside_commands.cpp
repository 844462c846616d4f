#include "outside_commands.hpp"

#include "diagnostics.hpp"
#include "platform/privileges.hpp"
#include "platform/programs.hpp"
#include "platform/root.hpp"
#include "settings.hpp"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <system_error>

namespace fs = std::filesystem;

std::string shell_quoted(const std::string& word)
{
    static const char* const plain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
                                     "0123456789_-+=./:,@%";
    if (!word.empty() && word.find_first_not_of(plain) == std::string::npos)
        return word;
    std::string quoted = "'";
    for (char c : word)
        quoted += c == '\'' ? "'\\''" : std::string(1, c);
    return quoted + "'";
}

std::string command_line(const std::vector<std::string>& words)
{
    std::string line;
    for (const std::string& word : words)
        line += (line.empty() ? "" : " ") + shell_quoted(word);
    return line;
}

std::string kernel_command(const std::string& name, std::vector<std::string> words)
{
    const char* const folder = name == "modadmin"  ? "/sbin/"
                               : name == "netinfo" ? "/usr/sbin/"
                                                   : "/etc/conf/bin/";
    std::error_code problem;
    const std::string path = at(folder + name);
    const fs::path stand_in =
        fs::read_symlink("/proc/self/exe", problem).replace_filename("boardset-link-kit");
    if (fs::exists(path, problem) || !fs::exists(stand_in, problem))
        words.insert(words.begin(), path);
    else
        words.insert(words.begin(), {stand_in, name});
    return command_line(words);
}

int idcheck(const char* option, const std::string& module)
{
    constexpr int cannot_be_run = 126; // the shell's status; 127: not found
    const int status = runcommand(kernel_command("idcheck", {option, module}));
    return status == cannot_be_run || status == cannot_be_run + 1 ? -1 : status;
}

static void set_environment()
{
    setenv("IIROOT", system_root().c_str(), 1);
    setenv("IFS", " \t\n", 1);
    setenv("PATH", "/sbin:/usr/sbin:/usr/bin:/etc", 1);
    setenv("LD_LIBRARY_PATH", "", 1);
    setenv("LD_RUN_PATH", "", 1);
}

int runcommand(const std::string& command)
{
    cmdoutput.clear();
    if (!command.starts_with('/')) {
        notice("'%s' isn't not absolute pathname - returning", command.c_str());
        return -1;
    }
    set_environment();
    write_to_log("runcommand: '" + command + "'\n");
    std::fflush(nullptr);
    constexpr size_t room = 20480;
    bool is_full = false;
    const int result =
        run_program({"/bin/sh", "-c", "exec 2>&1; " + command}, [&](const char* line) {
            if (is_full)
                return;
            is_full = cmdoutput.size() + std::strlen(line) > room;
            if (is_full)
                notice("runcommand: not adding following text to cmdoutput: %s", line);
            else
                cmdoutput += line;
        });
    if (jflag)
        write_to_log("runcommand: cmd output:\n" + cmdoutput + "\n");
    write_to_log(text("runcommand: '%s' exit status=%d\n", command.c_str(), result));
    return result;
}

int docmd(const std::string& command)
{
    const int status = runcommand(command);
    if (status < 0)
        failed("problem executing command \"%s\"", command.c_str());
    else if (status > 0)
        failed("command \"%s\" failed with the following error: %s", command.c_str(),
               cmdoutput.c_str());
    return status;
}

bool update_configuration(const char* operation, const char* suffix)
{
    if (!docmd(kernel_command("idconfupdate", {"-f"})))
        return true;
    return refuse("%s: command idconfupdate failed%s", operation, suffix);
}

int ensureprivs()
{
    try {
        for (const privilege& needed : privileges)
            if (!holds(needed, privilege_set::work))
                return failed("Sorry, this command requires the '%s' priviledge", needed.name);
    } catch (const std::system_error& problem) {
        return failed("havepriv: %s", problem.what());
    }
    return 0;
}

static std::string names_in(privilege_set set)
{
    std::string names;
    for (const privilege& row : privileges)
        if (holds(row, set))
            names += row.name + std::string(" ");
    return names;
}

int printauths()
{
    try {
        Pstdout("max set:%s\nworking set:%s\n", names_in(privilege_set::max).c_str(),
                names_in(privilege_set::work).c_str());
    } catch (const std::system_error& problem) {
        return failed("printauths: %s", problem.what());
    }
    return 0;
}
