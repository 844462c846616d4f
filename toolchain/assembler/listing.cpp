// While the source is read, each line gets an entry in a list. The bytes that it produces go into
// new fragments, so that the listing can find them. The text of the lines is not kept: it is read
// again from the source files.
#include "listing.hpp"

#include "arena.hpp"
#include "fixups.hpp"
#include "input_stack.hpp"
#include "options.hpp"
#include "statements.hpp"

#include <algorithm>
#include <iterator>
#include <map>
#include <string>
#include <utility>

struct file_info_struct;

struct open_source {
    FILE* file;
    const file_info_struct* reader = nullptr; // the last one that read `file`; others must seek
};

// One reading of a source file. A file that is included twice is also listed twice.
struct file_info_struct {
    const char* filename;
    open_source* stream;
    unsigned linenum = 0;
    long position = 0; // where the next line begins
    bool at_end = false;
};

enum edict_type {
    EDICT_NONE,
    EDICT_SBTTL,
    EDICT_TITLE,
    EDICT_NOLIST,
    EDICT_LIST,
    EDICT_NOLIST_NEXT,
    EDICT_EJECT,
};

// A warning or an error, to be shown under its line.
struct listed_message {
    const char* text;
    listed_message* next;
};

struct list_info_struct {
    fragS* frag;
    unsigned line;
    file_info_struct* file;
    list_info_struct* next;
    file_info_struct* hll_file; // high-level source that starts here
    unsigned hll_line;
    listed_message* messages;
    listed_message* last_message;
    edict_type edict;
    const char* edict_arg;
};

list_info_struct* listing_tail;
static list_info_struct* head;
static std::map<std::string_view, open_source> sources;
// The key contains present_reading(), so a file that is read twice has two entries.
static std::map<std::pair<unsigned, std::string_view>, file_info_struct> files;

static unsigned paper_width = 200;
static unsigned paper_height = 60; // 0: no pages
static unsigned page;
static unsigned on_page;
static bool eject; // start a new page
static const char* title = "";
static const char* subtitle = "";
static const char* fn = "";
static FILE* list_file;

// ---- Recording

static file_info_struct* file_info(const char* name)
{
    auto [info, added] = files.try_emplace({present_reading(), name});
    if (added) {
        auto [source, opened] = sources.try_emplace(name);
        if (opened)
            source->second.file = fopen(name, "r");
        info->second.filename = name;
        info->second.stream = &source->second;
    }
    return &info->second;
}

static void new_frag()
{
    frag_wane(frag_now);
    frag_new(0);
}

void listing_file(const char* name)
{
    fn = notes.copy(name);
}

void listing_newline(const char*)
{
    if (!listing || now_seg == absolute_section)
        return;
    static const char* last_file;
    static unsigned last_line;
    const char* file;
    unsigned line;
    koda_where(&file, &line);
    if (!file || (last_file && line == last_line && strcmp(file, last_file) == 0))
        return;
    last_file = file;
    last_line = line;

    new_frag();
    auto entry = notes.make<list_info_struct>();
    entry->frag = frag_now;
    entry->line = line;
    entry->file = file_info(file);
    (listing_tail ? listing_tail->next : head) = entry;
    listing_tail = entry;
    new_frag();
}

// The entry of a source line, or of the nearest line before it that has one.
static list_info_struct* entry_of(const char* file, unsigned line)
{
    static std::map<std::pair<std::string_view, unsigned>, list_info_struct*> entries;
    if (entries.empty())
        for (list_info_struct* entry = head; entry; entry = entry->next)
            entries.try_emplace({entry->file->filename, entry->line}, entry);
    auto next = entries.upper_bound({file, line});
    if (next == entries.begin() || std::prev(next)->first.first != file)
        return listing_tail;
    return std::prev(next)->second;
}

void listing_message(const char* file, unsigned line, const std::string& text)
{
    if (!listing_tail)
        return;
    // While the object file is written (frags_chained), a message can belong to any line.
    list_info_struct* entry = frags_chained && file ? entry_of(file, line) : listing_tail;
    auto message = notes.make<listed_message>();
    message->text = notes.copy(text);
    (entry->messages ? entry->last_message->next : entry->messages) = message;
    entry->last_message = message;
}

void listing_source_line(unsigned line)
{
    if (!listing_tail)
        return;
    new_frag();
    listing_tail->hll_line = line;
    new_frag();
}

void listing_source_file(const char* name)
{
    if (listing_tail)
        listing_tail->hll_file = file_info(name);
}

// ---- Directives

void listing_eject(int)
{
    if (listing_tail)
        listing_tail->edict = EDICT_EJECT;
    demand_empty_rest_of_line();
}

void listing_flags(int)
{
    s_ignore(0);
}

void listing_list(int on)
{
    if (listing_tail) {
        edict_type& edict = listing_tail->edict;
        if (on == 0)
            edict = edict == EDICT_LIST ? EDICT_NONE : EDICT_NOLIST;
        else if (on == 1)
            edict = edict == EDICT_NOLIST || edict == EDICT_NOLIST_NEXT ? EDICT_NONE : EDICT_LIST;
        else
            edict = EDICT_NOLIST_NEXT;
    }
}

void listing_nopage(int)
{
    paper_height = 0;
    demand_empty_rest_of_line();
}

void listing_psize(int width_only)
{
    if (!width_only) {
        paper_height = unsigned(get_absolute_expression());
        if (paper_height > 1000) {
            paper_height = 0;
            koda_warn("strange paper height, set to no form");
        }
        if (!skip_comma()) {
            demand_empty_rest_of_line();
            return;
        }
    }
    paper_width = unsigned(get_absolute_expression());
    demand_empty_rest_of_line();
}

void listing_title(int is_subtitle)
{
    skip_blank();
    bool quoted = *input_line_pointer == '"';
    input_line_pointer += quoted;
    char* start = input_line_pointer;
    input_line_pointer += strcspn(start, quoted ? "\"\n" : "\n;");
    std::string text(start, input_line_pointer);
    if (quoted) {
        if (*input_line_pointer == '"')
            ++input_line_pointer;
        else
            koda_bad("New line in title");
    }
    if (listing_tail) {
        listing_tail->edict = is_subtitle ? EDICT_SBTTL : EDICT_TITLE;
        listing_tail->edict_arg = notes.copy(text);
    }
    demand_empty_rest_of_line();
}

// ---- Printing

// Starts a new page if necessary. If one of its first ten entries sets a title or subtitle, the top
// of the page already shows it.
static void listing_page(const list_info_struct* entry)
{
    if ((!eject && on_page < paper_height) || paper_height == 0)
        return;
    const char* new_title = nullptr;
    const char* new_subtitle = nullptr;
    for (int i = 0; entry && i < 10; ++i, entry = entry->next) {
        if (entry->edict == EDICT_TITLE && !new_title)
            new_title = entry->edict_arg;
        else if (entry->edict == EDICT_SBTTL && !new_subtitle)
            new_subtitle = entry->edict_arg;
    }
    title = new_title ? new_title : title;
    subtitle = new_subtitle ? new_subtitle : subtitle;
    if (++page > 1)
        fputc('\f', list_file);
    fprintf(list_file, "VASK LISTING %s \t\t\tpage %u\n%s\n%s\n", fn, page, title, subtitle);
    on_page = 3;
    eject = false;
}

// Call this before printing a line.
static void count_line(const list_info_struct* entry)
{
    listing_page(entry);
    ++on_page;
}

// The next line of a source file, cut to WIDTH - 1 bytes. Dots mark the end of the file.
static std::string buffer_line(file_info_struct* info, unsigned width)
{
    std::string line;
    FILE* file = info->stream->file;
    if (!file || info->at_end)
        return line;
    if (std::exchange(info->stream->reader, info) != info)
        fseek(file, info->position, SEEK_SET);
    int c;
    while ((c = getc(file)) != EOF) {
        ++info->position;
        if (c == '\n')
            break;
        if (line.size() + 1 < width)
            line += char(c);
    }
    if (c == EOF) {
        line += "...";
        info->at_end = true;
    }
    ++info->linenum;
    return line;
}

static bool debugging_pseudo(const std::string& line)
{
    size_t start = line.find_first_not_of(" \t");
    if (start == line.npos || line[start] != '.')
        return false;
    std::string_view name = std::string_view(line).substr(start + 1);
    constexpr const char* names[] = {"def",  "val",  "scl", "line", "endef", "ln",
                                     "type", "size", "dim", "tag",  "stabs", "stabn"};
    return std::any_of(std::begin(names), std::end(names),
                       [name](const char* n) { return name.starts_with(n); });
}

constexpr addressT no_address = ~addressT(0);

// The first 45 bytes that a line produced, as hexadecimal digits, and their address.
static std::string calc_hex(const list_info_struct* entry, addressT* address)
{
    constexpr size_t most = 90;
    std::string hex;
    *address = no_address;
    auto add = [&](char byte, addressT at) {
        if (*address == no_address)
            *address = at;
        char digits[3];
        snprintf(digits, sizeof digits, "%02X", static_cast<unsigned char>(byte));
        hex += digits;
    };
    const fragS* fragment = entry->frag;
    while (fragment && fragment->line != entry)
        fragment = fragment->fr_next;
    for (; fragment && fragment->line == entry && hex.size() < most; fragment = fragment->fr_next) {
        for (int i = 0; i < fragment->fr_fix && hex.size() < most; ++i)
            add(fragment->fr_literal[i], fragment->fr_address);
        int64_t variable = int64_t(fragment->fr_var) * fragment->fr_offset;
        for (int i = 0; i < variable && hex.size() < most; ++i)
            add(fragment->fr_literal[fragment->fr_fix + i % fragment->fr_var],
                fragment->fr_address);
    }
    return hex;
}

static void print_lines(const list_info_struct* entry, unsigned line, const std::string& text,
                        addressT address, const std::string& hex)
{
    constexpr size_t bytes_a_line = 4;
    constexpr int most_continuations = 4;
    // The digits of a group of four bytes, with a blank after a full group.
    auto group = [&hex](size_t index) {
        std::string digits = hex.substr(std::min(hex.size(), index * bytes_a_line * 2), 8);
        return digits.size() == 8 ? digits + " " : digits;
    };
    count_line(entry);
    if (address == no_address)
        fprintf(list_file, "% 4d              \t%s\n", int(line), text.c_str());
    else if (had_errors())
        fprintf(list_file, "% 4d ???? %-9s\t%s\n", int(line), group(0).c_str(), text.c_str());
    else
        fprintf(list_file, "% 4d %04x %-9s\t%s\n", int(line), address, group(0).c_str(),
                text.c_str());
    if (line == entry->line) {
        for (const listed_message* message = entry->messages; message; message = message->next) {
            count_line(entry);
            fprintf(list_file, "****  %s\n", message->text);
        }
    }
    for (size_t i = 1; i <= most_continuations && i * bytes_a_line * 2 < hex.size(); ++i) {
        count_line(entry);
        fprintf(list_file, "% 4d      %s\n", int(line), group(i).c_str());
    }
}

static void print_source(file_info_struct* source, const list_info_struct* entry, unsigned width)
{
    while (source->stream->file && !source->at_end && source->linenum < entry->hll_line) {
        std::string text = buffer_line(source, width);
        count_line(entry);
        fprintf(list_file, "%4u:%-13s **** %s\n", source->linenum, source->filename, text.c_str());
    }
}

// Prints the source lines up to that of ENTRY. Only this last line is shown with its bytes.
static void print_entry(const list_info_struct* entry, unsigned width)
{
    file_info_struct* file = entry->file;
    if (!file->stream->file)
        file->linenum = std::max(file->linenum, entry->line ? entry->line - 1 : 0);
    while (file->linenum < entry->line && !file->at_end) {
        unsigned line = file->linenum + 1;
        std::string text = buffer_line(file, width);
        file->linenum = line;
        if ((listing & LISTING_NODEBUG) && debugging_pseudo(text))
            continue;
        addressT address = no_address;
        std::string hex;
        if (line == entry->line)
            hex = calc_hex(entry, &address);
        print_lines(entry, line, text, address, hex);
    }
}

static void listing_listing()
{
    file_info_struct* source = nullptr;
    unsigned width = std::min(paper_width, 100u);
    int show = 1;
    eject = true;
    for (const list_info_struct* entry = head ? head->next : nullptr; entry; entry = entry->next) {
        switch (entry->edict) {
        case EDICT_LIST:
            ++show;
            break;
        case EDICT_NOLIST:
            --show;
            break;
        case EDICT_TITLE:
            title = entry->edict_arg;
            break;
        case EDICT_SBTTL:
            subtitle = entry->edict_arg;
            break;
        case EDICT_NONE:
        case EDICT_NOLIST_NEXT:
        case EDICT_EJECT:
            break;
        }
        if (show > 0) {
            if (entry->hll_file)
                source = entry->hll_file;
            if (source && entry->hll_line && (listing & LISTING_HLL))
                print_source(source, entry, width);
            print_entry(entry, width);
            if (entry->edict == EDICT_EJECT)
                eject = true;
        } else {
            while (entry->file->linenum < entry->line && entry->file->stream->file &&
                   !entry->file->at_end)
                buffer_line(entry->file, width);
        }
        if (entry->edict == EDICT_NOLIST_NEXT)
            --show;
    }
}

static void list_symbol_table()
{
    eject = true;
    auto heading = [](const char* text) {
        count_line(nullptr);
        fprintf(list_file, "%s\n", text);
    };
    bool any = false;
    for (symbolS* symbol = symbol_rootP; symbol; symbol = symbol->sy_next) {
        const list_info_struct* line = symbol->sy_frag->line;
        if (!line || !*S_GET_NAME(symbol))
            continue;
        if (!std::exchange(any, true))
            heading("DEFINED SYMBOLS");
        count_line(nullptr);
        fprintf(list_file, "%20s:%-5d  %s:%08lx %s\n", line->file->filename, int(line->line),
                S_GET_SEGMENT(symbol)->name,
                static_cast<unsigned long>(addressT(S_GET_VALUE(symbol))), S_GET_NAME(symbol));
    }
    if (!any)
        heading("NO DEFINED SYMBOLS");
    heading("");

    any = false;
    for (const symbolS* symbol = symbol_rootP; symbol; symbol = symbol->sy_next) {
        if (symbol->sy_frag->line || !*S_GET_NAME(symbol) || S_GET_SEGMENT(symbol) == reg_section)
            continue;
        if (!std::exchange(any, true))
            heading("UNDEFINED SYMBOLS");
        heading(S_GET_NAME(symbol));
    }
    if (!any)
        heading("NO UNDEFINED SYMBOLS");
}

bool listing_print(const char* name)
{
    if (!listing)
        return true;
    title = subtitle = "";
    list_file = name ? fopen(name, "w") : stdout;
    if (!list_file) {
        bfd_set_error(bfd_error_system_call);
        koda_perror("can't open list file: %s", name);
        list_file = stdout;
    }
    if (listing & LISTING_NOFORM)
        paper_height = 0;
    if (listing & LISTING_LISTING)
        listing_listing();
    if (listing & LISTING_SYMBOLS)
        list_symbol_table();
    bool written = !ferror(list_file);
    written &= (list_file == stdout ? fflush(stdout) : fclose(list_file)) == 0;
    if (!written) {
        bfd_set_error(bfd_error_system_call);
        koda_perror("error closing list file: %s",
                    list_file == stdout ? "{standard output}" : name);
    }
    for (auto& [name, source] : sources)
        if (source.file)
            fclose(source.file);
    return written;
}
