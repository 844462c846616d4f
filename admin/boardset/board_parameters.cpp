#include "board_parameters.hpp"

#include "custom_parameters.hpp"
#include "diagnostics.hpp"
#include "kernel_variables.hpp"
#include "outside_commands.hpp"
#include "platform/hardware.hpp"
#include "resource_manager.hpp"
#include "settings.hpp"

using namespace slot;

static bool write_isa_resources(const installation& install)
{
    if (!(file_buses(install.index) & ::ISA))
        return true;
    if (!(cm_bustypes & ::ISA)) {
        notice("DoResmgrStuff: adding ISA but machine doesn't have ISA bus!");
        return true;
    }
    const auto argument = [&](const char* prefix) {
        return FindStringListText(install.arguments, prefix);
    };
    if (const auto irq = argument("IRQ="))
        if (put_value(install.key, "IRQ", *irq == "2" ? "9" : *irq))
            return false;
    if (const auto dma = argument("DMAC="))
        if (put_value(install.key, "DMAC", *dma))
            return false;
    for (const char* name : {"IOADDR", "MEMADDR"})
        if (const auto range = argument((std::string(name) + "=").c_str()))
            if (!put_range(install.key, name, strtolower(*range)))
                return false;
    return true;
}

static bool write_entry(installation& install)
{
    const system_entry& entry = install.entry;
    const auto unit = leading_number(install.value(UNIT));
    if (entry.bound_cpu >= 0) {
        install.has_bindcpu = true;
        if (put_value(install.key, "BINDCPU", std::to_string(entry.bound_cpu)))
            return false;
    }
    install.has_unit = install.has_ipl = true;
    if (put_value(install.key, "UNIT", std::to_string(unit.value_or(entry.unit))) ||
        put_value(install.key, "IPL", std::to_string(entry.priority)))
        return false;
    const int has_type = ItypeSet(install.key);
    if (has_type < 0)
        failed("DoResmgrStuff: ItypeSet failed");
    return has_type > 0 || (has_type == 0 &&
                            !put_value(install.key, "ITYPE", std::to_string(entry.interrupt_type)));
}

// What a choice does beyond the board's key.
static void apply_choice(installation& install, const std::string& name, const std::string& choice,
                         const std::string& scope)
{
    if (scope == "DRIVER" || scope == "GLOBAL")
        runcommand(command_line({link_kit_command("idtune"), "-f", "-c", name, choice}));
    if (scope == "GLOBAL") {
        notice("setting fullrelink to 1 because of GLOBAL custom parameter %s", name.c_str());
        install.fullrelink = true;
    }
    if (scope == "PATCH")
        if (const auto number = patch_number(choice))
            install.patches.push_back({name, *number});
}

static bool write_custom_parameters(installation& install)
{
    const int count = showcustomnum(install.index);
    word_list names;
    for (int x = 1; x <= count; ++x) {
        const std::string name = custom_name("idinstall", install.index, x, count);
        if (name.empty())
            return false;
        const auto value = FindStringListText(install.arguments, name + "=");
        const auto choice = FindStringListText(install.arguments, name + "_=");
        if (!value) {
            return refuse(
                "mandatory bcfgindex %d CUSTOM[%d] param (%s=) not supplied as argument to "
                "idinstall",
                install.index, x, name.c_str());
        }
        if (!choice) {
            return refuse(
                "mandatory bcfgindex %d parameter '%s%s=' not supplied as argument to idinstall",
                install.index, name.c_str(), "_");
        }
        const std::string scope = custom_scope(install.index, x);
        names.push_back(name);
        if (put_text(install.key, name, *value) || put_text(install.key, name + "_", *choice))
            return false;
        apply_choice(install, name, *choice, scope);
        if (put_text(install.key, "_" + name, scope))
            return false;
    }
    return count == 0 || (count > 0 && !put_text(install.key, "NIC_CUST_PARM", join(names)));
}

static bool write_description(const installation& install)
{
    const auto put_variable = [&](const char* parameter, int slot, const char* end) {
        const std::string value = install.value(slot);
        return value.empty() || !put_text(install.key, parameter, value + end);
    };
    // A dependency is looked for with the blank after it.
    return put_variable("NIC_CARD_NAME", NAME, "") && put_variable("TOPOLOGY", TOPOLOGY, "") &&
           put_variable("NIC_DEPEND", DEPEND, " ") &&
           !put_text(install.key, "BCFGPATH", bcfgfiles[install.index].path) &&
           !put_value(install.key, "ENTRYTYPE", "2") &&
           (!has_word(install.index, TYPE, "ODI") || !has_word(install.index, ODIMEM, "true") ||
            !put_text(install.key, "ODIMEM", "true"));
}

bool DoResmgrStuff(installation& install)
{
    return write_isa_resources(install) && write_entry(install) &&
           write_custom_parameters(install) && write_description(install);
}
