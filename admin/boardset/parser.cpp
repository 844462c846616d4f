#include "parser.hpp"

#include "diagnostics.hpp"
#include "file_checks.hpp"
#include "scanner.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cstdlib>

class parser {
public:
    explicit parser(const std::string& file_text) : tokens(file_text) {}

    void file()
    {
        while (peek() != token::end)
            if (!statement())
                skip_faulty_token();
    }

private:
    // Call this as late as possible: reading a token can report errors, which must come after those
    // of the previous statement.
    token peek()
    {
        if (!has_next)
            next = tokens.next();
        has_next = true;
        return next;
    }

    bool accept(token wanted)
    {
        if (peek() != wanted)
            return false;
        has_next = false;
        return true;
    }

    bool accept_number()
    {
        return accept(token::decnum) || accept(token::octnum) || accept(token::hexnum);
    }

    void skip_faulty_token()
    {
        const std::string line = tokens.line();
        error(syntax, "Error found at line %d token '%s':%s:\n%s", bcfglinenum,
              visible(tokens.text()).c_str(), "Syntax error", visible(line).c_str());
        error(syntax | continued, "%s^",
              std::string(visible(line.substr(0, tokens.column())).size(), ' ').c_str());
        error(syntax, "ignoring bcfg syntax error(1)...");
        if (next != token::end)
            has_next = false;
    }

    bool statement()
    {
        if (accept(token::version))
            return directive(cfgversion);
        if (accept(token::debug))
            return directive(cfgdebug);
        return accept(token::variable) && assignment();
    }

    bool directive(int& setting)
    {
        if (!accept_number())
            return junk();
        const int base = next == token::decnum ? 10 : next == token::octnum ? 8 : 16;
        setting = static_cast<int>(std::strtol(tokens.text().c_str(), nullptr, base));
        trace(0x10, "%s now %d\n", &setting == &cfgversion ? "cfgversion" : "cfgdebug", setting);
        if (&setting == &cfgversion)
            check_version();
        return true;
    }

    // Skips faulty text, which the scanner has already reported.
    bool junk()
    {
        if (!accept(token::junk))
            return false;
        while (accept(token::junk))
            ;
        accept_number() || accept(token::word);
        return true;
    }

    bool assignment()
    {
        const std::string name = tokens.text();
        if (!accept(token::equals))
            return junk();
        trace(0x20, "got_VARIABLE_=_something ");
        word_list value;
        if (!word(value) && !quoted(token::dquote, value) && !quoted(token::squote, value))
            return false;
        DoAssignment(name, value);
        return true;
    }

    bool word(word_list& value)
    {
        if (!accept(token::word) && !accept(token::nullstring))
            return false;
        value.push_back(tokens.text());
        return true;
    }

    bool quoted(token quote, word_list& value)
    {
        if (!accept(quote))
            return false;
        accept(token::whitespace);
        while (word(value))
            accept(token::whitespace);
        return !value.empty() && accept(quote);
    }

    scanner tokens;
    token next = token::end;
    bool has_next = false;
};

static void check_line_lengths(const std::string& text)
{
    constexpr size_t limit = 5120;
    int line = 1;
    for (size_t start = 0; start < text.size(); ++line) {
        const size_t end = std::min(text.find('\n', start), text.size());
        if (end - start >= limit) {
            Pstderr("boardset: error in %s: line %d is too long\n", file_being_loaded.c_str(),
                    line);
            Pstdout("Input string too long, limit %d\n", static_cast<int>(limit));
            std::exit(1);
        }
        start = end + 1;
    }
}

void parse_bcfg(const std::string& file_text)
{
    check_line_lengths(file_text);
    parser(file_text).file();
}
