// A driver can have a verify routine, which finds boards or changes their settings. A key of the
// resource manager holds the request to the routine, and afterwards the answer.

#include "isa_detection.hpp"

#include "borrowed_modules.hpp"
#include "configuration_change.hpp"
#include "custom_parameters.hpp"
#include "diagnostics.hpp"
#include "isa_resources.hpp"
#include "key_searches.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "platform/verify_routine.hpp"
#include "queries.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

using namespace slot;

struct verified_driver {
    int index;
    std::string name;
    word_list custom; // names of its custom parameters
};

// --- Finding boards ---

struct found_value {
    std::string value = "?", conflict = "N";
};

struct found_isa_board {
    std::string ports;
    found_value memory, irq, dma;
    word_list custom;
};

static bool set_request(int key, const std::string& name, const std::string& value)
{
    const int status = put_without_backup(key, name, value);
    if (status)
        failed("isaautodetect: RMputvals for %s returned %d", name.c_str(), status);
    return !status;
}

// Reads a value that the verify routine has found, and checks whether another board uses it.
static found_value read_answer(const verified_driver& driver, int key, const char* parameter,
                               int slot, const char* name)
{
    std::string value = strtolower(value_at("isaautodetect", key, parameter));
    if (!is_set(value))
        return {};
    std::replace(value.begin(), value.end(), ' ', '-');
    if (!offers(driver.index, slot, value))
        notice("isaautodetect: ignoring %s %s as not in bcfg %d", name, value.c_str(),
               driver.index);
    return {value, IsParam(slot, value, key) == 1 ? "N" : "Y"};
}

// Like run_verify_routine(), but reports errors.
static int verify(const verified_driver& driver, int key)
{
    const int status = run_verify_routine(driver.name, key);
    if (status == EPERM)
        failed("couldn't call verify - EPERM");
    else if (status == ENOSYS)
        notice("isaautodetect: driver doesn't have a verify routine");
    else if (status == ENOENT)
        notice("isaautodetect: modadm failed with ENOENT");
    else if (status == EINVAL)
        notice("isaautodetect: the verify routine of %s printed an invalid value",
               driver.name.c_str());
    return status;
}

static found_isa_board read_board(const verified_driver& driver, int key, const std::string& ports)
{
    found_isa_board board;
    board.ports = ports;
    board.irq = read_answer(driver, key, "_IRQ", INT, "IRQ");
    board.memory = read_answer(driver, key, "_MEMADDR", MEM, "MEMADDR");
    board.dma = read_answer(driver, key, "_DMA", DMA, "DMA");
    for (const std::string& name : driver.custom) {
        const std::string value = value_at("isaautodetect", key, name + ",s");
        board.custom.push_back(is_set(value) ? value : "?");
    }
    return board;
}

static bool may_probe(const std::string& ports, int key)
{
    const int answer = IsParam(PORT, ports, key);
    if (answer || !dangerousdetect)
        return answer > 0;
    notice("isaautodetect: trying i/o %s even though taken in resmgr", ports.c_str());
    // Save everything first, because the probe can crash the machine.
    std::fflush(nullptr);
    sync();
    return true;
}

// Returns false if the resource manager fails.
static bool probe(const verified_driver& driver, const std::string& ports,
                  std::vector<found_isa_board>& boards)
{
    constexpr size_t most_boards = 20;
    int key;
    if (const int status = ResmgrNextKey(key))
        return refuse("isaautodetect: couldn't create new key:%d", status);
    if (may_probe(ports, key) && set_request(key, "ISAVERIFYMODE", "1") &&
        set_request(key, "IOADDR", as_bounds(ports)) && !verify(driver, key)) {
        if (boards.size() < most_boards)
            boards.push_back(read_board(driver, key, ports));
        else
            notice("isaautodetect: skipping found port %s-no room", ports.c_str());
    }
    return !ResmgrDelKey(key);
}

static void reply(const verified_driver& driver, const std::vector<found_isa_board>& boards)
{
    std::vector<column> columns = {{"_IOADDR", 10}, {"_IOWC", 7},   {"_IOCON", 8}, {"_MEMADDR", 12},
                                   {"_MEMWC", 7},   {"_MEMCON", 8}, {"_IRQ", 5},   {"_IRQWC", 7},
                                   {"_IRQCON", 8},  {"_DMA", 5},    {"_DMAWC", 7}, {"_DMACON", 8}};
    for (const std::string& name : driver.custom)
        columns.push_back({name, 20});
    StartList(columns);
    const auto is_writable = [&](const char* word) {
        return has_word(driver.index, ISAVERIFY, word) ? "Y" : "N";
    };
    for (const found_isa_board& board : boards) {
        word_list row = {
            strtoupper(board.ports),        is_writable("WRITEIOADDR"),  "N",
            strtoupper(board.memory.value), is_writable("WRITEMEMADDR"), board.memory.conflict,
            strtoupper(board.irq.value),    is_writable("WRITEIRQ"),     board.irq.conflict,
            strtoupper(board.dma.value),    is_writable("WRITEDMA"),     board.dma.conflict};
        row.insert(row.end(), board.custom.begin(), board.custom.end());
        AddToList(row);
    }
    if (boards.empty() && !add_empty_list())
        failed("isaautodetect: no boards found");
}

static bool get_boards(const verified_driver& driver, std::vector<found_isa_board>& boards)
{
    resmgr_session session("isaautodetect", for_both);
    if (!session)
        return false;
    const word_list ranges = all_words(driver.index, PORT);
    const bool is_good = std::all_of(ranges.begin(), ranges.end(), [&](const std::string& ports) {
        return probe(driver, ports, boards);
    });
    session.give_up(); // the changes to the database were only for the probes
    return is_good;
}

// --- Changing a board's settings ---

// Runs the verify routine with the board's key and the wanted settings.
static bool change_settings(const verified_driver& driver, const word_list& arguments,
                            int probe_key, int board_key)
{
    struct setting {
        const char *parameter, *argument;
    };
    static constexpr setting settings[] = {
        {"_IOADDR", "IOADDR="}, {"_MEMADDR", "MEMADDR="}, {"_DMA", "DMAC="}, {"_IRQ", "IRQ="}};
    bool is_good = true;
    for (const setting& row : settings) {
        RMdelvals(probe_key, row.parameter);
        if (const auto value = FindStringListText(arguments, row.argument))
            is_good =
                is_good && set_request(probe_key, row.parameter, as_bounds(strtolower(*value)));
    }
    is_good = is_good && set_request(probe_key, "ISAVERIFYMODE", "2") &&
              set_request(probe_key, "PUTCONFKEY", std::to_string(board_key));
    const int status = is_good ? verify(driver, probe_key) : 0;
    if (status && status != ENOSYS && status != ENOENT)
        is_good = refuse("isaautodetect: the verify routine of %s failed", driver.name.c_str());
    for (const char* name : {"_IOADDR", "_MEMADDR", "_DMA", "_IRQ", "ISAVERIFYMODE", "PUTCONFKEY"})
        RMdelvals(probe_key, name);
    return is_good;
}

// Returns the board's current ports, or an empty text if the arguments lack them or are invalid.
static std::string current_ports(const verified_driver& driver, const word_list& arguments, int key,
                                 firmware_change change)
{
    if (change == firmware_change::modify) {
        std::string ports = value_at("isaautodetect", key, "IOADDR");
        std::replace(ports.begin(), ports.end(), ' ', '-');
        return ports;
    }
    const auto old = FindStringListText(arguments, "OLDIOADDR=");
    if (!old)
        return FindStringListText(arguments, "IOADDR=").value_or("");
    return is_offered(driver.index, PORT, "OLDIOADDR", *old) ? *old : "";
}

static bool describe_board(const verified_driver& driver, const word_list& arguments, int probe_key,
                           int key, firmware_change change)
{
    const std::string ports = current_ports(driver, arguments, key, change);
    if (ports.empty() || !set_request(probe_key, "IOADDR", as_bounds(strtolower(ports))))
        return false;
    for (const std::string& name : driver.custom) {
        const auto value = FindStringListText(arguments, name + "=");
        if (!value && change == firmware_change::install)
            failed("isaautodetect: custom parameter '%s' not supplied as a argument", name.c_str());
        if (!set_request(probe_key, name + ",s",
                         value ? *value : value_at("isaautodetect", key, name + ",s")))
            return false;
    }
    return true;
}

static bool set_board(const verified_driver& driver, const word_list& arguments, int key,
                      firmware_change change)
{
    const resmgr_session session("isaautodetect", for_both);
    int probe_key;
    if (!session)
        return false;
    if (const int status = ResmgrNextKey(probe_key))
        return refuse("isaautodetect: couldn't create new key:%d", status);
    const bool is_good = describe_board(driver, arguments, probe_key, key, change) &&
                         change_settings(driver, arguments, probe_key, key);
    return !ResmgrDelKey(probe_key) && is_good;
}

static bool set_element(const verified_driver& driver, const word_list& arguments, int key)
{
    bool has_custom = false;
    for (const std::string& name : driver.custom) {
        if (!FindStringListText(arguments, name + "="))
            continue;
        if (!FindStringListText(arguments, name + "_="))
            return refuse("custom parameter specified without matching custom_ parameter");
        has_custom = true;
    }
    if (has_custom)
        notice("custom parameters not handled yet with isaautodetect  set <element> FOO=bar -- use "
               "idmodify instead");
    const resmgr_session session("isaautodetect", for_both);
    return session && change_settings(driver, arguments, key, key);
}

// --- Checks and commands ---

static bool read_driver(int index, verified_driver& driver)
{
    driver = {index, StringListPrint(index, DRIVER_NAME), {}};
    if (!(file_buses(index) & ::ISA))
        return refuse("isaautodetect: bcfgindex %d isn't for ISA bus", index);
    if (bcfgfiles[index].values[ISAVERIFY].empty())
        notice("isaautodetect: bcfgindex %d indicates no verify routine", index);
    if (driver.name.empty())
        return refuse("isaautodetect: DRIVER_NAME for bcfgindex %d is NULL", index);
    const auto custom = custom_names(index);
    driver.custom = custom.value_or(word_list());
    return custom.has_value();
}

// Whether a verify routine can look for boards of this file.
static bool is_verifiable(int index)
{
    if (StringListNumWords(index, PORT) <= 0) {
        notice("isaautodetect: PORT= not defined for bcfg file - faking success");
        return false;
    }
    if (!all_words(index, DEPEND).empty()) {
        notice("isaautodetect: DEPEND= not supported; faking success");
        return false;
    }
    return HasString(index, TYPE, "MDI", true) == 1;
}

static bool check_machine()
{
    if (ensureprivs())
        failed("isaautodetect: insufficient priviledge to perform this command");
    else if (!(cm_bustypes & ::ISA))
        failed("isaautodetect: no ISA bus in this machine!");
    else
        return true;
    return false;
}

static int get_command(const std::string& argument)
{
    const auto index = whole_number(argument);
    verified_driver driver;
    if (!index)
        return failed("isaautodetect: invalid bcfgindex %s", argument.c_str());
    if (*index >= bcfgfileindex)
        return failed("bcfgindex %d >= maximum(%d)", *index, bcfgfileindex);
    if (!read_driver(*index, driver))
        return -1;
    std::vector<found_isa_board> boards;
    if (is_verifiable(*index)) {
        const borrowed_modules modules(driver.name, bcfgfiles[driver.index].path);
        if (!modules || !get_boards(driver, boards))
            return -1;
    }
    reply(driver, boards);
    return 0;
}

static int set_command(const std::string& element, const word_list& settings)
{
    const int key = resshowkey(element, key_kind::configured);
    if (key < 0)
        return failed("isaautodetect: resshowkey failed for element %s", element.c_str());
    const int index = elementtoindex(element);
    verified_driver driver;
    if (index < 0)
        return failed("isaautodetect: no bcfgindex for element %s", element.c_str());
    if (!read_driver(index, driver) || !check_names("isaautodetect", settings, index))
        return -1;
    if (is_verifiable(index)) {
        const borrowed_modules modules(driver.name, bcfgfiles[driver.index].path);
        if (!modules || !set_element(driver, settings, key))
            return -1;
    }
    StartList({{"STATUS", 20}});
    AddToList({"success"});
    return 0;
}

int isaautodetect(const word_list& arguments)
{
    if (!check_machine())
        return -1;
    if (arguments.size() < 2)
        return failed("isaautodetect requires at least 2 arguments");
    const configuration_change change("isaautodetect");
    if (!change)
        return -1;
    const std::string mode = arguments[0];
    if (mode == "get" || mode == "GET")
        return get_command(arguments[1]);
    if (mode == "set" || mode == "SET")
        return set_command(arguments[1], {arguments.begin() + 2, arguments.end()});
    return failed("unknown mode '%s' (should be get or set)", mode.c_str());
}

bool set_isa_firmware(const word_list& arguments, int index, int key, firmware_change change)
{
    verified_driver driver;
    if (!check_machine() || !read_driver(index, driver))
        return false;
    if (!is_verifiable(index))
        return true;
    if (change == firmware_change::install && !FindStringListText(arguments, "IOADDR=")) {
        notice("isaautodetect: no IOADDR argument, faking success");
        return true;
    }
    const borrowed_modules modules(driver.name, bcfgfiles[driver.index].path);
    return modules && set_board(driver, arguments, key, change);
}
