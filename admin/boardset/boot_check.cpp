// The resource manager stores a board's parameters at a key, and a copy at a backup key. If a board
// has moved to another key, its parameters are copied there from the backup key. If a board is
// missing, the network must not start: frames that should go out on this board could go out on
// another one.

#include "boot_check.hpp"

#include "backup_keys.hpp"
#include "diagnostics.hpp"
#include "installation.hpp"
#include "kernel_variables.hpp"
#include "key_searches.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "resource_manager.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

static const char* const self = "CheckResmgrAndDevs";

struct missing_board {
    int backup_key;
    std::string identity, element, card;
    bool is_solved = false;
};

struct findings {
    std::vector<missing_board> missing;
    word_list notices; // not printed at once, because the search may run twice
};

struct recorded_value {
    const char *parameter, *name;
    std::string value;
};

// Fills in the values of `record` from a backup key. Returns false, with a notice, if one is
// missing.
static bool read_record(int key, std::vector<recorded_value>& record, findings& found)
{
    for (recorded_value& row : record) {
        row.value = value_at(self, key, row.parameter);
        if (is_set(row.value))
            continue;
        found.notices.push_back(
            text("CheckResmgrAndDevs: %s not set at backup key %d", row.name, key));
        return false;
    }
    return true;
}

static void check_backup_key(int key, findings& found)
{
    const std::string real = value_at(self, key, "REALKEY,s");
    const int real_key = leading_number(real).value_or(0);
    if (!is_set(real)) {
        found.notices.push_back(text("CheckResmgrAndDevs: REALKEY not set at resmgr key %d", key));
        return;
    }
    if (!real_key) {
        found.notices.push_back(text("invalid REALKEY=%s at resmgr key %d", real.c_str(), key));
        return;
    }
    if (value_at(self, key, "BRDBUSTYPE") == std::to_string(ISA))
        return;
    std::vector<recorded_value> record = {{"BRDID", "BRDID", ""},
                                          {"LINKSET_ELEMENT,s", "LSET_ELEMENT", ""},
                                          {"NIC_CARD_NAME,s", "NIC_CARD_NAME", ""},
                                          {"BACKUPMODNAME,s", "BACKUPMODNAME", ""}};
    if (!read_record(key, record, found))
        return;
    if (value_at(self, real_key, "BRDID") == record[0].value &&
        value_at(self, real_key, "LINKSET_ELEMENT,s") == record[1].value &&
        value_at(self, real_key, "MODNAME") == record[3].value)
        return;
    constexpr size_t most_problems = 50;
    if (found.missing.size() < most_problems)
        found.missing.push_back({key, record[0].value, record[1].value, record[2].value});
    else
        found.notices.push_back(text("ignoring problems with resmgr backup key %d", key));
}

static std::vector<int> keys_of(key_kind kind)
{
    std::vector<int> keys = all_keys();
    std::erase_if(keys, [&](int key) { return kind_of(value_at(self, key, "MODNAME")) != kind; });
    return keys;
}

// Finds missing boards that have moved to a key without a driver, and copies their parameters
// there.
static bool find_moved_boards(std::vector<missing_board>& missing)
{
    for (int key : keys_of(key_kind::unclaimed)) {
        // Skip a backup key, which an interrupted installation can leave without a driver.
        if (is_set(value_at(self, key, "REALKEY,s")))
            continue;
        const std::string identity = value_at(self, key, "BRDID");
        const auto moved =
            std::find_if(missing.begin(), missing.end(), [&](const missing_board& board) {
                return !board.is_solved && board.identity == identity;
            });
        if (moved == missing.end())
            continue;
        if (CopyAllParams(key, moved->backup_key))
            return refuse("CheckResmgrAndDevs: CopyAllParams failed");
        moved->is_solved = true;
    }
    return true;
}

// Finds missing boards whose element now belongs to another board, and links their backup keys to
// that board.
static bool relink_elements(std::vector<missing_board>& missing)
{
    for (missing_board& board : missing) {
        const int key = board.is_solved ? -1 : resshowkey(board.element, key_kind::configured);
        if (key < 0)
            continue;
        if (link_keys(key, board.backup_key))
            return false;
        board.is_solved = true;
    }
    return true;
}

static void patch_kernel(int key)
{
    const std::string names = value_at(self, key, "NIC_CUST_PARM,s");
    if (!is_set(names))
        return;
    for (const std::string& name : split_words(names)) {
        const std::string value = value_at("showCUSTOMcurrent", key, name + "_,s");
        if (upper_case(value_at("showCUSTOMcurrent", key, "_" + name + ",s")) != "PATCH")
            continue;
        if (const auto number = patch_number(value))
            patch_kernel_variable(name, *number);
    }
}

static void try_device(int key)
{
    const std::string path = value_at(self, key, "DEV_NAME,s");
    if (!is_set(path)) {
        notice("CheckResmgrAndDevs: DEV_NAME not set at key %d", key);
        return;
    }
    if (!path.starts_with("/dev/")) {
        notice("CheckResmgrAndDevs: invalid DEV_NAME of '%s'", path.c_str());
        return;
    }
    const int device = open(at(path).c_str(), O_RDONLY | O_CLOEXEC);
    if (device >= 0) {
        close(device);
        return;
    }
    notice("an open of %s failed: %s", path.c_str(), std::strerror(errno));
    notice("this failure may affect protocol stacks");
}

static void check_devices()
{
    const resmgr_session session(self, for_reading);
    if (!session)
        return;
    for (int key : keys_of(key_kind::configured)) {
        const std::string topology = value_at(self, key, "TOPOLOGY,s");
        if (!is_set(value_at(self, key, "LINKSET_ELEMENT,s")))
            continue;
        if (!is_set(topology)) {
            notice("CheckResmgrAndDevs: TOPOLOGY not set at key %d", key);
            continue;
        }
        if (topology.find("TOKEN") == std::string::npos &&
            topology.find("token") == std::string::npos)
            try_device(key);
        patch_kernel(key);
    }
}

static bool report_missing_boards(const std::vector<missing_board>& missing)
{
    const auto is_solved = [](const missing_board& board) { return board.is_solved; };
    if (std::all_of(missing.begin(), missing.end(), is_solved))
        return true;
    PrimeErrorBuffer(52, "the network adapter(s) named below were physically removed from\n\r"
                         "the system.  Re-insert the adapter, run /usr/sbin/linkset to remove\n\r"
                         "its information, then remove the adapter.\n\r");
    Pstderr("%s", ErrorMessage.c_str());
    for (const missing_board& board : missing)
        if (!board.is_solved)
            failed(
                "The network card '%s'\n\rwith board id %s representing /dev/%s was not found in "
                "the resmgr!",
                board.card.c_str(), board.identity.c_str(), board.element.c_str());
    return false;
}

static findings find_missing_boards()
{
    const resmgr_session session(self, for_reading);
    findings found;
    if (session)
        for (int key : keys_of(key_kind::backup))
            check_backup_key(key, found);
    return found;
}

static void print_notices(const findings& found)
{
    for (const std::string& text : found.notices)
        notice("%s", text.c_str());
}

// During the boot, the disk may still be read-only. So this opens the database for writing only if
// a board is missing.
static bool check_backup_keys(std::vector<missing_board>& missing)
{
    findings found = find_missing_boards();
    if (OpGotError || found.missing.empty()) {
        print_notices(found);
        return !OpGotError;
    }
    resmgr_session session(self, for_both);
    if (session)
        found = find_missing_boards(); // again, now that no other process can change the keys
    print_notices(found);
    missing = std::move(found.missing);
    if (!OpGotError && find_moved_boards(missing) && relink_elements(missing))
        return !session.close();
    session.give_up();
    return false;
}

static bool check_boards()
{
    std::vector<missing_board> missing;
    if (!check_backup_keys(missing))
        return false;
    check_devices();
    return report_missing_boards(missing) &&
           (missing.empty() || update_configuration("CheckResmgrAndDevs"));
}

static bool is_daemon_running()
{
    const int pipe = open(nd_folder("dlpidPIPE").c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC);
    if (pipe >= 0)
        close(pipe);
    return pipe >= 0;
}

int CheckResmgrAndDevs(const std::string& argument)
{
    const char* is_installing = std::getenv("__BOARDSET_NOPOLICEMAN");
    if ((is_installing && *is_installing == '1') || argument != "start" || is_daemon_running())
        return 0;
    if (check_boards())
        return 0;
    failed("\a\aNOT STARTING DLPID UNTIL PROBLEM IS SOLVED\a\a");
    failed("\aTHIS PREVENTS FRAMES FROM GOING OUT ON WRONG CARD\a");
    if (isatty(STDERR_FILENO))
        sleep(5); // time to read the messages on the console
    return 1;
}
