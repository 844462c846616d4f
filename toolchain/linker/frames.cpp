// .eh_frame has an FDE for each function, and CIEs with data that several FDEs share. Both begin
// with their length. The next word is 0 in a CIE; in an FDE, it is the distance back to its CIE.
#include "frames.hpp"

#include "elf_library.hpp"
#include "messages.hpp"
#include "placement.hpp"
#include "segments.hpp"

#include <algorithm>
#include <unistd.h>

static void for_each_input(output_section_statement* os,
                           const std::function<void(asection*)>& visit)
{
    lang_for_each_statement(
        [&visit](statement* s) {
            if (s->type == lang_input_section_enum)
                visit(static_cast<input_section_statement*>(s)->section);
        },
        os->children);
}

// Whether something can unwind the program: its own code or, if the program is dynamic, a library.
// Otherwise, as in a kernel, .eh_frame stays unchanged.
static bool has_unwinder()
{
    constexpr const char* functions[] = {
        "_Unwind_RaiseException",            // every unwinder for exceptions has this function
        "dl_iterate_phdr", "_dl_find_object" // unwinders find the frames by one of these
    };
    return bfd_get_section_by_name(state.output_bfd, ".dynamic") ||
           std::any_of(std::begin(functions), std::end(functions), [](const char* name) {
               return bfd_link_hash_lookup(link_info.hash, name, false, false, false);
           });
}

void drop_unused_frames()
{
    if (!is_elf(state.output_bfd) || !(relocatable_link() || has_unwinder()))
        return;
    // bfd_elf_discard_info() finds the inputs of an output section through map_head and map_tail,
    // so set these fields first.
    for (output_section_statement* os : output_sections)
        if (asection* output = os->bfd_section)
            for_each_input(os, [output](asection* section) {
                asection* last = output->map_tail.s;
                (last ? last->map_head.s : output->map_head.s) = section;
                section->map_head.s = nullptr;
                section->map_tail.s = last;
                output->map_tail.s = section;
            });
    bool traditional = link_info.traditional_format;
    link_info.traditional_format = false; // otherwise, the library drops nothing
    if (bfd_elf_discard_info(state.output_bfd, &link_info) < 0)
        fatal("%F%P: can't read .eh_frame: %E\n");
    link_info.traditional_format = traditional;
    // Clear map_head and map_tail again, since the link orders are stored there later.
    for (output_section_statement* os : output_sections)
        if (os->bfd_section)
            os->bfd_section->map_head.s = os->bfd_section->map_tail.s = nullptr;
}

// ---- The records

using byte_list = std::vector<bfd_byte>;

static uint32_t word(const byte_list& bytes, size_t offset)
{
    return uint32_t(bfd_getl32(&bytes[offset]));
}

// Calls VISIT with the offset of each FDE. Returns false if a record is damaged.
static bool for_each_fde(const byte_list& bytes, const std::function<void(size_t)>& visit)
{
    constexpr uint32_t shortest = 12;
    uint32_t length;
    for (size_t at = 0; at + 4 <= bytes.size() && (length = word(bytes, at)); at += 4 + length) {
        if (length < shortest || length > bytes.size() - at - 4)
            return false;
        if (word(bytes, at + 4) != 0)
            visit(at);
    }
    return true;
}

// Encodings of addresses, as DWARF defines them: the low four bits give the size, the high ones
// what the address is relative to.
constexpr int absolute = 0x00, unsigned_word = 0x03, signed_word = 0x0b;
constexpr int relative_to_field = 0x10, relative_to_table = 0x30, aligned = 0x50, omitted = 0xff;

static bool is_word(int encoding)
{
    int size = encoding & 0x0f;
    return encoding != aligned &&
           (size == absolute || size == unsigned_word || size == signed_word);
}

// The encoding of addresses in FDE, which its CIE gives. `omitted` if the CIE is not understood.
static int address_encoding(const byte_list& bytes, size_t fde)
{
    size_t cie = fde + 4 - word(bytes, fde + 4);
    if (cie >= fde || word(bytes, cie + 4) != 0)
        return omitted;
    size_t p = cie + 8;
    auto next = [&] { return p < fde ? bytes[p++] : 0; };
    auto skip_number = [&] {
        while (next() & 0x80)
            ;
    };
    constexpr int last_known_version = 3;
    if (next() > last_known_version)
        return omitted;
    std::string optional_fields; // a letter for each
    while (int letter = next())
        optional_fields += char(letter);
    for (int n = 0; n < 3; ++n) // two factors and a register
        skip_number();
    if (optional_fields.empty())
        return absolute;
    if (optional_fields[0] != 'z')
        return omitted;
    skip_number(); // the length of the other optional fields
    for (char letter : optional_fields.substr(1)) {
        if (letter == 'R')
            return next();
        if (letter == 'P' && is_word(next()))
            p += 4;
        else if (letter == 'L')
            next();
        else if (letter != 'S')
            return omitted;
    }
    return absolute;
}

// ---- .eh_frame_hdr: a list of the functions, for the unwinder

static asection* table;

asection* exception_table()
{
    return table;
}

// The number of FDEs in the inputs of OS, without dropped ones.
static size_t count_fdes(output_section_statement* os)
{
    size_t count = 0;
    for_each_input(os, [&count](asection* section) {
        byte_list bytes(section->rawsize ? section->rawsize : section->size);
        if (section->flags & SEC_HAS_CONTENTS && !bytes.empty() &&
            bfd_get_section_contents(section->owner, section, bytes.data(), 0, bytes.size()))
            for_each_fde(bytes, [&](size_t at) {
                count += _bfd_elf_section_offset(state.output_bfd, &link_info, section, at) !=
                         bfd_vma(-1);
            });
    });
    return count;
}

static void add_data(output_section_statement* os, int width, etree_type* value)
{
    auto data = new_statement<data_statement>();
    data->width = width;
    data->size = width == LONG ? 4 : 1;
    data->exp = value;
    os->children.append(data);
}

static void add_room(output_section_statement* os, addressT size)
{
    auto room = new_statement<assignment_statement>();
    room->exp = exp_assop('=', ".", exp_binop('+', exp_nameop(NAME, "."), exp_intop(size)));
    os->children.append(room);
}

void add_exception_table()
{
    static constexpr char name[] = ".eh_frame_hdr";
    output_section_statement* frames = lang_output_section_find(".eh_frame");
    if (!plans_headers() || !has_unwinder() || !frames || !frames->bfd_section ||
        !frames->bfd_section->linker_has_input ||
        (frames->bfd_section->flags & (SEC_LOAD | SEC_EXCLUDE)) != SEC_LOAD ||
        lang_output_section_find(name))
        return;
    size_t functions = count_fdes(frames);
    add_data(frames, LONG, exp_intop(0)); // a length of 0 ends .eh_frame

    output_section_statement* os = make_output_section(name);
    os->unnamed = true;
    os->region = frames->region;
    constexpr int version = 1;
    // These bytes are the version and the encodings of the three fields after them: the address of
    // .eh_frame, the number of functions, and the list of functions. The last two encodings are
    // `omitted` until write_exception_table() writes their fields.
    for (int byte : {version, relative_to_field | signed_word, omitted, omitted})
        add_data(os, BYTE, exp_intop(addressT(byte)));
    add_data(os, LONG, exp_binop('-', exp_nameop(ADDR, frames->name), exp_nameop(NAME, ".")));
    add_room(os, addressT(4 + functions * 8));
    statement_list added;
    added.append(os);
    main_list.insert(&frames->next, added);
    init_os(os);
    table = os->bfd_section;
    table->flags |= SEC_ALLOC | SEC_LOAD | SEC_HAS_CONTENTS | SEC_READONLY;
    table->alignment_power = 2;
}

namespace {

struct function_frame {
    uint32_t start, length; // of the code
    uint32_t fde;
};

} // namespace

// Reads the section back from the output file; the library has no function for that. Returns
// nothing if the output is a pipe or device.
static byte_list written_contents(const asection* section)
{
    byte_list bytes(section->size);
    if (bfd_flush(state.output_bfd) != 0 ||
        pread(state.output_descriptor, bytes.data(), bytes.size(), section->filepos) !=
            ssize_t(bytes.size()))
        bytes.clear();
    return bytes;
}

// The functions in .eh_frame, sorted by address. Empty if such a list could mislead the unwinder:
// a record is damaged or not understood, or functions overlap.
static std::vector<function_frame> sorted_frames(const asection* section)
{
    byte_list bytes = written_contents(section);
    std::vector<function_frame> frames;
    bool all_known = true;
    bool complete = for_each_fde(bytes, [&](size_t at) {
        int encoding = address_encoding(bytes, at);
        all_known &= is_word(encoding) && encoding <= (relative_to_field | 0x0f);
        uint32_t start = word(bytes, at + 8), length = word(bytes, at + 12);
        if (!start || !length) // its function was dropped, or has no code
            return;
        auto fde = uint32_t(section->vma + at);
        if (encoding & relative_to_field)
            start += fde + 8;
        frames.push_back({start, length, fde});
    });
    if (!complete || !all_known)
        return {};
    std::stable_sort(frames.begin(), frames.end(),
                     [](const auto& a, const auto& b) { return a.start < b.start; });
    bool overlap =
        std::adjacent_find(frames.begin(), frames.end(), [](const auto& a, const auto& b) {
            return b.start - a.start < a.length;
        }) != frames.end();
    return overlap ? std::vector<function_frame>() : frames;
}

void write_exception_table()
{
    constexpr size_t encodings = 2, count = 8; // offsets of these fields in the table
    if (!table)
        return;
    std::vector<function_frame> frames =
        sorted_frames(bfd_get_section_by_name(state.output_bfd, ".eh_frame"));
    byte_list list(4 + frames.size() * 8);
    if (frames.empty() || count + list.size() > table->size)
        return;
    bfd_putl32(frames.size(), list.data());
    for (size_t n = 0; n < frames.size(); ++n) {
        bfd_putl32(frames[n].start - table->vma, &list[4 + n * 8]);
        bfd_putl32(frames[n].fde - table->vma, &list[8 + n * 8]);
    }
    constexpr bfd_byte of_list[] = {unsigned_word, relative_to_table | signed_word};
    if (!bfd_set_section_contents(state.output_bfd, table, list.data(), count, list.size()) ||
        !bfd_set_section_contents(state.output_bfd, table, of_list, encodings, sizeof of_list))
        fatal("%F%P: can't write .eh_frame_hdr: %E\n");
}
