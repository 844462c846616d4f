// Replies, the log, notices and errors.

#pragma once

#include <string>

#define FORMATTED(position) __attribute__((format(printf, position, position + 1)))

// Why a board-configuration file is rejected. no_newline and continued only say how an error is
// shown.
enum reason : unsigned {
    syntax = 0x1,
    sections = 0x2,
    versions = 0x4,
    bad_variable = 0x8,
    multiple_defines = 0x10,
    no_multivalue = 0x20,
    not_true_false = 0x40,
    na_bus = 0x80,
    mand_symb_not_def = 0x100,
    bad_number = 0x200,
    bad_ODI = 0x400,
    mand_ISA_symb_not_def = 0x800,
    mand_EISA_symb_not_def = 0x1000,
    mand_PCI_symb_not_def = 0x2000,
    mand_MCA_symb_not_def = 0x4000,
    bad_ELF = 0x8000,
    bad_DSP = 0x10000,
    no_newline = 0x20000000,
    notbcfg = 0x40000000,  // the error is not in a board-configuration file
    continued = 0x80000000 // continues the previous error
};

struct reason_word {
    unsigned bit;
    const char* word;
    const char* meaning; // nullptr: not in the help
};

extern const reason_word reason_words[19];

// Returns the words for reason bits, such as "syntax bad_number ".
std::string words_of(unsigned reasons);

// The board-configuration file being loaded, and the reasons so far to reject it.
inline std::string file_being_loaded;
inline unsigned bcfghaserrors = 0;

// The errors of the current operation. Each command starts with none.
inline std::string ErrorMessage;
inline int OpGotError = 0;

std::string text(const char* format, ...) FORMATTED(1);

// Makes a text safe to show on a terminal: all bytes except tabs and printable ASCII become escapes
// like \r or \033.
std::string visible(const std::string& text);

void open_log(const char* path);
void close_log();
bool has_log();
void write_to_log(const std::string& line);

// Returns the current time, in the form "Thu Jan  1 00:00:00 1970\n".
std::string time_text();

void Pstdout(const char* format, ...) FORMATTED(1);
void Pstderr(const char* format, ...) FORMATTED(1);
void notice(const char* format, ...) FORMATTED(1);
void error(unsigned reasons, const char* format, ...) FORMATTED(2);

// Records an error of the current operation. Always returns -1.
int failed(const char* format, ...) FORMATTED(1);

// Like failed(), but returns false, for functions that return true on success.
bool refuse(const char* format, ...) FORMATTED(1);

[[noreturn]] void fatal(const char* format, ...) FORMATTED(1);

// Starts an operation. The text for its errors begins with message `number` of the message
// catalogue, or with default_text if there is no catalogue.
void PrimeErrorBuffer(int number, const std::string& default_text);
void ClearError();

// Prints to standard error if one of these debugging bits is on.
void trace(int bits, const char* format, ...) FORMATTED(2);
