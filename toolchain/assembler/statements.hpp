// The statement reader: labels, assignments, directives, macro calls, instructions.
//
// Each function reads its part of a statement at input_line_pointer and moves the pointer past it.
// The last one called for a statement ends it with demand_empty_rest_of_line().
#pragma once

#include "symbols.hpp"

#include <array>
#include <string>

struct sb;

enum directive_flags : unsigned {
    may_be_odd = 1, // may start at an odd address in MRI mode
    ends_source = 2,
};

// A directive: its name without the dot, its handler, and the handler's argument.
struct pseudo_typeS {
    const char* poc_name;
    void (*poc_handler)(int);
    int poc_val;
    unsigned flags = 0;
};

extern char* input_line_pointer;
extern char* buffer_limit; // end of the lines in the buffer; points to a NUL
extern symbolS* line_label;
extern bool mri_pending_align; // the next statement without may_be_odd needs an even address

// Bytes that names can contain or begin with, and bytes that can end a statement.
enum { LEX_NAME = 1, LEX_BEGIN_NAME = 2, LEX_MAY_END = 4 };
extern std::array<unsigned char, 256> lex_type;
inline bool is_part_of_name(char c)
{
    return lex_type[static_cast<unsigned char>(c)] & LEX_NAME;
}
inline bool is_name_beginner(char c)
{
    return lex_type[static_cast<unsigned char>(c)] & LEX_BEGIN_NAME;
}
inline bool is_end_of_line(char c)
{
    return c == '\n' || c == ';';
}

void read_begin();
void read_a_source_file(const char* name);
void read_print_statistics(FILE* stream);

// Continues with the next buffer of the current input or, at its end, with the suspended input.
void read_next_buffer();

inline void skip_blank()
{
    if (*input_line_pointer == ' ')
        ++input_line_pointer;
}
std::string read_name();
bool skip_comma(); // also skips blanks around the comma; returns false if there is no comma
bool is_it_end_of_statement();
void demand_empty_rest_of_line();
void ignore_rest_of_line();
void s_ignore(int);

offsetT absolute_value(const expressionS& value); // 0 if VALUE is not a constant
offsetT get_absolute_expression();
segT get_known_segmented_expression(expressionS* result);

// Reads and decodes a string in quotes, which is never freed. After an error, returns nullptr and
// skips the statement.
char* demand_copy_string(int* length);
char* demand_copy_C_string(int* length); // reports an error if it contains a NUL

// Reads an assignment from its '=' on.
void equals(const char* name);
void pseudo_set(symbolS* symbol); // gives it the value of the next expression

// Appends the rest of the statement to LINE, and goes on to the next statement. Returns false if
// the input had already ended.
bool get_line_sb(sb& line);
