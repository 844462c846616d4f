#include "queries.hpp"

#include "diagnostics.hpp"
#include "key_searches.hpp"
#include "platform/hardware.hpp"
#include "platform/root.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "topologies.hpp"
#include "values.hpp"

#include <filesystem>

using namespace slot;
namespace fs = std::filesystem;

int file_index(const std::string& argument)
{
    const auto index = whole_number(argument);
    if (!index)
        return failed("invalid number %s", argument.c_str());
    if (*index >= bcfgfileindex)
        return failed("index %d >= maximum(%d)", *index, bcfgfileindex);
    return *index;
}

int showrejects()
{
    if (rejectlist.empty())
        return 0;
    StartList({{"PATHNAME", 49}, {"REASON", 30}});
    for (auto file = rejectlist.rbegin(); file != rejectlist.rend(); ++file)
        AddToList({file->path, words_of(file->reasons)});
    return 0;
}

int cmdshowindex(const std::string& driver)
{
    StartList({{"BCFGINDEX", 10}});
    bool is_found = false;
    for (int index = 0; index < bcfgfileindex; ++index) {
        if (!has_word(index, DRIVER_NAME, driver))
            continue;
        AddToList({std::to_string(index)});
        is_found = true;
    }
    return is_found ? 0 : failed("index(es) for driver %s not found", driver.c_str());
}

int showserialttys()
{
    static const char* const folder = "/dev/term";
    StartList({{"TERMNAME", 20}});
    bool is_empty = true;
    std::error_code missing;
    for (const fs::directory_entry& entry : fs::directory_iterator(at(folder), missing)) {
        AddToList({folder / entry.path().filename()});
        is_empty = false;
    }
    return !is_empty || add_empty_list() ? 0 : failed("there are no serial devices available");
}

int showhelpfile(const std::string& argument)
{
    const int index = file_index(argument);
    if (index < 0)
        return -1;
    const std::string name = StringListPrint(index, HELPFILE);
    if (name.empty())
        return failed("HELPFILE not defined for bcfgindex %d", index);
    StartList({{"HELPFILE", 30}});
    if (StringListNumWords(index, HELPFILE) == 1 && name.size() > 5 && name.ends_with(".html"))
        AddToList({name});
    else if (!add_empty_list())
        return failed("skipping invalid helpfile name %s", name.c_str());
    return 0;
}

int bcfghasverify(const std::string& argument)
{
    const int index = file_index(argument);
    if (index < 0)
        return -1;
    StartList({{"ANSWER", 7}});
    AddToList({bcfgfiles[index].values[ISAVERIFY].empty() ? "N" : "Y"});
    return 0;
}

// --- Resources of ISA boards ---

struct isa_lists {
    std::string irq, dma, ioaddr, memaddr;
};

// Lists the current value first, then the file's free values. Returns false on failure.
static bool list_free_values(int index, int slot, const std::string& current, int key,
                             std::string& list)
{
    word_list values;
    if (is_set(current) && !current.empty())
        values.push_back(current);
    for (const std::string& word : all_words(index, slot)) {
        if (word == current)
            continue;
        const int answer = IsParam(slot, word, key);
        if (answer < 0)
            return false;
        if (answer)
            values.push_back(word);
    }
    list = strtoupper(join(values));
    return true;
}

static bool list_all_values(int index, const isa_parameters& current, int key, isa_lists& lists)
{
    struct list {
        int slot;
        const char* name;
        const std::string& current;
        std::string& values;
    };
    for (const list& row : {list{INT, "INT", current.irq, lists.irq},
                            {PORT, "PORT", current.ioaddr, lists.ioaddr},
                            {MEM, "MEM", current.memaddr, lists.memaddr},
                            {DMA, "DMA", current.dma, lists.dma}})
        if (!list_free_values(index, row.slot, row.current, key, row.values))
            return refuse("getisaparams: error in IsParam for %s", row.name);
    return true;
}

static int show_isa_lists(const isa_lists& lists)
{
    StartList({{"IRQ", 80}, {"DMAC", 80}, {"IOADDR", 80}, {"MEMADDR", 80}});
    AddToList({lists.irq, lists.dma, lists.ioaddr, lists.memaddr});
    return 0;
}

int getisaparams(const std::string& argument)
{
    if (!(cm_bustypes & ::ISA))
        return failed("this machines doesn't even have an ISA bus!");
    const int index = file_index(argument);
    if (index < 0)
        return -1;
    if (!(file_buses(index) & ::ISA))
        return failed("bcfgindex %d isn't for ISA bus", index);
    const int available = ISAsetavail(index);
    if (available < 0)
        return failed("getisaparams: failure in ISAsetavail");
    if (!available)
        return tclmode ? show_isa_lists({})
                       : failed("No unused ISA parameters available on system for this bcfg file");
    isa_lists lists;
    if (!list_all_values(index, {}, -1, lists))
        return -1;
    if ((lists.irq + lists.dma + lists.ioaddr + lists.memaddr).empty())
        return failed("No ISA parameters available for bcfgindex %d", index);
    return show_isa_lists(lists);
}

int getallisaparams(const std::string& element)
{
    if (!(cm_bustypes & ::ISA))
        return failed("this machines doesn't even have an ISA bus!");
    const int key = resshowkey(element, key_kind::configured), index = elementtoindex(element);
    if (index < 0)
        return failed("getallisaparams: couldn't find bcfg index for element %s", element.c_str());
    if (!(file_buses(index) & ::ISA))
        return failed("getallisaparams: bcfgindex %d isn't for ISA bus", index);
    isa_parameters current;
    if (key < 0)
        notice("getallisaparams: element %s not found in resmgr", element.c_str());
    else if (!showISAcurrent(element, current))
        return failed("getallisaparams: failure in showISAcurrent");
    isa_lists lists;
    return list_all_values(index, current, key, lists) ? show_isa_lists(lists) : -1;
}

// --- Indexes ---

int bcfgpathtoindex(const std::string& path)
{
    std::error_code missing;
    const fs::file_status status = fs::status(path, missing);
    if (!path.starts_with('/'))
        return failed("bcfgpathtoindex: path name '%s' must be absolute", path.c_str());
    if (!fs::exists(status))
        notice("bcfgpathtoindex: path name '%s' doesn't exist", path.c_str());
    else if (!fs::is_regular_file(status))
        notice("bcfgpathtoindex: path name '%s' isn't a regular file", path.c_str());
    else
        for (int index = 0; index < bcfgfileindex; ++index)
            if (bcfgfiles[index].path == path)
                return index;
    return -1;
}

int elementtoindex(const std::string& element)
{
    int key = resshowkey(element, key_kind::configured);
    if (key < 0) {
        notice("elementtoindex: couldn't find element %s in resmgr - trying the backup",
               element.c_str());
        key = resshowkey(element, key_kind::backup);
    }
    if (key < 0) {
        notice("elementtoindex: couldn't find element %s in resmgr", element.c_str());
        return -1;
    }
    const std::string path = value_at("elementtoindex", key, "BCFGPATH,s");
    if (!path.starts_with('/'))
        return failed("elementtoindex: invalid BCFGPATH '%s' at rmkey %d", path.c_str(), key);
    const int index = bcfgpathtoindex(path);
    if (index < 0)
        notice("elementtoindex: bcfg file '%s' for element '%s' is missing -- restore file to "
               "continue(check /etc/conf/bcfg.d)",
               path.c_str(), element.c_str());
    return index;
}

int show_path_index(const std::string& path)
{
    const int index = bcfgpathtoindex(path);
    StartList({{"INDEX", 5}});
    AddToList({std::to_string(index)});
    return 0;
}

int show_element_index(const std::string& element)
{
    const int index = elementtoindex(element);
    if (index < 0)
        return -1;
    StartList({{"INDEX", 6}});
    AddToList({std::to_string(index)});
    return 0;
}
