// The command-line options. Only flag_mri changes later, with the directive `.mri`.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

extern bool flag_debug;                  // -D
extern bool flag_signed_overflow_ok;     // -J
extern bool flag_warn_displacement;      // -K: warn about .word distances too large for 16 bits
extern bool flag_keep_locals;            // -L
extern bool flag_mri;                    // -M
extern bool flag_readonly_data_in_text;  // -R
extern bool flag_no_warnings;            // -W
extern bool flag_always_generate_output; // -Z
extern bool flag_no_comments;            // -f: sources have no comments or extra blanks to remove
extern bool flag_print_statistics;       // --statistics
extern int listing;                      // -a: bits of listing_letter

extern const char* out_file_name;
extern const char* listing_file_name; // null: the listing goes to standard output

struct defsym {
    std::string name;
    int32_t value;
};
extern std::vector<defsym> defsym_list; // --defsym

enum listing_letter {
    LISTING_LISTING = 0x01, // l: assembly
    LISTING_SYMBOLS = 0x02, // s: symbols
    LISTING_NOFORM = 0x04,  // n: no page headers
    LISTING_HLL = 0x08,     // h: high-level source
    LISTING_NODEBUG = 0x10, // d: no debugging directives
    LISTING_NOCOND = 0x20,  // c: no false conditionals
    LISTING_DEFAULT = LISTING_HLL | LISTING_LISTING | LISTING_SYMBOLS,
};

constexpr int max_macro_nest = 100;
constexpr int max_include_nest = 100;

// Returns the source files; "" is the standard input.
std::vector<std::string> parse_args(int argc, char** argv);

void print_version_id(); // only the first call prints
