// Lisp code can replace operations, like reading, for files with certain names.
// `find-file-name-handler' finds the function to call instead.

#include "core/lists.hpp"
#include "core/quit.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/search.hpp"

static Lisp_Object file_name_handler_alist, inhibit_handlers, inhibit_operation;

// (find-file-name-handler FILENAME &optional OPERATION)
// Return the function that handles OPERATION for files like FILENAME, or nil.
Lisp_Object find_file_name_handler(Lisp_Object name, Lisp_Object operation)
{
    check_string(name);
    Lisp_Object inhibited = operation == inhibit_operation ? inhibit_handlers : nil;
    Lisp_Object tail = file_name_handler_alist;
    if (tail == nil)
        return nil;
    gc_protect guard(name, inhibited, tail);
    for (; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object entry = car_of(tail);
        if (is_cons(entry) && is_string(car_of(entry)) &&
            regexp_match_lisp_string(car_of(entry), name) >= 0 &&
            memq(cdr_of(entry), inhibited) == nil)
            return cdr_of(entry);
        quit_check();
    }
    return nil;
}

constinit primitive handler_primitives[] = {
    {"find-file-name-handler", find_file_name_handler, required(1)},
};

constinit forwarded_variable handler_variables[] = {
    // Functions that handle operations on certain files: ((REGEXP . HANDLER) ...).
    // If REGEXP matches the name of the file, HANDLER is called with the name of the
    // operation and its arguments. To run the operation as usual, HANDLER can bind
    // `inhibit-file-name-handlers' and `inhibit-file-name-operation'.
    {"file-name-handler-alist", file_name_handler_alist},
    // Handlers in `file-name-handler-alist' that must not be called.
    // This applies only to the operation in `inhibit-file-name-operation'.
    {"inhibit-file-name-handlers", inhibit_handlers},
    // The operation to which `inhibit-file-name-handlers' applies.
    {"inhibit-file-name-operation", inhibit_operation},
};

void define_file_name_handler_primitives()
{
    define_primitives(handler_primitives);
}

void define_file_name_handler_variables()
{
    file_name_handler_alist = inhibit_handlers = inhibit_operation = nil;
    define_forwarded_variables(handler_variables);
}
