#include "loading.hpp"

#include "board_files.hpp"
#include "diagnostics.hpp"
#include "file_checks.hpp"
#include "parser.hpp"
#include "scanner.hpp"
#include "settings.hpp"
#include "text_files.hpp"

#include <filesystem>
#include <set>

namespace fs = std::filesystem;

static void accept_or_reject()
{
    bcfgfile& file = bcfgfiles[bcfgfileindex];
    if (bcfghaserrors) {
        rejectlist.push_back({file.path, bcfghaserrors});
        file = {};
        bcfghaserrors = 0;
        if (errorsarefatal)
            fatal("FATAL: got an error and -e supplied");
        return;
    }
    file.BCFGVERSION = cfgversion;
    ++bcfgfileindex;
}

static void load(const std::string& path, const std::string& text)
{
    bcfgfiles[bcfgfileindex] = {};
    bcfgfiles[bcfgfileindex].path = path;
    file_being_loaded = path;
    bcfghaserrors = 0;
    bcfglinenum = 1;
    cfgversion = 0;
    section = no_section;
    parse_bcfg(text);
    check_whole_file();
    accept_or_reject();
    if (!Dflag)
        cfgdebug = 0;
}

void read1bcfg(const std::string& path)
{
    std::error_code missing;
    const fs::file_status status = fs::status(path, missing);
    if (bcfgfileindex >= MAXDRIVERS)
        failed("Can't load more bcfgs; at limit of %d", MAXDRIVERS);
    else if (!path.starts_with('/'))
        failed("read1bcfg: must provide absolute pathname to file %s", path.c_str());
    else if (!fs::exists(status))
        failed("read1bcfg: can't find bcfg file %s", path.c_str());
    else if (!fs::is_regular_file(status))
        failed("read1bcfg: bcfg file %s is not a regular file", path.c_str());
    else if (const auto text = read_text(path); !text)
        failed("read1bcfg: could not open file %s", path.c_str());
    else
        load(path, *text);
}

static std::set<fs::path> entries_of(const fs::path& folder, std::error_code& problem)
{
    std::set<fs::path> entries;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder, problem))
        entries.insert(entry.path());
    return entries;
}

// Sorted by name, so that the files have the same indexes every time.
static std::set<fs::path> find_files(const std::string& root, std::error_code& problem)
{
    std::set<fs::path> files;
    for (const fs::path& driver : entries_of(root, problem)) {
        std::error_code no_directory;
        for (const fs::path& path : entries_of(driver, no_directory))
            if (path.extension() == ".bcfg")
                files.insert(path);
        if (no_directory)
            failed("getnextbcfg: couldn't open directory %s", driver.c_str());
    }
    return files;
}

void LoadDirHierarchy(const std::string& root)
{
    if (bcfgfileindex >= MAXDRIVERS) {
        failed("Can't load more; at limit of %d", MAXDRIVERS);
        return;
    }
    if (!root.starts_with('/')) {
        failed("dir hierarchy to load must be an absolute pathname");
        return;
    }
    std::error_code problem;
    const std::set<fs::path> files = find_files(root, problem);
    if (problem) {
        failed("Couldn't open directory %s", root.c_str());
        failed("problem loading bcfgs in %s hierarchy", root.c_str());
        return;
    }
    for (const fs::path& path : files) {
        read1bcfg(path);
        if (bcfgfileindex >= MAXDRIVERS) {
            failed("zzwrap: recompile with MAXDRIVERS higher than %d", MAXDRIVERS);
            return;
        }
    }
}
