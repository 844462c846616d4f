// The linker plans the segments itself, because the object-file library would make no program
// header for the .eh_frame_hdr that the linker creates.
#include "segments.hpp"

#include "elf_library.hpp"
#include "frames.hpp"
#include "messages.hpp"
#include "placement.hpp"
#include "script_commands.hpp"

#include <algorithm>
#include <elf.h>

#ifndef PT_GNU_PROPERTY
#define PT_GNU_PROPERTY 0x6474e553
#endif

namespace {

struct program_header {
    unsigned type;
    std::vector<asection*> sections;
    unsigned flags = 0; // 0: what the sections need
    bool has_headers = false;
};

} // namespace

static std::vector<program_header> program_headers;
// The number of program headers that headers_size() makes room for. 2 is a first guess.
static size_t header_count = 2;

bool plans_headers()
{
    return is_elf(state.output_bfd) && !relocatable_link() && !has_program_headers();
}

// ---- Segments to load

static std::vector<asection*> sections_in_memory()
{
    std::vector<asection*> sections;
    for (asection* section = state.output_bfd->sections; section; section = section->next)
        if (section->flags & SEC_ALLOC)
            sections.push_back(section);
    std::stable_sort(sections.begin(), sections.end(), [](const asection* a, const asection* b) {
        return a->vma != b->vma ? a->vma < b->vma : !a->size && b->size;
    });
    return sections;
}

static bfd_vma end_of(const asection* section)
{
    return section->vma + section->size;
}

static std::vector<program_header> loaded_segments()
{
    bfd_vma page = link_info.maxpagesize;
    auto page_of = [page](bfd_vma address) { return address / page; };
    bool paged = config.magic_demand_paged;

    std::vector<program_header> segments;
    const asection* last = nullptr;
    bfd_vma end = 0;
    bool writable = false; // whether the current segment is writable so far
    for (asection* section : sections_in_memory()) {
        bool has_contents = section->flags & SEC_LOAD;
        // Thread-local data without contents takes no memory: the next section overlaps it.
        if (section->flags & SEC_THREAD_LOCAL && !has_contents)
            continue;
        // An empty section could make code writable, or the library write the zeros of .bss to the
        // file.
        if (!section->size)
            continue;
        bool needs_writing = !(section->flags & SEC_READONLY);
        bool same_page = last && page_of(end - 1) == page_of(section->vma);
        bool starts_segment =
            !last || section->vma < end || page_of(end + page - 1) < page_of(section->vma) ||
            section->lma - section->vma != last->lma - last->vma ||
            // After a section without contents, a section with contents starts a segment, unless
            // they share a page.
            (has_contents && !(last->flags & SEC_LOAD) && !same_page) ||
            // Writable data after read-only sections starts a segment, unless they share a page.
            (paged && needs_writing && !writable && !same_page);
        if (starts_segment)
            segments.push_back({PT_LOAD, {}, config.text_read_only ? 0u : PF_R | PF_W | PF_X});
        segments.back().sections.push_back(section);
        writable = needs_writing || (writable && !starts_segment);
        end = starts_segment ? end_of(section) : std::max(end, end_of(section));
        last = section;
    }
    return segments;
}

// ---- Other headers

static bool is_note(const asection* section)
{
    return section->flags & SEC_LOAD && strncmp(section->name, ".note", 5) == 0;
}

// Adjacent notes with the same alignment share a header.
static void add_notes(std::vector<program_header>& headers)
{
    const asection* before = nullptr;
    for (asection* section : sections_in_memory()) {
        if (is_note(section)) {
            if (before && before->alignment_power == section->alignment_power &&
                end_of(before) == section->vma)
                headers.back().sections.push_back(section);
            else
                headers.push_back({PT_NOTE, {section}});
        }
        before = is_note(section) ? section : nullptr;
    }
}

// The stack is executable if an input asks for it. If no input has a note, the system decides.
static void add_stack(std::vector<program_header>& headers)
{
    unsigned flags = 0;
    for (const input_statement* file : file_chain)
        if (!(file->the_bfd->flags & DYNAMIC))
            if (const asection* note = bfd_get_section_by_name(file->the_bfd, ".note.GNU-stack"))
                flags |= PF_R | PF_W | (note->flags & SEC_CODE ? PF_X : 0);
    if (flags)
        headers.push_back({PT_GNU_STACK, {}, flags});
}

static std::vector<program_header> plan_headers()
{
    std::vector<program_header> headers;
    std::vector<program_header> segments = loaded_segments();
    auto add = [&](unsigned type, const char* name) {
        asection* section = bfd_get_section_by_name(state.output_bfd, name);
        if (section && section->flags & SEC_LOAD)
            headers.push_back({type, {section}});
    };
    add(PT_INTERP, ".interp");
    // The first segment includes the headers if they fit on its first page, before its sections.
    // An interpreter needs the headers in memory. So if there is an interpreter, and the headers do
    // not fit, the segment begins one page earlier.
    if ((config.magic_demand_paged || !headers.empty()) && !segments.empty()) {
        bfd_vma page = link_info.maxpagesize;
        bfd_vma start = segments.front().sections.front()->vma;
        segments.front().has_headers =
            start % page >= headers_size() || (!headers.empty() && start >= page);
    }
    if (!headers.empty() && segments.front().has_headers)
        headers.insert(headers.begin(), {PT_PHDR, {}, PF_R, true});
    std::move(segments.begin(), segments.end(), std::back_inserter(headers));
    add(PT_DYNAMIC, ".dynamic");
    add_notes(headers);
    program_header thread_local_data{PT_TLS, {}, PF_R};
    for (asection* section : sections_in_memory())
        if (section->flags & SEC_THREAD_LOCAL)
            thread_local_data.sections.push_back(section);
    if (!thread_local_data.sections.empty())
        headers.push_back(thread_local_data);
    add(PT_GNU_PROPERTY, ".note.gnu.property");
    if (asection* table = exception_table())
        headers.push_back({PT_GNU_EH_FRAME, {table}});
    add_stack(headers);
    return headers;
}

// ---- The headers

addressT headers_size()
{
    if (!plans_headers())
        return addressT(bfd_sizeof_headers(state.output_bfd, &link_info));
    return addressT(sizeof(Elf32_Ehdr) + header_count * sizeof(Elf32_Phdr));
}

bool plan_segments()
{
    if (!plans_headers())
        return false;
    // The number of headers can change the addresses, and new addresses can change the number.
    // After a few plans, do not let the number shrink: otherwise planning might never end.
    constexpr int most_changes = 4;
    static int plans;
    program_headers = plan_headers();
    size_t count = program_headers.size();
    if (++plans > most_changes)
        count = std::max(count, header_count);
    return std::exchange(header_count, count) != count;
}

void record_segments()
{
    if (!plans_headers())
        return;
    // Set D_PAGED even with -n and -N, since the system always loads whole pages of the file.
    state.output_bfd->flags |= D_PAGED;
    for (program_header& header : program_headers)
        if (!bfd_record_phdr(state.output_bfd, header.type, header.flags != 0, header.flags, false,
                             0, header.has_headers && header.type == PT_LOAD, header.has_headers,
                             unsigned(header.sections.size()), header.sections.data()))
            fatal("%F%P: bfd_record_phdr failed: %E\n");
}
