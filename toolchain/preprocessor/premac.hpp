// What the files of the preprocessor share: settings, messages, the stack of inputs, names that are
// replaced by text, and functions that read operands.
//
// Functions that read a part of a line take its index and return the index after it.
#pragma once

#include "macro.hpp"

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// Settings and state ------------------------------------------------------------------------------

extern bool alternate;         // alternate macro syntax
extern bool mri;               // MRI keywords and syntax
extern char comment_char;      // text after it is not changed
extern bool copysource;        // copy every input line to the output as a comment
extern bool print_line_number; // begin each copied line with the line numbers of all open inputs
extern bool stats;             // print allocation statistics at the end
extern bool unreasonable;      // no limit for the number of expansions
extern int radix;              // of numbers without a base
extern bool had_end;           // an END statement was read
extern FILE* outfile;
extern sb label; // of the current line

// Each message is a line on standard error. It begins with the position in each open input.
[[gnu::format(printf, 1, 2)]] void report_error(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void report_warning(const char* format, ...);
[[gnu::format(printf, 1, 2), noreturn]] void fatal(const char* format, ...);
[[noreturn]] void quit();

// The output --------------------------------------------------------------------------------------

void keep_output_for(const char* name);
void check_input(const char* name); // ends the run if NAME is also the output
bool replaces_text();               // whether the output file exists and has text
// Writes the output file, or removes it if COMPLETE is false. Returns whether it is complete.
bool finish_output(bool complete);

// Characters --------------------------------------------------------------------------------------

bool starts_name(char c); // a '.' only in MRI mode
bool continues_name(char c);
bool is_digit(char c);
int digit_value(char c); // in any base up to 16; 16 if it is no digit
bool is_white(char c);

inline char at(const sb& text, int index)
{
    return index < text.len ? text.ptr[index] : 0;
}

// Whether INDEX is at the end of the line or at the start of a comment.
bool at_end(const sb& line, int index);

// The name at INDEX, or nothing.
std::string_view name_at(const sb& line, int index);
// The name at INDEX with all parts that are joined by dots, or nothing.
std::string_view dotted_name_at(const sb& line, int index);

bool equal_without_case(std::string_view a, std::string_view b);

// Inputs ------------------------------------------------------------------------------------------

enum include_type { include_file, include_repeat, include_while, include_macro };

extern std::vector<std::string> include_path;

bool new_file(const char* name); // false if it cannot be opened
void include_buf(const char* name, sb&& text, include_type type, int index);
void include_pop();
void exit_expansion(); // leaves the innermost input and its conditionals, if it is an expansion
bool leave_include();  // if another file included the one being read, continues there
void leave_files();
bool in_expansion();
int include_next_index();
int linecount();
std::string input_place(); // the position that messages begin with; empty after the last input

// Appends the next logical line, without its end. Returns false if there is no more input.
bool get_line(sb& line);
void process_file();

// Names -------------------------------------------------------------------------------------------

struct hs {
    enum { hash_integer, hash_string } type = hash_integer;
    int value = 0;
    std::string text;
};

struct name_hash {
    using is_transparent = void;
    size_t operator()(std::string_view name) const { return std::hash<std::string_view>()(name); }
};

using hash_table = std::unordered_map<std::string, hs, name_hash, std::equal_to<>>;

extern hash_table assign_hash_table; // EQU, ASSIGN and REG: texts for names
extern hash_table vars;

// Redefining a name is an error unless AGAIN is set, but the name gets the new text anyway.
void hash_add_to_string_table(hash_table& table, std::string_view key, std::string_view text,
                              bool again);
void hash_add_to_int_table(hash_table& table, std::string_view key, int value);
const hs* hash_lookup(const hash_table& table, std::string_view key);

// Expressions -------------------------------------------------------------------------------------

struct exp_t {
    int value = 0;
    std::string_view add_symbol; // these point into the line
    std::string_view sub_symbol;

    bool is_absolute() const { return add_symbol.empty() && sub_symbol.empty(); }
};

int exp_parse(int index, sb& line, exp_t& result);
// Stores the value of an expression in VALUE. If the expression contains symbols, reports MESSAGE
// and stores the value without them.
int exp_get_abs(const char* message, int index, sb& line, int& value);
// Returns whether the expression before INDEX is the statement's last operand.
bool operands_end(int index, const sb& line);
// Reports an error if there is text after the last expression of a statement.
void check_end(int index, const sb& line);
void exp_string(const exp_t& expression, sb& out);

// Texts -------------------------------------------------------------------------------------------

// Appends the rest of LINE to OUT. Replaces variables, string functions, and names defined by EQU,
// ASSIGN or REG with their values.
void process_assigns(int index, sb& line, sb& out);
// Like process_assigns(), but also converts numbers to decimal, unless CHARACTERS is true.
void process_statement(int index, sb& line, sb& out, bool characters = false);
// Whether DIRECTIVE reads its operands character by character, like .irpc.
bool takes_characters(std::string_view directive);

bool starts_string(char c);
int getstring(int index, sb& line, sb& out);
// Reads a string or a word. EXPAND: evaluate '%' in the alternate syntax. WHOLE: a word goes up to
// the end of the line.
int get_any_string(int index, sb& line, sb& out, bool expand, bool whole);

// Writes the label, if there is one, and END.
void write_label(const char* end);

// Statements --------------------------------------------------------------------------------------

// Executes the statement at INDEX if it begins with a keyword. Returns false if the caller must
// still expand or copy the statement.
bool process_pseudo_op(int index, sb& line);
// Pushes the expansion of the statement at INDEX if it calls a macro. Returns whether it did.
bool macro_op(int index, sb& line);

bool condass_on(); // false while lines are skipped
int open_conditionals();
void report_open_conditionals();
void close_conditionals(int still_open);

// Handlers of keywords, by topic. If several keywords have the same handler, its second argument
// tells them apart: do_if gets EQ for IFEQ, and NE for IFNE.
enum comparison { EQ, NE, LT, LE, GT, GE };
void do_aif(sb& operands, int);
void do_aelse(sb& operands, int);
void do_aendi(sb& operands, int);
void do_if(sb& operands, int comparison); // compares with 0
void do_ifc(sb& operands, int negate);
bool istrue(sb& condition);

void do_arepeat(sb& operands, int);
void do_aendr(sb& operands, int);
void do_awhile(sb& operands, int);
void do_aendw(sb& operands, int);
void do_exitm(sb& operands, int);
void do_irp(sb& operands, int irpc);

void do_assign(sb& operands, int again);
void do_assigna(sb& operands, int);
void do_assignc(sb& operands, int);
void do_reg(sb& operands, int);
void do_radix(sb& operands, int);

enum string_kind { plain, counted, zero_terminated };
void do_data(sb& operands, int size); // 0: the operands begin with the size
void do_datab(sb& operands, int);
void do_sdata(sb& operands, int string_kind);
void do_sdatab(sb& operands, int);
void do_res(sb& operands, int string_kind);
void do_align(sb& operands, int);
