// The main function: sorts the command line, runs the start-up steps of the program's table, and enters the
// command loop.

#include "core/start_up.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/command_line.hpp"
#include "core/errors.hpp"
#include "core/heap.hpp"
#include "core/memory_warning.hpp"
#include "core/pure_space.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/catch.hpp"
#include "lisp/loader.hpp"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <string>
#include <vector>

int initialized;
bool noninteractive;

// 0 at first. `run-quill-from-tquill' stores the number of words on the new command line here, and
// restarts the program. After the restart, and in a dumped program, this is -1.
static int restart_argc;
static char** restart_argv;

static command_line current_line;
static Lisp_Object command_line_args, system_type, system_configuration;
static bool suppress_early_backtrace;
static int quill_priority;

// ---- The command line for Lisp

void set_command_line_args()
{
    Lisp_Object arguments = nil;
    for (int i = current_line.argc - 1; i > current_line.consumed; --i)
        arguments = cons(string_from_external_text(current_line.argv[i]), arguments);
    command_line_args = cons(string_from_external_text(current_line.argv[0]), arguments);
}

void set_invocation_names()
{
    Lisp_Object name = car_of(command_line_args), found = nil;
    gc_protect guard(name, found);
    if (file_name_directory(name) == nil)
        search_path_for_file(exec_path_list(), name, "", &found, 1);
    else
        found = expand_file_name(name);
    if (found != nil)
        name = found;
    Lisp_Object directory = file_name_directory(name);
    remember_invocation(file_name_nondirectory(name), directory);
}

Lisp_Object path_list_from_env(const char* name, const char* default_text)
{
    const char* value = name ? environment_lookup(name) : nullptr;
    if (!value)
        value = default_text;
    if (!value)
        return nil;
    std::string text(value);
    Lisp_Object result = nil;
    for (size_t end = text.size();;) {
        size_t colon = end == 0 ? text.npos : text.rfind(':', end - 1);
        size_t start = colon == text.npos ? 0 : colon + 1;
        result = cons(
            start == end ? nil : string_from_external_bytes(text.data() + start, int(end - start)),
            result);
        if (colon == text.npos)
            return result;
        end = colon;
    }
}

// ---- The main function

static void run_steps(std::span<const start_up_step> steps)
{
    for (start_up_step step : steps)
        step();
}

[[noreturn]] static void run_main_body(const start_up_table& table, int argc, char** argv)
{
    noninteractive = false;
    sort_command_line_args(argc, argv);
    std::clearerr(stdin);
    current_line = handle_early_options(argc, argv, table.supports_displays);

    run_steps(table.first);
    if (!initialized) // else `dump-quill' has done so
        set_memory_limit_warning(nullptr, memory_warning_text);
    run_steps(initialized ? table.dumped : table.undumped);
    run_steps(table.last);

    // The undumped program has no Lisp code that reads the command line, so "-l FILE" is handled here.
    Lisp_Object load_file = nil;
    int next = current_line.consumed + 1;
    if (!initialized && next + 1 < current_line.argc &&
        std::strcmp(current_line.argv[next], "-l") == 0)
        load_file = string_from_external_text(current_line.argv[next + 1]);
    initialized = 1;
    enter_first_command_loop(load_file);
}

// Thrown to leave the first run and start another one with the same Lisp world.
struct restart {};

// Opens /dev/null for each closed standard descriptor. Otherwise the next opened file would get its number, and
// printed output could go into that file. Standard input is opened only for writing, and the others only for
// reading, so that reading and printing still fail.
static void fill_standard_descriptors()
{
    for (int descriptor = 0; descriptor <= 2; ++descriptor)
        if (fcntl(descriptor, F_GETFD) == -1 && errno == EBADF)
            // The lower numbers are in use, so the file gets the number DESCRIPTOR.
            open("/dev/null", descriptor == 0 ? O_WRONLY : O_RDONLY);
}

void run_editor(const start_up_table& table, int argc, char** argv)
{
    fill_standard_descriptors();
    suppress_early_backtrace = false;
    if (!initialized) {
        restart_argc = 0;
        try {
            run_main_body(table, argc, argv);
        } catch (const restart&) {
            argc = restart_argc;
            argv = restart_argv;
        }
    }
    restart_argc = -1;
    run_main_body(table, argc, argv);
}

bool is_undumped()
{
    return restart_argc >= 0;
}

// (running-tquill-p)
// Return t in the undumped program, until `run-quill-from-tquill' restarts it.
static Lisp_Object running_tquill_p()
{
    return box_bool(is_undumped());
}

// (run-quill-from-tquill &rest ARGS)
// Restart with ARGS as the command line, keeping the current Lisp world.
static Lisp_Object run_quill_from_tquill(int count, Lisp_Object* args)
{
    lisp_assert(!gc_in_progress);
    if (!is_undumped())
        signal_error_formatted("I've lost my tquill-hood.");
    restart_argv = static_cast<char**>(checked_malloc_zeroed(size_t(count + 2) * sizeof(char*)));
    restart_argv[0] = checked_strdup(as_string(car_of(command_line_args)).data);
    for (int i = 0; i < count; ++i) {
        check_string(args[i]);
        restart_argv[i + 1] = checked_strdup(as_string(args[i]).data);
    }
    catch_chain = nullptr;
    unwind_to_depth(0);
    purify_flag = false;
    restart_argc = count + 1;
    print_pure_space_report(true, false);
    throw restart{};
}

// (noninteractive)
// Return t in batch mode.
static Lisp_Object noninteractive_p()
{
    return box_bool(noninteractive);
}

constinit primitive start_up_primitives[] = {
    {"running-tquill-p", running_tquill_p},
    {"run-quill-from-tquill", run_quill_from_tquill},
    {"noninteractive", noninteractive_p},
};

constinit forwarded_variable start_up_variables[] = {
    // Non-nil after an error during start-up that needs no backtrace.
    // The editor sets this variable, but does not use it.
    {"suppress-early-error-handler-backtrace", suppress_early_backtrace},
    // The program's name and the words of the command line.
    // Options handled before Lisp starts (-t, -nw and -batch) are left out.
    {"command-line-args", command_line_args},
    // The type of the operating system.
    {"system-type", system_type},
    // The name of a type of machine and system.
    // It is always "i486-unknown-orbel3.2v5.0", whatever the editor runs on.
    {"system-configuration", system_configuration},
    // Non-nil in batch mode.
    {"noninteractive", noninteractive},
    // The scheduling priority of the program.
    // This variable has no effect.
    {"quill-priority", quill_priority},
};

void register_symbols_quill()
{
    define_primitives(start_up_primitives);
    define_exit_primitives();
    define_dump_primitives();
}

void register_variables_quill()
{
    command_line_args = nil;
    system_type = intern_zstring("Orbel 3.2v5");
    system_configuration = purecopy(string_from_zstring("i486-unknown-orbel3.2v5.0"));
    define_forwarded_variables(start_up_variables);
    define_exit_variables();
}
