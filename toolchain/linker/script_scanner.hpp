// The scanner of linker scripts, MRI scripts, version scripts and --defsym arguments.
//
// Keywords, the characters of names and the form of numbers depend on the scanner's state, which
// the grammar changes. A token that the grammar has looked at but not taken is scanned again when
// the state changes.
#pragma once

#include "tether.hpp"

// The code of an operator of one character is that character.
enum token_code {
    END_OF_INPUT = 0,
    END = 256, // the end of an included file
    INT,
    NAME,
    LNAME,
    NEWLINE,
    REL,
    // operators
    PLUSEQ,
    MINUSEQ,
    MULTEQ,
    DIVEQ,
    LSHIFTEQ,
    RSHIFTEQ,
    ANDEQ,
    OREQ,
    OROR,
    ANDAND,
    EQ,
    NE,
    LE,
    GE,
    LSHIFT,
    RSHIFT,
    // keywords of linker scripts
    ABSOLUTE,
    ADDR,
    ALIGN_K,
    AT,
    BIND,
    BLOCK,
    BYTE,
    CONSTRUCTORS,
    COPY,
    CREATE_OBJECT_SYMBOLS,
    DEFINED,
    DSECT,
    ENTRY,
    FILL,
    FLOAT,
    FORCE_COMMON_ALLOCATION,
    GROUP,
    HLL,
    INCLUDE,
    INFO,
    INPUT,
    LENGTH,
    LOADADDR,
    LONG,
    MAP,
    MAX,
    MEMORY,
    MIN,
    NEXT,
    NOCROSSREFS,
    NOFLOAT,
    NOLOAD,
    ORIGIN,
    OUTPUT,
    OUTPUT_ARCH,
    OUTPUT_FORMAT,
    OVERLAY,
    PHDRS,
    PROVIDE,
    QUAD,
    SEARCH_DIR,
    SECTIONS,
    SHORT,
    SIZEOF,
    SIZEOF_HEADERS,
    STARTUP,
    SYSLIB,
    TARGET_K,
    VERSION,
    // keywords of MRI scripts
    ALIAS,
    ALIGNMOD,
    BASE,
    CASE,
    CHIP,
    ENDWORD,
    EXTERN,
    FORMAT,
    LIST,
    LOAD,
    NAMEWORD,
    ORDER,
    PUBLIC,
    SECT,
    START,
    TRUNCATE,
    // tokens of version scripts
    GLOBAL,
    LOCAL,
    VERS_IDENTIFIER,
    VERS_TAG,
};

enum lex_state : unsigned {
    SCRIPT = 1,
    EXPRESSION = 2,
    BOTH = 4,
    DEFSYMEXP = 8,
    MRI = 16,
    VERS_START = 32,
    VERS_SCRIPT = 64,
    VERS_NODE = 128,
};

struct token {
    int code;
    uint64_t integer = 0;       // for INT; at most 1 << 32
    const char* name = nullptr; // for names; never freed
};

const token& peek();
token take();

// Whether the token after the next one is one of CODES.
bool second_is(std::initializer_list<int> codes);

void push_state(lex_state state);
void pop_state();

// Changes the scanner's state as long as the object exists.
class scan_as {
public:
    explicit scan_as(lex_state state) { push_state(state); }
    ~scan_as() { pop_state(); }
    scan_as(const scan_as&) = delete;
};

void lex_push_file(FILE* stream, const char* name);
void lex_redirect(const char* text);

// A position in a script file, a --defsym option or the built-in script.
struct script_position {
    const char* file;
    const char* defsym;
    unsigned line;
};

extern const char* lex_string;         // the argument of --defsym being parsed
extern bool tetherfile_assumed_script; // the input is not an object, so it is read as a script

script_position current_position();

// Makes messages show the position of a statement instead of the scanner's; null ends that.
void set_position(const script_position* position);
std::string script_place();
