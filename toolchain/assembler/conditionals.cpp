#include "conditionals.hpp"

#include "input_stack.hpp"
#include "listing.hpp"
#include "options.hpp"
#include "statements.hpp"

#include <string>
#include <strings.h>
#include <vector>

namespace {

struct file_line {
    const char* file;
    unsigned line;
};

struct conditional_frame {
    file_line if_file_line;
    file_line else_file_line = {};
    bool else_seen = false;
    bool ignoring;
    bool dead_tree; // its .if is in skipped statements, so .else changes nothing
    int macro_nest; // depth of macro expansions at its .if
};

} // namespace

static std::vector<conditional_frame> frames; // the innermost is the last

static bool is_ignoring()
{
    return !frames.empty() && frames.back().ignoring;
}

static file_line where()
{
    file_line here;
    koda_where(&here.file, &here.line);
    return here;
}

static void open_frame(bool condition)
{
    bool dead_tree = is_ignoring();
    frames.push_back({.if_file_line = where(),
                      .ignoring = dead_tree || !condition,
                      .dead_tree = dead_tree,
                      .macro_nest = macro_nest});
    if ((listing & LISTING_NOCOND) && !condition && !dead_tree)
        listing_list(2);
}

static bool skipped()
{
    if (!is_ignoring())
        return false;
    open_frame(false); // the .endif of this .if will close it
    s_ignore(0);
    return true;
}

static void end_statement()
{
    if (flag_mri)
        s_ignore(0); // the rest of the line is a comment
    else
        demand_empty_rest_of_line();
}

void s_if(int comparison)
{
    if (skipped())
        return;
    skip_blank();
    expressionS operand;
    expression(&operand);
    if (operand.X_op != O_constant)
        koda_bad("non-constant expression in \".if\" statement");
    offsetT value = operand.X_add_number;
    const bool conditions[] = {value == 0, value != 0, value < 0,
                               value <= 0, value >= 0, value > 0};
    open_frame(conditions[comparison]);
    demand_empty_rest_of_line();
}

void s_ifdef(int negate)
{
    if (skipped())
        return;
    skip_blank();
    if (!is_name_beginner(*input_line_pointer)) {
        koda_bad("invalid identifier for \".ifdef\"");
        s_ignore(0);
        return;
    }
    char* name = input_line_pointer;
    char c = get_symbol_end();
    bool exists = symbol_find(name);
    *input_line_pointer = c;
    open_frame(exists != bool(negate));
    demand_empty_rest_of_line();
}

// Reads a string in single quotes, and returns it with the quotes. If there is no quote, reads the
// text up to TERMINATOR, and returns it without trailing blanks.
static std::string get_mri_string(char terminator)
{
    std::string text;
    skip_blank();
    char*& p = input_line_pointer;
    if (*p == '\'') {
        text = *p++;
        while (!is_end_of_line(*p)) {
            text += *p++;
            if (text.back() != '\'')
                continue;
            if (*p != '\'')
                break;
            ++p;
        }
        skip_blank();
        return text;
    }
    while (*p != terminator && !is_end_of_line(*p))
        text += *p++;
    text.erase(text.find_last_not_of(" \t") + 1);
    return text;
}

void s_ifc(int negate)
{
    if (skipped())
        return;
    std::string first = get_mri_string(',');
    if (*input_line_pointer == ',')
        ++input_line_pointer;
    else
        koda_bad("bad format for ifc or ifnc");
    std::string second = get_mri_string(';');
    open_frame((first == second) != bool(negate));
}

void s_ifeqs(int negate)
{
    if (skipped())
        return;
    int length;
    const char* first = demand_copy_C_string(&length);
    if (!first)
        return;
    skip_blank();
    if (*input_line_pointer != ',') {
        koda_bad(".ifeqs syntax error");
        s_ignore(0);
        return;
    }
    ++input_line_pointer;
    if (const char* second = demand_copy_C_string(&length)) {
        open_frame((strcmp(first, second) == 0) != bool(negate));
        demand_empty_rest_of_line();
    }
}

void s_else(int)
{
    if (frames.empty()) {
        koda_bad(".else without matching .if - ignored");
    } else if (conditional_frame& frame = frames.back(); frame.else_seen) {
        koda_bad("duplicate \"else\" - ignored");
        koda_bad_where(frame.else_file_line.file, frame.else_file_line.line,
                       "here is the previous \"else\"");
        koda_bad_where(frame.if_file_line.file, frame.if_file_line.line,
                       "here is the previous \"if\"");
    } else {
        frame.else_file_line = where();
        frame.else_seen = true;
        if (!frame.dead_tree) {
            frame.ignoring = !frame.ignoring;
            if (listing & LISTING_NOCOND)
                listing_list(frame.ignoring ? 2 : 1);
        }
    }
    end_statement();
}

void s_endif(int)
{
    if (frames.empty()) {
        koda_bad("\".endif\" without \".if\"");
    } else {
        const conditional_frame& frame = frames.back();
        if ((listing & LISTING_NOCOND) && frame.ignoring && !frame.dead_tree)
            listing_list(1);
        frames.pop_back();
    }
    end_statement();
}

bool ignore_input()
{
    if (!is_ignoring())
        return false;
    if (*input_line_pointer != '.')
        return true;
    // Compare only the beginnings, so that an unknown directive such as .ifx is reported. If it
    // were skipped, its .endif would close an outer conditional without any message.
    for (std::string_view name : {"if", "else", "endif", "endc"})
        if (strncasecmp(input_line_pointer + 1, name.data(), name.size()) == 0)
            return false;
    return true;
}

void cond_finish_check(int nest)
{
    if (frames.empty() || frames.back().macro_nest < nest)
        return;
    const conditional_frame& frame = frames.back();
    koda_bad("end of %s inside conditional", nest < 0 ? "file" : "macro");
    koda_bad_where(frame.if_file_line.file, frame.if_file_line.line,
                   "here is the start of the unterminated conditional");
    if (frame.else_seen)
        koda_bad_where(frame.else_file_line.file, frame.else_file_line.line,
                       "here is the \"else\" of the unterminated conditional");
}

void cond_exit_macro(int nest)
{
    while (!frames.empty() && frames.back().macro_nest >= nest)
        frames.pop_back();
}
