// File errors. Their data are the operation, usually the reason, and the file names.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "system/start_up_steps.hpp"
#include "text/case_tables.hpp"

#include <cerrno>
#include <cstring>
#include <string>

static constinit struct {
    symbol_global file_error{"file-error"}, file_already_exists{"file-already-exists"};
} symbols;

static Lisp_Object errno_text()
{
    std::string text = std::strerror(errno);
    if (text.size() > 1 && text[1] != '/') // "I/O error" keeps its capital
        text[0] = char(downcase_byte(current_buffer_record, (unsigned char)text[0]));
    return string_from_external_text(text.c_str());
}

void signal_file_error_errno(const char* message, Lisp_Object data)
{
    Lisp_Object reason = errno_text();
    signal_condition_noreturn(symbols.file_error,
                              cons(string_from_message_text(message), cons(reason, data)));
}

void signal_file_error_object(const char* message, Lisp_Object object)
{
    signal_condition_noreturn(symbols.file_error,
                              list_of_two(string_from_message_text(message), object));
}

void signal_file_error_detail(const char* message, const char* detail, Lisp_Object object)
{
    signal_condition_noreturn(
        symbols.file_error,
        list_of_three(string_from_message_text(message), string_from_message_text(detail), object));
}

void signal_file_error_detail2(const char* message, const char* detail, Lisp_Object first,
                               Lisp_Object second)
{
    signal_condition_noreturn(symbols.file_error,
                              list_of_four(string_from_message_text(message),
                                           string_from_message_text(detail), first, second));
}

void define_file_errors()
{
    define_symbol_globals(symbols);
    define_error_symbol(symbols.file_error, "File error", errors.io_error);
    define_error_symbol(symbols.file_already_exists, "File already exists", symbols.file_error);
}
