// Captures packets, or reads them from a saved file, and prints or saves those that a filter
// accepts.

#include "names.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"
#include "standard_streams.hpp"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <pcap.h>
#include <string>
#include <strings.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

namespace {

pcap_t* capture;
constexpr int read_timeout = 1000; // in milliseconds

[[noreturn]] void usage()
{
    fputs("Version 3.0.4\n"
          "Usage: peekwire [-deflnOpqtvx] [-c count] [-i interface]\n"
          "\t\t[-r filename] [-w filename] [expr]\n",
          stderr);
    exit(255);
}

forced_type packet_type(const char* name)
{
    constexpr std::pair<const char*, forced_type> types[] = {{"vat", forced_type::vat},
                                                             {"wb", forced_type::wb},
                                                             {"rpc", forced_type::rpc},
                                                             {"rtp", forced_type::rtp}};
    for (auto [type_name, type] : types)
        if (strcasecmp(name, type_name) == 0)
            return type;
    error_exit("unknown packet type `%s'", name);
}

int whole_number(const char* text)
{
    char* end;
    long number = strtol(text, &end, 10);
    if (end == text || *end)
        error_exit("`%s' is not a whole number", text);
    return int(std::clamp(number, -long(INT_MAX), long(INT_MAX)));
}

struct program_option {
    char letter;
    bool has_argument;
    void (*apply)(program_settings& set, const char* argument);
};

constexpr program_option options[] = {
    {'c', true,
     [](program_settings& set, const char* count) { set.packet_count = whole_number(count); }},
    {'d', false, [](program_settings& set, const char*) { set.dump_level++; }},
    {'e', false, [](program_settings& set, const char*) { set.link_header = true; }},
    {'f', false, [](program_settings& set, const char*) { set.foreign_numeric = true; }},
    {'F', true, [](program_settings& set, const char* path) { set.filter_file = path; }},
    {'i', true, [](program_settings& set, const char* name) { set.interface = name; }},
    {'l', false, [](program_settings&, const char*) { output::line_by_line = true; }},
    {'n', false, [](program_settings& set, const char*) { set.numeric = true; }},
    {'N', false, [](program_settings& set, const char*) { set.short_hosts = true; }},
    {'O', false, [](program_settings& set, const char*) { set.optimise = false; }},
    {'p', false, [](program_settings& set, const char*) { set.promiscuous = false; }},
    {'q', false, [](program_settings& set, const char*) { set.quiet = true; }},
    {'r', true, [](program_settings& set, const char* path) { set.read_file = path; }},
    {'s', true,
     [](program_settings& set, const char* length) { set.snapshot_length = whole_number(length); }},
    {'S', false, [](program_settings& set, const char*) { set.absolute_sequence = true; }},
    {'t', false, [](program_settings& set, const char*) { set.timestamp_mode--; }},
    {'T', true,
     [](program_settings& set, const char* name) { set.packet_type = packet_type(name); }},
    {'v', false, [](program_settings& set, const char*) { set.verbosity++; }},
    {'w', true, [](program_settings& set, const char* path) { set.write_file = path; }},
    {'x', false, [](program_settings& set, const char*) { set.hex = true; }},
};

void parse_options(int argc, char** argv)
{
    if (const char* slash = strrchr(argv[0], '/'))
        settings.program_name = slash + 1;
    else
        settings.program_name = argv[0];
    output::line_by_line = isatty(STDOUT_FILENO);

    std::string letters = "+"; // options end at the first filter word
    for (const program_option& option : options) {
        letters += option.letter;
        if (option.has_argument)
            letters += ':';
    }
    opterr = 0;
    for (int letter; (letter = getopt(argc, argv, letters.c_str())) != -1;) {
        if (letter == '?')
            usage();
        for (const program_option& option : options)
            if (option.letter == letter)
                option.apply(settings, optarg);
    }
}

void give_up_privileges()
{
    if (setuid(getuid()) != 0)
        error_exit("can't give up privileges: %s", strerror(errno));
}

void open_saved_file()
{
    char error[PCAP_ERRBUF_SIZE];
    give_up_privileges();
    capture = pcap_open_offline(settings.read_file, error);
    if (!capture)
        error_exit("%s", error);
    if (settings.foreign_numeric)
        error_exit("-f and -r options are incompatible");
}

struct link_printer_row {
    pcap_handler print;
    int link_type;
};

constexpr link_printer_row link_printer_table[] = {
    {ether_frame_printer, 1}, {slip_frame_printer, 8}, {ppp_frame_printer, 9},
    {fddi_frame_printer, 10}, {null_frame_printer, 0},
};

pcap_handler link_printer(int link_type)
{
    for (const link_printer_row& row : link_printer_table)
        if (row.link_type == link_type)
            return row.print;
    return nullptr;
}

bool open_device(const char* device, std::string& problem)
{
    char error[PCAP_ERRBUF_SIZE] = "";
    capture =
        pcap_open_live(device, settings.snapshot_length, settings.promiscuous, read_timeout, error);
    problem = error;
    return capture;
}

// Opens the first device that works and whose packets can be printed.
std::string open_default_device(std::string& problem)
{
    char error[PCAP_ERRBUF_SIZE];
    pcap_if_t* devices;
    if (pcap_findalldevs(&devices, error) != 0)
        error_exit("%s", error);
    std::string first_problem = "no suitable device found";
    for (const pcap_if_t* device = devices; device; device = device->next) {
        if (!open_device(device->name, problem)) {
            if (device == devices)
                first_problem = problem;
        } else if (link_printer(pcap_datalink(capture))) {
            std::string name = device->name;
            pcap_freealldevs(devices);
            return name;
        } else {
            pcap_close(capture);
        }
    }
    error_exit("%s", first_problem.c_str());
}

std::string start_capture(bpf_u_int32& local_net, bpf_u_int32& net_mask)
{
    std::string device, problem;
    if (!settings.interface)
        device = open_default_device(problem);
    else if (open_device(settings.interface, problem))
        device = settings.interface;
    else
        error_exit("%s", problem.c_str());
    if (!problem.empty())
        warning("%s", problem.c_str());
    // An interface that only monitors has no address, and so no network.
    char error[PCAP_ERRBUF_SIZE];
    if (pcap_lookupnet(device.c_str(), &local_net, &net_mask, error) != 0)
        local_net = net_mask = 0;
    give_up_privileges();
    return device;
}

std::string read_filter_file(const char* path)
{
    int file = open(path, O_RDONLY | O_CLOEXEC);
    if (file < 0)
        error_exit("can't open '%s'", path);
    std::string text;
    char piece[4096];
    ssize_t size;
    while ((size = read(file, piece, sizeof piece)) > 0)
        text.append(piece, size);
    if (size < 0)
        error_exit("problem reading '%s'", path);
    close(file);
    return text;
}

std::string join(char** words)
{
    std::string text;
    for (; *words; words++) {
        if (!text.empty())
            text += ' ';
        text += *words;
    }
    return text;
}

void dump_filter(const bpf_program& filter)
{
    if (settings.dump_level > 2)
        print(filter.bf_len, '\n');
    for (u_int index = 0; index < filter.bf_len; index++) {
        const auto& [code, on_true, on_false, constant] = filter.bf_insns[index];
        if (settings.dump_level == 1)
            print(bpf_image(&filter.bf_insns[index], index), '\n');
        else if (settings.dump_level == 2)
            print("{ 0x", hex(code), ", ", on_true, ", ", on_false, ", 0x", hex(constant, 8),
                  " },\n");
        else
            print(code, ' ', on_true, ' ', on_false, ' ', constant, '\n');
    }
    output::flush();
}

void stop_capture(int)
{
    interrupted = 1;
    pcap_breakloop(capture);
}

void stop_capture_at(int signal)
{
    struct sigaction action = {}; // without SA_RESTART, signals end a blocked write
    action.sa_handler = stop_capture;
    sigaction(signal, &action, nullptr);
}

// Signals that were ignored from the start, as under nohup, stay ignored.
void install_termination_handler()
{
    struct sigaction before;
    for (int signal : {SIGTERM, SIGINT, SIGHUP})
        if (sigaction(signal, nullptr, &before) == 0 && before.sa_handler != SIG_IGN)
            stop_capture_at(signal);
}

bool is_being_read(const char* path)
{
    struct stat source, target;
    return settings.read_file && fstat(fileno(pcap_file(capture)), &source) == 0 &&
           stat(path, &target) == 0 && S_ISREG(target.st_mode) && source.st_dev == target.st_dev &&
           source.st_ino == target.st_ino;
}

pcap_dumper_t* open_output(const char* path)
{
    if (is_being_read(path))
        error_exit("can't write '%s' while reading it", path);
    pcap_dumper_t* saved = pcap_dump_open(capture, path);
    if (!saved)
        error_exit("%s", pcap_geterr(capture));
    return saved;
}

bool output_interrupted = false;

// Ends the program if packets could not be saved, unless an interruption is the reason.
void check_output(pcap_dumper_t* saved)
{
    if (output_interrupted || !ferror(pcap_dump_file(saved)))
        return;
    output_interrupted = interrupted && (errno == EINTR || errno == EPIPE);
    if (!output_interrupted)
        error_exit("can't write '%s'", settings.write_file);
}

void save_packet(u_char* saved, const pcap_pkthdr* header, const u_char* bytes)
{
    auto* dumper = reinterpret_cast<pcap_dumper_t*>(saved);
    pcap_dump(saved, header, bytes);
    if (output::line_by_line && pcap_dump_file(dumper) == stdout)
        pcap_dump_flush(dumper);
    check_output(dumper);
}

pcap_handler handle_packet = save_packet;
int handled_packets = 0;

void count_packet(u_char* saved, const pcap_pkthdr* header, const u_char* bytes)
{
    handled_packets++;
    handle_packet(saved, header, bytes);
}

// Waits for the last packets after an interruption or the loss of the device. The kernel delivers
// packets in blocks; one that is not full arrives only after the read timeout. A second
// interruption ends the wait.
void handle_remaining_packets(pcap_dumper_t* saved)
{
    pcap_stat statistics;
    if (pcap_stats(capture, &statistics) != 0 || (saved && ferror(pcap_dump_file(saved))))
        return;
    int rest = statistics.ps_recv - statistics.ps_drop - handled_packets;
    if (settings.packet_count > 0)
        rest = std::min(rest, settings.packet_count - handled_packets);
    if (rest <= 0)
        return;
    // Writing the packets may block. A signal ends only one blocked write, so the timer repeats.
    constexpr itimerval limit{{0, 100'000}, {read_timeout / 1000, 100'000}};
    stop_capture_at(SIGALRM);
    setitimer(ITIMER_REAL, &limit, nullptr);
    pcap_loop(capture, rest, count_packet, reinterpret_cast<u_char*>(saved));
}

void report_statistics()
{
    fputc('\n', stderr);
    pcap_stat statistics;
    if (pcap_stats(capture, &statistics) != 0)
        fprintf(stderr, "pcap_stats: %s\n", pcap_geterr(capture));
    else
        fprintf(stderr, "%u packets received by filter\n%u packets dropped by kernel\n",
                statistics.ps_recv, statistics.ps_drop);
}

} // namespace

int main(int argc, char** argv)
{
    protect_standard_streams();
    parse_options(argc, argv);
    bpf_u_int32 local_net = 0, net_mask = 0;
    std::string device;
    if (settings.read_file)
        open_saved_file();
    else
        device = start_capture(local_net, net_mask);

    std::string text =
        settings.filter_file ? read_filter_file(settings.filter_file) : join(argv + optind);
    bpf_program filter;
    if (pcap_compile(capture, &filter, text.c_str(), settings.optimise, net_mask) != 0)
        error_exit("%s", pcap_geterr(capture));
    if (settings.dump_level > 0) {
        dump_filter(filter);
        return 0;
    }
    init_name_caches(settings.foreign_numeric, ntohl(local_net), ntohl(net_mask));
    install_termination_handler();
    if (pcap_setfilter(capture, &filter) != 0)
        error_exit("%s", pcap_geterr(capture));
    pcap_freecode(&filter);

    pcap_dumper_t* saved = nullptr;
    if (settings.write_file)
        saved = open_output(settings.write_file);
    else if (!(handle_packet = link_printer(pcap_datalink(capture))))
        error_exit("unknown data link type 0x%x", pcap_datalink(capture));
    if (!settings.read_file)
        fprintf(stderr, "%s: listening on %s\n", settings.program_name, device.c_str());

    int result =
        pcap_loop(capture, settings.packet_count, count_packet, reinterpret_cast<u_char*>(saved));
    const std::string problem = result < 0 && !interrupted ? pcap_geterr(capture) : "";
    if (result < 0 && !settings.read_file) {
        // After an error, the pcap_loop() in handle_remaining_packets() does not wait for packets.
        // So wait here until the last ones have arrived.
        if (!problem.empty())
            usleep((read_timeout + 100) * 1000);
        handle_remaining_packets(saved);
    }
    output::flush();
    if (saved && !output_interrupted) {
        pcap_dump_flush(saved);
        check_output(saved);
    }
    if (!problem.empty()) {
        fprintf(stderr, "%s: pcap_loop: %s\n", settings.program_name, problem.c_str());
        return 1;
    }
    if (interrupted && !settings.read_file)
        report_statistics();
    if (saved)
        pcap_dump_close(saved);
    pcap_close(capture);
    return 0;
}
