// Splits each line into a label and a statement. Writes the statements that are neither keywords
// nor macro calls.
#include "premac.hpp"

#include <strings.h>

sb label;
bool had_end;

bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

bool is_white(char c)
{
    return c == ' ' || c == '\t';
}

bool starts_name(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$' ||
           (mri && c == '.');
}

bool continues_name(char c)
{
    return (c != '.' && starts_name(c)) || is_digit(c);
}

std::string_view name_at(const sb& line, int index)
{
    if (!starts_name(at(line, index)))
        return {};
    int end = index + 1;
    while (continues_name(at(line, end)))
        ++end;
    return line.text().substr(index, end - index);
}

std::string_view dotted_name_at(const sb& line, int index)
{
    int end = index + int(name_at(line, index).size());
    while (end > index && (continues_name(at(line, end)) ||
                           (at(line, end) == '.' && continues_name(at(line, end + 1)))))
        ++end;
    return line.text().substr(size_t(index), size_t(end - index));
}

bool equal_without_case(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

bool at_end(const sb& line, int index)
{
    return index >= line.len || line.ptr[index] == comment_char;
}

// EQU and ASSIGN give their label a new value, so don't replace the label by its old value.
static bool is_assignment(const sb& line, int index)
{
    bool dot = at(line, index) == '.';
    std::string_view keyword = name_at(line, index + dot);
    return (dot || alternate || mri) &&
           (equal_without_case(keyword, "EQU") || equal_without_case(keyword, "ASSIGN"));
}

// Stores the line's label in `label`, and returns the index of the statement.
static int grab_label(sb& line)
{
    sb written;
    int index = 0;
    if (starts_name(at(line, 0)))
        do
            sb_add_char(written, line.ptr[index++]);
        while (continues_name(at(line, index)) || at(line, index) == '.' ||
               at(line, index) == '\\' || at(line, index) == '&');
    if (written.len && at(line, index) == ':')
        ++index;
    index = sb_skip_white(index, line);

    sb_reset(label);
    if (is_assignment(line, index))
        sb_add_sb(label, written);
    else if (condass_on())
        process_assigns(0, written, label);
    return index;
}

void write_label(const char* end)
{
    if (label.len) {
        sb_print_at(outfile, 0, label);
        putc(':', outfile);
    }
    fputs(end, outfile);
}

static void process_line(sb& line)
{
    if (mri && (at(line, 0) == '*' || at(line, 0) == '!')) {
        sb_print_at(outfile, 0, line);
        putc('\n', outfile);
        return;
    }
    int index = grab_label(line);
    if (index == line.len) {
        if (condass_on())
            write_label("\n");
        return;
    }
    if (process_pseudo_op(index, line) || !condass_on() || macro_op(index, line))
        return;
    sb statement;
    bool has_characters = at(line, index) == '.' && takes_characters(name_at(line, index + 1));
    process_statement(index, line, statement, has_characters);
    // In `size = . - start', the name is not a label, but write_label() would add a colon.
    if (at(statement, 0) == '=') {
        sb_print_at(outfile, 0, label);
        putc('\t', outfile);
    } else {
        write_label("\t");
    }
    sb_print_at(outfile, 0, statement);
    putc('\n', outfile);
}

void process_file()
{
    had_end = false;
    for (sb line; !had_end && get_line(line); sb_reset(line))
        process_line(line);
    if (!had_end && !mri)
        report_warning("END missing from end of file.\n");
    leave_files();
}
