// Records of .eh_frame have a number after their length. It is 0 in a record that several functions
// share; in the record of a function, it is the distance back to the shared one.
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

// Whether something can unwind the program: its own code, or a library if it is dynamic. Otherwise,
// as in a kernel, .eh_frame stays unchanged.
static bool has_unwinder()
{
    constexpr const char* signs[] = {
        "_Unwind_RaiseException",            // every unwinder for exceptions has this,
        "dl_iterate_phdr", "_dl_find_object" // and finds the frames by one of these
    };
    return bfd_get_section_by_name(state.output_bfd, ".dynamic") ||
           std::any_of(std::begin(signs), std::end(signs), [](const char* name) {
               return bfd_link_hash_lookup(link_info.hash, name, false, false, false);
           });
}

void drop_unused_frames()
{
    if (!is_elf(state.output_bfd) || !(relocatable_link() || has_unwinder()))
        return;
    // The library expects the inputs of an output section in map_head, later used for link orders.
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
    link_info.traditional_format = false; // with it, the library drops nothing
    if (bfd_elf_discard_info(state.output_bfd, &link_info) < 0)
        fatal("%F%P: can not read the frames of functions: %E\n");
    link_info.traditional_format = traditional;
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

// Calls VISIT with the offset of each function's record. Returns false if a record is damaged.
static bool for_each_function(const byte_list& bytes, const std::function<void(size_t)>& visit)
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

// Encodings of addresses: the low four bits give the size, the high ones the base.
constexpr int counted_from_here = 0x10, unknown_form = 0xff;

static bool takes_a_word(int form)
{
    constexpr int aligned = 0x50;
    int kind = form & 0x0f;
    return form != aligned && (kind == 0x00 || kind == 0x03 || kind == 0x0b);
}

// The encoding of addresses in the function's record at FUNCTION, given by its shared record.
static int address_form(const byte_list& bytes, size_t function)
{
    size_t shared = function + 4 - word(bytes, function + 4);
    if (shared >= function || word(bytes, shared + 4) != 0)
        return unknown_form;
    size_t p = shared + 8;
    auto next = [&] { return p < function ? bytes[p++] : 0; };
    auto skip_number = [&] {
        while (next() & 0x80)
            ;
    };
    constexpr int last_known_version = 3;
    if (next() > last_known_version)
        return unknown_form;
    std::string letters; // each describes a field after the numbers
    while (int letter = next())
        letters += char(letter);
    for (int n = 0; n < 3; ++n) // two factors and a register
        skip_number();
    if (letters.empty())
        return 0;
    if (letters[0] != 'z')
        return unknown_form;
    skip_number(); // the length of what follows
    for (char letter : letters.substr(1)) {
        if (letter == 'R')
            return next();
        if (letter == 'P' && takes_a_word(next()))
            p += 4;
        else if (letter == 'L')
            next();
        else if (letter != 'S')
            return unknown_form;
    }
    return 0;
}

// ---- The list

static asection* table;

asection* exception_table()
{
    return table;
}

// The number of function records in the inputs of OS, without dropped ones.
static size_t count_frames(output_section_statement* os)
{
    size_t count = 0;
    for_each_input(os, [&count](asection* section) {
        byte_list bytes(section->rawsize ? section->rawsize : section->size);
        if (section->flags & SEC_HAS_CONTENTS && !bytes.empty() &&
            bfd_get_section_contents(section->owner, section, bytes.data(), 0, bytes.size()))
            for_each_function(bytes, [&](size_t at) {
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

// Encodings of the fields in the table.
constexpr int distance_to_frames = 0x1b, number_of_functions = 0x03, distance_from_table = 0x3b;
constexpr int nothing = 0xff;

void add_exception_table()
{
    static constexpr char name[] = ".eh_frame_hdr";
    output_section_statement* frames = lang_output_section_find(".eh_frame");
    if (!plans_headers() || !has_unwinder() || !frames || !frames->bfd_section ||
        !frames->bfd_section->linker_has_input ||
        (frames->bfd_section->flags & (SEC_LOAD | SEC_EXCLUDE)) != SEC_LOAD ||
        lang_output_section_find(name))
        return;
    size_t functions = count_frames(frames);
    add_data(frames, LONG, exp_intop(0)); // a length of 0 ends .eh_frame

    output_section_statement* os = make_output_section(name);
    os->unnamed = true;
    os->region = frames->region;
    constexpr int version = 1;
    for (int byte : {version, distance_to_frames, nothing, nothing}) // no list yet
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
    uint32_t record;
};

} // namespace

// Reads the section back from the file, which the library cannot do. Empty for a pipe or device.
static byte_list written_contents(const asection* section)
{
    byte_list bytes(section->size);
    if (bfd_flush(state.output_bfd) != 0 ||
        pread(state.output_descriptor, bytes.data(), bytes.size(), section->filepos) !=
            ssize_t(bytes.size()))
        bytes.clear();
    return bytes;
}

// The functions in .eh_frame, sorted by address. Empty if the unwinder could find other results in
// a sorted list than in the records themselves.
static std::vector<function_frame> frames_in_order(const asection* section)
{
    byte_list bytes = written_contents(section);
    std::vector<function_frame> frames;
    bool all_known = true;
    bool complete = for_each_function(bytes, [&](size_t at) {
        int form = address_form(bytes, at);
        all_known &= takes_a_word(form) && form <= (counted_from_here | 0x0f);
        uint32_t start = word(bytes, at + 8), length = word(bytes, at + 12);
        if (!start || !length) // its function was dropped, or has no code
            return;
        auto record = uint32_t(section->vma + at);
        if (form & counted_from_here)
            start += record + 8;
        frames.push_back({start, length, record});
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
    constexpr size_t forms = 2, number = 8; // offsets in the table
    if (!table)
        return;
    std::vector<function_frame> frames =
        frames_in_order(bfd_get_section_by_name(state.output_bfd, ".eh_frame"));
    byte_list list(4 + frames.size() * 8);
    if (frames.empty() || number + list.size() > table->size)
        return;
    bfd_putl32(frames.size(), list.data());
    for (size_t n = 0; n < frames.size(); ++n) {
        bfd_putl32(frames[n].start - table->vma, &list[4 + n * 8]);
        bfd_putl32(frames[n].record - table->vma, &list[8 + n * 8]);
    }
    constexpr bfd_byte with_list[] = {number_of_functions, distance_from_table};
    if (!bfd_set_section_contents(state.output_bfd, table, list.data(), number, list.size()) ||
        !bfd_set_section_contents(state.output_bfd, table, with_list, forms, sizeof with_list))
        fatal("%F%P: can not write the list of frames: %E\n");
}
