// Defines macros, recognises and expands their calls, and expands repetitions over values.
//
// It works on text alone. The caller supplies the lines of a body and the value of an expression,
// and reads the expanded text as further input. Errors come back as texts, nullptr is success.
#pragma once

#include "byte_string.hpp"
#include "string_table.hpp"

#include <list>

struct formal_struct {
    sb name;
    sb def;    // stands in for an empty value
    sb actual; // value in the present call
    int index; // position of a named formal, or one of these:

    enum { size_qualifier = -1, argument_count = -2, local = -3 };
};

struct macro_struct {
    sb name; // in lower case
    sb sub;  // the body: lines separated by '\n'
    int formal_count = 0;
    std::list<formal_struct> formals;
};

extern bool macro_defined; // until then no line needs to be checked
extern int macro_number;   // completed expansions

// Appends the next line, without its end, to LINE. Returns false at the end of input.
using macro_line_source = bool (*)(sb& line);

// Evaluates the expression at INDEX of TEXT, reports MESSAGE unless it is a constant, and returns
// the index behind it.
using macro_evaluator = int (*)(const char* message, int index, sb& text, int& value);

// Start with no macros. The modes are the alternate and the MRI syntax.
void macro_init(bool alternate, bool mri, macro_evaluator expr);

// Append lines to BODY up to the directive TO that closes the level which FROM opened; that line
// is left out. Directive names are in capitals and without a dot. Returns false at end of input.
bool buffer_and_nest(const char* from, const char* to, sb& body, macro_line_source get_line);

// Define the macro whose operands begin at INDEX of LINE, and whose name is LABEL unless that is
// empty. The body follows from GET_LINE. On success NAME is the macro's name.
const char* define_macro(int index, sb& line, const sb& label, macro_line_source get_line,
                         const char*& name);

// Whether LINE calls a macro. If so, OUT is its expansion and ERROR what went wrong, or nullptr.
// A COMMENT_CHAR of 0 means that there is none.
bool check_macro(const char* line, sb& out, char comment_char, const char*& error);

// Collect the body of an .irp or .irpc with the operands at INDEX of LINE and expand it into OUT.
const char* expand_irp(bool irpc, int index, sb& line, sb& out, macro_line_source get_line,
                       char comment_char);

// Macros are stored in lower case; another spelling finds none.
void delete_macro(const char* name);

// Pieces of string syntax. The first two copy what stands in the delimiters that begin at INDEX
// and return the index behind them.
int copy_quoted(int index, const sb& in, sb& out, bool alternate); // '!' escapes if ALTERNATE
int copy_bracketed(int index, const sb& in, sb& out);
int copy_until(std::string_view separators, int index, const sb& in, sb& out); // quoted parts whole
void add_quoted(std::string_view text, sb& out); // in double quotes, those inside doubled
