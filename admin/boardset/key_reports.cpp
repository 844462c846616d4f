#include "key_reports.hpp"

#include "bus_display.hpp"
#include "diagnostics.hpp"
#include "key_searches.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "values.hpp"

#include <algorithm>
#include <cctype>
#include <cstdlib>

// --- Every parameter ---

static int dump_values(int key, const std::string& name)
{
    for (int index = 0;; ++index) {
        std::string number, range, string;
        for (auto [type, value] : {std::pair{",n", &number}, {",r", &range}, {",s", &string}})
            if (const int status = RMgetvals(key, name + type, index, *value)) {
                failed("DumpAllParams: RMgetvals failed with %d", status);
                return status;
            }
        if (number == "-" || range == "- -" || string == "-")
            return 0;
        std::replace_if(
            string.begin(), string.end(),
            [](char c) { return !std::isprint(static_cast<unsigned char>(c)); }, '?');
        AddToList({std::to_string(key), name, std::to_string(index), number, range, string});
    }
}

static int DumpAllParams(int key)
{
    std::string name;
    int status = 0;
    for (int i = 0; !status && !RMnextparam(key, i, name); ++i)
        status = dump_values(key, name);
    return status;
}

int resdump(const std::string& text)
{
    const int wanted = leading_number(text).value_or(0);
    StartList({{"KEY", 4},
               {"PARAMNAME", 16},
               {"VALN", 3},
               {"ASNUMBER", 12},
               {"ASRANGE", 24},
               {"ASSTRING", 1}});
    if (!text.empty() && wanted < 2) {
        failed("keys start at 2");
        return 999;
    }
    const resmgr_session session("resdump", for_reading);
    if (!session)
        return session.status;
    for (int key : text.empty() ? all_keys() : std::vector{wanted})
        if (const int status = DumpAllParams(key)) {
            failed("resdump: DumpAllparams returned %d", status);
            return status;
        }
    return 0;
}

// --- The common parameters ---

static const std::vector<column> common_parameters = {
    {"MODNAME", 10}, {"UNIT", 3},     {"IPL", 3},       {"ITYPE", 3},   {"IRQ", 3},
    {"IOADDR", 10},  {"MEMADDR", 20}, {"DMAC", 3},      {"BINDCPU", 3}, {"BRDBUSTYPE", 3},
    {"BRDID", 12},   {"SLOT", 3},     {"ENTRYTYPE", 3}, {"BUSNUM", 3}};

static int add_key_row(int key)
{
    std::vector<std::string> row = {std::to_string(key)};
    for (const column& parameter : common_parameters) {
        std::string value;
        if (const int status = RMgetvals(key, parameter.name, 0, value)) {
            failed("ResmgrDumpOne: RMgetvals returned %d", status);
            return status;
        }
        row.push_back(value);
    }
    AddToList(row);
    return 0;
}

static int dump_keys(const char* operation, const std::vector<int>& keys)
{
    for (int key : keys)
        if (const int status = add_key_row(key)) {
            failed("%s: ResmgrDumpOne returned %d", operation, status);
            return status;
        }
    return 0;
}

static void start_key_list()
{
    std::vector<column> columns = {{"KEY", 3}};
    columns.insert(columns.end(), common_parameters.begin(), common_parameters.end());
    StartList(columns);
}

int ResmgrDumpAll()
{
    start_key_list();
    const resmgr_session session("ResmgrDumpAll", for_reading);
    return session ? dump_keys("ResmgrDumpAll", all_keys()) : session.status;
}

int ResmgrDumpOne(const std::string& text)
{
    const int key = key_number(text);
    if (key == 0)
        return failed("ResmgrDumpOne: %d is not a valid key", key);
    start_key_list();
    const resmgr_session session("ResmgrDumpOne", for_reading);
    return session ? add_key_row(key) : session.status;
}

// --- Configured boards ---

int show_element_key(const std::string& element)
{
    StartList({{"KEY", 5}});
    const int key = resshowkey(element, key_kind::configured);
    if (key >= 0)
        AddToList({std::to_string(key)});
    else if (!OpGotError && !add_empty_list())
        failed("LINKSET_ELEMENT %s not found in resmgr", element.c_str());
    return OpGotError ? -1 : 0;
}

int show_isa_parameters(const std::string& element)
{
    isa_parameters current;
    if (!showISAcurrent(element, current))
        return -1;
    const auto shown = [](const std::string& value) {
        return is_set(value) ? strtoupper(value) : " ";
    };
    StartList({{"IRQ", 4}, {"DMAC", 5}, {"IOADDR", 15}, {"MEMADDR", 20}});
    AddToList(
        {shown(current.irq), shown(current.dma), shown(current.ioaddr), shown(current.memaddr)});
    return 0;
}

int showCUSTOMcurrent(const std::string& element)
{
    static const char* const self = "showCUSTOMcurrent";
    const resmgr_session session(self, for_reading);
    if (!session)
        return session.status;
    const int key =
        key_or_backup(element, "showCUSTOMcurrent: element %s not found in resmgr - trying backup");
    if (key < 0)
        return failed("showCUSTOMcurrent: LINKSET_ELEMENT %s not found in resmgr", element.c_str());
    std::string custom;
    if (const int status = read_value(self, key, "NIC_CUST_PARM,s", custom))
        return status;
    if (!is_set(custom)) {
        StartList({{"NO_CUSTOM_PARAMS", 15}});
        return add_empty_list()
                   ? 0
                   : failed("there are no CUSTOM[] parameters for %s", element.c_str());
    }
    std::vector<column> columns;
    std::vector<std::string> row;
    for (const std::string& name : split_words(custom)) {
        std::string value;
        if (const int status = read_value(self, key, name + "_,s", value))
            return status;
        columns.push_back({name, 20});
        row.push_back(value);
    }
    StartList(columns);
    AddToList(row);
    return 0;
}

// --- Firmware data ---

struct bus_printer {
    int bus;
    int (*print)(int key, bool is_long, unsigned devconfig);
};

static constexpr bus_printer printers[] = {
    {PCI, ca_print_pci}, {EISA, ca_print_eisa}, {MCA, ca_print_mca}};

// Returns 1 if the key was printed, 0 if its board is on another bus or has no data, -1 on failure.
static int print_key(int key, bool is_long, const bus_printer& printer)
{
    std::string bus, number;
    if (read_value("ResDumpCA", key, "BRDBUSTYPE", bus))
        return -1;
    if (!(leading_number(bus).value_or(0) & printer.bus))
        return 0;
    if (read_value("ResDumpCA", key, "CA_DEVCONFIG", number))
        return -1;
    if (!is_set(number)) {
        notice("ResDumpCA:DEVCONFIG not set at rmkey %d - skipping", key);
        return 0;
    }
    if (printer.print(key, is_long,
                      static_cast<unsigned>(std::strtoul(number.c_str(), nullptr, 0))))
        return failed("ResDumpCA:  Problem in printer");
    return 1;
}

int ResDumpCA(const std::string& text, bool is_long, int bus)
{
    const auto wanted = whole_number(text);
    if (!text.empty() && !wanted.value_or(0))
        return failed("invalid resmgr key %s", text.c_str());
    if (!(cm_bustypes & bus))
        return failed("Sorry, this machine doesn't have that type of bus");
    const auto* printer = std::find_if(std::begin(printers), std::end(printers),
                                       [&](const bus_printer& row) { return row.bus == bus; });
    const resmgr_session session("ResDumpCA", for_reading);
    if (!session)
        return -1;
    const std::vector<int> keys = all_keys();
    if (!wanted) {
        return std::any_of(keys.begin(), keys.end(),
                           [&](int key) { return print_key(key, is_long, *printer) < 0; })
                   ? -1
                   : 0;
    }
    const int highest = keys.empty() ? 0 : keys.back();
    if (*wanted > highest)
        return failed("resmgr key must be from 0-%d", highest);
    if (!(leading_number(value_at("ResDumpCA", *wanted, "BRDBUSTYPE")).value_or(0) & bus))
        return failed("bus at resmgr key %d is a different bus", *wanted);
    if (!is_set(value_at("ResDumpCA", *wanted, "CA_DEVCONFIG")))
        return failed("ResDumpCA:  DEVCONFIG not set at rmkey %d", *wanted);
    return print_key(*wanted, is_long, *printer) < 0 ? -1 : 0;
}
