#include "key_searches.hpp"

#include "board_files.hpp"
#include "diagnostics.hpp"
#include "isa_resources.hpp"
#include "resource_manager.hpp"
#include "values.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

key_kind kind_of(const std::string& modname)
{
    return !is_set(modname) || modname == "unused" ? key_kind::unclaimed
           : modname == "boardset"                 ? key_kind::backup
                                                   : key_kind::configured;
}

std::optional<std::vector<int>> keys_of_element(const std::string& element, key_kind kind)
{
    const resmgr_session session("resshowkey", for_reading);
    std::vector<int> keys;
    if (!session)
        return {};
    for (int key : all_keys()) {
        std::string found, driver;
        if (read_value("resshowkey", key, "LINKSET_ELEMENT,s", found) ||
            read_value("resshowkey", key, "MODNAME", driver))
            return {};
        if (is_set(found) && found == element && kind_of(driver) == kind)
            keys.push_back(key);
    }
    return keys;
}

int resshowkey(const std::string& element, key_kind kind)
{
    const auto keys = keys_of_element(element, kind);
    return keys && !keys->empty() ? keys->front() : -1;
}

int key_or_backup(const std::string& element, const char* notice_format)
{
    const int key = resshowkey(element, key_kind::configured);
    if (key >= 0)
        return key;
    std::string message = notice_format;
    message.replace(message.find("%s"), 2, element);
    notice("%s", message.c_str());
    return resshowkey(element, key_kind::backup);
}

static bool read_resource(int key, const char* parameter, std::string& value)
{
    if (read_value("ShowISAcurrent", key, parameter, value))
        return false;
    value = strtolower(is_set(value) ? value : "-");
    std::replace(value.begin(), value.end(), ' ', '-');
    return true;
}

bool showISAcurrent(const std::string& element, isa_parameters& found)
{
    const resmgr_session session("showISAcurrent", for_reading);
    if (!session)
        return false;
    const int key =
        key_or_backup(element, "showISAcurrent: element %s not found in resmgr - trying backup");
    std::string bus;
    if (key < 0)
        return refuse("ShowISAcurrent: element %s not found in resmgr", element.c_str());
    if (read_value("showISAcurrent", key, "BRDBUSTYPE", bus))
        return false;
    if (bus != "1")
        return refuse("showISAcurrent: BRDBUSTYPE for resmgr key %d not ISA!", key);
    return read_resource(key, "IRQ", found.irq) && read_resource(key, "DMAC", found.dma) &&
           read_resource(key, "IOADDR", found.ioaddr) &&
           read_resource(key, "MEMADDR", found.memaddr);
}

// --- Is a value in use? ---

struct range {
    unsigned long long low, high;
};

static bool read_bound(const char* text, char after, unsigned long long& bound, const char** rest)
{
    char* end;
    errno = 0;
    bound = std::strtoull(text, &end, 16);
    *rest = end + 1;
    return end != text && !errno && *end == after;
}

static bool read_wanted_range(const std::string& value, range& wanted)
{
    const char *low = value.c_str(), *high = low, *end;
    int problem = 0;
    if (value.find('-') == std::string::npos)
        return refuse("IsParam: no '-' present in '%s'", low);
    if (!read_bound(low, '-', wanted.low, &high))
        problem = 1;
    else if (!read_bound(high, '\0', wanted.high, &end))
        problem = 2;
    else if (!wanted.high || wanted.high < wanted.low)
        problem = 3;
    if (problem)
        failed("IsParam: bad argument numbers(%d) in %s", problem, low);
    return !problem;
}

// Returns 1 if the stored range overlaps the wanted one, 0 if not, -1 if it can't be read.
static int overlaps(const range& wanted, const std::string& stored, const char* parameter, int key)
{
    range taken;
    const char *high, *end;
    if (!read_bound(stored.c_str(), ' ', taken.low, &high))
        return failed("IsParam: bad low range resmgr number at key %d for %s in '%s'", key,
                      parameter, stored.c_str());
    if (!read_bound(high, '\0', taken.high, &end))
        return failed("IsParam: bad high range resmgr number at key %d for %s in '%s'", key,
                      parameter, stored.c_str());
    if (!taken.high || taken.high < taken.low) {
        notice("IsParam: bad resmgr numbers for %s at key %d in '%s'", parameter, key,
               stored.c_str());
        return 0;
    }
    return wanted.low <= taken.high && taken.low <= wanted.high;
}

static const char* parameter_of(int slot)
{
    switch (slot) {
    case slot::DMA:
        return "DMAC";
    case slot::INT:
        return "IRQ";
    case slot::MEM:
        return "MEMADDR";
    case slot::PORT:
        return "IOADDR";
    default:
        return nullptr;
    }
}

int IsParam(int slot, const std::string& text, int own_key)
{
    const char* parameter = parameter_of(slot);
    if (!parameter)
        return failed("IsParam: Unknown paramtype %d", slot);
    if (text.empty())
        return failed("IsParam: strlen of value is 0");
    const bool is_range = slot == slot::MEM || slot == slot::PORT;
    const std::string value = is_range ? strtolower(text) : stored_number(slot, text);
    range wanted{};
    if (is_range && !read_wanted_range(value, wanted))
        return -1;
    const resmgr_session session("IsParam", for_reading);
    if (!session)
        return -1;
    for (int key : all_keys()) {
        std::string driver, stored;
        if (read_value("IsParam", key, "MODNAME", driver))
            return -1;
        if (key == own_key || kind_of(driver) == key_kind::backup)
            continue;
        for (int index = 0;; ++index) {
            if (read_value("IsParam", key, parameter, stored, index))
                return -1;
            if (!is_set(stored))
                break;
            const int taken = is_range ? overlaps(wanted, stored, parameter, key) : stored == value;
            if (taken)
                return taken < 0 ? -1 : 0;
        }
    }
    return 1;
}

// --- Counts and facts ---

// Counts the configured keys whose value of the parameter passes the test. Returns -1 on failure.
template <typename Test>
static int count_keys(const char* operation, const char* parameter, Test is_counted)
{
    const resmgr_session session(operation, for_reading);
    if (!session)
        return -1;
    int count = 0;
    for (int key : all_keys()) {
        std::string driver, value;
        if (read_value(operation, key, "MODNAME", driver) ||
            read_value(operation, key, parameter, value))
            return -1;
        count += kind_of(driver) == key_kind::configured && is_set(value) && is_counted(value);
    }
    return count;
}

int resgetcount(const std::string& type)
{
    return count_keys("resgetcount", "DRIVER_TYPE,s",
                      [&](const std::string& value) { return upper_case(value) == type; });
}

int ResODIMEMCount()
{
    return count_keys("ResODIMEMCount", "ODIMEM,s",
                      [](const std::string& value) { return value == "true"; });
}

int DependStillNeeded(const std::string& module)
{
    const int count =
        count_keys("DependStillNeeded", "NIC_DEPEND,s", [&](const std::string& value) {
            const word_list modules = split_words(value);
            return std::find(modules.begin(), modules.end(), module) != modules.end();
        });
    return std::min(count, 1);
}

int ResGetNameTypeDeviceDepend(int key, bool is_backup, driver_facts& facts)
{
    static const char* const self = "ResGetNameType";
    const resmgr_session session(self, for_reading);
    if (!session)
        return 996;
    if (read_value(self, key, is_backup ? "BACKUPMODNAME,s" : "MODNAME", facts.name))
        return 995;
    if (read_value(self, key, "DRIVER_TYPE,s", facts.type))
        return 994;
    if (read_value(self, key, "NETINFO_DEVICE,s", facts.device))
        return 993;
    if (read_value(self, key, "NIC_DEPEND,s", facts.depend))
        return 992;
    if (is_set(facts.name) && is_set(facts.type) && is_set(facts.device))
        return 0;
    failed("ResGetNameType: MODNAME/DRIVER_TYPE/DEV_DEVICE isn't set");
    return 991;
}

int ResmgrGetNetX(int key, std::string& net)
{
    net = value_at("ResmgrGetNetX", key, "MDI_NETX,s");
    return is_set(net) ? 0 : failed("ResmgrGetNetX: MDI_NETX not set at key %d", key);
}
