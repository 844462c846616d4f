// Remote procedure calls: NFS version 2 and the port mapper.

#include "names.hpp"
#include "nfs_handle.hpp"
#include "output.hpp"
#include "printers.hpp"
#include "settings.hpp"

#include <array>
#include <cerrno>
#include <optional>

namespace {

constexpr std::string_view cut_mark = " [|nfs]";
constexpr int nfs_port = 2049, port_mapper_port = 111;

// The last requests, for decoding their replies.
struct nfs_call {
    uint32_t transaction = 0;
    uint32_t client = 0;
    uint32_t server = 0;
    uint32_t procedure = 0;
    bool seen = false;
};
std::array<nfs_call, 64> nfs_call_ring;
size_t next_call = 0;
size_t last_hit = 0;

std::optional<uint32_t> find_procedure(uint32_t transaction, uint32_t client, uint32_t server)
{
    for (size_t step = 0; step < nfs_call_ring.size(); step++) {
        size_t index = (last_hit + step) % nfs_call_ring.size();
        const nfs_call& call = nfs_call_ring[index];
        if (call.seen && call.transaction == transaction && call.client == client &&
            call.server == server) {
            last_hit = index;
            return call.procedure;
        }
    }
    return {};
}

// Functions that print a part return false if it was not captured completely.

bool print_handle(Packet& data)
{
    Packet bytes = data.take(nfs_handle_size);
    if (bytes.cut())
        return false;
    nfs_handle handle = parse_nfs_handle(bytes);
    if (!handle.server_name.empty()) {
        print(" fh ");
        for (uint8_t byte : handle.server_name)
            print_visible(byte);
        print('/', handle.file_id);
    } else {
        print(" fh ", handle.major, ',', handle.minor, '/', handle.file_id);
    }
    return true;
}

// Prints a text. In the packet, the length comes first, and zero bytes pad the text to a multiple
// of 4 bytes.
bool print_name(Packet& data)
{
    uint32_t length = data.next_big32();
    if (data.cut())
        return false;
    print(' ');
    if (print_quoted_n(data, length))
        return false;
    data.skip(std::min<size_t>((size_t{length} + 3) / 4 * 4, data.captured()));
    return true;
}

bool print_handle_and_name(Packet& data)
{
    return print_handle(data) && print_name(data);
}

bool print_read(Packet& data)
{
    if (!print_handle(data))
        return false;
    uint32_t offset = data.next_big32(), count = data.next_big32();
    if (data.cut())
        return false;
    print(' ', count, " bytes @ ", offset);
    return true;
}

bool print_write(Packet& data)
{
    if (!print_handle(data))
        return false;
    uint32_t begin = data.next_big32(), offset = data.next_big32(), total = data.next_big32(),
             count = data.next_big32();
    if (data.cut())
        return false;
    print(' ', count, " (", total, ") bytes @ ", offset, " (", begin, ')');
    return true;
}

bool print_rename(Packet& data)
{
    if (!print_handle_and_name(data))
        return false;
    print(" ->");
    return print_handle_and_name(data);
}

bool print_link(Packet& data)
{
    if (!print_handle(data))
        return false;
    print(" ->");
    return print_handle_and_name(data);
}

bool print_symlink(Packet& data)
{
    if (!print_handle_and_name(data))
        return false;
    print(" ->");
    return print_name(data);
}

bool print_readdir(Packet& data)
{
    if (!print_handle(data))
        return false;
    int32_t cookie = data.next_big32();
    uint32_t count = data.next_big32();
    if (data.cut())
        return false;
    print(' ', count, " bytes @ ", cookie);
    return true;
}

bool print_nothing(Packet&)
{
    return true;
}

constexpr token file_types[] = {{0, "NON"}, {1, "REG"}, {2, "DIR"},
                                {3, "BLK"}, {4, "CHR"}, {5, "LNK"}};

bool print_attributes(Packet& data, int level)
{
    Packet words = data.take(17 * 4);
    if (level < 1)
        return true;
    if (words.cut())
        return false;
    auto word = [&](int index) { return words.big32(4 * index); };
    auto number = [&](int index) { return static_cast<int32_t>(word(index)); };
    print(' ', token_string(file_types, "unk-ft %d ", number(0)), ' ', octal(word(1)), " ids ",
          number(3), '/', number(4), " sz ", number(5), ' ');
    if (level < 2)
        return true;
    print("nlink ", number(2), " rdev ", hex(word(7)), " fsid ", hex(word(9)), " nodeid ",
          hex(word(10)), " a/m/ctime ");
    for (int time = 11; time < 17; time += 2)
        print(number(time), '.', zero_padded(word(time + 1), 6), ' ');
    return true;
}

bool reply_attributes(Packet& data)
{
    return print_attributes(data, settings.quiet ? 0 : 1);
}
bool reply_transfer(Packet& data)
{
    return print_attributes(data, settings.verbosity);
}
bool reply_entry(Packet& data)
{
    return print_handle(data) && print_attributes(data, settings.verbosity);
}

// Prints where the listing continues, the size of its entries in bytes, and whether it is complete.
bool reply_readdir(Packet& data)
{
    if (settings.quiet)
        return true;
    const uint8_t* begin = data.begin();
    uint32_t cookie = 0;
    while (data.next_big32() != 0 && !data.cut()) {
        data.skip(4); // the file number
        uint32_t length = data.next_big32();
        data.skip((size_t{length} + 3) / 4 * 4);
        cookie = data.next_big32();
    }
    uint32_t complete = data.next_big32();
    if (data.cut())
        return false;
    constexpr int end_of_list = 8;
    print(" offset ", hex(cookie), " size ", data.begin() - begin - end_of_list, ' ',
          complete ? "eof" : "");
    return true;
}

bool reply_statfs(Packet& data)
{
    if (settings.quiet)
        return true;
    Packet words = data.take(5 * 4);
    if (words.cut())
        return false;
    int offset = 0;
    for (const char* name : {" tsize ", " bsize ", " blocks ", " bfree ", " bavail "}) {
        print(name, static_cast<int32_t>(words.big32(offset)));
        offset += 4;
    }
    return true;
}

struct nfs_procedure {
    const char* name;
    bool (*print_request)(Packet&);
    bool (*print_reply)(Packet&); // null: the reply has no status
};

constexpr nfs_procedure procedures[] = {
    {" null", print_nothing, nullptr},
    {" getattr", print_handle, reply_attributes},
    {" setattr", print_handle, reply_attributes},
    {" nop", print_nothing, nullptr},
    {" lookup", print_handle_and_name, reply_entry},
    {" readlink", print_handle, print_name},
    {" read", print_read, reply_transfer},
    {nullptr, nullptr, nullptr},
    {" write", print_write, reply_transfer},
    {" create", print_handle_and_name, reply_entry},
    {" remove", print_handle_and_name, print_nothing},
    {" rename", print_rename, print_nothing},
    {" link", print_link, print_nothing},
    {" symlink", print_symlink, print_nothing},
    {" mkdir", print_handle_and_name, reply_entry},
    {" rmdir", print_handle_and_name, print_nothing},
    {" readdir", print_readdir, reply_readdir},
    {" statfs", print_handle, reply_statfs},
};

const nfs_procedure* known_procedure(uint32_t number)
{
    bool known = number < std::size(procedures) && procedures[number].name;
    return known ? &procedures[number] : nullptr;
}

// Skips a credential or a verifier: its kind, its length and its bytes.
void skip_authentication(Packet& data, int length)
{
    data.skip(4);
    uint32_t own_length = data.next_big32();
    if (own_length >= static_cast<uint32_t>(length))
        own_length = ~uint32_t{0}; // longer than the packet: make skip() fail
    data.skip((size_t{own_length} + 3) / 4 * 4);
}

// These print the two sides of "client.transaction > server.service".
void print_client(uint32_t client, uint32_t transaction)
{
    print(ip_address_name(client), '.', hex(transaction));
}
void print_service(uint32_t server, std::string_view service, int port)
{
    print(ip_address_name(server), '.');
    if (settings.numeric)
        print(hex(port));
    else
        print(service);
}

} // namespace

void print_nfs_request(Packet rpc, int length, Packet ip)
{
    uint32_t transaction = rpc.big32(0), client = ip.big32(12), server = ip.big32(16);
    if (rpc.cut())
        return print(cut_mark);
    print_client(client, transaction);
    print(" > ");
    print_service(server, "nfs", nfs_port);
    print(": ", length);
    uint32_t version = rpc.big32(16), procedure = rpc.big32(20);
    Packet arguments = rpc.from(24);
    if (rpc.cut())
        return print(cut_mark);
    if (version != 2)
        return print(" v", version, " proc-", procedure);

    nfs_call_ring[next_call] = {transaction, client, server, procedure, true};
    next_call = (next_call + 1) % nfs_call_ring.size();

    skip_authentication(arguments, length);
    skip_authentication(arguments, length);
    if (arguments.cut())
        return print(cut_mark);
    const nfs_procedure* known = known_procedure(procedure);
    if (!known)
        return print(" proc-", procedure);
    print(known->name);
    if (!known->print_request(arguments))
        print(cut_mark);
}

namespace {

// Some error numbers of NFS differ from this system's.
const char* error_message(uint32_t status)
{
    switch (status) {
    case 63:
        status = ENAMETOOLONG;
        break;
    case 66:
        status = ENOTEMPTY;
        break;
    case 69:
        status = EDQUOT;
        break;
    case 70:
        status = ESTALE;
        break;
    }
    return strerrordesc_np(status);
}

void print_results(uint32_t number, Packet results)
{
    const nfs_procedure* procedure = known_procedure(number);
    if (!procedure)
        return print(" proc-", number);
    print(procedure->name);
    if (!procedure->print_reply)
        return;
    uint32_t status = results.next_big32();
    if (results.cut())
        return print(cut_mark);
    if (status == 0) {
        if (!procedure->print_reply(results))
            print(cut_mark);
    } else if (!settings.quiet) {
        if (const char* message = error_message(status))
            print(" ERROR: ", message);
        else
            print(" ERROR: ", static_cast<int32_t>(status));
    }
}

} // namespace

void print_nfs_reply(Packet rpc, int length, Packet ip)
{
    uint32_t transaction = rpc.big32(0), status = rpc.big32(8);
    uint32_t server = ip.big32(12), client = ip.big32(16);
    if (rpc.cut())
        return print(cut_mark);
    print_service(server, "nfs", nfs_port);
    print(" > ");
    print_client(client, transaction);
    print(": reply ", status == 0 ? "ok " : "ERR ", length);

    std::optional<uint32_t> procedure = find_procedure(transaction, client, server);
    if (!procedure || status != 0)
        return;
    Packet results = rpc.from(12);
    skip_authentication(results, length);
    uint32_t accepted = results.next_big32();
    if (results.cut())
        return print(cut_mark);
    constexpr std::string_view refusals[] = {" PROG_UNAVAIL", " PROG_MISMATCH", " PROC_UNAVAIL",
                                             " GARBAGE_ARGS", " SYSTEM_ERR"};
    if (accepted == 0)
        print_results(*procedure, results);
    else if (accepted <= std::size(refusals))
        print(refusals[accepted - 1]);
    else
        print(" ar_stat ", static_cast<int32_t>(accepted));
}

void print_rpc_call(Packet rpc, int length, Packet ip)
{
    constexpr token names[] = {{0, "null"},    {1, "set"},  {2, "unset"},
                               {3, "getport"}, {4, "dump"}, {5, "call"}};
    uint32_t transaction = rpc.big32(0);
    if (rpc.cut())
        return print("[|rpc]");
    print_client(ip.big32(12), transaction);
    print(" > ");
    print_service(ip.big32(16), "sunrpc", port_mapper_port);
    print(": ", length);
    int procedure = rpc.big32(20);
    if (rpc.cut())
        return print(" [|rpc]");
    print(' ', token_string(names, " proc #%d", procedure));
}
