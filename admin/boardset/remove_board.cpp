// Removing a driver's last board also removes the driver from the link kit, and modules that no
// other driver needs. The backup key is deleted last, so that a failed removal can be repeated.

#include "remove_board.hpp"

#include "configuration_change.hpp"
#include "diagnostics.hpp"
#include "key_searches.hpp"
#include "linkset.hpp"
#include "odi_memory.hpp"
#include "outside_commands.hpp"
#include "queries.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "staging.hpp"

#include <algorithm>

struct removal {
    std::string element;
    bool is_failover;
    int index; // of the board's file; -1 if it is not loaded
    driver_facts facts;
    std::string net; // the "net" interface of an MDI driver
    bool needs_relink = false;
};

// Reads the driver's data from the board's key or its backup key.
static bool read_facts(removal& board, int key, bool is_backup)
{
    if (const int status = ResGetNameTypeDeviceDepend(key, is_backup, board.facts))
        return refuse("idremove: resgettype returned %d", status);
    board.facts.type = upper_case(board.facts.type);
    if (board.facts.type != "MDI" || !ResmgrGetNetX(key, board.net))
        return true;
    return refuse(is_backup ? "idremove: couldn't get backup netXstring key=%d"
                            : "idremove: couldn't get netXstring at key %d",
                  key);
}

// Clears the board's own key, and removes REALKEY from its backup keys. Otherwise the check at
// system start would report the board as missing.
static bool forget_board(int key, const std::vector<int>& backups)
{
    resmgr_session session("idremove", for_both);
    if (!session || (key >= 0 && ResmgrDelInfo(key)))
        return refuse("idremove: ResmgrDelKey returned failure");
    for (int backup : backups)
        RMdelvals(backup, "REALKEY");
    return !session.close();
}

static bool delete_keys(const std::vector<int>& keys)
{
    resmgr_session session("idremove", for_both);
    return session &&
           std::none_of(keys.begin(), keys.end(), [](int key) { return ResmgrDelKey(key); }) &&
           !session.close();
}

static void remove_module(const std::string& module, bool unload)
{
    if (unload)
        runcommand(kernel_command("modadmin", {"-U", module}));
    runcommand(kernel_command("idinstall", {"-P", "nics", "-d", module}));
}

static bool remove_type_support(removal& board)
{
    const std::string& type = board.facts.type;
    if (type == "MDI") {
        remove_module(board.net, true);
        return remove_dlpimdi_entry(board.net, board.is_failover);
    }
    if (type == "ODI") {
        const int was_tuned = DoODIMEMTune(0);
        board.needs_relink = was_tuned > 0;
        return was_tuned >= 0 || refuse("idremove: DoODIMEMTune failed");
    }
    return type == "DLPI" || refuse("idremove: unknown driver_type %s", type.c_str());
}

static bool remove_driver(const removal& board)
{
    remove_module(board.facts.name, true);
    if (is_set(board.facts.depend))
        for (const std::string& module : split_words(board.facts.depend)) {
            const int is_needed = DependStillNeeded(module);
            if (is_needed < 0)
                return refuse("idremove: DependStillNeeded failed");
            if (!is_needed)
                remove_module(module, false);
        }
    if (board.index < 0) {
        notice("idremove: skipping POST_SCRIPT since no bcfgindex available");
        return true;
    }
    for (const std::string& name : all_lines(board.index, slot::POST_SCRIPT))
        run_script("POST_SCRIPT", name);
    return true;
}

static bool remove_board(removal& board)
{
    const int remaining = ResmgrGetNumBoards(board.facts.name);
    if (remaining < 0)
        return refuse("idremove: ResmgrGetNumBoards returned -1");
    const int of_type = resgetcount(board.facts.type);
    if (of_type < 0)
        return refuse("idremove: resgetcount for %s failed", board.facts.type.c_str());
    remove_interface(board.facts.device);
    if (!remove_type_support(board) || (remaining == 0 && !remove_driver(board)))
        return false;
    if (of_type == 0 && board.facts.type == "ODI")
        for (const char* module : {"toktsm", "fdditsm", "ethtsm", "msm", "lsl", "odisr"})
            remove_module(module, true);
    if (!update_configuration("idremove"))
        return false;
    remove_linkset_files(board.element);
    return true;
}

// An MDI board's element is the name of its module, such as "net0".
static bool is_net_instance(const std::string& element)
{
    return element.starts_with("net") && whole_number(element.substr(3));
}

// Removes a board whose installation was interrupted before its driver was recorded. The driver's
// package stays in the link kit, because its name is unknown.
static bool remove_unfinished(const removal& board, const std::vector<int>& keys)
{
    remove_interface(board.element);
    if (is_net_instance(board.element))
        remove_module(board.element, true);
    if (!remove_dlpimdi_entry(board.element, board.is_failover))
        return false;
    remove_linkset_files(board.element);
    resmgr_session session("idremove", for_both);
    if (!session)
        return false;
    for (int key : keys)
        if (is_set(value_at("idremove", key, "CA_DEVCONFIG")) ? ResmgrDelInfo(key)
                                                              : ResmgrDelKey(key))
            return false;
    return !session.close() && update_configuration("idremove");
}

static bool remove_element(removal& board)
{
    const char* element = board.element.c_str();
    const int key = resshowkey(board.element, key_kind::configured);
    const auto backups = keys_of_element(board.element, key_kind::backup),
               unfinished = keys_of_element(board.element, key_kind::unclaimed);
    if (!backups || !unfinished)
        return false;
    if (key < 0)
        notice("idremove: couldn't find element %s in resmgr - trying backup", element);
    if (key < 0 && backups->empty() && (!unfinished->empty() || is_in_linkset(board.element)))
        return remove_unfinished(board, *unfinished);
    if (key < 0 && backups->empty()) {
        notice(
            "idremove: couldn't find backup key for element %s in resmgr either -- faking success",
            element);
        return true;
    }
    if (key < 0)
        notice("idremove: using backup key information from resmgr for elemement %s", element);
    else if (backups->empty())
        notice("idremove: found primary but can't find backup key for element %s", element);
    return read_facts(board, key < 0 ? backups->front() : key, key < 0) &&
           forget_board(key, *backups) && remove_board(board) && delete_keys(*backups);
}

int idremove(const std::string& element, const std::string& failover)
{
    if (ensureprivs())
        return failed("idremove: insufficient priviledge to perform this command");
    if (!whole_number(failover))
        return failed("invalid failover number %s", failover.c_str());
    if (failover != "0" && failover != "1")
        return failed("failover must be 0 or 1");
    const configuration_change change("idremove");
    if (!change)
        return -1;
    removal board{element, failover == "1", elementtoindex(element), {}, {}};
    if (board.index < 0)
        notice("idremove: could not find LINKSET_ELEMENT in resmgr or driver DSP removed from "
               "/etc/inst");
    if (!remove_element(board))
        return -1;
    if (bflag && board.needs_relink) {
        if (docmd(kernel_command("idbuild", {"-B"})))
            return failed("idremove: command idbuild -B failed");
        board.needs_relink = false;
    }
    StartList({{"STATUS", 30}, {"RELINK_REQUIRED", 20}});
    AddToList({"success", board.needs_relink ? "Y" : "N"});
    return 0;
}
