// Splits the text of a board-configuration file into tokens.

#pragma once

#include "vocabulary.hpp"

#include <string>

enum class token {
    end,
    word,
    debug,
    version,
    variable,
    whitespace,
    nullstring,
    decnum,
    octnum,
    hexnum,
    dquote,
    squote,
    junk, // no number after a directive, or no "=" after a name
    equals
};

// The state of the file being loaded.
inline int bcfglinenum = 1;
inline int cfgversion = 0;
inline section_bit section = no_section;

class scanner {
public:
    explicit scanner(std::string file_text) : input(std::move(file_text)) {}

    token next();

    // The text and place of the last token.
    const std::string& text() const { return latest; }
    int column() const;
    std::string line() const;

private:
    enum class state { statement, version_directive, debug_directive, after_variable, value };

    char current() const { return position < input.size() ? input[position] : '\0'; }
    bool is_line_start() const { return position == 0 || input[position - 1] == '\n'; }
    bool is_line_end() const { return position == input.size() || input[position] == '\n'; }
    bool take(const std::string& literal);
    std::string take_while(bool (*belongs)(char));
    token take_token(token kind, std::string text, const char* name = nullptr);

    void skip_comment();
    bool take_marker();
    token end_line();
    token statement_token();
    token directive_token();
    token number_token();
    token value_token();
    token quote_token(char quote);
    token unexpected_character();

    std::string input, latest;
    size_t position = 0, start = 0;
    state expected = state::statement;
    char quote = 0; // the open quote of the value; 0: none
};
