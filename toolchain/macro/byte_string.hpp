// Growable byte strings. Their blocks have 2^n bytes and are reused, because macro expansion makes
// many short-lived strings.
#pragma once

#include <cstdio>
#include <string_view>

struct le;

struct sb {
    char* ptr = nullptr;
    int len = 0; // < 2^pot: there is always room for a terminator
    int pot = 0;
    le* item = nullptr; // the block that contains ptr

    sb(); // an empty string with a block of 32 bytes
    sb(sb&& other) noexcept;
    sb& operator=(sb&& other) noexcept;
    ~sb();

    std::string_view text() const { return {ptr, size_t(len)}; }
};

constexpr int sb_classes = 30;
extern int string_count[sb_classes]; // number of blocks made with 2^n bytes

void sb_build(sb& string, int size_class); // an empty string with a block of 2^size_class bytes
void sb_new(sb& string);                   // an empty string with a block of 32 bytes
void sb_kill(sb& string);                  // frees the block; build the string again before use
void sb_reset(sb& string);                 // empties it, the block stays

void sb_add_char(sb& string, char c);
void sb_add_string(sb& string, const char* text);
void sb_add_buffer(sb& string, const char* bytes, int count);
void sb_add_sb(sb& string, const sb& other);

char* sb_terminate(sb& string); // adds a NUL that `len` does not count
char* sb_name(sb& string);      // adds a NUL that `len` counts

// Prints every byte as a decimal number, separated by commas. Returns false if STRING is empty.
bool sb_print(FILE* stream, const sb& string);
void sb_print_at(FILE* stream, int index, const sb& string);

// The index after blanks and tabs; sb_skip_comma() also skips one comma among them.
int sb_skip_white(int index, const sb& string);
int sb_skip_comma(int index, const sb& string);
