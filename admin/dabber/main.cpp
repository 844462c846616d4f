// dabber changes a few bytes of a file, or of the running kernel, at symbols or numeric addresses.
// Each request gives the words expected at its address. If any differ, dabber writes nothing.

#include "arguments.hpp"
#include "compare.hpp"
#include "object_view.hpp"
#include "standard_streams.hpp"
#include "symbols.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace {

constexpr std::uint64_t kernel_start = 0xc0000000;

enum status { patched, already_patched, mismatch, bad_symbol, bad_file };

// If a read or write is short without an error, the address is outside the file.
[[noreturn]] void fatal_file_error(const char* name)
{
    const bool outside = errno == 0 || errno == EINVAL;
    std::fflush(stdout);
    std::fprintf(stderr, "dabber: %s: %s\n", name,
                 outside ? "Offset too big" : std::strerror(errno));
    std::exit(bad_file);
}

int open_file(const char* name, int flags)
{
    const int descriptor = open(name, flags | O_CLOEXEC);
    if (descriptor < 0)
        fatal_file_error(name);
    return descriptor;
}

void locate_requests(const char* binfile, std::vector<patch_request>& requests, bool kernel)
try {
    if (!std::ranges::all_of(requests, &patch_request::located)) {
        const int descriptor = open_file(binfile, O_RDONLY);
        resolve_symbols(descriptor, requests, kernel);
        close(descriptor);
    }
    for (const patch_request& request : requests)
        if (kernel && request.address < kernel_start)
            throw symbol_error{request.location, "Cannot patch kmem at user address"};
} catch (const symbol_error& error) {
    std::fprintf(stderr, "dabber: %s: %s\n", error.name.empty() ? binfile : error.name.c_str(),
                 error.message.c_str());
    std::exit(bad_symbol);
}

status verify(int target, const char* name, std::vector<patch_request>& requests)
{
    bool differs = false;
    bool all_new = true;
    std::vector<unsigned char> data;
    for (patch_request& request : requests) {
        data.resize(request.byte_count());
        errno = 0;
        if (pread(target, data.data(), data.size(), request.address) != ssize_t(data.size()))
            fatal_file_error(name);
        differs |= compare_words(data.data(), request.old_words, true);
        if (request.new_words.empty() || compare_words(data.data(), request.new_words, false))
            all_new = false;
    }
    return !differs ? patched : all_new ? already_patched : mismatch;
}

void print_patch_line(const std::vector<std::string>& words)
{
    const size_t words_a_line = 32 / words.front().size();
    for (size_t i = 0; i < words.size(); ++i) {
        if (i > 0 && i % words_a_line == 0)
            std::printf("\n           ");
        std::printf(" %s", words[i].c_str());
    }
    std::printf("\n");
}

void patch(int target, const char* name, const patch_request& request)
{
    std::vector<unsigned char> data(request.byte_count());
    store_new_words(request.new_words, data.data());
    errno = 0;
    if (pwrite(target, data.data(), data.size(), request.address) != ssize_t(data.size()))
        fatal_file_error(name);
}

} // namespace

int main(int argc, char** argv)
{
    protect_standard_streams();
    bool pretend = false;
    bool kernel = false;
    opterr = 0;
    for (int letter; (letter = getopt(argc, argv, "+n=")) != -1;) {
        if (letter == '?')
            usage();
        (letter == 'n' ? kernel : pretend) = true;
    }
    if (optind == argc)
        usage();
    const char* binfile = argv[optind];
    const char* name = kernel ? "/dev/kmem" : binfile;
    std::vector<patch_request> requests = parse_patch_requests(argv + optind + 1);

    const bool writes = std::ranges::any_of(
        requests, [](const patch_request& request) { return !request.new_words.empty(); });
    const int target = open_file(name, writes ? O_RDWR : O_RDONLY);
    if (lseek(target, 0, SEEK_CUR) < 0) // a pipe can't be patched
        fatal_file_error(name);
    locate_requests(binfile, requests, kernel);

    const status result = verify(target, name, requests);
    for (const patch_request& request : requests) {
        std::printf("0x%08llx ", static_cast<unsigned long long>(request.address));
        print_patch_line(request.old_words);
        if (result != patched || request.new_words.empty())
            continue;
        if (!pretend)
            patch(target, name, request);
        std::printf("         = ");
        print_patch_line(request.new_words);
    }
    return result;
}
