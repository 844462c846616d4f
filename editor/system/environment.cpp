// The environment and the paths that follow from it, set anew at every start.

#include "core/allocate.hpp"
#include "core/define.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "system/phases.hpp"

#include <cstring>
#include <unistd.h>

static Lisp_Object process_environment, exec_path;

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

Lisp_Object exec_path_list() { return exec_path; }

void call_process_init_paths()
{
    process_environment = nil;
    for (char** entry = environ; *entry; ++entry)
        process_environment = cons(string_from_external_text(*entry), process_environment);
    exec_path = path_list_from_env("PATH", nullptr);
}

constinit forwarded_variable environment_variables[] = {
    // The environment of subprocesses, a list of strings NAME=VALUE.
    {"process-environment", process_environment},
    // Directories that are searched for programs.
    {"exec-path", exec_path},
};

void register_variables_call_process()
{
    process_environment = exec_path = nil;
    define_forwarded_variables(environment_variables);
}
