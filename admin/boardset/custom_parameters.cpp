#include "custom_parameters.hpp"

#include "diagnostics.hpp"
#include "isa_resources.hpp"
#include "queries.hpp"
#include "reply.hpp"
#include "values.hpp"

#include <algorithm>

using namespace slot;

static constexpr int most_parameters = 9, scope_line = 9;

int showcustomnum(int index)
{
    const std::string text = StringListPrint(index, CUSTOM_NUM);
    if (text.empty())
        return 0;
    const auto count = leading_number(text);
    if (!count || *count < 0 || *count > most_parameters)
        return failed("CUSTOM_NUM must be between 0 and %d", most_parameters);
    for (int x = 1; x <= *count; ++x) {
        if (!bcfgfiles[index].values[CUSTOM + x - 1].empty())
            continue;
        notice("CUSTOM[%d] not defined but CUSTOM_NUM is %d; stopping search", x, *count);
        return x - 1;
    }
    return *count;
}

std::string custom_name(const char* operation, int index, int x, int count)
{
    const std::string value = StringListPrint(index, CUSTOM + x - 1);
    const size_t blank = value.find(' ');
    if (value.empty())
        failed("couldn't find CUSTOM[%d] out of %d CUSTOM parameters", x, count);
    else if (blank == std::string::npos)
        failed("%s: couldn't find space in CUSTOM[%d] out of %d:%s", operation, x, count,
               value.c_str());
    else
        return value.substr(0, blank);
    return "";
}

std::optional<word_list> custom_names(int index)
{
    const int count = showcustomnum(index);
    if (count < 0)
        return {};
    word_list names;
    for (int x = 1; x <= count; ++x)
        names.push_back(StringListWordX(index, CUSTOM + x - 1, 1).value_or(""));
    return names;
}

bool check_names(const char* command, const word_list& settings, int index)
{
    const auto custom = custom_names(index);
    if (!custom)
        return false;
    word_list known;
    for (const isa_resource& resource : isa_resources)
        known.insert(known.end(), {resource.argument, resource.old_argument});
    for (const std::string& name : *custom)
        known.insert(known.end(), {name, name + "_"});
    for (const std::string& setting : settings) {
        const size_t end = setting.find('=');
        if (end == std::string::npos ||
            std::find(known.begin(), known.end(), setting.substr(0, end)) == known.end())
            return refuse("%s: unknown argument '%s'", command, setting.c_str());
    }
    return true;
}

static std::string custom_scope(int index, int x)
{
    const int slot = CUSTOM + x - 1;
    if (StringListNumLines(index, slot) < scope_line)
        return "BOARD";
    const std::string scope = upper_case(StringListLineX(index, slot, scope_line).value_or(""));
    for (const char* known : {"BOARD", "DRIVER", "PATCH", "GLOBAL"})
        if (scope == known)
            return scope;
    notice("bogus BOARD/DRIVER/PATCH/GLOBAL line 9: %s", scope.c_str());
    return "BOARD";
}

std::optional<std::vector<custom_choice>> custom_choices(const word_list& arguments, int index)
{
    const int count = showcustomnum(index);
    std::vector<custom_choice> choices;
    for (int x = 1; x <= count; ++x) {
        const std::string name = custom_name("idinstall", index, x, count);
        const auto value = FindStringListText(arguments, name + "="),
                   choice = FindStringListText(arguments, name + "_=");
        if (!name.empty() && !value)
            failed("mandatory bcfgindex %d CUSTOM[%d] param (%s=) not supplied as argument to "
                   "idinstall",
                   index, x, name.c_str());
        else if (!name.empty() && !choice)
            failed("mandatory bcfgindex %d parameter '%s_=' not supplied as argument to idinstall",
                   index, name.c_str());
        if (name.empty() || !value || !choice)
            return {};
        choices.push_back({name, *value, *choice, custom_scope(index, x)});
    }
    if (count < 0)
        return {};
    return choices;
}

int show_custom_count(const std::string& argument)
{
    const int index = file_index(argument), count = index < 0 ? -1 : showcustomnum(index);
    if (count < 0)
        return -1;
    StartList({{"CUSTOM_NUM", 10}});
    AddToList({std::to_string(count)});
    return 0;
}

int showcustom(const std::string& argument, const std::string& number)
{
    const int index = file_index(argument);
    if (index < 0)
        return -1;
    const int count = showcustomnum(index);
    const auto x = whole_number(number);
    if (count < 0)
        return failed("problem getting CUSTOM_NUM for bcfgindex %s", argument.c_str());
    if (!x)
        return failed("invalid custom number %s", number.c_str());
    if (*x == 0)
        return failed("CUSTOM[x] parameters start with 1");
    if (count == 0)
        return failed("no CUSTOM[x] parameters set for bcfgindex %d", index);
    if (*x > count)
        return failed("highest for bcfgindex %d=CUSTOM[%d]", index, count);

    const int slot = CUSTOM + *x - 1, version = bcfgfiles[index].BCFGVERSION;
    const int lines = StringListNumLines(index, slot), wanted = version == 0 ? 6 : 9;
    if (lines < wanted)
        return failed("CUSTOM[%d] ends at line %d", *x, lines + 1);
    std::vector<std::string> row;
    for (int line = 1; line <= wanted; ++line)
        row.push_back(StringListLineX(index, slot, line).value_or(""));
    if (split_words(row[0]).size() > 1)
        failed("can't set multiple resmgr parameters in CUSTOM[x] line 1");
    if (version == 0) {
        const std::string applicable = StringListPrint(index, TOPOLOGY);
        row.insert(row.end(),
                   {"BASIC", applicable.empty() ? "ALL_TOPOLOGIES" : applicable, "BOARD"});
    }
    StartList({{"RESMGRPARAM", 10},
               {"RESVALUES", 30},
               {"CHOICES", 30},
               {"CHOICETITLE", 30},
               {"HELPPATH", 30},
               {"HELPTXT", 30},
               {"BASADV", 30},
               {"TOPOLOGIES", 30},
               {"BDG", 30}});
    AddToList(row);
    return 0;
}
