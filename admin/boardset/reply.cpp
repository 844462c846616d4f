#include "reply.hpp"

#include "diagnostics.hpp"
#include "settings.hpp"
#include "terminal.hpp"

#include <algorithm>
#include <cstdio>

static std::vector<column> MyList;
static std::string ListBuffer;
static int currentline;

void StartList(std::vector<column> columns)
{
    MyList = std::move(columns);
    ListBuffer.clear();
    currentline = 0;
    if (!hflag || tclmode)
        return;
    for (const column& heading : MyList)
        Pstdout("%-*s", heading.width, heading.name.c_str());
    Pstdout("\n");
    currentline = 1;
}

// A brace without its partner, or a backslash before one, would change the whole list.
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
    constexpr size_t room = 98214; // front ends read no longer lines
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
    std::string line;
    for (size_t i = 0; i < values.size(); ++i)
        line +=
            aflag ? (i ? "\t" : "") + values[i] : text("%-*s", MyList[i].width, values[i].c_str());
    Pstdout("%s\n", line.c_str());
    if (!candomore || !moremode)
        return;
    ++currentline;
    const int page = terminal_lines() - 1;
    if (page > 0 && currentline % page == 0)
        pause_for_more();
}

void AddToList(const std::vector<std::string>& values)
{
    if (values.size() != MyList.size())
        fatal("AddToList: numargs != ListCount!");
    if (OpGotError)
        return;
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
        Pstdout("{%s: %s}\n", "BOARDSET", message.c_str());
    } else if (tclmode && !ListBuffer.empty()) {
        Pstdout("NOERROR %s\n", ListBuffer.c_str());
    }
    ListBuffer.clear();
    std::fflush(stdout);
    currentline = 0;
    ClearError();
}
