#include "file_reports.hpp"

#include "diagnostics.hpp"
#include "reply.hpp"
#include "values.hpp"

int show_count()
{
    StartList({{"BCFGCOUNT", 10}});
    AddToList({std::to_string(bcfgfileindex)});
    return 0;
}

int show_versions()
{
    StartList({{"INDEX", 6}, {"LOCATION", 53}, {"DRIVERVERSION", 19}});
    for (int index = 0; index < bcfgfileindex; ++index)
        AddToList({std::to_string(index), bcfgfiles[index].path, bcfgfiles[index].version_text});
    return 0;
}

int show_locations()
{
    StartList({{"INDEX", 6}, {"BCFGVERSION", 12}, {"FullDSP", 8}, {"LOCATION", 53}});
    for (int index = 0; index < bcfgfileindex; ++index) {
        const bcfgfile& file = bcfgfiles[index];
        AddToList({std::to_string(index), std::to_string(file.BCFGVERSION),
                   std::to_string(file.FullDSP), file.path});
    }
    return 0;
}

int show_drivers()
{
    StartList({{"BCFGINDEX", 10}, {"DRIVER_NAME", 10}});
    for (int index = 0; index < bcfgfileindex; ++index)
        AddToList({std::to_string(index), StringListPrint(index, slot::DRIVER_NAME)});
    return 0;
}

// Returns false, with an error, if ARGUMENT is not the index of a loaded file or NAME is unknown.
static bool find_value(const std::string& argument, const std::string& name, int& index, int& slot)
{
    const auto number = whole_number(argument);
    if (!number)
        return refuse("invalid index %s", argument.c_str());
    if (*number >= bcfgfileindex)
        return refuse("highest index allowed is %d", bcfgfileindex - 1);
    index = *number;
    slot = N2O(name);
    if (slot < 0)
        failed("%s is an unknown variable", name.c_str());
    return slot >= 0;
}

int show_variable(const std::string& argument, const std::string& name, int width)
{
    int index = 0, slot = 0;
    if (!find_value(argument, name, index, slot))
        return -1;
    if (bcfgfiles[index].values[slot].empty())
        return failed("%s not set for index %d", name.c_str(), index);
    StartList({{name, width}});
    AddToList({StringListPrint(index, slot)});
    return 0;
}

int showlines(const std::string& argument, const std::string& name)
{
    int index = 0, slot = 0;
    if (!find_value(argument, name, index, slot))
        return -1;
    const int lines = StringListNumLines(index, slot);
    if (lines <= 0)
        return failed("%s: undefined or 0 text lines", name.c_str());
    StartList({{"LINEX", 6}, {"CONTENTS", 70}});
    for (int line = 1; line <= lines; ++line)
        AddToList({std::to_string(line), StringListLineX(index, slot, line).value_or("")});
    return 0;
}
