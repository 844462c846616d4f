#include "reply.hpp"

#include "diagnostics.hpp"
#include "settings.hpp"
#include "terminal.hpp"
#include "values.hpp"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <unistd.h>

static std::vector<column> MyList;
static std::string ListBuffer;
static int currentline;

static std::string padded(const std::vector<std::string>& values)
{
    std::string line;
    for (size_t i = 0; i < values.size(); ++i) {
        const auto width = static_cast<size_t>(MyList[i].width);
        line += values[i];
        if (values[i].size() < width)
            line.append(width - values[i].size(), ' ');
        else if (i + 1 < values.size())
            line += ' ';
    }
    return line;
}

void StartList(std::vector<column> columns)
{
    MyList = std::move(columns);
    ListBuffer.clear();
    currentline = 0;
    if (!hflag || tclmode)
        return;
    std::vector<std::string> names;
    for (const column& heading : MyList)
        names.push_back(heading.name);
    Pstdout("%s\n", padded(names).c_str());
    currentline = 1;
}

// Returns VALUE in a form that can stand between braces in a list. If its braces are unbalanced, or
// if a backslash comes before a brace, blanks replace all its braces and backslashes.
static std::string as_list_element(std::string value)
{
    int depth = 0;
    bool is_whole = !value.ends_with('\\') && value.find("\\{") == std::string::npos &&
                    value.find("\\}") == std::string::npos;
    for (char c : value) {
        depth += c == '{' ? 1 : c == '}' ? -1 : 0;
        is_whole = is_whole && depth >= 0;
    }
    if (!is_whole || depth)
        std::replace_if(
            value.begin(), value.end(), [](char c) { return c == '{' || c == '}' || c == '\\'; },
            ' ');
    return value;
}

static void add_tcl_row(const std::vector<std::string>& values)
{
    constexpr size_t room = 98214; // front ends can't read longer lines
    if (ListBuffer.size() + 2 >= room)
        return;
    ListBuffer += " {";
    for (size_t i = 0; i < values.size(); ++i) {
        const std::string element =
            " {" + MyList[i].name + " {" + as_list_element(values[i]) + "}} ";
        if (ListBuffer.size() + element.size() < room)
            ListBuffer += element;
    }
    ListBuffer += "} ";
}

static void print_row(const std::vector<std::string>& values)
{
    Pstdout("%s\n", (aflag ? join(values, "\t") : padded(values)).c_str());
    if (!candomore || !moremode || !isatty(STDOUT_FILENO))
        return;
    ++currentline;
    const int page = terminal_lines() - 1;
    if (page > 0 && currentline % page == 0)
        pause_for_more();
}

void AddToList(std::vector<std::string> values)
{
    if (values.size() != MyList.size())
        fatal("AddToList: numargs != ListCount!");
    if (OpGotError)
        return;
    // A value can contain zero bytes: cut it at the first one.
    for (std::string& value : values) {
        value.resize(std::strlen(value.c_str()));
        // A row must stay one line.
        std::replace_if(
            value.begin(), value.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
    }
    if (tclmode)
        add_tcl_row(values);
    else
        print_row(values);
}

bool add_empty_list()
{
    if (tclmode)
        ListBuffer += "{ }";
    return tclmode;
}

void EndList()
{
    if (tclmode && OpGotError) {
        std::string message = ErrorMessage;
        std::replace_if(
            message.begin(), message.end(),
            [](char c) { return std::string("\"[]{}\r\n").find(c) != std::string::npos; }, ' ');
        if (message.ends_with('\\')) // it would escape the brace
            message.back() = ' ';
        Pstdout("{BOARDSET: %s}\n", message.c_str());
    } else if (tclmode && !ListBuffer.empty()) {
        Pstdout("NOERROR %s\n", ListBuffer.c_str());
    }
    ListBuffer.clear();
    std::fflush(stdout);
    currentline = 0;
    ClearError();
}
