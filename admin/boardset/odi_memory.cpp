#include "odi_memory.hpp"

#include "diagnostics.hpp"
#include "key_searches.hpp"
#include "outside_commands.hpp"
#include "platform/root.hpp"
#include "text_files.hpp"
#include "values.hpp"

#include <algorithm>
#include <unistd.h>

static bool is_static(const std::string& line)
{
    return line.starts_with("$static");
}

int EnsureODIMEMstatic()
{
    const std::string path = at("/etc/conf/sdevice.d/odimem");
    auto lines = read_lines(path);
    if (!lines)
        return failed("EnsureODIMEMstatic:can't find %s", path.c_str());
    if (std::any_of(lines->begin(), lines->end(), is_static))
        return 0;
    lines->insert(std::find_if(lines->begin(), lines->end(),
                               [](const std::string& line) { return line.starts_with("odimem"); }),
                  "$static");
    return !write_lines(path, *lines)
               ? 1
               : failed("EnsureODIMEMstatic: couldn't write %s", path.c_str());
}

int EnsureLSLnodepend()
{
    const std::string path = at("/etc/conf/mdevice.d/lsl");
    auto lines = read_lines(path);
    if (!lines)
        return failed("EnsureLSLnodepend:can't find %s", path.c_str());
    const auto removed = std::erase_if(
        *lines, [](const std::string& line) { return line.starts_with("$depend odimem"); });
    if (!removed)
        return 0;
    return !write_lines(path, *lines)
               ? 1
               : failed("EnsureLSLnodepend: couldn't write %s", path.c_str());
}

int odi_buffers(long long memory, int boards)
{
    constexpr int buffers_of_board = 64;
    const int most = memory <= 16384000 ? 1 : memory <= 24576000 ? 2 : memory <= 28672000 ? 3 : 4;
    return buffers_of_board * std::min(most, boards);
}

int DoODIMEMTune(int new_boards)
{
    static const char* const tunables[] = {"ODIMEM_NUMBUF", "ODIMEM_MBLK_NUMBUF"};
    const int recorded = ResODIMEMCount(), boards = recorded + new_boards;
    if (recorded < 0)
        return failed("DoODIMEMTune: error in ResODIMEMCount");
    if (boards == 0)
        return 0;
    const int wanted = odi_buffers(
        static_cast<long long>(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE), boards);
    bool is_tuned = true;
    for (const char* name : tunables) {
        runcommand(kernel_command("idtune", {"-gc", name}));
        const auto current = leading_number(cmdoutput);
        if (!current)
            return failed("DoODIMEMTune: cannot get current %s parameter from idtune", name);
        is_tuned = is_tuned && *current == wanted;
    }
    if (is_tuned)
        return 0;
    for (const char* name : tunables)
        if (runcommand(kernel_command("idtune", {"-f", name, std::to_string(wanted)})))
            return failed("DoODIMEMTune: couldn't idtune %s parameter", name);
    return 1;
}
