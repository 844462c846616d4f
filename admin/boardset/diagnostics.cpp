#include "diagnostics.hpp"

#include "settings.hpp"

#include <cerrno>
#include <clocale>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <nl_types.h>
#include <unistd.h>

const reason_word reason_words[19] = {
    {syntax, "syntax ", "general syntax error"},
    {sections, "sections ", "problem with sections"},
    {versions, "versions ", "problem with #$version"},
    {bad_variable, "bad_variable ", "invalid variable name"},
    {multiple_defines, "multiple_defines ", "variable multiply defined"},
    {no_multivalue, "no_multivalue_variables ", "some variable illegally defined as multivalued"},
    {not_true_false, "not_true/false ", "some variable didn't use the words true or false"},
    {na_bus, "na_bus ", "bcfg not applicable for this bus"},
    {mand_symb_not_def, "mand_symb_not_def ", "mandatory symbol not defined"},
    {bad_number, "bad_number ", "bad number"},
    {bad_ODI, "bad_ODI ", nullptr},
    {mand_ISA_symb_not_def, "mand_ISA_symb_not_def ", nullptr},
    {mand_EISA_symb_not_def, "mand_EISA_symb_not_def ", nullptr},
    {mand_PCI_symb_not_def, "mand_PCI_symb_not_def ", nullptr},
    {mand_MCA_symb_not_def, "mand_MCA_symb_not_def ", nullptr},
    {bad_ELF, "bad_ELF ", nullptr},
    {bad_DSP, "bad_DSP ", nullptr},
    {continued, "cont ", nullptr},
    {notbcfg, "notbcfg ", nullptr},
};

static FILE* logfilefp;

static std::string formatted(const char* format, va_list arguments)
{
    va_list again;
    va_copy(again, arguments);
    const int size = std::vsnprintf(nullptr, 0, format, again);
    va_end(again);
    std::string result(size < 0 ? 0 : size + 1, '\0');
    std::vsnprintf(result.data(), result.size(), format, arguments);
    if (!result.empty())
        result.pop_back();
    return result;
}

#define FORMATTED_TEXT(name, format)                                                               \
    va_list arguments;                                                                             \
    va_start(arguments, format);                                                                   \
    const std::string name = formatted(format, arguments);                                         \
    va_end(arguments)

std::string text(const char* format, ...)
{
    FORMATTED_TEXT(result, format);
    return result;
}

std::string visible(const std::string& text)
{
    std::string result;
    for (const char c : text) {
        const auto byte = static_cast<unsigned char>(c);
        if ((byte >= ' ' && byte < 0x7f) || c == '\t')
            result += c;
        else if (c == '\n' || c == '\r')
            result += c == '\n' ? "\\n" : "\\r";
        else
            result += ::text(byte ? "\\%03o" : "\\%o", byte);
    }
    return result;
}

std::string words_of(unsigned reasons)
{
    std::string words;
    for (const reason_word& row : reason_words)
        if (reasons & row.bit)
            words += row.word;
    return words;
}

std::string time_text()
{
    const std::time_t now = std::time(nullptr);
    return std::ctime(&now);
}

// --- The log ---

void open_log(const char* path)
{
    close_log();
    logfilefp = std::fopen(path, "ae");
    if (!logfilefp) {
        Pstderr("boardset: error: can not append to %s; errno=%d\n", path, errno);
        return;
    }
    std::setbuf(logfilefp, nullptr);
    write_to_log("Logfile started at " + time_text());
}

void close_log()
{
    if (logfilefp)
        std::fclose(logfilefp);
    logfilefp = nullptr;
}

bool has_log()
{
    return logfilefp;
}

void write_to_log(const std::string& line)
{
    if (logfilefp)
        std::fwrite(line.data(), 1, line.size(), logfilefp);
}

// --- Output ---

static void write_to(FILE* stream, const std::string& output)
{
    std::fwrite(output.data(), 1, output.size(), stream);
    write_to_log(output);
}

void Pstdout(const char* format, ...)
{
    FORMATTED_TEXT(output, format);
    write_to(stdout, output);
}

void Pstderr(const char* format, ...)
{
    FORMATTED_TEXT(output, format);
    std::fflush(stdout);
    write_to(stderr, output);
}

void notice(const char* format, ...)
{
    FORMATTED_TEXT(message, format);
    const std::string line = "boardset: notice: " + message + '\n';
    if (tclmode && bequiet)
        write_to_log(line);
    else
        Pstderr("%s", line.c_str());
}

void trace(int bits, const char* format, ...)
{
    if (!(cfgdebug & bits))
        return;
    FORMATTED_TEXT(message, format);
    std::fputs(message.c_str(), stderr);
}

// --- Errors ---

static void add_pending(const std::string& message)
{
    constexpr size_t room = 98304;
    const std::string separator = ErrorMessage.empty() ? "" : " - ";
    if (ErrorMessage.size() + separator.size() + message.size() < room)
        ErrorMessage += separator + message;
    else
        notice("not enough room to add '%s' onto ErrorMessage[]", message.c_str());
    ++OpGotError;
}

static void report(unsigned reasons, const std::string& message)
{
    const unsigned faults = reasons & ~(continued | no_newline);
    const bool is_operational = faults == notbcfg;
    const std::string place =
        is_operational ? "boardset: error: " : "boardset: error in " + file_being_loaded + ": ";
    if (!bequiet)
        Pstderr("%s%s%s", reasons & continued ? "" : place.c_str(), message.c_str(),
                reasons & no_newline ? "" : "\n");
    else if (!is_operational)
        write_to_log(place + words_of(reasons & ~no_newline) + '\n');
    if (is_operational)
        add_pending(message);
    else
        bcfghaserrors |= faults;
}

void error(unsigned reasons, const char* format, ...)
{
    FORMATTED_TEXT(message, format);
    report(reasons, message);
}

int failed(const char* format, ...)
{
    FORMATTED_TEXT(message, format);
    report(notbcfg, message);
    return -1;
}

bool refuse(const char* format, ...)
{
    FORMATTED_TEXT(message, format);
    report(notbcfg, message);
    return false;
}

void fatal(const char* format, ...)
{
    FORMATTED_TEXT(message, format);
    const std::string line = tclmode ? "{BOARDSET: fatal: " + ErrorMessage + " - " + message + "}"
                                     : "fatal: " + ErrorMessage + " - " + message + "\n";
    for (FILE* stream : {stdout, stderr}) {
        write_to(stream, line);
        std::fflush(stream);
    }
    close_log();
    // A front end reads the message, and then ends this process.
    if (tclmode && !isatty(STDOUT_FILENO))
        pause();
    _exit(1);
}

static std::string catalogue_text(int number, const std::string& default_text)
{
    static const char* const name = "lli.cat@lli";
    static const nl_catd catalogue = [] {
        std::setlocale(LC_ALL, "");
        const nl_catd opened = catopen(name, 0);
        if (opened == reinterpret_cast<nl_catd>(-1) && errno != ENOENT)
            notice("lli.cat: Unable to open message catalogue (%s)", name);
        return opened;
    }();
    if (catalogue == reinterpret_cast<nl_catd>(-1))
        return default_text;
    return catgets(catalogue, 6, number, default_text.c_str());
}

void PrimeErrorBuffer(int number, const std::string& default_text)
{
    ClearError();
    ErrorMessage = catalogue_text(number, default_text);
}

void ClearError()
{
    ErrorMessage.clear();
    OpGotError = 0;
}
