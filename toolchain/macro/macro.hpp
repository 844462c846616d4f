// Macros: definitions, calls, and repetitions over values.
//
// The caller supplies the lines of a body, evaluates expressions, and reads the expansion as its
// next input. A returned `const char*` is an error message, or nullptr after success.
#pragma once

#include "byte_string.hpp"
#include "string_table.hpp"

#include <list>

struct formal_struct {
    sb name;
    sb def;    // used if the value is empty
    sb actual; // value in the present call
    int index; // position, or one of these:

    enum { size_qualifier = -1, argument_count = -2, local = -3 };
};

struct macro_struct {
    sb name; // in lower case
    sb sub;  // the body: lines separated by '\n'
    int formal_count = 0;
    std::list<formal_struct> formals;
};

extern bool macro_defined; // if false, no line can be a call
extern int macro_number;   // completed expansions

// Appends the next line, without its end, to LINE. Returns false at the end of input.
using macro_line_source = bool (*)(sb& line);

// Stores the value of the expression at INDEX of TEXT in VALUE, and returns the index after the
// expression. Reports MESSAGE if the expression is not a constant.
using macro_evaluator = int (*)(const char* message, int index, sb& text, int& value);

// Removes all macros and selects the syntax: normal, alternate or MRI.
void macro_init(bool alternate, bool mri, macro_evaluator expr);

// Reads up to the directive that TO names, such as ENDM, and appends the lines before it to BODY.
// If they contain the directive that FROM names, such as MACRO, an inner body begins there, which
// has its own end. Both names must be in capitals and without a dot. Returns false if the input
// ends first.
bool buffer_and_nest(const char* from, const char* to, sb& body, macro_line_source get_line);

// Defines a macro with the name LABEL and the parameters that begin at INDEX of LINE. If LABEL is
// empty, the name begins at INDEX, and the parameters follow it. GET_LINE supplies the body.
// Returns an error text, or nullptr after setting NAME to the macro's name.
const char* define_macro(int index, sb& line, const sb& label, macro_line_source get_line,
                         const char*& name);

// Whether LINE calls a macro. If so, OUT gets its expansion, and ERROR an error text or nullptr.
// A COMMENT_CHAR of 0 means that there is none.
bool check_macro(const char* line, sb& out, char comment_char, const char*& error);

// Expands an .irp or .irpc into OUT. Its operands begin at INDEX of LINE. GET_LINE supplies the
// body. Returns an error text or nullptr.
const char* expand_irp(bool irpc, int index, sb& line, sb& out, macro_line_source get_line,
                       char comment_char);

// NAME must be in lower case.
void delete_macro(const char* name);

// These two copy the text between the delimiters that begin at INDEX, and return the index after
// them.
int copy_quoted(int index, const sb& in, sb& out, bool alternate); // '!' escapes if ALTERNATE
int copy_bracketed(int index, const sb& in, sb& out);
// Copies text up to a separator that is not in quotes.
int copy_until(std::string_view separators, int index, const sb& in, sb& out);
void add_quoted(std::string_view text, sb& out); // adds quotes, and doubles inner ones
