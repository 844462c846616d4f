// One command can change several settings. If a change fails, those before it stay.

#include "modify_board.hpp"

#include "backup_keys.hpp"
#include "configuration_change.hpp"
#include "custom_parameters.hpp"
#include "diagnostics.hpp"
#include "isa_detection.hpp"
#include "isa_resources.hpp"
#include "kernel_variables.hpp"
#include "key_searches.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "queries.hpp"
#include "reply.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"

using namespace slot;

struct modification {
    const word_list& arguments;
    int index, key; // the board's key, or its backup key if the board is missing
    bool fullrelink = false;
};

// If the parameter affects more than this board, changes it in the kernel.
static void apply_scope(modification& change, const std::string& name, const std::string& value)
{
    const std::string scope = upper_case(value_at("idmodify", change.key, "_" + name + ",s"));
    if (scope == "DRIVER" || scope == "GLOBAL") {
        runcommand(kernel_command("idtune", {"-f", "-c", name, value}));
        notice("setting fullrelink to 1 because of DRIVER/GLOBAL custom %s", name.c_str());
        change.fullrelink = true;
    }
    if (scope == "PATCH")
        if (const auto number = patch_number(value)) {
            notice("idmodify: patching %s to new value %d", name.c_str(), *number);
            patch_kernel_variable(name, *number);
        }
}

static bool change_custom_parameters(modification& change)
{
    const int count = showcustomnum(change.index);
    for (int x = 1; x <= count; ++x) {
        const std::string name = custom_name("idmodify", change.index, x, count);
        if (name.empty())
            return false;
        const auto value = FindStringListText(change.arguments, name + "=");
        const auto choice = FindStringListText(change.arguments, name + "_=");
        if (!value)
            continue;
        apply_scope(change, name, *value);
        if (put_text(change.key, name, *value))
            return false;
        if (!choice) {
            return refuse("idmodify: required argument '%s_=' not supplied as argument to idmodify",
                          name.c_str());
        }
        if (put_text(change.key, name + "_", *choice))
            return false;
    }
    return count >= 0;
}

static bool put_resource(const modification& change, const isa_resource& resource,
                         const std::string& value)
{
    return !put_value(change.key, resource.argument, resource.is_range ? as_bounds(value) : value);
}

// Returns 1 if no other board uses the value, 0 if one does, -1 on failure.
static int is_free(const modification& change, const isa_resource& resource,
                   const std::string& value)
{
    const int answer = IsParam(resource.slot, value, change.key);
    if (answer < 0)
        failed("idmodify - IsParam for %s returned -1",
               resource.is_range ? resource.argument : resource.variable);
    return answer;
}

// Gets a resource's new value, if it changes. Returns false if the board-configuration file does
// not offer that value.
static bool read_change(const modification& change, const isa_resource& resource,
                        const std::string& current, std::optional<std::string>& value)
{
    value = FindStringListText(change.arguments, resource.argument + std::string("="));
    if (!value)
        return true;
    const std::string typed = strtolower(*value);
    value = resource.is_range ? typed : stored_number(resource.slot, typed);
    if (*value != current)
        return is_offered(change.index, resource.slot, resource.argument, typed);
    value.reset();
    return true;
}

static bool change_resource(const modification& change, const isa_resource& resource,
                            const std::string& current)
{
    std::optional<std::string> value;
    if (!read_change(change, resource, current, value))
        return false;
    if (!value)
        return true;
    const int answer = is_free(change, resource, *value);
    if (!answer)
        failed("idmodify - %s=%s not available in resmgr", resource.argument, value->c_str());
    return answer > 0 && put_resource(change, resource, *value);
}

// set_isa_firmware() makes the driver write the new ports to the board. Some drivers also store
// them in the resource manager. So if the ports are free before the call but not after it, the
// driver has stored them, and put_resource() is not needed.
static bool change_ports(const modification& change, const isa_resource& resource,
                         const std::string& current)
{
    std::optional<std::string> value;
    if (!read_change(change, resource, current, value))
        return false;
    const int before = value ? is_free(change, resource, *value) : 1;
    if (before < 0)
        return false;
    if (!before)
        return refuse("idmodify-IOADDR=%s not available in resmgr", value->c_str());
    if (!set_isa_firmware(change.arguments, change.index, change.key, firmware_change::modify))
        return refuse("idmodify - the call to isaautodetect failed");
    if (!value)
        return true;
    const int after = is_free(change, resource, *value);
    if (after)
        return after > 0 && put_resource(change, resource, *value);
    notice("idmodify: ioaddr=%s was available but not now; driver probably called cm_AT_putconf - "
           "ignoring",
           value->c_str());
    return true;
}

static bool change_isa_resources(const modification& change, const std::string& element)
{
    isa_parameters current;
    if (!showISAcurrent(element, current))
        return refuse("idmodify - showISAcurrent failed");
    if (!(cm_bustypes & ::ISA))
        return refuse("idmodify - can't modify ISA card as this machine doesn't have an ISA bus!");
    if (FindStringListText(change.arguments, "OLDIOADDR="))
        return refuse("idmodify - the OLDIOADDR parameter cannot be supplied as an argument");
    const auto& [irq, dma, ports, memory] = isa_resources;
    return change_resource(change, irq, current.irq) && change_resource(change, dma, current.dma) &&
           change_resource(change, memory, current.memaddr) &&
           change_ports(change, ports, current.ioaddr);
}

static bool change_resources(const modification& change, const std::string& element)
{
    const int buses = file_buses(change.index);
    if (buses & (::PCI | ::EISA | ::MCA))
        return !has_isa_arguments(change.arguments);
    if (buses & ::ISA)
        return change_isa_resources(change, element);
    failed("unsupported bus type for idmodify at bcfgindex %d", change.index);
    return refuse("(did you forget to set AUTOCONF=false in the bcfg file?)");
}

int idmodify(const word_list& arguments)
{
    if (ensureprivs())
        return failed("idmodify: insufficient priviledge to perform this command");
    const configuration_change alone("idmodify");
    if (!alone)
        return -1;
    if (arguments.size() < 2)
        return failed("idmodify requires at least 2 arguments");
    const std::string& element = arguments[0];
    const int index = elementtoindex(element);
    if (index < 0)
        return failed("idmodify: elementtoindex failed");
    if (!check_names("idmodify", {arguments.begin() + 1, arguments.end()}, index))
        return -1;
    const int key = resshowkey(element, key_kind::configured),
              backup = resshowkey(element, key_kind::backup);
    if (backup < 0)
        return failed("idmodify: couldn't get backup key from element %s in resmgr",
                      element.c_str());
    if (key < 0)
        notice("idmodify: couldn't find element %s in resmgr -- using backup parameter instead",
               element.c_str());
    else
        StartBackupKey(backup);

    modification change{arguments, index, key < 0 ? backup : key};
    const bool is_good = change_custom_parameters(change) && change_resources(change, element) &&
                         update_configuration("idmodify");
    EndBackupKey();
    if (!is_good)
        return -1;
    if (bflag && change.fullrelink) {
        if (docmd(kernel_command("idbuild", {"-B"})))
            return failed("idmodify: command idbuild -B failed");
        change.fullrelink = false;
    }
    StartList({{"STATUS", 10}, {"FULLRELINKREQUIRED", 20}, {"REBOOTREQUIRED", 20}});
    AddToList({"success", change.fullrelink ? "Y" : "N", "N"});
    return 0;
}
