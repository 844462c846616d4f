#include "staging.hpp"

#include "diagnostics.hpp"
#include "outside_commands.hpp"
#include "text_files.hpp"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

using namespace slot;
namespace fs = std::filesystem;

staging_directory::staging_directory()
{
    std::string name = at("/var/tmp/boardsetXXXXXX");
    if (mkdtemp(name.data()))
        path = name;
    else
        failed("mkdir(%s) failed", name.c_str());
}

staging_directory::~staging_directory()
{
    std::error_code problem;
    if (chdir("/") || path.empty())
        return;
    fs::remove_all(path, problem);
    if (problem)
        failed("couldn't remove %s: %s", path.c_str(), problem.message().c_str());
}

// --- Files of a package ---

static const word_list module_files = {"Driver.o",        "Driver_atup.o", "Driver_mp.o",
                                       "Driver_ccnuma.o", "Master",        "System"};

static const word_list package_files = {"Driver.o",    "Driver_atup.o",
                                        "Driver_mp.o", "Driver_ccnuma.o",
                                        "Autotune",    "Drvmap",
                                        "Dtune",       "Ftab",
                                        "Init",        "Master",
                                        "Modstub.o",   "Mtune",
                                        "Node",        "Rc",
                                        "Sassign",     "Sd",
                                        "Space.c",     "Stubs.c",
                                        "System",      "firmware.o",
                                        "msg.o"};

static bool copyfile(const fs::path& source, const fs::path& target)
{
    std::error_code problem;
    if (!fs::exists(source, problem))
        return true;
    if (!fs::is_regular_file(source, problem))
        return refuse("copyfile: %s not regular file", source.c_str());
    if (fs::file_size(source, problem) == 0 && !problem)
        return true;
    if (!problem)
        fs::copy_file(source, target, problem);
    if (!problem)
        fs::permissions(target, fs::perms::owner_read | fs::perms::owner_write, problem);
    if (!problem)
        return true;
    return refuse("Problem copying %s to %s: %s", source.c_str(), target.c_str(),
                  problem.message().c_str());
}

static bool copy_files(const word_list& names, const fs::path& package, const fs::path& target)
{
    return std::all_of(names.begin(), names.end(), [&](const std::string& name) {
        return copyfile(package / name, target / name);
    });
}

bool copy_package(const std::string& file, const std::string& target)
{
    const fs::path source = file;
    return (!source.has_filename() || copyfile(source, target / source.filename())) &&
           copy_files(package_files, source.parent_path(), target);
}

// --- System files ---

static bool read_entry(const std::string& line, system_entry& entry)
{
    if (line.size() >= 79 || !std::isalpha(static_cast<unsigned char>(line.c_str()[0])))
        return false;
    char name[15], rest[2];
    entry = {};
    const int fields = std::sscanf(
        line.c_str(), "%14s %c %ld %hd %hd %hd %lx %lx %lx %lx %hd %d %1s", name, &entry.configure,
        &entry.unit, &entry.priority, &entry.interrupt_type, &entry.vector, &entry.io_start,
        &entry.io_end, &entry.memory_start, &entry.memory_end, &entry.dma, &entry.bound_cpu, rest);
    entry.name = name;
    return fields == 11 || fields == 12;
}

int ReadSystemFile(system_entry& entry, const std::string& path)
{
    const auto lines = read_lines(path);
    if (!lines)
        return failed("Couldn't open System file '%s'", path.c_str());
    return std::none_of(lines->begin(), lines->end(),
                        [&](const std::string& line) { return read_entry(line, entry); });
}

int TurnOnSdevs(const std::string& directory)
{
    const std::string path = directory + "/System";
    std::error_code missing;
    if (!fs::exists(path, missing))
        return failed("TurnOnSdevs: System file doesn't exist");
    if (!fs::is_regular_file(path, missing))
        return failed("TurnOnSdevs: System file not a regular file");
    auto lines = read_lines(path);
    if (!lines)
        return failed("TurnOnSdevs: Couldn't open System file");
    system_entry entry;
    const auto line = std::find_if(lines->begin(), lines->end(), [&](const std::string& text) {
        return read_entry(text, entry);
    });
    if (line == lines->end())
        return 0;
    *line = text("%s\t%c\t%ld\t%hd\t%hd\t%hd\t%lx\t%lx\t%lx\t%lx\t%hd\t%d", entry.name.c_str(), 'Y',
                 entry.unit, entry.priority, entry.interrupt_type, entry.vector, entry.io_start,
                 entry.io_end, entry.memory_start, entry.memory_end, entry.dma, entry.bound_cpu);
    return !write_lines(path, *lines) ? 0 : failed("TurnOnSdevs: Couldn't create new System file");
}

// --- Modules ---

int idinstalldriver(const std::string& directory, const std::string& module)
{
    const bool is_known = !access(at("/etc/conf/mdevice.d/" + module).c_str(), F_OK);
    if (chdir(directory.c_str()))
        return failed("idinstalldriver: couldn't chdir to %s", directory.c_str());
    if (TurnOnSdevs(directory))
        return failed("idinstalldriver: couldn't turn on System in %s", directory.c_str());
    return docmd(kernel_command("idinstall",
                                {"-P", "nics", is_known ? "-u" : "-a", "-N", "-e", "-k", module}));
}

bool RealDLPIexists()
{
    const int status = idcheck("-y", "dlpi");
    if (status == 100 || status == -1)
        notice("RealDLPIexists: idcheck -y dlpi encountered an ERROR!");
    return status == 1;
}

static bool install_staged(const staging_directory& staging, const std::string& module,
                           word_list& modules)
{
    if (idinstalldriver(staging.path, module))
        return refuse("trouble installing mangled %s into link kit", module.c_str());
    modules.push_back(module);
    return true;
}

static bool has_package(const char* name)
{
    const std::string folder = nd_folder(name);
    std::error_code missing;
    return fs::is_directory(folder, missing) ||
           refuse("couldn't chdir into %s for %s driver", folder.c_str(), name);
}

bool add_dlpi_module(word_list& modules)
{
    const staging_directory staging;
    return staging && has_package("dlpi") &&
           copy_files(module_files, nd_folder("dlpi"), staging.path) &&
           install_staged(staging, "dlpi", modules);
}

static void replace_all(std::string& text, const std::string& old, const std::string& fresh)
{
    for (size_t at = 0; (at = text.find(old, at)) != std::string::npos; at += fresh.size())
        text.replace(at, old.size(), fresh);
}

// The package netX is a template for the modules net0, net1 and so on.
bool add_net_instance(int number, word_list& modules)
{
    const std::string module = "net" + std::to_string(number);
    const staging_directory staging;
    if (!staging || !has_package("netX") ||
        !copy_files(module_files, nd_folder("netX"), staging.path) ||
        !copy_files({"Space.c", "Node"}, nd_folder("netX"), staging.path))
        return false;
    for (const char* name : {"Master", "System", "Space.c", "Node"}) {
        const std::string path = staging.path + "/" + name;
        auto lines = read_lines(path).value_or(text_lines()); // empty files were not copied
        for (std::string& line : lines) {
            replace_all(line, "XXXX", module);
            replace_all(line, "YYYY", upper_case(module));
        }
        if (write_lines(path, lines, 0600))
            return refuse("AddDLPIToLinkKit: trouble mangling %s", name);
    }
    return install_staged(staging, module, modules);
}

void run_script(const char* variable, const std::string& name)
{
    const std::string path = name.starts_with('/') ? name : at("/etc/inst/nics/scripts/" + name);
    struct stat status;
    if (stat(path.c_str(), &status)) {
        notice("not running %s cmd '%s' - does not exist", variable, path.c_str());
        return;
    }
    chmod(path.c_str(), (status.st_mode & 07777) | S_IXUSR);
    runcommand(command_line({path}));
}

// --- The steps of idinstall ---

static bool stage_driver(installation& install, const staging_directory& staging)
{
    const std::string driver = install.driver();
    std::error_code missing;
    if (!fs::exists(bcfgfiles[install.index].path, missing))
        return refuse("copyfile: %s doesn't exist", bcfgfiles[install.index].path.c_str());
    if (!copy_package(bcfgfiles[install.index].path, staging.path))
        return false;
    if (ReadSystemFile(install.entry, staging.path + "/System"))
        return refuse("DoDSPStuff: problem reading System file");
    install.modules.push_back(driver);
    return !idinstalldriver(staging.path, driver);
}

bool DoDSPStuff(installation& install)
{
    const staging_directory staging;
    if (!staging || !stage_driver(install, staging))
        return false;

    // On systems with this help folder, the scripts expect to run in the package's folder.
    const std::string help = at("/usr/lib/orbelhelp/en_US.ISO8859-1/HW_netdrivers");
    const fs::path package = fs::path(bcfgfiles[install.index].path).parent_path();
    if (!access(help.c_str(), F_OK) && chdir(package.c_str()))
        notice("couldn't chdir to %s", package.c_str());
    const word_list scripts = all_lines(install.index, PRE_SCRIPT);
    if (!scripts.empty()) {
        notice("setting fullrelink to 1 because PRE_SCRIPT is defined");
        install.fullrelink = true;
    }
    for (const std::string& name : scripts)
        run_script("PRE_SCRIPT", name);
    return true;
}

static bool install_or_update(const std::string& module, word_list& modules)
{
    modules.push_back(module);
    return !idinstalldriver(at("/etc/inst/nics/drivers/" + module), module);
}

static bool install_dependencies(installation& install, const std::string& type)
{
    for (const std::string& module : all_words(install.index, DEPEND)) {
        if (!install.fullrelink)
            notice("setting fullrelink to 1 because we encountered DEPEND drivers");
        install.fullrelink = true;
        const int status = idcheck("-y", module);
        if (status < 0)
            return refuse("DoExtraDSPStuff: problem running cmd 'idcheck -y %s'", module.c_str());
        if (status > 0)
            continue;
        const std::string package =
            type == "MDI" ? nd_folder("mdi/" + module) : at("/etc/inst/nics/drivers/" + module);
        if (idinstalldriver(package, module))
            return refuse("DoExtraDSPStuff: return due to earlier errors");
        install.modules.push_back(module);
    }
    return true;
}

static bool install_odi_support(installation& install)
{
    struct support {
        const char* topology;
        word_list modules;
    };
    static const support supports[] = {
        {"ETHER", {"ethtsm"}}, {"TOKEN", {"toktsm", "odisr"}}, {"FDDI", {"fdditsm", "odisr"}}};
    word_list needed;
    for (const support& row : supports)
        if (HasString(install.index, TOPOLOGY, row.topology, false) != 0)
            for (const std::string& module : row.modules)
                if (std::find(needed.begin(), needed.end(), module) == needed.end())
                    needed.push_back(module);
    needed.insert(needed.end(), {"msm", "lsl"});
    for (const std::string& module : needed)
        if (!install_or_update(module, install.modules))
            return false;
    if (idcheck("-y", "odimem") != 0)
        return true;
    install.fullrelink = true;
    notice("setting fullrelink to 1 because odimem didn't exist in link kit");
    word_list not_loadable;
    return install_or_update("odimem", not_loadable);
}

bool DoExtraDSPStuff(installation& install)
{
    const std::string type = upper_case(install.value(TYPE));
    if (type != "ODI" && type != "DLPI" && type != "MDI")
        return refuse("DoExtraDSPStuff: unknown TYPE=%s", type.c_str());
    if (!install_dependencies(install, type))
        return false;
    if (type == "ODI")
        return install_odi_support(install);
    if (type == "DLPI" || RealDLPIexists() || add_dlpi_module(install.modules))
        return true;
    return refuse("DoExtraDSPStuff: AddDLPIToLinKit failed");
}
