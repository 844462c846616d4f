#include "command_loop.hpp"

#include "commands.hpp"
#include "configuration_change.hpp"
#include "diagnostics.hpp"
#include "reply.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>

static int cmdlinenum;

static bool is_word_character(char c)
{
    return std::isalnum(static_cast<unsigned char>(c)) ||
           (c && std::strchr("!\"$'()*+,-./=[\\]_|", c));
}

static bool is_blank(char c)
{
    return c == ' ' || c == '\t';
}

static void log_token(const std::string& token)
{
    trace(0x200, "%s ", token.c_str());
    if (has_log())
        write_to_log(prompt + ("'" + token + "' at ") + time_text());
}

class line_scanner {
public:
    explicit line_scanner(const std::string& line) : line(line) {}

    std::string first_word()
    {
        if (line.starts_with('?'))
            return take(1);
        return take(run_length(is_word_character));
    }

    // The last message about a character skipped in an argument; empty if there is none.
    const std::string& fault() const { return damage; }

    word_list arguments(argument_style style)
    {
        word_list words;
        while (const auto argument = next(style, words.size())) {
            constexpr size_t most_words = 200;
            if (words.size() < most_words)
                words.push_back(*argument);
            else
                notice("Mycmdstrdup: ignoring word '%s'", argument->c_str());
        }
        return words;
    }

private:
    size_t run_length(bool (*belongs)(char)) const
    {
        const auto start = line.begin() + static_cast<long>(position);
        return static_cast<size_t>(std::find_if_not(start, line.end(), belongs) - start);
    }

    std::string take(size_t length)
    {
        const std::string token = line.substr(position, length);
        position += length;
        if (length)
            log_token(token);
        return token;
    }

    size_t number_length(bool is_decimal) const
    {
        const char* text = line.c_str() + position;
        const size_t prefix = text[0] == '0' && (text[1] == 'x' || text[1] == 'X') ? 2 : 0;
        const size_t digits = std::strspn(text + prefix, "0123456789abcdefABCDEF");
        return !is_decimal && prefix && digits ? prefix + digits : std::strspn(text, "0123456789");
    }

    static bool is_rest_of_line(argument_style style, size_t place)
    {
        return (style == argument_style::word_and_rest && place == 1) ||
               (style == argument_style::rest && place == 0);
    }

    size_t argument_length(argument_style style, size_t place) const
    {
        if (style == argument_style::numbers || style == argument_style::decimal_numbers ||
            (style == argument_style::symbol_and_numbers && place > 0))
            return number_length(style == argument_style::decimal_numbers);
        if (is_rest_of_line(style, place))
            return style == argument_style::rest ? line.size() - position
                                                 : run_length([](char c) { return c != '\t'; });
        return run_length(is_word_character);
    }

    std::optional<std::string> next(argument_style style, size_t place)
    {
        const bool is_rest = is_rest_of_line(style, place);
        if (is_rest && position < line.size())
            ++position; // the blank before the argument
        while (position < line.size())
            if (!is_rest && is_blank(line[position]))
                ++position;
            else if (!is_rest && line[position] == '#')
                position = line.size();
            else if (const size_t length = argument_length(style, place))
                return take(length);
            else
                skip_character();
        return {};
    }

    // Reports and skips a character that can't start an argument here. If it doesn't stand alone,
    // an argument may be damaged.
    void skip_character()
    {
        const std::string message = text("Unexpected character '%s' in line %d",
                                         visible({line[position]}).c_str(), cmdlinenum);
        const bool is_alone = (position == 0 || is_blank(line[position - 1])) &&
                              (position + 1 == line.size() || is_blank(line[position + 1]));
        failed("%s", message.c_str());
        if (!is_alone)
            damage = message;
        ++position;
    }

    const std::string& line;
    std::string damage;
    size_t position = 0;
};

static void ignore_line(const std::string& token)
{
    failed("ignoring Syntax error at line %d:\"%s\"", cmdlinenum, token.c_str());
    if (has_log())
        write_to_log(text("%s ignoring '%s' at line %d at %s", prompt, token.c_str(), cmdlinenum,
                          time_text().c_str()));
    PrimeErrorBuffer(2, "Unknown command received");
    failed("ignoring previous command");
}

static void run_empty_command()
{
    PrimeErrorBuffer(2, "Unknown command received");
    if (tclmode)
        failed("BOARDSET_UI_ERR_UNKNOWN_REQ");
}

// Returns false if the line quits the program.
static bool run_line(const std::string& line)
{
    line_scanner scanner(line);
    const std::string word = scanner.first_word();
    const command* wanted = find_command(word);
    const word_list words = scanner.arguments(wanted ? wanted->style : argument_style::words);
    log_token("\\n");
    const bool is_alone = words.empty();
    if (is_alone && (word == "q" || word == "Q" || (wanted && !wanted->work)))
        return false;
    if (wanted && wanted->work)
        run_command(*wanted, words, scanner.fault());
    else if (word.empty() && words == word_list{"resshowunclaimed"})
        run_command(*find_command(words[0]), {}, "");
    else if (word.empty() && is_alone)
        run_empty_command();
    else if (word != "," || !is_alone)
        ignore_line(word.empty() ? words[0] : word);
    return true;
}

static bool read_line(std::string& line)
{
    char* text = nullptr;
    size_t room = 0;
    const ssize_t length = getline(&text, &room, stdin);
    if (length > 0)
        line.assign(text, text[length - 1] == '\n' ? length - 1 : length);
    std::free(text);
    return length > 0;
}

static void show_prompt()
{
    if (nflag)
        return;
    Pstdout("%s", prompt);
    std::fflush(stdout);
}

void GetCommands()
{
    show_prompt();
    PrimeErrorBuffer(2, "Unknown command received");
    std::string line;
    for (cmdlinenum = 1; read_line(line); ++cmdlinenum) {
        if (!run_line(line))
            return;
        EndList();
        raise_pending_signal();
        show_prompt();
    }
}
