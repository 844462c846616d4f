// The meaning of a character depends on what is expected: a statement, a directive's number, an
// equal sign, or a value. Comments can start anywhere, even in quotes.

#include "scanner.hpp"

#include "diagnostics.hpp"
#include "values.hpp"

#include <algorithm>
#include <cctype>
#include <cstring>

// Returned after text that is not a token, such as blanks. next() then reads on.
static constexpr token no_token = token::end;

static const char* const token_names[] = {
    "",        "WORD ",   "DEBUG ",  "VERSION ", "VARIABLE ", "WHITESPACE ", "NULLSTRING ",
    "DECNUM ", "OCTNUM ", "HEXNUM ", "DQUOTE ",  "SQUOTE ",   "JUNK ",       "EQUAL "};

static bool is_one_of(char c, const char* characters)
{
    return c && std::strchr(characters, c);
}

static bool is_letter(char c)
{
    return std::isalpha(static_cast<unsigned char>(c)) && static_cast<unsigned char>(c) < 0x80;
}

static bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

static bool is_hexadecimal(char c)
{
    return std::isxdigit(static_cast<unsigned char>(c));
}

static bool is_name_character(char c)
{
    return is_letter(c) || is_digit(c) || is_one_of(c, "_[]");
}

static bool is_value_character(char c)
{
    return is_letter(c) || is_digit(c) || is_one_of(c, "$()+,-./:=?_{}`");
}

static bool is_junk_character(char c)
{
    return is_letter(c) || is_one_of(c, "$()+-./=_");
}

static bool is_blank(char c)
{
    return c == ' ' || c == '\t';
}

int scanner::column() const
{
    const size_t newline = start ? input.rfind('\n', start - 1) : std::string::npos;
    return static_cast<int>(newline == std::string::npos ? start : start - newline - 1);
}

std::string scanner::line() const
{
    const size_t begin = start - column();
    return input.substr(begin, std::min(input.find('\n', start), input.size()) - begin);
}

// Skips the literal if it is next. Returns whether it was.
bool scanner::take(const std::string& literal)
{
    if (input.compare(position, literal.size(), literal))
        return false;
    position += literal.size();
    return true;
}

std::string scanner::take_while(bool (*belongs)(char))
{
    const size_t begin = position;
    while (position < input.size() && belongs(input[position]))
        ++position;
    return input.substr(begin, position - begin);
}

token scanner::take_token(token kind, std::string text, const char* name)
{
    latest = std::move(text);
    trace(0x8, "%s", name ? name : token_names[static_cast<int>(kind)]);
    return kind;
}

token scanner::next()
{
    while (position < input.size()) {
        start = position;
        token found = no_token;
        if (current() == '\n') {
            found = end_line();
        } else if (current() == '#' && !(expected == state::statement && is_line_start())) {
            skip_comment();
        } else {
            switch (expected) {
            case state::statement:
                found = statement_token();
                break;
            case state::version_directive:
            case state::debug_directive:
                found = directive_token();
                break;
            case state::after_variable:
                found = take("=") ? take_token(token::equals, "=") : unexpected_character();
                if (found == token::equals)
                    expected = state::value;
                break;
            case state::value:
                found = value_token();
            }
        }
        if (found != no_token)
            return found;
    }
    start = position;
    latest.clear();
    return token::end;
}

void scanner::skip_comment()
{
    trace(0x1, "see '#'\n");
    position = std::min(input.find('\n', position), input.size());
}

token scanner::unexpected_character()
{
    error(syntax, "Unexpected character '%s' in line %d", visible({input[position++]}).c_str(),
          bcfglinenum);
    return no_token;
}

token scanner::end_line()
{
    trace(0x1, "see nl ");
    ++position;
    const int line = bcfglinenum++;
    const bool is_cut_short = expected != state::statement && expected != state::value;
    if (is_cut_short) {
        quote = 0;
        error(syntax,
              expected == state::debug_directive     ? "no number supplied for $debug in line %d"
              : expected == state::version_directive ? "no number supplied for $version in line %d"
                                                     : "missing equal sign in line %d",
              line);
    }
    if (quote)
        return take_token(token::word, "\n", "return_NL_as_WORD ");
    expected = state::statement;
    return is_cut_short ? take_token(token::junk, "\n") : no_token;
}

// A section marker, such as "#DRIVER:", is a whole line. Other programs take it for a comment.
bool scanner::take_marker()
{
    for (section_bit marked : {MANIFEST, DRIVER, ADAPTER}) {
        const std::string marker = std::string("#") + SectionName(marked);
        if (!take(marker))
            continue;
        if (!is_line_end()) {
            position -= marker.size();
            return false;
        }
        if (cfgversion == 0)
            error(sections, "sections('%s') not allowed in $version 0 bcfg files", marker.c_str());
        else
            section = marked;
        trace(0x4, "now in %s\n", strtolower(marker.substr(1, marker.size() - 2)).c_str());
        return true;
    }
    return false;
}

token scanner::statement_token()
{
    if (current() == '#') {
        if (take("#$debug")) {
            expected = state::debug_directive;
            return take_token(token::debug, "#$debug");
        }
        if (take("#$version")) {
            expected = state::version_directive;
            return take_token(token::version, "#$version");
        }
        if (!take_marker())
            skip_comment();
        return no_token;
    }
    if (!take_while(is_blank).empty()) {
        trace(0x1, "in_INITIAL_ignore_space_or_tab ");
        return no_token;
    }
    if (!is_letter(current()) && current() != '_')
        return unexpected_character();
    expected = state::after_variable;
    return take_token(token::variable, take_while(is_name_character));
}

token scanner::number_token()
{
    expected = state::statement;
    if (current() == '0' && position + 2 < input.size() && is_one_of(input[position + 1], "xX") &&
        is_hexadecimal(input[position + 2])) {
        position += 2;
        return take_token(token::hexnum, "0x" + take_while(is_hexadecimal));
    }
    const std::string digits = take_while(is_digit);
    return take_token(digits.size() > 1 && digits[0] == '0' ? token::octnum : token::decnum,
                      digits);
}

token scanner::directive_token()
{
    if (!take_while(is_blank).empty())
        return no_token;
    if (is_digit(current()))
        return number_token();
    const std::string junk = take_while(is_junk_character);
    if (junk.empty())
        return unexpected_character();
    error(syntax, "%s requires a number not '%s' in line %d",
          expected == state::version_directive ? "$version" : "$debug", junk.c_str(), bcfglinenum);
    return take_token(token::junk, junk);
}

token scanner::quote_token(char mark)
{
    const bool is_double = mark == '"';
    const std::string text(1, mark);
    if (take(text + text)) {
        if (quote == mark)
            error(syntax, "already in a %s quote!", is_double ? "double" : "single");
        return take_token(token::nullstring, "\"\"");
    }
    take(text);
    if (quote && quote != mark)
        return take_token(token::word, text, is_double ? "DQUOTE_AS_WORD " : "SQUOTE_AS_WORD ");
    quote = quote ? 0 : mark;
    return take_token(is_double ? token::dquote : token::squote, text);
}

token scanner::value_token()
{
    if (current() == '"' || current() == '\'')
        return quote_token(current());
    const std::string blanks = take_while(is_blank);
    if (!blanks.empty()) {
        if (is_line_end())
            return no_token;
        if (!quote)
            error(syntax, "no whitespace unless surrounded by single or double quotes in line %d",
                  bcfglinenum);
        return take_token(token::whitespace, blanks);
    }
    const std::string word = take_while(is_value_character);
    if (word.empty())
        return unexpected_character();
    return take_token(token::word, word, word == "," ? "COMMA_AS_WORD " : nullptr);
}
