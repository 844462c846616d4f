#include "borrowed_modules.hpp"

#include "diagnostics.hpp"
#include "outside_commands.hpp"
#include "staging.hpp"

#include <unistd.h>

static bool GoInstallDriver(const std::string& driver, const std::string& file)
{
    const std::string package = file.substr(0, file.rfind('/'));
    if (access(package.c_str(), X_OK))
        return refuse("GoInstallDriver: couldn't chdir to %s", package.c_str());
    const staging_directory staging;
    if (!staging || !copy_package(file, staging.path))
        return false;
    if (!idinstalldriver(staging.path, driver))
        return true;
    return refuse("trouble idinstalling %s into link kit", file.c_str());
}

static bool has_module_file(const std::string& module)
{
    return !access(at("/etc/conf/mod.d/" + module).c_str(), F_OK);
}

static void build(const word_list& modules)
{
    word_list words = {"-c"};
    for (const std::string& module : modules)
        words.insert(words.end(), {"-M", module});
    const std::string command = kernel_command("idbuild", words);
    if (runcommand(command))
        notice("isaautodetect: problem running '%s' - probably not a DLM", command.c_str());
}

borrowed_modules::borrowed_modules(const std::string& driver, const std::string& file)
    : is_ready(ensure(driver, file) && ensure("dlpi", nd_folder("dlpi/")))
{
    if (is_ready && !installed.empty())
        build(installed);
    else if (is_ready && (!has_module_file(driver) || !has_module_file("dlpi")))
        build({driver, "dlpi"});
}

borrowed_modules::~borrowed_modules()
{
    for (const std::string& module : installed)
        docmd(kernel_command("idinstall", {"-P", "nics", "-d", "-N", module}));
}

bool borrowed_modules::ensure(const std::string& module, const std::string& file)
{
    const int status = idcheck("-p", module);
    constexpr int is_installed = 0x7;
    if (status < 0)
        return refuse("isaautodetect: problem running command 'idcheck -p %s'", module.c_str());
    if (status & is_installed)
        return true;
    if (!GoInstallDriver(module, file))
        return false;
    installed.insert(installed.begin(), module);
    return true;
}
