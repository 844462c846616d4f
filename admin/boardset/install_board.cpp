// All checks run before any change. If a later step fails, the changes are undone, but the driver's
// package stays in the link kit.

#include "install_board.hpp"

#include "board_parameters.hpp"
#include "configuration_change.hpp"
#include "diagnostics.hpp"
#include "installation.hpp"
#include "isa_detection.hpp"
#include "isa_resources.hpp"
#include "kernel_variables.hpp"
#include "key_searches.hpp"
#include "linkset.hpp"
#include "next_boards.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"
#include "staging.hpp"
#include "topologies.hpp"
#include "unclaimed_boards.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

using namespace slot;

// --- Checks ---

static bool read_argument(const installation& install, int place, const char* name, int& number)
{
    const std::string& text = install.arguments[place];
    const auto value = whole_number(text);
    if (value)
        number = *value;
    else
        failed("invalid %s %s", name, text.c_str());
    return value.has_value();
}

static bool read_arguments(installation& install)
{
    int index, reserved;
    if (install.arguments.size() < 5)
        return refuse("idinstall requires at least 5 arguments");
    if (!read_argument(install, 0, "bcfgindex", index))
        return false;
    if (index >= bcfgfileindex)
        return refuse("bcfgindex %d >= maximum(%d)", index, bcfgfileindex);
    install.index = index;
    if (!read_argument(install, 1, "oldnetisl", reserved))
        return false;
    if (reserved != 0)
        return refuse("invalid oldnetisl %d (must be 0)", reserved);
    if (!read_argument(install, 2, "failover", install.failover))
        return false;
    if (install.failover > 1)
        return refuse("invalid failover %d (must be 0 or 1)", install.failover);
    if (!read_argument(install, 3, "lanwan", install.lanwan))
        return false;
    if (install.lanwan != LAN && install.lanwan != WAN)
        return refuse("lanwan must be %d(LAN) or %d(WAN)", LAN, WAN);
    return true;
}

static bool check_topology(const installation& install)
{
    const word_list names = all_words(install.index, TOPOLOGY);
    if (names.empty())
        return refuse("TOPOLOGY not defined for bcfgindex %d", install.index);
    for (const std::string& name : names) {
        const topology* found = find_topology(name);
        if (found && found->kinds & install.lanwan)
            return true;
    }
    return refuse("bcfgindex %d doesn't support lanwan of %d", install.index, install.lanwan);
}

static bool check_files(const installation& install)
{
    const std::filesystem::path package =
        std::filesystem::path(bcfgfiles[install.index].path).parent_path();
    if (bcfgfiles[install.index].FullDSP != 1)
        return refuse("The necessary DSP files were not found");
    bool is_complete = true;
    for (const std::string& name : all_words(install.index, FILES)) {
        std::error_code missing;
        if (std::filesystem::exists(package / name, missing))
            continue;
        failed("file %s listed in FILES= not present", (package / name).c_str());
        is_complete = false;
    }
    return is_complete;
}

static bool check_driver(installation& install)
{
    const std::string driver = install.driver();
    if (install.failover && !has_word(install.index, FAILOVER, "true"))
        return refuse("driver does not support failover mode");
    if (driver.empty())
        return refuse("DRIVER_NAME not set for bcfgindex %d", install.index);
    install.boards = ResmgrGetNumBoards(driver);
    install.number = free_board_number(driver);
    if (install.boards < 0 || install.number < 0)
        return refuse("idinstall: ResmgrGetNumBoards returned -1");
    const int limit = AtMAX_BDLimit(install.index);
    if (limit < 0)
        failed("idinstall: AtMAX_BDLimit returned -1");
    else if (limit)
        failed("You've reached the maximum number of boards that this driver can handle");
    return limit == 0;
}

// --- Checks of the board ---

static bool check_found_board(installation& install)
{
    const auto argument = FindStringListText(install.arguments, "KEY=");
    if (!argument) {
        return refuse("BUS is non-ISA at bcfgindex %d but no KEY= argument supplied!",
                      install.index);
    }
    const auto key = whole_number(*argument);
    const int highest = ResmgrHighestKey();
    if (!key)
        return refuse("bogus KEY=%s", argument->c_str());
    if (highest < 0)
        return refuse("idinstall: ResmgrHighestKey returned -1");
    if (*key < 1 || *key > highest)
        return refuse("idinstall: key must be from 1 to %d", highest);
    const std::string driver = value_at("idinstall", *key, "MODNAME");
    if (kind_of(driver) != key_kind::unclaimed)
        return refuse("resmgr key %d already taken by driver %s", *key, driver.c_str());
    if (!suits_board(install.index, *key))
        return refuse("bcfgindex %d does not support the board at resmgr key %d", install.index,
                      *key);
    install.key = *key;
    return !has_isa_arguments(install.arguments);
}

static bool check_resource(const installation& install, const isa_resource& resource)
{
    const char *variable = resource.variable, *argument = resource.argument;
    const auto value = FindStringListText(install.arguments, std::string(argument) + "=");
    const auto old =
        FindStringListText(install.arguments, std::string(resource.old_argument) + "=");
    const bool is_defined = StringListNumWords(install.index, resource.slot) > 0;
    if (value && !is_defined) {
        return refuse("%s isn't defined in bcfg file so don't pass %s as argument", variable,
                      argument);
    }
    if (!value && is_defined)
        return refuse("%s= exists in bcfg but %s=x arg. not supplied", variable, argument);
    if (old && !is_defined)
        return refuse("%s= supplied but bcfg doesn't use %s=!", resource.old_argument, variable);
    if (!is_defined)
        return true;
    if (!is_offered(install.index, resource.slot, argument, *value) ||
        (old && !is_offered(install.index, resource.slot, resource.old_argument, *old)))
        return false;
    const int answer = IsParam(resource.slot, *value, -1);
    if (answer < 0)
        failed("idinstall: error in Isparam for %s", variable);
    else if (!answer)
        failed("idinstall: %s %s already taken in resmgr", argument, value->c_str());
    return answer > 0;
}

static bool check_isa_resources(const installation& install)
{
    if (!(cm_bustypes & ::ISA)) {
        return refuse(
            "idinstall - can't install ISA card as this machine doesn't have an ISA bus!");
    }
    if (install.arguments.size() < 6)
        return refuse("idinstall for ISA requires at least 6 arguments");
    if (FindStringListText(install.arguments, "KEY="))
        return refuse("ISA drivers do not have a KEY= argument");
    return std::all_of(
        std::begin(isa_resources), std::end(isa_resources),
        [&](const isa_resource& resource) { return check_resource(install, resource); });
}

static bool check_board(installation& install)
{
    const int buses = file_buses(install.index);
    if (buses & (::PCI | ::EISA | ::MCA))
        return check_found_board(install);
    if (buses & ::ISA)
        return check_isa_resources(install);
    failed("unsupported bus type for idinstall at bcfgindex %d", install.index);
    return refuse("(did you forget to set AUTOCONF=false in the bcfg file?)");
}

static bool check_choices(installation& install)
{
    const auto choices = custom_choices(install.arguments, install.index);
    install.choices = choices.value_or(std::vector<custom_choice>());
    return choices.has_value();
}

static bool check_request(installation& install)
{
    const resmgr_session session("idinstall", for_reading);
    return session && read_arguments(install) && check_topology(install) && check_files(install) &&
           check_driver(install) && check_board(install) && check_choices(install);
}

// --- Changes ---

static bool put_driver_into_link_kit(installation& install)
{
    if (install.boards) {
        const std::string path = at("/etc/conf/.sdevice.d/" + install.driver());
        if (!ReadSystemFile(install.entry, path))
            return true;
        return refuse("idinstall: problem reading .sdevice.d System file");
    }
    if (!DoDSPStuff(install))
        return refuse("idinstall: DoDSPStuff failed");
    if (!DoExtraDSPStuff(install))
        return refuse("idinstall: DoExtraDSPStuff failed");
    return true;
}

// Puts `option` before each module, as in "-M e3B -M dlpi ".
static std::string module_list(const word_list& modules, const std::string& option = "")
{
    std::string text;
    for (const std::string& module : modules)
        text += option + shell_quoted(module) + " ";
    return text;
}

static bool run_configuration_commands(const installation& install)
{
    for (const std::string& command : all_lines(install.index, CONFIG_CMDS)) {
        const int status = runcommand(command);
        if (status < 0)
            return refuse("couldn't execute CONFIG_CMDS %s", command.c_str());
        if (status)
            notice("ignoring non-zero return(%d) from CONFIG_CMDS cmd %s", status, command.c_str());
    }
    return true;
}

static void try_device(const installation& install)
{
    const char* path = install.device_path.c_str();
    if (HasString(install.index, TOPOLOGY, "TOKEN", true) == 1 ||
        HasString(install.index, TOPOLOGY, "token", true) == 1 || install.lanwan == WAN ||
        install.fullrelink) {
        notice("not opening %s since topology has TOKEN or is WAN or we just did a full idbuild -B",
               path);
        return;
    }
    const int device = open(at(path).c_str(), O_RDONLY | O_CLOEXEC);
    if (device < 0)
        notice("An open of %s failed with errno=%d(%s); check the console and "
               "/usr/adm/log/osmlog for possible reasons",
               path, errno, std::strerror(errno));
    else
        close(device);
}

static bool build_and_load(const installation& install)
{
    const word_list& modules = install.modules;
    const auto with_modules = [&](word_list words) {
        words.insert(words.end(), modules.begin(), modules.end());
        return words;
    };
    if (modules.empty() && !install.fullrelink)
        return true;
    if (!modules.empty())
        runcommand(kernel_command("modadmin", with_modules({"-U"})));
    word_list build;
    for (const std::string& module : modules)
        build.insert(build.end(), {"-M", module});
    if (docmd(kernel_command("idbuild", install.fullrelink ? word_list{"-B"} : build)))
        return refuse("command: idbuild %s failed", module_list(modules, "-M ").c_str());
    if (!modules.empty() && runcommand(kernel_command("modadmin", with_modules({"-l"}))))
        notice("problems loading the following DLMs (see console and /usr/adm/log/osmlog): %s",
               module_list(modules).c_str());
    for (const kernel_patch& patch : install.patches) {
        notice("setting PATCH custom parameter %s to %d", patch.symbol.c_str(), patch.value);
        patch_kernel_variable(patch.symbol, patch.value);
    }
    if (!run_configuration_commands(install))
        return false;
    try_device(install);
    return true;
}

static bool set_firmware(const installation& install)
{
    if (!(file_buses(install.index) & ::ISA))
        return true;
    if (!set_isa_firmware(install.arguments, install.index, install.key, firmware_change::install))
        return refuse("idinstall: isaautodetect returned error");
    return update_configuration("idinstall", " for isaautodetect");
}

static bool carry_out(installation& install)
{
    if (!put_driver_into_link_kit(install))
        return false;
    if (!DoResmgrStuff(install))
        return refuse("idinstall: DoResmgrStuff failed");
    if (!DoRemainingStuff(install))
        return refuse("idinstall: DoRemainingStuff failed");
    return record_board(install) && update_configuration("idinstall") &&
           (!bflag || build_and_load(install)) && set_firmware(install);
}

static void reply(const installation& install)
{
    const bool needs_reboot = install.fullrelink || has_word(install.index, REBOOT, "true");
    const auto answer = [](bool is_yes) { return is_yes ? "Y" : "N"; };
    StartList({{"STATUS", 9},
               {"YOU_RUN_IDBUILD", 4},
               {"FULL_IDBUILD_NECESSARY", 11},
               {"REBOOT_NECESSARY", 7},
               {"IDBUILDARGS", 80},
               {"MODULES", 80}});
    AddToList({"success", answer(!bflag && !install.modules.empty()),
               answer(!bflag && install.fullrelink), answer(needs_reboot),
               module_list(install.modules, "-M "), module_list(install.modules)});
}

// --- After a failure ---

// Removes the files in RM_ON_FAILURE, unless the driver still has boards.
static void remove_listed_files(const installation& install)
{
    const word_list lines = all_lines(install.index, RM_ON_FAILURE);
    if (lines.empty() || ResmgrGetNumBoards(install.driver()) != 0)
        return;
    notice("removing RM_ON_FAILURE files...");
    for (const std::string& line : lines)
        for (const std::string& path : split_words(line))
            if (runcommand(command_line({"/bin/rm", "-rf", "--", path})))
                notice("problem removing file/directory %s - not there?", path.c_str());
}

static void forget_board(const installation& install)
{
    if (install.backup_key < 0)
        return;
    resmgr_session session("idinstall", for_both);
    if (session) {
        ResmgrDelInfo(install.key);
        ResmgrDelKey(install.backup_key);
    }
}

static void clean_up(const installation& install)
{
    const std::string net = "net" + std::to_string(install.net);
    notice("idinstall: an error occurred.  Cleaning up...");
    if (install.index >= 0)
        remove_listed_files(install);
    if (install.has_dlpimdi_line)
        remove_dlpimdi_entry(net, install.failover);
    forget_board(install);
    if (install.has_net_instance && docmd(kernel_command("idinstall", {"-P", "nics", "-d", net})))
        failed("couldn't idinstall -d %s from link kit", net.c_str());
    if (install.has_interface)
        remove_interface(install.interface);
    if (install.has_linkset_files)
        remove_linkset_files(install.interface);
}

// Turns off the check in boot_check.cpp for commands that an installation runs. The check would
// report unfinished records as errors.
class no_boot_check {
public:
    no_boot_check() { setenv("__BOARDSET_NOPOLICEMAN", "1", 1); }
    ~no_boot_check() { setenv("__BOARDSET_NOPOLICEMAN", "0", 1); }
};

int idinstall(const word_list& arguments)
{
    const no_boot_check installing;
    if (ensureprivs())
        return failed("idinstall: insufficient priviledge to perform this command");
    const configuration_change change("idinstall");
    if (!change)
        return -1;
    installation install(arguments);
    bool is_good = check_request(install);
    if (is_good && HasString(install.index, TYPE, "MDI", true) == 1) {
        install.net = element_names().net_number(install.driver() + std::to_string(install.number));
        is_good = install.net >= 0 || refuse("idinstall: error in getlowestnetX");
    }
    if (is_good) {
        const bool is_silent =
            !FindStringListText(arguments, "__CHARM=").value_or("").starts_with('0');
        // After a reported error, the caller gets the error instead of the reply, and assumes that
        // the installation failed. So undo the installation, even if carry_out() succeeded.
        is_good = !mdi_printcfg(is_silent ? 0 : 1) && carry_out(install) && !OpGotError;
        mdi_printcfg(1);
    }
    if (is_good)
        reply(install);
    else
        clean_up(install);
    return is_good ? 0 : -1;
}
