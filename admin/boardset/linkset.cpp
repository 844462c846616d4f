#include "linkset.hpp"

#include "diagnostics.hpp"
#include "odi_memory.hpp"
#include "outside_commands.hpp"
#include "platform/files.hpp"
#include "platform/hardware.hpp"
#include "staging.hpp"
#include "text_files.hpp"
#include "topologies.hpp"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <string_view>
#include <unistd.h>

using namespace slot;
namespace fs = std::filesystem;

static const char* const folders[] = {"info", "init", "remove", "list", "reconf"};

static std::string linkset_path(const std::string& folder, const std::string& element)
{
    return at("/usr/lib/linkset/" + folder + "/" + element);
}

void remove_linkset_files(const std::string& element)
{
    for (const char* folder : folders)
        unlink(linkset_path(folder, element).c_str());
}

void add_interface(const std::string& interface)
{
    runcommand(kernel_command("netinfo", {"-a", "-d", interface}));
}

void remove_interface(const std::string& interface)
{
    runcommand(kernel_command("netinfo", {"-r", "-d", interface}));
}

// --- The table of MDI boards: "net2:e3B1:N:0::N" ---

// Adds the board's line. Replaces any line that an interrupted installation has left for the same
// interface.
static bool add_dlpimdi_line(const installation& install)
{
    const std::string path = nd_folder("dlpimdi"), net = "net" + std::to_string(install.net) + ":";
    std::error_code problem;
    const bool is_new = !fs::exists(path, problem);
    auto lines = is_new ? text_lines() : read_lines(path);
    if (!lines)
        return refuse("couldn't read %s", path.c_str());
    std::erase_if(*lines, [&](const std::string& line) { return line.starts_with(net); });
    lines->push_back(net + install.driver() + std::to_string(install.number) + ":N:0::N");
    const int status =
        write_lines(path, *lines, is_new ? std::optional<mode_t>(0644) : std::nullopt);
    return !status || refuse("couldn't write %s: %s", path.c_str(), std::strerror(status));
}

std::optional<int> net_of_board(const std::string& board)
{
    for (const std::string& line : read_lines(nd_folder("dlpimdi")).value_or(text_lines())) {
        const size_t colon = line.find(':');
        if (line.starts_with("net") && line.substr(colon + 1).starts_with(board + ":"))
            return whole_number(line.substr(3, colon - 3));
    }
    return {};
}

static void blank_field(std::string& line, const std::string& net)
{
    if (line.starts_with(net + ":"))
        line.erase(0, net.size());
    const size_t field = line.find(":" + net + ":");
    if (field != std::string::npos)
        line.erase(field + 1, net.size());
}

bool remove_dlpimdi_entry(const std::string& net, bool is_failover)
{
    const std::string path = nd_folder("dlpimdi");
    std::error_code missing;
    if (!fs::is_regular_file(path, missing))
        return true;
    const auto before = read_lines(path);
    auto lines = before;
    if (lines && is_failover)
        for (std::string& line : *lines)
            blank_field(line, net);
    else if (lines)
        std::erase_if(*lines, [&](const std::string& line) { return line.starts_with(net + ":"); });
    if (lines && (lines == before || !write_lines(path, *lines)))
        return true;
    return refuse("couldn't remove %s from dlpimdi file", net.c_str());
}

bool is_in_linkset(const std::string& element)
{
    if (element.find('/') != std::string::npos)
        return false;
    const auto lines = read_lines(nd_folder("dlpimdi")).value_or(text_lines());
    return std::any_of(std::begin(folders), std::end(folders),
                       [&](const char* folder) {
                           return !access(linkset_path(folder, element).c_str(), F_OK);
                       }) ||
           std::any_of(lines.begin(), lines.end(),
                       [&](const std::string& line) { return line.starts_with(element + ":"); });
}

// --- The files of a board ---

static bool write_file(const std::string& path, const std::string& text, mode_t mode)
{
    const int status = replace_file(path, text, mode);
    return !status || refuse("couldn't open %s for writing, errno=%d", path.c_str(), status);
}

// Quotes a value for the shell, and ends the line.
static std::string quoted(const std::string& value)
{
    std::string text = "\"";
    for (char c : value)
        text +=
            (std::string("\"\\$`").find(c) == std::string::npos ? "" : "\\") + std::string(1, c);
    return text + "\"\n";
}

static int bus_rating(const installation& install)
{
    std::string bus = upper_case(install.value(BUS));
    switch (bcfgbustype(bus)) {
    case ::ISA:
        return install.value(DMA).empty() && install.value(MEM).empty() ? 10 : 20;
    case ::EISA:
    case ::MCA:
        return 30;
    case ::PCI:
        return 40;
    case ::PCCARD:
    case ::PNPISA:
        return 25;
    default:
        return 0;
    }
}

struct board_names {
    std::string element, device, interface_name, info_name;
    int interface_number;
};

static board_names names_of(const installation& install, const std::string& type)
{
    const std::string driver = install.driver(), number = std::to_string(install.number);
    if (type == "MDI") {
        const std::string board = driver + number;
        return {"net" + std::to_string(install.net), "/dev/mdi/" + board, "net", board,
                install.net};
    }
    const std::string element = driver + "_" + number;
    return {element, "/dev/" + element, driver, element, install.number};
}

static std::string description(const installation& install, const board_names& names,
                               const std::string& type)
{
    const std::string topology = upper_case(install.value(TOPOLOGY)),
                      conformance = install.value(CONFORMANCE),
                      rating = std::to_string(bus_rating(install));
    const bool is_ethernet = topology.find("ETHER") != std::string::npos;
    std::string text;
    const auto add = [&](const std::string& name, const std::string& value) {
        text += name + "=" + quoted(value);
    };
    add("NAME", names.info_name);
    add("DEV_NAME", names.device);
    add("DESCRIPTION", install.value(NAME));
    add("UP", install.lanwan == LAN ? "dlpi" : "");
    add("DOWN", "");
    add("NETWORK_MEDIA", strtolower(topology));
    add("NETWORK_FRAME_FMTS", is_ethernet ? "ethernet-II xns llc1 snap" : "llc1 snap");
    add("CONFORMANCE", conformance);
    add(type + "_VERSION", conformance);
    add("SEND_SPEED", rating);
    add("RECEIVE_SPEED", rating);
    add("ACTUAL_SEND_SPEED", install.value(ACTUAL_SEND_SPEED));
    add("ACTUAL_RECEIVE_SPEED", install.value(ACTUAL_RECEIVE_SPEED));
    add("DRIVER_TYPE", type);
    add("BUS", upper_case(install.value(BUS)));
    add("BCFGPATH", bcfgfiles[install.index].path);
    add("INTERFACE_NUMBER", std::to_string(names.interface_number));
    add("INTERFACE_NAME", names.interface_name);
    return text;
}

// The path where the removal scripts find this program.
static const char* const program_link = "/usr/lib/linkset/bin/boardset";

// To remove the board, linkset passes "Y" as the fifth argument.
static std::string removal_script(const std::string& interface, int failover)
{
    return "#!/bin/sh\n# this file created automatically by boardset.\n"
           "[ \"$5\" = \"Y\" ] && /bin/echo idremove " +
           shell_quoted(interface) + " " + std::to_string(failover) + " | " + program_link +
           " >/dev/null 2>&1\nexit 0\n";
}

static bool write_files(installation& install, const board_names& names, const std::string& type)
{
    static const char* const nothing_to_do = "#!/bin/sh\nexit 0\n";
    install.has_linkset_files = true;
    const auto path = [&](const char* folder) { return linkset_path(folder, names.element); };
    return write_file(path("info"), description(install, names, type), 0644) &&
           write_file(path("init"), nothing_to_do, 0755) &&
           write_file(path("remove"), removal_script(install.interface, install.failover), 0755) &&
           write_file(path("list"), nothing_to_do, 0755) &&
           write_file(path("reconf"), nothing_to_do, 0755);
}

// --- Installing a board ---

static bool prepare_odi(installation& install)
{
    const int became_static = EnsureODIMEMstatic();
    if (became_static < 0)
        return refuse("EnsureODIMEMstatic failed");
    if (became_static)
        notice("setting fullrelink to 1 because odimem wasn't $static");
    const bool has_memory = has_word(install.index, ODIMEM, "true");
    const int was_tuned = DoODIMEMTune(has_memory ? 1 : 0);
    if (was_tuned < 0)
        return refuse("DoRemainingStuff: DoODIMEMTune failed");
    if (was_tuned)
        notice("settting fullrelink to 1 because we did odimem idtunes");
    install.fullrelink = install.fullrelink || became_static || was_tuned;
    if (EnsureLSLnodepend() >= 0)
        return true;
    return refuse("EnsureLSLnodepend failed");
}

static bool prepare_mdi(installation& install)
{
    if (install.failover)
        notice("DoRemainingStuff: failover support doesn't exist yet");
    install.has_dlpimdi_line = true;
    if (!add_dlpimdi_line(install))
        return false;
    install.record_text("MDI_NETX", "net" + std::to_string(install.net));
    if (!RealDLPIexists()) {
        notice("Slight problem.  The real dlpi module doesn't exist in the\nlink kit, required for "
               "this MDI driver.  I'll go ahead and add\nit now.");
        if (!add_dlpi_module(install.modules))
            return false;
    }
    install.has_net_instance = true;
    return add_net_instance(install.net, install.modules);
}

static bool create_folders()
{
    for (const char* folder : folders) {
        const std::string path = at(std::string("/usr/lib/linkset/") + folder);
        if (const int status = make_folder(path))
            return refuse("couldn't make %s: %s", path.c_str(), std::strerror(status));
    }
    return true;
}

static bool link_program()
{
    const std::string link = at(program_link);
    std::error_code problem;
    if (fs::exists(link, problem)) // checks the link's target
        return true;
    std::string program = fs::read_symlink("/proc/self/exe", problem);
    constexpr std::string_view mark = " (deleted)"; // added if an upgrade replaced the program
    if (program.ends_with(mark))
        program.erase(program.size() - mark.size());
    fs::remove(link, problem);
    problem.assign(make_folder(fs::path(link).parent_path()), std::generic_category());
    if (!problem)
        fs::create_symlink(program, link, problem);
    return !problem || refuse("couldn't make %s: %s", link.c_str(), problem.message().c_str());
}

bool DoRemainingStuff(installation& install)
{
    for (int needed : {DRIVER_NAME, NAME, TOPOLOGY, TYPE, CONFORMANCE, ACTUAL_SEND_SPEED,
                       ACTUAL_RECEIVE_SPEED, BUS})
        if (install.value(needed).empty())
            return refuse("DoRemainingStuff:  mandatory parameter not defined");
    const std::string type = upper_case(install.value(TYPE));
    if (type != "ODI" && type != "DLPI" && type != "MDI")
        return refuse("DoRemainingStuff: unknown TYPE=%s", type.c_str());
    const board_names names = names_of(install, type);
    install.device_path = names.device;
    install.interface = names.element;
    if (!create_folders() || !link_program())
        return false;
    if (type == "ODI")
        install.record_text("ODI_TOPOLOGY", upper_case(install.value(TOPOLOGY)));
    install.record_text("LINKSET_ELEMENT", names.element);
    install.record_text("DRIVER_TYPE", type);
    install.record_text("NETINFO_DEVICE", install.interface);
    install.record_text("DEV_NAME", names.device);
    if ((type == "ODI" && !prepare_odi(install)) || (type == "MDI" && !prepare_mdi(install)) ||
        !write_files(install, names, type))
        return false;
    if (install.lanwan == LAN) {
        install.has_interface = true;
        add_interface(install.interface);
    }
    return true;
}
