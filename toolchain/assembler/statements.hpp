// The statement reader: labels, assignments, directives, macro calls, instructions.
//
// Whoever handles a part of a statement reads from input_line_pointer and leaves it behind what
// was used; the last one ends the statement with demand_empty_rest_of_line.
#pragma once

#include "symbols.hpp"

#include <array>
#include <string>

struct sb;

enum directive_flags : unsigned {
    stays_odd = 1, // behind an odd number of bytes, it starts at an odd address in MRI mode, too
    ends_source = 2,
};

// A directive: its name without the dot, and what it is called with.
struct pseudo_typeS {
    const char* poc_name;
    void (*poc_handler)(int);
    int poc_val;
    unsigned flags = 0;
};

extern char* input_line_pointer;
extern char* buffer_limit;     // end of the whole lines that are there; holds a NUL
extern symbolS* line_label;    // the label on this line
extern bool mri_pending_align; // the next statement has to start at an even address

// Which bytes names are made of, and which ones tell where a statement ends.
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

// Go on with the next buffer: what was pushed, or what an expansion interrupted.
void read_next_buffer();

inline void skip_blank()
{
    if (*input_line_pointer == ' ')
        ++input_line_pointer;
}
std::string read_name();
bool skip_comma(); // passes a comma and the blanks around it, if there is one
bool is_it_end_of_statement();
void demand_empty_rest_of_line();
void ignore_rest_of_line();
void s_ignore(int);

offsetT absolute_value(const expressionS& value); // 0 after a complaint
offsetT get_absolute_expression();
segT get_known_segmented_expression(expressionS* result);

// A string in quotes, decoded; it lives for the whole run. nullptr after a complaint, which ends
// the statement.
char* demand_copy_string(int* length);
char* demand_copy_C_string(int* length); // without a NUL inside

// An assignment, from its '=' on.
void equals(const char* name);
void pseudo_set(symbolS* symbol); // gives it the value of the next expression

// Appends a line to a body that is being collected. Returns false at the end of the input.
bool get_line_sb(sb& line);
