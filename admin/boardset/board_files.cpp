#include "board_files.hpp"

#include "diagnostics.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "values.hpp"

#include <algorithm>

static bool has_text_between_blanks(const std::string& word, const std::string& text)
{
    for (size_t at = word.find(text); at != std::string::npos; at = word.find(text, at + 1)) {
        const size_t end = at + text.size();
        if ((at == 0 || word[at - 1] == ' ') && (end == word.size() || word[end] == ' '))
            return true;
    }
    return false;
}

int HasString(int index, int slot, const std::string& text, bool substring)
{
    const word_list& value = bcfgfiles[index].values[slot];
    if (value.empty())
        return -1;
    if (text.empty()) {
        notice("HasString(%d,%d,null length,%d) - returning -1", index, slot, substring);
        return -1;
    }
    return std::any_of(value.begin(), value.end(), [&](const std::string& word) {
        return substring ? word.find(text) != std::string::npos
                         : has_text_between_blanks(word, text);
    });
}

bool has_word(int index, int slot, const std::string& text)
{
    return HasString(index, slot, text, false) == 1;
}

void DefineSymbol(int index, int slot, const std::string& text)
{
    bcfgfiles[index].values[slot].push_back(text);
}

void unloadall(bool reply)
{
    std::fill_n(bcfgfiles.begin(), bcfgfileindex, bcfgfile{});
    bcfgfileindex = 0;
    if (!reply)
        return;
    StartList({{"STATUS", 10}});
    AddToList({"success"});
}

struct bus_name {
    const char* name;
    int bus;
};

static constexpr bus_name bus_names[] = {{"ISA", ISA},       {"EISA", EISA},     {"PCI", PCI},
                                         {"PCCARD", PCCARD}, {"PNPISA", PNPISA}, {"MCA", MCA}};

int bcfgbustype(std::string& name)
{
    name = strtoupper(name);
    for (const bus_name& row : bus_names)
        if (name == row.name)
            return row.bus;
    notice("bcfgbustype: unknown bus '%s'", name.c_str());
    return 0;
}

int file_buses(int index)
{
    int buses = 0;
    for (const bus_name& row : bus_names)
        if (has_word(index, slot::BUS, row.name))
            buses |= row.bus;
    return buses;
}
