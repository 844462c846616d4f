// The first command loop: it evaluates `top-level', which in batch mode is all there is to do.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "console/phases.hpp"
#include "lisp/bindings.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "lisp/printer.hpp"

#include <string>
#include <unistd.h>

static Lisp_Object top_level;

static constinit struct {
    symbol_global top_level{"top-level"}, load{"load"}, command_error{"command-error"},
        external_debugging_output{"external-debugging-output"};
} symbols;

// (really-early-error-handler DATA)
// Report the error DATA that nothing could handle, with a backtrace, and end the program.
static Lisp_Object report_early_error(Lisp_Object condition)
{
    print_to_stderr("*** Error in Tessel initialization");
    print(condition, symbols.external_debugging_output);
    print_to_stderr("*** Backtrace\n");
    backtrace(symbols.external_debugging_output, t);
    print_to_stderr("*** Killing Tessel\n");
    return kill_quill(box_int(-1));
}

void really_early_error_handler(Lisp_Object condition) { report_early_error(condition); }

static std::string message_of(Lisp_Object condition)
{
    // The report must survive data that cannot be printed.
    bool threw;
    Lisp_Object text = call_with_every_error_caught(
        [&] { return error_message_string(condition); }, &threw);
    return threw ? "(an error whose data cannot be printed)" : as_string(text).data;
}

void print_error_in_batch_mode(Lisp_Object condition)
{
    if (noninteractive)
        print_to_stderr("%s\n", message_of(condition).c_str());
}

// A file of the current directory is meant before one of the load path.
static Lisp_Object file_to_load(Lisp_Object name)
{
    Lisp_Object here = expand_file_name(name);
    return os_access(as_string(here).data, R_OK) == 0 ? here : name;
}

void enter_first_command_loop(Lisp_Object load_file)
{
    if (load_file != nil)
        top_level = list_of_two(symbols.load, file_to_load(load_file));
    if (top_level == nil) {
        echo_message("\ntquill can only be run in -batch mode.");
        noninteractive = true;
        kill_quill(box_int(-1));
    }
    bool failed = false, thrown = false;
    Lisp_Object value = call_under_catch(
        symbols.top_level,
        [&] { return call_with_every_error_caught([] { return eval(top_level); }, &failed); },
        &thrown);
    if (failed)
        print_error_in_batch_mode(value);
    if (failed || thrown) // a batch run that was not finished has failed
        kill_quill(box_int(1));
    kill_quill(noninteractive ? t : box_int(-1));
    exit_with_fatal_message("kill-quill returned");
}

constinit primitive command_loop_primitives[] = {
    {"really-early-error-handler", report_early_error},
};

constinit forwarded_variable command_loop_variables[] = {
    // The form that is evaluated when the program has started.
    {"top-level", top_level},
};

void register_symbols_command_loop()
{
    define_symbol_globals(symbols);
    define_primitives(command_loop_primitives);
}

void register_variables_command_loop()
{
    top_level = nil;
    define_forwarded_variables(command_loop_variables);
}
