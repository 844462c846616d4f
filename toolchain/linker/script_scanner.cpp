// The tokens depend on the state: "a*b" is a file pattern in SCRIPT, but a product in EXPRESSION.

#include "script_scanner.hpp"

#include "messages.hpp"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <unistd.h>
#include <unordered_map>

const char* lex_string;
bool tetherfile_assumed_script;

namespace {

struct input {
    const char* name; // null: the text is not from a file
    std::string text;
    const char* next;
    unsigned line;
};

constexpr size_t deepest_include = 10;
std::vector<input> inputs;
std::vector<lex_state> states = {SCRIPT};

constexpr unsigned scripts = SCRIPT | EXPRESSION | BOTH;
constexpr unsigned versions = VERS_START | VERS_SCRIPT | VERS_NODE;

struct keyword {
    int code;
    unsigned states;
};

const std::unordered_map<std::string_view, keyword> keywords = {
    {"MEMORY", {MEMORY, SCRIPT | BOTH}},
    {"ORIGIN", {ORIGIN, SCRIPT | BOTH}},
    {"org", {ORIGIN, SCRIPT | BOTH}},
    {"o", {ORIGIN, SCRIPT | BOTH}},
    {"LENGTH", {LENGTH, SCRIPT | BOTH}},
    {"len", {LENGTH, SCRIPT | BOTH}},
    {"l", {LENGTH, SCRIPT | BOTH}},
    {"VERSION", {VERSION, SCRIPT | BOTH}},
    {"ENTRY", {ENTRY, SCRIPT | BOTH}},
    {"MAP", {MAP, SCRIPT | BOTH}},
    {"TARGET", {TARGET_K, SCRIPT | BOTH}},
    {"SEARCH_DIR", {SEARCH_DIR, SCRIPT | BOTH}},
    {"OUTPUT", {OUTPUT, SCRIPT | BOTH}},
    {"INPUT", {INPUT, SCRIPT | BOTH}},
    {"CREATE_OBJECT_SYMBOLS", {CREATE_OBJECT_SYMBOLS, SCRIPT | BOTH}},
    {"CONSTRUCTORS", {CONSTRUCTORS, SCRIPT | BOTH}},
    {"FORCE_COMMON_ALLOCATION", {FORCE_COMMON_ALLOCATION, SCRIPT | BOTH}},
    {"SECTIONS", {SECTIONS, SCRIPT | BOTH}},
    {"FILL", {FILL, SCRIPT | BOTH}},
    {"STARTUP", {STARTUP, SCRIPT | BOTH}},
    {"OUTPUT_FORMAT", {OUTPUT_FORMAT, SCRIPT | BOTH}},
    {"OUTPUT_ARCH", {OUTPUT_ARCH, SCRIPT | BOTH}},
    {"HLL", {HLL, SCRIPT | BOTH}},
    {"SYSLIB", {SYSLIB, SCRIPT | BOTH}},
    {"FLOAT", {FLOAT, SCRIPT | BOTH}},
    {"NOFLOAT", {NOFLOAT, SCRIPT | BOTH}},
    {"QUAD", {QUAD, SCRIPT | BOTH}},
    {"LONG", {LONG, SCRIPT | BOTH}},
    {"SHORT", {SHORT, SCRIPT | BOTH}},
    {"BYTE", {BYTE, SCRIPT | BOTH}},
    {"INCLUDE", {INCLUDE, SCRIPT | BOTH | MRI}},
    {"include", {INCLUDE, MRI}},
    {"PHDRS", {PHDRS, SCRIPT | BOTH}},

    {"BLOCK", {BLOCK, scripts}},
    {"BIND", {BIND, scripts}},
    {"ALIGN", {ALIGN_K, scripts | MRI}},
    {"ADDR", {ADDR, scripts}},
    {"LOADADDR", {LOADADDR, scripts}},
    {"NEXT", {NEXT, scripts}},
    {"SIZEOF_HEADERS", {SIZEOF_HEADERS, scripts}},
    {"sizeof_headers", {SIZEOF_HEADERS, scripts}},
    {"SIZEOF", {SIZEOF, scripts}},
    {"GROUP", {GROUP, scripts}},
    {"DEFINED", {DEFINED, scripts}},
    {"NOCROSSREFS", {NOCROSSREFS, scripts}},
    {"OVERLAY", {OVERLAY, scripts}},
    {"NOLOAD", {NOLOAD, scripts}},
    {"DSECT", {DSECT, scripts}},
    {"COPY", {COPY, scripts}},
    {"INFO", {INFO, scripts}},
    {"AT", {AT, scripts}},
    {"PROVIDE", {PROVIDE, scripts}},
    {"MAX", {MAX, EXPRESSION | BOTH}},
    {"MIN", {MIN, EXPRESSION | BOTH}},
    {"ABSOLUTE", {ABSOLUTE, scripts | MRI}},
    {"absolute", {ABSOLUTE, scripts | MRI}},

    {"align", {ALIGN_K, MRI}},
    {"END", {ENDWORD, MRI}},
    {"end", {ENDWORD, MRI}},
    {"ALIGNMOD", {ALIGNMOD, MRI}},
    {"alignmod", {ALIGNMOD, MRI}},
    {"CHIP", {CHIP, MRI}},
    {"chip", {CHIP, MRI}},
    {"BASE", {BASE, MRI}},
    {"base", {BASE, MRI}},
    {"ALIAS", {ALIAS, MRI}},
    {"alias", {ALIAS, MRI}},
    {"TRUNCATE", {TRUNCATE, MRI}},
    {"truncate", {TRUNCATE, MRI}},
    {"LOAD", {LOAD, MRI}},
    {"load", {LOAD, MRI}},
    {"PUBLIC", {PUBLIC, MRI}},
    {"public", {PUBLIC, MRI}},
    {"ORDER", {ORDER, MRI}},
    {"order", {ORDER, MRI}},
    {"NAME", {NAMEWORD, MRI}},
    {"name", {NAMEWORD, MRI}},
    {"FORMAT", {FORMAT, MRI}},
    {"format", {FORMAT, MRI}},
    {"CASE", {CASE, MRI}},
    {"case", {CASE, MRI}},
    {"EXTERN", {EXTERN, MRI}},
    {"extern", {EXTERN, MRI}},
    {"START", {START, MRI}},
    {"start", {START, MRI}},
    {"LIST", {LIST, MRI}},
    {"list", {LIST, MRI}},
    {"SECT", {SECT, MRI}},
    {"sect", {SECT, MRI}},

    {"global", {GLOBAL, VERS_NODE}},
    {"local", {LOCAL, VERS_NODE}},
};

// Longer operators come first.
constexpr struct {
    std::string_view text;
    int code;
} operators[] = {
    {"<<=", LSHIFTEQ}, {">>=", RSHIFTEQ}, {"||", OROR},    {"==", EQ},
    {"!=", NE},        {">=", GE},        {"<=", LE},      {"<<", LSHIFT},
    {">>", RSHIFT},    {"+=", PLUSEQ},    {"-=", MINUSEQ}, {"*=", MULTEQ},
    {"/=", DIVEQ},     {"&=", ANDEQ},     {"|=", OREQ},    {"&&", ANDAND},
};
constexpr char single_operators[] = "][>,&|^~!?*+-/%<=}{)(:;";

// The characters that can begin a name, and those that can follow.
class characters {
public:
    constexpr characters(std::string_view first, std::string_view rest)
    {
        for (char c : first)
            set[uint8_t(c)] |= 1;
        for (char c : rest)
            set[uint8_t(c)] |= 2;
        for (int c = 'a'; c <= 'z'; ++c)
            set[c] = set[c - 'a' + 'A'] = 3;
    }

    // The length of the name at TEXT.
    size_t match(const char* text) const
    {
        if (!(set[uint8_t(*text)] & 1))
            return 0;
        return 1 + match_rest(text + 1);
    }

    size_t match_rest(const char* text) const
    {
        size_t length = 0;
        while (set[uint8_t(text[length])] & 2)
            ++length;
        return length;
    }

private:
    std::array<uint8_t, 256> set{};
};

constexpr characters defsym_names("$./\\_~", "$./0123456789\\_~");
constexpr characters mri_names("$./\\_~", "$+-./0123456789:[\\]_~");
constexpr characters expression_names("$./\\_", "$+-./0123456789:=[\\]_~");
constexpr characters file_names("$*+-./0123456789:=?[\\]_~", "$*+-./0123456789:=?[\\]_~");
constexpr characters version_patterns("$*?_", "*0123456789?_");
constexpr characters version_tags("$._", ".0123456789_");

const characters& names_of(lex_state state)
{
    switch (state) {
    case DEFSYMEXP:
        return defsym_names;
    case MRI:
        return mri_names;
    case SCRIPT:
        return file_names;
    case VERS_NODE:
        return version_patterns;
    case VERS_SCRIPT:
        return version_tags;
    default:
        return expression_names;
    }
}

constexpr char hexadecimal[] = "0123456789ABCDEFabcdef";

struct number {
    size_t length = 0; // of the text; 0: there is no number
    uint64_t value = 0;
};

constexpr uint64_t size_of_memory = 1ul << 32;

uint64_t value_of(const char* digits, size_t length, int base)
{
    return std::min(strtoul(std::string(digits, length).c_str(), nullptr, base), size_of_memory);
}

// Digits and the letter of their base: 1fh, 101b, 17o, 9d.
number based_number(const char* text)
{
    size_t digits = strspn(text, hexadecimal);
    char after = text[digits];
    if (after && strchr("HhXx", after))
        return {digits + 1, value_of(text, digits, 16)};
    if (after && strchr("Oo", after))
        return {digits + 1, value_of(text, digits, 8)};
    char last = text[--digits];
    if (digits && strchr("BbDd", last))
        return {digits + 1, value_of(text, digits, strchr("Bb", last) ? 2 : 10)};
    return {};
}

number plain_number(const char* text)
{
    size_t prefix = *text == '$' ? 1 : strncmp(text, "0x", 2) == 0 ? 2 : 0;
    size_t digits = strspn(text + prefix, hexadecimal);
    if (!digits)
        return {prefix == 2, 0};
    number result{prefix + digits, value_of(text + prefix, digits,
                                            prefix         ? 16
                                            : *text == '0' ? 8
                                                           : 10)};
    char after = text[result.length];
    if (after && strchr("KkMm", after)) {
        ++result.length;
        result.value =
            std::min(result.value * (strchr("Kk", after) ? 1024 : 1048576), size_of_memory);
    }
    return result;
}

// Only a digit or "$" begins a number, so that a symbol may be called "a" or "bad".
number match_number(lex_state state, const char* text)
{
    if (!(state & (scripts | DEFSYMEXP | MRI)) || (*text != '$' && !isdigit(uint8_t(*text))))
        return {};
    number plain = plain_number(text);
    if (state & (EXPRESSION | MRI) && *text != '$')
        if (number based = based_number(text); based.length >= plain.length)
            return based;
    return plain;
}

struct operator_match {
    size_t length = 0;
    int code = 0;
};

operator_match match_operator(lex_state state, const char* text)
{
    const char* accepted = state & (scripts | MRI) ? single_operators
                           : state == DEFSYMEXP    ? "-+="
                           : state == VERS_START   ? "{"
                                                   : "{}:,;";
    if (state & (scripts | MRI))
        for (const auto& known : operators)
            if (strncmp(text, known.text.data(), known.text.size()) == 0)
                return {known.text.size(), known.code};
    if (*text && strchr(accepted, *text))
        return {1, *text};
    return {};
}

void skip_comment(input& in)
{
    const char* end = strstr(in.next + 2, "*/");
    if (!end)
        fatal("%F%P: EOF in comment\n");
    in.line += unsigned(std::count(in.next, end, '\n'));
    in.next = end + 2;
}

// Skips a blank, a comment or an insignificant newline; returns false if there is none.
bool skip_blank(input& in, lex_state state)
{
    const char* text = in.next;
    if (state & scripts && strncmp(text, "/*", 2) == 0) {
        skip_comment(in);
    } else if (*text == '#' && state & (MRI | versions)) {
        in.next += strcspn(text, "\n");
        // In an MRI script, a newline is a token, but not after this kind of comment.
        if (state == MRI && *in.next) {
            ++in.next;
            ++in.line;
        }
    } else if (state == MRI && strchr("*;", *text) && text[0] && text[1] && text[1] != '\n') {
        in.next += strcspn(text, "\n");
    } else if (*text == '\n' && state & (scripts | versions)) {
        ++in.next;
        ++in.line;
    } else if (*text && strchr(" \t\r", *text) && state != DEFSYMEXP) {
        ++in.next;
    } else {
        return false;
    }
    return true;
}

void lex_warn_invalid(input& in, lex_state state)
{
    if (tetherfile_assumed_script) {
        bfd_set_error(bfd_error_file_not_recognized);
        fatal("%F%s: file not recognized: %E\n", in.name);
    }
    char shown[8];
    auto c = uint8_t(*in.next++);
    snprintf(shown, sizeof shown, isprint(c) ? "%c" : "\\%03o", c);
    einfo("%P:%S: ignoring invalid character `%s'%s\n", shown,
          state & (EXPRESSION | DEFSYMEXP | BOTH) ? " in expression" : " in script");
}

token name_token(lex_state state, std::string_view text)
{
    if (auto found = keywords.find(text); found != keywords.end() && found->second.states & state)
        return {found->second.code};
    int code = state == VERS_NODE ? VERS_IDENTIFIER : state == VERS_SCRIPT ? VERS_TAG : NAME;
    return {code, 0, keep(text)};
}

// The length of a library name -lNAME at TEXT; 0 if there is none.
size_t match_library(lex_state state, const char* text)
{
    if (!(state & (EXPRESSION | BOTH)) || strncmp(text, "-l", 2) != 0)
        return 0;
    size_t length = expression_names.match_rest(text + 2);
    return length ? length + 2 : 0;
}

// Reads the longest token at the input's position; none if no token begins there.
std::optional<token> match_token(input& in, lex_state state)
{
    const char* text = in.next;
    auto accept = [&](size_t length, token result) {
        in.next += length;
        return result;
    };
    if (state == MRI && *text == '\n') {
        ++in.line;
        return accept(1, {NEWLINE});
    }
    if (state & scripts && *text == '"')
        if (const char* quote = strchr(text + 1, '"')) {
            in.line += unsigned(std::count(text, quote, '\n'));
            return accept(size_t(quote + 1 - text), {NAME, 0, keep({text + 1, quote})});
        }

    number integer = match_number(state, text);
    operator_match symbol = match_operator(state, text);
    size_t library = match_library(state, text);
    size_t name = state == VERS_START ? 0 : names_of(state).match(text);
    size_t longest = std::max({integer.length, symbol.length, library, name});
    if (!longest)
        return {};
    if (integer.length == longest)
        return accept(longest, {INT, integer.value});
    if (symbol.length == longest)
        return accept(longest, {symbol.code});
    if (library == longest)
        return accept(longest, {LNAME, 0, keep({text + 2, longest - 2})});
    token result = accept(longest, name_token(state, {text, longest}));
    if (result.code == LIST) // ignore the rest of its line
        in.next += strcspn(in.next, "\n");
    return result;
}

struct place {
    const char* next;
    unsigned line;
};

place token_start;
std::optional<token> looked_at;

token scan()
{
    if (inputs.empty())
        return {END_OF_INPUT};
    input& in = inputs.back();
    lex_state state = states.back();
    for (;;) {
        while (skip_blank(in, state))
            ;
        token_start = {in.next, in.line};
        if (in.next == in.text.data() + in.text.size())
            return {inputs.size() > 1 ? END : END_OF_INPUT};
        if (std::optional<token> result = match_token(in, state))
            return *result;
        lex_warn_invalid(in, state);
    }
}

void return_to(place start)
{
    if (!inputs.empty()) {
        inputs.back().next = start.next;
        inputs.back().line = start.line;
    }
}

void unread()
{
    if (looked_at)
        return_to(token_start);
    looked_at.reset();
}

script_position ended; // where the last input ended
const script_position* statement_position;

void push_input(const char* name, std::string text, unsigned line)
{
    inputs.reserve(deepest_include); // pointers into the elements must stay valid
    inputs.push_back({name, std::move(text), nullptr, line});
    inputs.back().next = inputs.back().text.data();
}

std::string contents(FILE* stream)
{
    std::string text;
    char block[16384];
    ssize_t count;
    while ((count = read(fileno(stream), block, sizeof block)) > 0)
        text.append(block, size_t(count));
    if (count < 0)
        fatal("%F%P: read in flex scanner failed");
    return text;
}

} // namespace

const token& peek()
{
    if (!looked_at)
        looked_at = scan();
    return *looked_at;
}

token take()
{
    token result = peek();
    looked_at.reset();
    if (result.code == END || result.code == END_OF_INPUT) {
        ended = current_position();
        if (!inputs.empty())
            inputs.pop_back();
    } else if (states.back() & versions) {
        if (result.code == '{')
            states.back() = states.back() == VERS_START ? VERS_SCRIPT : VERS_NODE;
        else if (result.code == '}')
            states.back() = VERS_SCRIPT;
    }
    return result;
}

bool second_is(std::initializer_list<int> codes)
{
    peek();
    place start = token_start;
    int second = scan().code;
    return_to(start);
    looked_at = scan();
    return std::find(codes.begin(), codes.end(), second) != codes.end();
}

void push_state(lex_state state)
{
    unread();
    states.push_back(state);
}

void pop_state()
{
    unread();
    states.pop_back();
}

void lex_push_file(FILE* stream, const char* name)
{
    if (inputs.size() >= deepest_include)
        fatal("%F:includes nested too deeply\n");
    push_input(name, contents(stream), 1);
}

void lex_redirect(const char* text)
{
    if (inputs.size() >= deepest_include)
        fatal("%F: macros nested too deeply\n");
    push_input(nullptr, text, 1);
}

script_position current_position()
{
    if (inputs.empty())
        return ended;
    return {inputs.back().name, lex_string, inputs.back().line};
}

void set_position(const script_position* position)
{
    statement_position = position;
}

std::string script_place()
{
    script_position place = statement_position ? *statement_position : current_position();
    if (place.defsym)
        return std::string("--defsym ") + place.defsym;
    return (place.file ? place.file : "built in linker script") +
           (":" + std::to_string(place.line));
}
