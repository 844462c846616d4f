// The kernel reads and writes 4-byte variables by their symbols through requests on /dev/kmem.

#include "kernel_variables.hpp"

#include "diagnostics.hpp"
#include "platform/root.hpp"
#include "reply.hpp"
#include "values.hpp"

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

struct symbol_request {
    const char* symbol;
    void* buffer;
    uint32_t size;
};

static constexpr unsigned long read_symbol = 0x4D04, write_symbol = 0x4D06;

static bool request_symbol(unsigned long request, const std::string& symbol, uint32_t& value)
{
    constexpr int longest_name = 1024;
    const bool is_write = request == write_symbol;
    const int memory = open(at("/dev/kmem").c_str(), (is_write ? O_WRONLY : O_RDONLY) | O_CLOEXEC);
    if (memory < 0) {
        return refuse("could not open /dev/kmem to %s symbol %s; error=%s",
                      is_write ? "write" : "read", symbol.c_str(), std::strerror(errno));
    }
    bool is_done = false;
    if (symbol.size() > longest_name) {
        failed("max symbol name length is %d", longest_name);
    } else {
        symbol_request wanted = {symbol.c_str(), &value, sizeof value};
        is_done = !ioctl(memory, request, &wanted);
        if (!is_done) {
            failed("ioctl on kmem failed with %s", std::strerror(errno));
            error(notbcfg | continued, "is the driver containing the symbol loaded yet?");
        }
    }
    close(memory);
    return is_done;
}

int show_kernel_variable(const std::string& symbol)
{
    uint32_t value = 0;
    if (!request_symbol(read_symbol, symbol, value))
        return -1;
    const char* bytes = reinterpret_cast<const char*>(&value);
    StartList({{"STATUS", 10}, {"ASHEX", 10}, {"ASINT", 10}, {"ASLONG", 10}, {"ASCHAR", 10}});
    AddToList({"success", text("%x", value), text("%u", value), text("%u", value),
               std::string(bytes, strnlen(bytes, sizeof value))});
    return 0;
}

bool write_kernel_variable(const std::string& symbol, int value)
{
    auto word = static_cast<uint32_t>(value);
    return request_symbol(write_symbol, symbol, word);
}

int set_kernel_variable(const std::string& symbol, int value)
{
    if (!write_kernel_variable(symbol, value))
        return -1;
    StartList({{"STATUS", 10}});
    AddToList({"success"});
    return 0;
}

int sysdat()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    StartList({{"SECONDS", 10}, {"NANOSECONDS", 10}});
    AddToList({std::to_string(now.tv_sec), std::to_string(now.tv_nsec)});
    return 0;
}

std::optional<int> patch_number(const std::string& text)
{
    const auto number = leading_number(text);
    if (!number)
        notice("DoPatchCustom: invalid patch value %s", text.c_str());
    return number;
}
