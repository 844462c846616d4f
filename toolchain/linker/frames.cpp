#include "frames.hpp"

#include "elf_library.hpp"
#include "messages.hpp"

#include <algorithm>
#include <fstream>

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

void drop_unused_frames()
{
    if (!is_elf(state.output_bfd))
        return;
    // The library looks for the inputs of a section in a list that later holds what to write.
    for (output_section_statement* os : output_sections)
        if (asection* output = os->bfd_section) {
            output->map_head.s = output->map_tail.s = nullptr;
            for_each_input(os, [output](asection* section) {
                asection* last = output->map_tail.s;
                (last ? last->map_head.s : output->map_head.s) = section;
                section->map_head.s = nullptr;
                section->map_tail.s = last;
                output->map_tail.s = section;
            });
        }
    if (bfd_elf_discard_info(state.output_bfd, &link_info) < 0)
        fatal("%F%P: can not read the frames of functions: %E\n");
    for (output_section_statement* os : output_sections)
        if (os->bfd_section)
            os->bfd_section->map_head.s = os->bfd_section->map_tail.s = nullptr;
}

// ---- The list of all functions

namespace {

enum encoding : unsigned char {
    absolute = 0x00,
    signed_distance = 0x1b, // from the field
    omitted = 0xff,
};

struct entry {
    uint32_t function, frame;
};

// The records of a section: a length, a number that is 0 where several functions share what follows,
// and tells elsewhere how far back that is.
class record_reader {
public:
    explicit record_reader(std::vector<bfd_byte> bytes) : bytes(std::move(bytes)) {}

    bool next()
    {
        at = end;
        if (at + 8 > bytes.size())
            return false;
        uint32_t length = word(at);
        end = at + 4 + length;
        return length >= 4 && length < bytes.size() && end <= bytes.size();
    }

    bool is_shared() const { return word(at + 4) == 0; }
    size_t shared() const { return at + 4 - word(at + 4); }
    uint32_t word(size_t offset) const { return uint32_t(bfd_getl32(&bytes[offset])); }

    // How the record at OFFSET has its functions tell their addresses.
    encoding encoding_of(size_t offset) const
    {
        if (offset + 9 > bytes.size() || word(offset + 4) != 0)
            return omitted;
        size_t last = offset + 4 + word(offset);
        size_t p = offset + 9;
        std::string letters;
        while (p < bytes.size() && bytes[p])
            letters += char(bytes[p++]);
        ++p;
        if (letters.empty() || letters[0] != 'z')
            return letters.empty() ? absolute : omitted;
        for (int skipped = 0; skipped < 4; ++skipped) // two factors, a register, the length
            while (p < bytes.size() && bytes[p++] & 0x80)
                ;
        for (char letter : letters.substr(1)) {
            if (p >= bytes.size() || p >= last)
                return omitted;
            if (letter == 'R')
                return encoding(bytes[p]);
            if (letter == 'P')
                p += 5; // an encoding and an address of four bytes
            else if (letter == 'L')
                ++p;
        }
        return absolute;
    }

    size_t at = 0;

private:
    std::vector<bfd_byte> bytes;
    size_t end = 0;
};

} // namespace

size_t count_frames(output_section_statement* os)
{
    size_t count = 0;
    for_each_input(os, [&count](asection* section) {
        std::vector<bfd_byte> bytes(section->rawsize ? section->rawsize : section->size);
        if (!(section->flags & SEC_HAS_CONTENTS) || bytes.empty() ||
            !bfd_get_section_contents(section->owner, section, bytes.data(), 0, bytes.size()))
            return;
        record_reader records(std::move(bytes));
        while (records.next())
            count += !records.is_shared();
    });
    return count;
}

// The functions that the output tells about; none if one has an address in another form.
static std::vector<entry> entries_of(asection* frames)
{
    std::vector<bfd_byte> bytes(frames->size);
    // The library does not read what it writes. Outputs that are no files have no list.
    std::ifstream file;
    if (bfd_flush(state.output_bfd) == 0)
        file.open(state.output_filename, std::ios::binary);
    if (!file.seekg(frames->filepos) ||
        !file.read(reinterpret_cast<char*>(bytes.data()), std::streamsize(bytes.size())))
        return {};
    std::vector<entry> entries;
    record_reader records(std::move(bytes));
    size_t shared = 0;
    encoding form = omitted;
    while (records.next()) {
        if (records.is_shared())
            continue;
        if (form == omitted || records.shared() != shared)
            form = records.encoding_of(shared = records.shared());
        uint32_t function = records.word(records.at + 8);
        if (form != signed_distance && form != absolute)
            return {};
        if (!function) // it was dropped
            continue;
        if (form == signed_distance)
            function += uint32_t(frames->vma + records.at + 8);
        entries.push_back({function, uint32_t(frames->vma + records.at)});
    }
    std::stable_sort(entries.begin(), entries.end(),
                     [](const entry& a, const entry& b) { return a.function < b.function; });
    return entries;
}

void list_frames(asection* header)
{
    constexpr size_t list = 12; // behind the forms, the place of the frames and the number
    if (header->size <= list)
        return;
    asection* frames = bfd_get_section_by_name(state.output_bfd, ".eh_frame");
    std::vector<entry> entries = frames ? entries_of(frames) : std::vector<entry>();
    std::vector<bfd_byte> bytes(4 + entries.size() * 8);
    if (entries.empty() || list - 4 + bytes.size() > header->size) {
        // Without a list the unwinder goes through the descriptions.
        bfd_byte none[2] = {omitted, omitted};
        bfd_set_section_contents(state.output_bfd, header, none, 2, sizeof(none));
        return;
    }
    bfd_putl32(entries.size(), bytes.data());
    for (size_t n = 0; n < entries.size(); ++n) {
        bfd_putl32(entries[n].function - header->vma, &bytes[4 + n * 8]);
        bfd_putl32(entries[n].frame - header->vma, &bytes[8 + n * 8]);
    }
    if (!bfd_set_section_contents(state.output_bfd, header, bytes.data(), list - 4, bytes.size()))
        fatal("%F%P: can not write the list of frames: %E\n");
}
