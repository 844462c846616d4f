#include "board_parameters.hpp"

#include "backup_keys.hpp"
#include "custom_parameters.hpp"
#include "diagnostics.hpp"
#include "isa_resources.hpp"
#include "kernel_variables.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "resource_manager.hpp"

using namespace slot;

static void gather_isa_resources(installation& install)
{
    if (!(file_buses(install.index) & ::ISA))
        return;
    install.record("BRDBUSTYPE", std::to_string(::ISA));
    for (const isa_resource& resource : isa_resources) {
        const auto value =
            FindStringListText(install.arguments, std::string(resource.argument) + "=");
        if (!value)
            continue;
        if (resource.is_range)
            install.record(resource.argument, as_bounds(strtolower(*value)));
        else
            install.record(resource.argument, stored_number(resource.slot, *value));
    }
}

static bool gather_entry(installation& install)
{
    const system_entry& entry = install.entry;
    const auto unit = leading_number(install.value(UNIT));
    if (entry.bound_cpu >= 0)
        install.record("BINDCPU", std::to_string(entry.bound_cpu));
    install.record("UNIT", std::to_string(unit.value_or(entry.unit)));
    install.record("IPL", std::to_string(entry.priority));
    const int has_type = install.key < 0 ? 0 : ItypeSet(install.key);
    if (has_type < 0)
        return refuse("DoResmgrStuff: ItypeSet failed");
    if (!has_type)
        install.record("ITYPE", std::to_string(entry.interrupt_type));
    return true;
}

// Sets a kernel parameter or records a patch of the kernel. A choice with the scope BOARD needs
// neither.
static void apply_choice(installation& install, const custom_choice& row)
{
    if (row.scope == "DRIVER" || row.scope == "GLOBAL")
        runcommand(kernel_command("idtune", {"-f", "-c", row.name, row.choice}));
    if (row.scope == "GLOBAL") {
        notice("setting fullrelink to 1 because of GLOBAL custom parameter %s", row.name.c_str());
        install.fullrelink = true;
    }
    if (row.scope == "PATCH")
        if (const auto number = patch_number(row.choice))
            install.patches.push_back({row.name, *number});
}

static void gather_custom_parameters(installation& install)
{
    word_list names;
    for (const custom_choice& row : install.choices) {
        names.push_back(row.name);
        install.record_text(row.name, row.value);
        install.record_text(row.name + "_", row.choice);
        install.record_text("_" + row.name, row.scope);
        apply_choice(install, row);
    }
    if (!names.empty())
        install.record_text("NIC_CUST_PARM", join(names));
}

static void gather_description(installation& install)
{
    const auto record_variable = [&](const char* parameter, int slot) {
        const std::string value = install.value(slot);
        if (!value.empty())
            install.record_text(parameter, value);
    };
    record_variable("NIC_CARD_NAME", NAME);
    record_variable("TOPOLOGY", TOPOLOGY);
    // NIC_DEPEND has a blank after each module, also after the last.
    if (const word_list modules = all_words(install.index, DEPEND); !modules.empty())
        install.record_text("NIC_DEPEND", join(modules) + " ");
    install.record_text("BCFGPATH", bcfgfiles[install.index].path);
    install.record("ENTRYTYPE", "2");
    if (has_word(install.index, TYPE, "ODI") && has_word(install.index, ODIMEM, "true"))
        install.record_text("ODIMEM", "true");
}

bool DoResmgrStuff(installation& install)
{
    gather_isa_resources(install);
    if (!gather_entry(install))
        return false;
    gather_custom_parameters(install);
    gather_description(install);
    return true;
}

static bool write_board(const installation& install, int key, int backup_key)
{
    const std::string driver = install.driver();
    StartBackupKey(backup_key);
    for (const installation::parameter& row : install.parameters)
        if (put_value(key, row.name, row.value))
            return false;
    EndBackupKey();
    return !put_value(key, "MODNAME", driver) && !put_text(backup_key, "BACKUPMODNAME", driver);
}

bool record_board(installation& install)
{
    resmgr_session session("idinstall", for_both);
    if (!session)
        return false;
    int key = install.key;
    if (key < 0)
        if (const int status = ResmgrNextKey(key))
            return refuse("idinstall: couldn't create new key status=%d", status);
    const int backup_key = CreateNewBackupKey(key);
    if (backup_key < 0 || !write_board(install, key, backup_key)) {
        EndBackupKey();
        session.give_up();
        return refuse("idinstall: couldn't record the board at key=%d", key);
    }
    if (session.close())
        return false;
    install.key = key;
    install.backup_key = backup_key;
    return true;
}
