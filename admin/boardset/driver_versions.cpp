// Reads only relocatable 32-bit ELF objects. The stamp command changes a copy, which then replaces
// the object, so that a failure leaves the object as it was.

#include "driver_versions.hpp"

#include "board_files.hpp"
#include "diagnostics.hpp"
#include "platform/files.hpp"
#include "reply.hpp"
#include "settings.hpp"
#include "text_files.hpp"
#include "values.hpp"

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <libelf.h>
#include <optional>
#include <sys/mman.h>
#include <sys/utsname.h>
#include <unistd.h>

struct version_note {
    uint32_t name_size, descriptor_size, type;
    char owner[28];
    char version_text[256];
    uint32_t time;
    char version[10], release[10], architecture[10], hw_provider[10], hw_serial[10], machine[10];
};
static_assert(sizeof(version_note) == 360);

static const char* const note_section = ".ndnote";
static constexpr char owner[28] = "Orbel Network Driver Group";
static constexpr uint32_t owner_size = 27, descriptor_size = 320, note_type = 1;
static constexpr size_t longest_text = sizeof version_note::version_text - 1;

// --- The object ---

// How to open an object, and what its error messages need.
struct purpose {
    const char* name;
    std::string object; // the object's file name
    unsigned reasons;   // passed to error()
    bool is_writing;
};

class driver_object {
public:
    driver_object(const std::string& path, const purpose& why) : why(why) { is_good = open(path); }
    ~driver_object()
    {
        if (elf)
            elf_end(elf);
        if (file >= 0)
            close(file);
    }
    driver_object(const driver_object&) = delete;
    driver_object& operator=(const driver_object&) = delete;

    explicit operator bool() const { return is_good; }

    Elf_Scn* find_section(const std::string& name)
    {
        for (Elf_Scn* section = nullptr; (section = elf_nextscn(elf, section));) {
            const Elf32_Shdr* header = elf32_getshdr(section);
            const char* found = header ? elf_strptr(elf, names_index, header->sh_name) : nullptr;
            if (found && name == found)
                return section;
        }
        return nullptr;
    }

    // Returns 1 with the symbol's text, 0 if there is no such symbol, -1 if it is no static array.
    int find_symbol_text(const std::string& name, Elf_Scn* symbols, Elf_Scn* strings,
                         std::string& text)
    {
        const Elf_Data* table = elf_getdata(symbols, nullptr);
        if (!table)
            return 0;
        const auto* symbol = static_cast<const Elf32_Sym*>(table->d_buf);
        for (size_t left = table->d_size / sizeof *symbol; left-- > 0; ++symbol) {
            const char* found = elf_strptr(elf, elf_ndxscn(strings), symbol->st_name);
            if (found && name == found)
                return read_symbol_text(*symbol, text) ? 1 : -1;
        }
        return 0;
    }

    version_note* add_note()
    {
        Elf_Scn* names = elf_getscn(elf, names_index);
        Elf32_Shdr* names_header = elf32_getshdr(names);
        Elf_Data* name = elf_newdata(names);
        Elf_Scn* section = elf_newscn(elf);
        Elf_Data* data = section ? elf_newdata(section) : nullptr;
        Elf32_Shdr* header = section ? elf32_getshdr(section) : nullptr;
        if (!names_header || !name || !data || !header) {
            library_error("elf_newdata for newnote");
            return nullptr;
        }
        header->sh_name = names_header->sh_size;
        header->sh_type = SHT_NOTE;
        header->sh_addralign = 4;
        name->d_buf = const_cast<char*>(note_section);
        name->d_size = std::strlen(note_section) + 1;
        name->d_type = ELF_T_BYTE;
        name->d_align = 1;
        data->d_buf = &fresh_note;
        data->d_size = sizeof fresh_note;
        data->d_type = ELF_T_BYTE;
        data->d_align = 4;
        return &fresh_note;
    }

    bool write()
    {
        if (elf_update(elf, ELF_C_WRITE) >= 0)
            return true;
        library_error("elf_update");
        return false;
    }

private:
    void library_error(const char* function)
    {
        const int number = elf_errno();
        error(why.reasons, "%s%s returned failure - %d=%s",
              why.is_writing ? "" : "getstamp: ", function, number, elf_errmsg(number));
    }

    bool open(const std::string& path)
    {
        if (elf_version(EV_CURRENT) == EV_NONE) {
            error(why.reasons, "libelf is out of date - %d=%s", elf_errno(), elf_errmsg(0));
            return false;
        }
        file = ::open(path.c_str(), (why.is_writing ? O_RDWR : O_RDONLY) | O_CLOEXEC);
        if (file < 0) {
            error(why.reasons, "%s: problem opening file %s errno=%d", why.name, why.object.c_str(),
                  errno);
            return false;
        }
        Elf32_Ehdr header;
        if (pread(file, &header, sizeof header, 0) != sizeof header) {
            error(why.reasons, "%s: problem reading elf header", why.name);
            return false;
        }
        if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) ||
            header.e_ident[EI_CLASS] != ELFCLASS32 || header.e_type != ET_REL ||
            !header.e_shentsize || !header.e_shnum || !header.e_shstrndx) {
            error(why.reasons,
                  why.is_writing
                      ? "%s: invalid ELF file or unstampable ELF file"
                      : "getstamp: %s: invalid ELF file or invalid ELF that couldn't contain an "
                        "ELF stamp",
                  why.object.c_str());
            return false;
        }
        elf = elf_begin(file, why.is_writing ? ELF_C_RDWR : ELF_C_READ, nullptr);
        if (!elf) {
            library_error("elf_begin");
            return false;
        }
        if (elf_kind(elf) == ELF_K_ELF)
            return open_names();
        notice("%s isn't a single stampable ELF file", why.object.c_str());
        return false;
    }

    bool open_names()
    {
        Elf_Scn* names =
            elf_getshdrstrndx(elf, &names_index) ? nullptr : elf_getscn(elf, names_index);
        const Elf32_Shdr* header = names ? elf32_getshdr(names) : nullptr;
        const Elf_Data* data = names ? elf_getdata(names, nullptr) : nullptr;
        if (!header || !data)
            library_error("elf_getscn for .shstrtab");
        else if (header->sh_type != SHT_STRTAB)
            error(why.reasons, "e_shstrndx doesn't point to STRTAB!");
        else if (!data->d_size)
            error(why.reasons, "empty string table in .shstrtab!");
        else
            return true;
        return false;
    }

    bool read_symbol_text(const Elf32_Sym& symbol, std::string& text)
    {
        const bool is_static_array = ELF32_ST_BIND(symbol.st_info) == STB_LOCAL &&
                                     ELF32_ST_TYPE(symbol.st_info) == STT_OBJECT && symbol.st_size;
        Elf_Scn* section =
            is_static_array && symbol.st_shndx != SHN_UNDEF && symbol.st_shndx < SHN_LORESERVE
                ? elf_getscn(elf, symbol.st_shndx)
                : nullptr;
        const Elf_Data* data = section ? elf_getdata(section, nullptr) : nullptr;
        if (!data || symbol.st_value >= data->d_size)
            return false;
        text.clear();
        if (!data->d_buf) // compilers can put an empty text into a section without data
            return true;
        const char* start = static_cast<const char*>(data->d_buf) + symbol.st_value;
        text.assign(start, strnlen(start, std::min(data->d_size - symbol.st_value, longest_text)));
        return true;
    }

    const purpose& why;
    int file = -1;
    Elf* elf = nullptr;
    size_t names_index = 0;
    version_note fresh_note{};
    bool is_good;
};

// Returns nullptr, after reporting an error, if the section has no valid note.
static version_note* read_note(Elf_Scn* section, const purpose& why)
{
    Elf_Data* data = elf_getdata(section, nullptr);
    if (!data) {
        error(why.reasons, "couldn't get found .ndnote section data");
        return nullptr;
    }
    if (data->d_size < sizeof(version_note)) {
        error(why.reasons, ".ndnote section in %s is corrupt", why.object.c_str());
        return nullptr;
    }
    auto* note = static_cast<version_note*>(data->d_buf);
    if (note->name_size != owner_size || note->descriptor_size != descriptor_size ||
        note->type != note_type || std::memcmp(note->owner, owner, sizeof owner)) {
        error(why.reasons, "unknown .ndnote format");
        return nullptr;
    }
    return note;
}

// --- Writing ---

template <size_t size> static void fill(char (&field)[size], const std::string& text)
{
    std::memset(field, 0, size);
    text.copy(field, size);
}

static std::string machine_fact(const char* path)
{
    std::ifstream file(path);
    std::string line;
    std::getline(file, line);
    return line;
}

static void fill_in_note(version_note& note, const std::string& text)
{
    utsname system;
    uname(&system);
    note.name_size = owner_size;
    note.descriptor_size = descriptor_size;
    note.type = note_type;
    std::memcpy(note.owner, owner, sizeof owner);
    fill(note.version, system.version);
    fill(note.release, system.release);
    fill(note.architecture, system.machine);
    fill(note.hw_provider, machine_fact("/sys/class/dmi/id/sys_vendor"));
    fill(note.hw_serial, ::text("%lx", gethostid()));
    fill(note.machine, system.machine);
    note.time = static_cast<uint32_t>(std::time(nullptr));
    fill(note.version_text, text.substr(0, longest_text));
}

static bool stamp_object(const std::string& copy, const std::string& path, const std::string& text)
{
    const purpose stamping = {"elfop", path, notbcfg, true};
    driver_object object(copy, stamping);
    if (!object)
        return false;
    Elf_Scn* section = object.find_section(note_section);
    version_note* note = section ? read_note(section, stamping) : object.add_note();
    if (!note)
        return false;
    if (section)
        elf_flagdata(elf_getdata(section, nullptr), ELF_C_SET, ELF_F_DIRTY);
    fill_in_note(*note, text);
    return object.write();
}

// Returns the object with `text` in its version note, or nothing on failure. The ELF library needs
// a file, so it gets one in memory.
static std::optional<std::string> stamped(const std::string& object, const std::string& path,
                                          const std::string& text)
{
    const int copy = memfd_create("object", MFD_CLOEXEC);
    const std::string name = "/proc/self/fd/" + std::to_string(copy);
    std::ofstream(name, std::ios::binary) << object;
    const auto result = stamp_object(name, path, text) ? read_text(name) : std::nullopt;
    close(copy);
    return result;
}

int stamp(const std::string& path, const std::string& version)
{
    if (version.size() > longest_text)
        return failed("stamp: string to stamp must be less than %d chars",
                      static_cast<int>(longest_text));
    if (!path.starts_with('/'))
        return failed("stamp: must give absolute path to file %s", path.c_str());
    const auto object = read_text(path);
    if (!object)
        return failed("elfop: problem opening file %s errno=%d", path.c_str(), errno);
    const auto result = stamped(*object, path, version);
    if (!result)
        return failed("stamp: elfop failed");
    std::error_code problem;
    const std::string place = std::filesystem::canonical(path, problem);
    if (const int status = problem ? problem.value() : replace_file(place, *result))
        return failed("stamp: couldn't write %s: %s", path.c_str(), std::strerror(status));
    StartList({{"STATUS", 10}});
    AddToList({"success"});
    return 0;
}

// --- Reading ---

static void print_note(const version_note& note)
{
    const std::time_t time = note.time;
    Pstdout("timestamp is at %s", std::ctime(&time));
    const struct {
        const char *name, *value;
    } fields[] = {{"version      ", note.version},      {"release      ", note.release},
                  {"architecture ", note.architecture}, {"hw_provider  ", note.hw_provider},
                  {"hw_serial    ", note.hw_serial},    {"machine      ", note.machine}};
    for (const auto& field : fields)
        Pstdout("%s= '%.10s'\n", field.name, field.value);
}

static int read_symbol(driver_object& object, const purpose& why, std::string& version)
{
    const std::string name = "_ndversion";
    Elf_Scn *symbols = object.find_section(".symtab"), *strings = object.find_section(".strtab");
    if (!symbols || !strings) {
        notice("couldn't find .symtab or .strtab section in .o file");
        return 0;
    }
    const int found = object.find_symbol_text(name, symbols, strings, version);
    if (found < 0) {
        error(why.reasons, "getsymbol: %s not defined as static char %s[]=\"1.2.3.4\";",
              name.c_str(), name.c_str());
        error(why.reasons, "getstamp: getsymbol returned -1");
    }
    return found;
}

// Returns 1 if there is a version, 0 if there is none, -1 on failure.
static int read_version(const std::string& path, unsigned reasons, std::string& version)
{
    const purpose reading = {"getstamp", path, reasons, false};
    if (!path.starts_with('/')) {
        error(reasons, "getstamp: must give absolute path to file %s", path.c_str());
        return -1;
    }
    driver_object object(path, reading);
    if (!object)
        return -1;
    Elf_Scn* section = object.find_section(note_section);
    if (!section)
        return read_symbol(object, reading, version);
    const version_note* note = read_note(section, reading);
    if (!note) {
        error(reasons, "getstamp: elfop returned %d", -1);
        return -1;
    }
    version.assign(note->version_text, strnlen(note->version_text, longest_text));
    if (iflag)
        print_note(*note);
    return 1;
}

int getstamp(const std::string& path)
{
    std::string version;
    const int found = read_version(path, notbcfg, version);
    if (found == 1) {
        StartList({{"VERSIONSTRING", 78}});
        AddToList({version});
    }
    return found;
}

int GetDriverVersionInfo(int index, const std::string& path)
{
    std::string version;
    const int found = read_version(path, bad_ELF, version);
    if (found < 0)
        return -1;
    const std::string type = StringListPrint(index, slot::TYPE);
    if (type.empty()) {
        error(bad_ELF, "GetDriverVersionInfo: TYPE not defined in bcfg");
        return -1;
    }
    bcfgfiles[index].version_text =
        found ? " (" + type + " - version " + version + ")" : " (" + type + ")";
    return 0;
}
