#include "messages.hpp"

#include "script_scanner.hpp"
#include "statements.hpp"

#include <cctype>
#include <cstdarg>
#include <cstring>
#include <libiberty/demangle.h>
#include <library_messages.hpp>
#include <source_lines.hpp>
#include <utility>

namespace {

// The function that the last %C named. The next %C does not repeat it.
struct {
    bfd* file = nullptr;
    std::string source, function;
} last;

// Formats one message. The library's own messages have a `p' before some letters: %pA means the
// same as %A.
class message {
public:
    message(const char* format, const message_argument* arguments) : next(arguments)
    {
        while (const char* escape = strchr(format, '%')) {
            text.append(format, escape);
            format = escape + 1;
            if (*format == 'p' && strchr("ABIRST", format[1]))
                ++format;
            else if (add_conversion(text, format, next->bits)) {
                ++next;
                continue;
            }
            if (*format)
                object(*format++);
        }
        text += format;
    }

    std::string text;
    bool fatal = false;

private:
    const message_argument* next;

    template <class T> T pointer() { return reinterpret_cast<T>(next++->bits); }
    addressT address() { return addressT(next++->bits); }

    void add(const char* format, const auto&... values)
    {
        const message_argument arguments[] = {values..., 0};
        text += message(format, arguments).text;
    }

    void object(char letter)
    {
        char piece[24];
        switch (letter) {
        case 'X':
            config.make_executable = false;
            break;
        case 'F':
            fatal = true;
            break;
        case 'P':
            text += state.program_name;
            break;
        case 'E':
            text += bfd_errmsg(bfd_get_error());
            break;
        case 'A':
            text += pointer<asection*>()->name;
            break;
        case 'B':
            if (const bfd* file = pointer<bfd*>()) // null for the absolute section
                text += shown_name(file);
            break;
        case 'I':
            input(pointer<input_statement*>());
            break;
        case 'R': {
            auto relocation = pointer<arelent*>();
            add("%s+0x%v (type %s)", (*relocation->sym_ptr_ptr)->name, relocation->addend,
                relocation->howto->name);
            break;
        }
        case 'S':
            text += script_place();
            break;
        case 'V':
            snprintf(piece, sizeof piece, "%08x", address());
            text += piece;
            break;
        case 'v':
            snprintf(piece, sizeof piece, "%x", address());
            text += piece;
            break;
        case 'W': {
            int length = snprintf(piece, sizeof piece, "0x%x", address());
            text.append(size_t(10 - length), ' ');
            text += piece;
            break;
        }
        case 'T': {
            auto name = pointer<const char*>();
            text += name ? demangle(name) : "no symbol";
            break;
        }
        case 'C':
        case 'D':
        case 'G':
        case 'H':
            source_position(letter == 'H' ? 'C' : letter);
            break;
        default: // also "%%"
            if (letter != '%')
                text += '%';
            text += letter;
        }
    }

    void input(input_statement* which)
    {
        bool member = which->the_bfd && which->the_bfd->my_archive;
        if (member)
            add("(%s)", which->the_bfd->my_archive->filename);
        text += which->local_sym_name;
        if (!member && strcmp(which->filename, which->local_sym_name) != 0)
            add(" (%s)", which->filename);
    }

    // Sets output_section to null while bfd_find_nearest_line() runs. Otherwise that function would
    // search by output address, and could find a wrong line: sections of an overlay share their
    // addresses.
    static bool find_nearest_line(bfd* file, asection* section, asymbol** symbols, addressT offset,
                                  const char** source, const char** function, unsigned* line)
    {
        std::vector<std::pair<asection*, asection*>> outputs;
        if (!(file->flags & (DYNAMIC | EXEC_P)))
            for (asection* s = file->sections; s; s = s->next)
                outputs.emplace_back(s, std::exchange(s->output_section, nullptr));
        bool found = bfd_find_nearest_line(file, section, symbols, offset, source, function, line);
        for (auto [s, output] : outputs)
            s->output_section = output;
        return found;
    }

    void source_position(char letter)
    {
        bfd* where = pointer<bfd*>();
        auto section = pointer<asection*>();
        addressT offset = address();
        asymbol** symbols = symbols_of(where, "%B%F: could not read symbols\n");
        const char* source = nullptr;
        const char* function = nullptr;
        unsigned line = 0;
        if (!has_source_lines(where, section) ||
            !find_nearest_line(where, section, symbols, offset, &source, &function, &line)) {
            add("%B(%s+0x%v)", where, section->name, offset);
            last.file = nullptr;
            return;
        }
        bool own_source = source && strcmp(source, where->filename) != 0;
        if (function && letter == 'C') {
            if (!source)
                source = where->filename;
            if (last.file != where || last.source != source || last.function != function) {
                add("%B: In function `%T':\n", where, function);
                last = {where, source, function};
            }
            if (line)
                add("%s:%u", source, line);
            else
                add("%s(%s+0x%v)", source, section->name, offset);
            return;
        }
        last.file = nullptr;
        if (function && letter == 'G') {
            add("%B:", where);
            if (own_source)
                add("%s:", source);
            add("%T", function);
        } else if (own_source && line) {
            add("%B:%s:%u", where, source, line);
        } else {
            add("%B(%s+0x%v)", where, section->name, offset);
            if (own_source)
                add(":%s", source);
            else if (line)
                add(":%u", line);
        }
    }
};

// The number of arguments that the library passes for FORMAT.
size_t argument_count(const char* format)
{
    size_t count = 0;
    while ((format = strchr(format, '%'))) {
        format += 1 + strspn(format + 1, "-#0123456789lzp");
        if (strchr("CDGH", *format))
            count += 3;
        else if (!strchr("%XFPES", *format))
            count += 1;
        format += *format != '\0';
    }
    return count;
}

// On x86-64, each integer or pointer argument takes one 64-bit slot of a va_list.
std::vector<message_argument> library_arguments(const char* format, va_list list)
{
    std::vector<message_argument> arguments;
    for (size_t n = argument_count(format); n; --n)
        arguments.push_back(va_arg(list, uint64_t));
    arguments.push_back(0);
    return arguments;
}

void library_error(const char* format, va_list list)
{
    einfo("%P: %s\n", library_text(format, list).c_str());
}

} // namespace

void vfinfo(FILE* stream, const char* format, const message_argument* arguments)
{
    message complete(format, arguments);
    fwrite(complete.text.data(), 1, complete.text.size(), stream);
    if (complete.fatal)
        xexit(1);
}

void info_assert(const char* file, int line)
{
    fatal("%F%P: internal error %s %d\n", lbasename(file), line);
}

std::string demangle(const char* name)
{
    if (char leading = state.output_bfd ? bfd_get_symbol_leading_char(state.output_bfd) : '\0';
        leading && *name == leading)
        ++name;
    name += strspn(name, ".");
    char* readable = cplus_demangle(name, DMGL_ANSI | DMGL_PARAMS);
    std::string result = readable ? readable : name;
    free(readable);
    return result;
}

asymbol** symbols_of(bfd* file, const char* failure)
{
    auto input = static_cast<input_statement*>(file->usrdata);
    if (input && input->asymbols)
        return input->asymbols;
    long size = bfd_get_symtab_upper_bound(file);
    if (size < 0)
        fatal(failure, file);
    // The memory belongs to FILE, and has room for at least the terminating null.
    auto symbols = static_cast<asymbol**>(bfd_zalloc(file, bfd_size_type(size) + sizeof(asymbol*)));
    long count = bfd_canonicalize_symtab(file, symbols);
    if (count < 0)
        fatal(failure, file);
    if (input)
        input->asymbols = symbols;
    return symbols;
}

std::vector<arelent*> relocs_of(bfd* file, asection* section, asymbol** symbols)
{
    long size = bfd_get_reloc_upper_bound(file, section);
    if (size < 0)
        fatal("%B%F: could not read relocs: %E\n", file);
    std::vector<arelent*> relocs(size_t(size) / sizeof(arelent*) + 1);
    long count = size ? bfd_canonicalize_reloc(file, section, relocs.data(), symbols) : 0;
    if (count < 0)
        fatal("%B%F: could not read relocs: %E\n", file);
    relocs.resize(size_t(count));
    return relocs;
}

void catch_library_messages()
{
    bfd_set_error_handler(library_error);
}

static void library_message(FILE* stream, const char* format, va_list list)
{
    if (stream)
        vfinfo(stream, format, library_arguments(format, list).data());
}

void library_einfo(const char* format, ...)
{
    va_list list;
    va_start(list, format);
    fflush(stdout);
    library_message(stderr, format, list);
    va_end(list);
}

void library_info(const char* format, ...)
{
    va_list list;
    va_start(list, format);
    library_message(stdout, format, list);
    va_end(list);
}

void library_minfo(const char* format, ...)
{
    va_list list;
    va_start(list, format);
    library_message(config.map_file, format, list);
    va_end(list);
}
