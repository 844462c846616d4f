#include "resource_manager.hpp"

#include "backup_keys.hpp"
#include "diagnostics.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "settings.hpp"
#include "values.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

int OpenResmgr(int mode)
{
    RMtimeout = std::max(RMtimeout, 1);
    for (int left = RMtimeout; left > 0; --left) {
        const int status = RMopen(mode);
        if (status != EBUSY) {
            if (status)
                failed("OpenResmgr: error %d(%s) trying to open the resmgr (mode=%d)", status,
                       std::strerror(status), mode);
            if (status == EIO && !damaged_place.empty())
                failed("the resmgr is damaged at %s", damaged_place.c_str());
            return status;
        }
        if (left == RMtimeout)
            Pstderr("{ boardset: STATUS: OpenResmgr: waiting up to %d seconds for access to the "
                    "resmgr because someone else is currently using it.  I will try again once per "
                    "second until %d seconds elapse before returning failure. }",
                    left, left);
        notice("OpenResmgr: waiting to open the resmgr (mode=%d) -- %d seconds left", mode, left);
        sleep(1);
    }
    failed("OpenResmgr: someone else using resmgr, giving up after %d seconds", RMtimeout);
    return ETIME;
}

resmgr_session::resmgr_session(const char* operation, int mode)
    : status(0), operation(operation), is_own(!RMisopen())
{
    if (!is_own)
        return;
    status = OpenResmgr(mode);
    is_own = !status;
    if (status)
        failed("%s: OpenResmgr failed with %d(%s)", operation, status, std::strerror(status));
}

int resmgr_session::close()
{
    const int result = is_own ? RMclose() : 0;
    is_own = false;
    if (result)
        failed("%s: couldn't write the resmgr: %s", operation, std::strerror(result));
    return result;
}

void resmgr_session::give_up()
{
    if (is_own)
        RMclose(false);
    is_own = false;
}

bool is_set(const std::string& value)
{
    return !value.starts_with('-');
}

int read_value(const char* operation, int key, const std::string& parameter, std::string& value,
               int index)
{
    const int status = RMgetvals(key, parameter, index, value);
    if (status)
        failed("%s: RMgetvals for %s returned %d", operation,
               parameter.substr(0, parameter.find(',')).c_str(), status);
    return status;
}

std::string value_at(const char* operation, int key, const std::string& parameter)
{
    std::string value;
    const resmgr_session session(operation, for_reading);
    return session && !read_value(operation, key, parameter, value) ? value : "-";
}

std::vector<int> all_keys()
{
    std::vector<int> keys;
    for (int key = 0; !RMnextkey(key);)
        keys.push_back(key);
    return keys;
}

int getbustypes()
{
    const resmgr_session session("getbustypes", for_reading);
    std::string mask;
    if (!session)
        return -1;
    if (const int status = RMgetvals(system_key, "BUSTYPES", 0, mask))
        return failed("getbustypes: RMgetvals returned %d", status);
    constexpr unsigned known_buses = ISA | EISA | PCI | PCCARD | PNPISA | MCA;
    return static_cast<int>(std::strtoul(mask.c_str(), nullptr, 10) & known_buses);
}

int mdi_printcfg(int level)
{
    const int status = put_value(system_key, "MDIPRINTCFG,n", std::to_string(level));
    if (status)
        failed("mdi_printcfg: resput failed");
    return status;
}

int key_number(const std::string& text)
{
    return text == "RM_KEY" ? system_key : leading_number(text).value_or(0);
}

int resget(const std::string& key, const std::string& parameter)
{
    const int number = key_number(key);
    const resmgr_session session("resget", for_reading);
    if (!session)
        return session.status;
    const std::string name = parameter.substr(0, parameter.find(','));
    StartList({{"KEY", 5}, {"PARAM", 18}, {"VALN", 5}, {"VALUE", 50}});
    int status = 0, index = 0;
    for (std::string value;; ++index) {
        status = RMgetvals(number, parameter, index, value);
        if (status || !is_set(value))
            break;
        AddToList({key, name, std::to_string(index), value});
    }
    if (status == needs_type)
        failed("resget: add ,[nsr] after %s", parameter.c_str());
    else if (status)
        failed("resget: RMgetvals failed with %d", status);
    if (index == 0) {
        failed("resget: parameter '%s' not set at key %d", name.c_str(), number);
        status = status ? status : needs_type;
    }
    return status;
}

// --- Writing ---

static int write_values(int key, const std::string& names, const std::string& values,
                        char delimiter)
{
    const int status = RMputvals_d(key, names, values, delimiter);
    if (status == needs_type)
        failed("resput: paramvalue '%s' needs ,[nsr] typing", names.c_str());
    else if (status)
        failed("resput: RMputvals key=%s param='%s' failed with %d(%s)",
               key == system_key ? "RM_KEY" : std::to_string(key).c_str(), names.c_str(), status,
               std::strerror(status));
    return status;
}

static int write_with_backup(int key, const std::string& names, const std::string& values,
                             char delimiter)
{
    resmgr_session session("resput", for_both);
    if (!session)
        return session.status;
    const int backup = active_backup_key();
    int status = write_values(key, names, values, delimiter);
    if (!status && backup >= 0 && key == backup)
        failed("resput: trying to write to backupkey twice!");
    else if (!status && backup >= 0)
        status = write_values(backup, names, values, delimiter);
    const int closing = session.close();
    return status ? status : closing;
}

int resput(const std::string& key, const std::string& assignments)
{
    const size_t equals = assignments.find('=');
    if (equals == std::string::npos)
        return failed("resput: no '=' found");
    if (equals + 1 == assignments.size())
        return failed("resput: no value in '%s' found", assignments.c_str());
    const int number = key_number(key);
    if (number == 0)
        return failed("resput: invalid key %s", key.c_str());
    const int status = write_with_backup(number, assignments.substr(0, equals),
                                         assignments.substr(equals + 1), delim);
    if (status)
        return status;
    StartList({{"ADDSTATUS", 4}});
    AddToList({"success"});
    return 0;
}

// The database splits values at this character. Only ranges contain it: as_bounds() puts it between
// their two bounds.
static constexpr char rare_delimiter = '\1';

int put_value(int key, const std::string& parameter, const std::string& value)
{
    return write_with_backup(key, parameter, value, rare_delimiter);
}

int put_text(int key, const std::string& parameter, const std::string& value)
{
    return put_value(key, parameter + ",s", value);
}

std::string as_bounds(std::string range)
{
    std::replace(range.begin(), range.end(), '-', rare_delimiter);
    return range;
}

int put_without_backup(int key, const std::string& parameter, const std::string& value)
{
    return RMputvals_d(key, parameter, value, rare_delimiter);
}

// --- Keys ---

int ItypeSet(int key)
{
    std::string value;
    const resmgr_session session("ItypeSet", for_reading);
    if (!session || read_value("ItypeSet", key, "ITYPE", value))
        return -1;
    return is_set(value);
}

int ResmgrNextKey(int& key)
{
    resmgr_session session("ResmgrNextKey", for_writing);
    if (!session)
        return session.status;
    if (const int status = RMnewkey(key)) {
        failed("ResmgrNextKey: RMnewkey returned %d", status);
        return status;
    }
    return session.close();
}

int ResmgrDelKey(int key)
{
    resmgr_session session("ResmgrDelKey", for_writing);
    if (!session)
        return session.status;
    if (const int status = RMdelkey(key)) {
        failed("ResmgrDelKey: RMdelkey returned %d", status);
        return status;
    }
    return session.close();
}

int ResmgrHighestKey()
{
    const resmgr_session session("ResmgrHighestKey", for_reading);
    if (!session)
        return -1;
    const std::vector<int> keys = all_keys();
    return keys.empty() ? 0 : keys.back();
}

int ResmgrGetNumBoards(const std::string& driver)
{
    if (driver.empty())
        return failed("ResmgrGetNumBoards:  null modname!");
    if (driver == "-" || driver == "unused")
        return failed("ResmgrGetNumBoards: invalid modname '%s'", driver.c_str());
    const resmgr_session session("ResmgrGetNumBoards", for_reading);
    if (!session)
        return -1;
    int count = 0;
    for (int key; !RMgetbrdkey(driver, count, key);)
        ++count;
    return count;
}

static word_list installed_parameters(const std::string& custom)
{
    word_list names = {
        "MODNAME",       "BINDCPU",        "UNIT",         "IPL",       "NIC_CUST_PARM",
        "NIC_CARD_NAME", "BCFGPATH",       "ENTRYTYPE",    "ODIMEM",    "IICARD",
        "TOPOLOGY",      "BACKUPKEY",      "ODI_TOPOLOGY", "MDI_NETX",  "LINKSET_ELEMENT",
        "DRIVER_TYPE",   "NETINFO_DEVICE", "DEV_NAME",     "NIC_DEPEND"};
    if (is_set(custom))
        for (const std::string& name : split_words(custom))
            names.insert(names.end(), {name, name + "_", "_" + name});
    return names;
}

int ResmgrDelInfo(int key)
{
    static const char* const self = "ResmgrDelInfo";
    resmgr_session session(self, for_writing);
    std::string bus, custom, backup, interrupt_type;
    if (!session || read_value(self, key, "BRDBUSTYPE", bus) ||
        read_value(self, key, "NIC_CUST_PARM,s", custom) ||
        read_value(self, key, "BACKUPKEY,s", backup) ||
        read_value(self, leading_number(backup).value_or(0), "ITYPE", interrupt_type))
        return -1;
    const int type = leading_number(bus).value_or(0);
    if (type == ISA) {
        if (const int status = ResmgrDelKey(key))
            return failed("ResmgrDelInfo: ResmgrDelKey returned %d", status);
        return session.close();
    }
    if (type != EISA && type != PCI && type != MCA) {
        notice("ResmgrDelInfo: unknown bus type %d at rmkey %d", type, key);
        return 0;
    }
    word_list names = installed_parameters(custom);
    // The backup key has an ITYPE only if the installation wrote the board's ITYPE.
    // An ITYPE from the firmware must stay.
    if (is_set(interrupt_type))
        names.push_back("ITYPE");
    for (const std::string& name : names)
        if (RMdelvals(key, name))
            return failed("ResmgrDelInfo: error deleting parameter '%s' at key %d", name.c_str(),
                          key);
    return session.close();
}
