// The environment of subprocesses, and the directories that it names. Both are set whenever the editor starts.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "system/child.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"

#include <cstring>
#include <unistd.h>

static Lisp_Object process_environment, exec_path, exec_directory, data_directory, site_directory,
    doc_directory, prefix_directory, shell_file_name, configure_info_directory;

// ---- Variables

const char* environment_lookup(const char* name)
{
    size_t length = std::strlen(name);
    for (Lisp_Object tail = process_environment; is_cons(tail); tail = cdr_of(tail)) {
        if (!is_string(car_of(tail)))
            continue;
        const char* entry = as_string(car_of(tail)).data;
        if (std::strncmp(entry, name, length) == 0 && entry[length] == '=')
            return entry + length + 1;
    }
    return nullptr;
}

static Lisp_Object value_or_nil(const char* value)
{
    return value ? string_from_external_text(value) : nil;
}

// (getenv VAR &optional INTERACTIVEP)
// Return the value of the environment variable VAR, a string, or nil when it is not set.
// It is looked up in `process-environment'. Interactively, show the value.
static Lisp_Object getenv(Lisp_Object variable, Lisp_Object interactively)
{
    check_string(variable);
    Lisp_Object value = value_or_nil(environment_lookup(name_text(variable)));
    if (interactively != nil && value == nil)
        echo_message("%s not defined in environment", name_text(variable));
    else if (interactively != nil)
        echo_message("\"%s\"", name_text(value));
    return value;
}

std::vector<std::string> child_environment(const std::string& directory)
{
    std::string pwd = directory.empty() ? "" : "PWD=" + directory;
    while (pwd.size() > 5 && pwd.back() == '/')
        pwd.pop_back();
    std::vector<std::string> result;
    auto add = [&](const std::string& entry) {
        size_t name_size = entry.find('=') + 1; // the first entry for a name counts
        for (const std::string& earlier : result)
            if (name_size && earlier.compare(0, name_size, entry, 0, name_size) == 0)
                return;
        result.push_back(entry);
    };
    if (!pwd.empty() && std::getenv("PWD"))
        add(pwd);
    for (Lisp_Object tail = process_environment; is_cons(tail) && is_string(car_of(tail));
         tail = cdr_of(tail)) {
        std::string entry = name_text(car_of(tail));
        add(!pwd.empty() && entry.starts_with("PWD=") ? pwd : entry);
    }
    return result;
}

// ---- Directories

Lisp_Object exec_path_list()
{
    return exec_path;
}

static Lisp_Object as_directory(Lisp_Object name)
{
    return is_string(name) ? file_name_as_directory(name) : nil;
}

static Lisp_Object accessible_or_nil(Lisp_Object directory)
{
    if (directory == nil || os_access(name_text(directory_file_name(directory)), F_OK) == 0)
        return directory;
    return nil;
}

void call_process_init_paths()
{
    process_environment = nil;
    for (char** entry = environ; *entry; ++entry)
        process_environment = cons(string_from_external_text(*entry), process_environment);

    auto directory_from = [](const char* variable) {
        return as_directory(value_or_nil(environment_lookup(variable)));
    };
    data_directory = accessible_or_nil(directory_from("QUILLDATA"));
    site_directory = accessible_or_nil(directory_from("QUILLSITE"));
    doc_directory = directory_from("QUILLDOC");
    Lisp_Object own_programs = path_list_from_env("QUILLPATH", nullptr);
    exec_directory = accessible_or_nil(as_directory(car(own_programs)));
    exec_path = nconc_two(path_list_from_env("PATH", nullptr), own_programs);
    prefix_directory = string_from_zstring("/usr/local");
    const char* shell = environment_lookup("SHELL");
    shell_file_name = string_from_external_text(shell ? shell : "/bin/sh");
}

constinit primitive environment_primitives[] = {
    {"getenv", getenv, required(1), interactive("sGet environment variable: \np")},
};

constinit forwarded_variable environment_variables[] = {
    // The environment of subprocesses, a list of strings NAME=VALUE.
    // If a name occurs several times, the first one counts.
    {"process-environment", process_environment},
    // Directories that are searched for programs.
    // The element nil stands for the default directory.
    {"exec-path", exec_path},
    // The directory of the editor's own helper programs, or nil.
    {"exec-directory", exec_directory},
    // The directory of the data files that come with the editor, or nil.
    {"data-directory", data_directory},
    // The directory of the Lisp files for this site, or nil.
    {"site-directory", site_directory},
    // The directory of the file with the documentation of built-in functions and variables, or nil.
    {"doc-directory", doc_directory},
    // The directory below which the system's local programs are installed.
    {"prefix-directory", prefix_directory},
    // *The shell that runs commands given as text.
    {"shell-file-name", shell_file_name},
    // The editor neither sets nor uses this.
    {"configure-info-directory", configure_info_directory},
};

void define_environment_primitives()
{
    define_primitives(environment_primitives);
}

void register_variables_call_process()
{
    for (forwarded_variable& row : environment_variables)
        *static_cast<Lisp_Object*>(row.record.target) = nil;
    define_forwarded_variables(environment_variables);
}
