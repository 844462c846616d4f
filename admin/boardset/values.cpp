#include "values.hpp"

#include "diagnostics.hpp"

#include <algorithm>
#include <cstdio>
#include <sstream>

static const std::string newline = "\n";

static bool is_quote(const std::string& word)
{
    return word == "\"" || word == "'";
}

std::string StringListPrint(int index, int slot)
{
    const word_list& value = bcfgfiles[index].values[slot];
    std::string text;
    for (size_t i = 0; i < value.size(); ++i) {
        if (value[i] == newline)
            continue;
        text += value[i];
        const bool is_last =
            i + 1 == value.size() || (value[i + 1] == newline && i + 2 == value.size());
        if (!is_last && !is_quote(value[i]) && !is_quote(value[i + 1]))
            text += ' ';
    }
    return text;
}

static word_list without_leading_newlines(const word_list& value)
{
    return {std::find_if(value.begin(), value.end(),
                         [](const std::string& word) { return word != newline; }),
            value.end()};
}

int StringListNumLines(int index, int slot)
{
    if (bcfgfiles[index].values[slot].empty())
        return -1;
    const word_list value = without_leading_newlines(bcfgfiles[index].values[slot]);
    return value.empty() ? 0
                         : 1 + static_cast<int>(std::count(value.begin(), value.end(), newline));
}

std::optional<std::string> StringListLineX(int index, int slot, int x)
{
    if (bcfgfiles[index].values[slot].empty()) {
        notice("StringListLineX(%d,%d,%d): UNDEFINED", index, slot, x);
        return {};
    }
    if (x <= 0) {
        notice("StringListLineX: lineX is %d", x);
        return {};
    }
    const word_list value = without_leading_newlines(bcfgfiles[index].values[slot]);
    if (value.empty()) {
        notice("StringListLineX: ate blank lines and ended up with nothing left");
        return {};
    }
    auto start = value.begin();
    for (int line = 1; line < x && start != value.end(); ++line) {
        start = std::find(start, value.end(), newline);
        if (start != value.end())
            ++start;
    }
    return join({start, std::find(start, value.end(), newline)});
}

// A quote is an element of its own: "don't" has three elements, but counts as one word.
int StringListNumWords(int index, int slot)
{
    const word_list& value = bcfgfiles[index].values[slot];
    if (value.empty())
        return -1;
    int count = 0;
    bool follows_quote = false;
    for (const std::string& word : value) {
        count -= follows_quote;
        follows_quote = is_quote(word);
        count += word != newline && !follows_quote;
    }
    return count;
}

std::optional<std::string> StringListWordX(int index, int slot, int x)
{
    if (x <= 0) {
        notice("StringListWordX: called with X<=0 (%d)", x);
        return {};
    }
    const word_list& value = bcfgfiles[index].values[slot];
    const auto is_plain = [](const std::string& word) {
        return word != newline && !is_quote(word);
    };
    auto word = value.begin();
    for (int count = 0; word != value.end(); ++word) {
        if (is_quote(*word)) {
            word = std::find_if(word, value.end(), is_plain);
            if (word == value.end())
                return {};
        } else if (*word != newline && ++count == x) {
            break;
        }
    }
    if (word == value.end())
        return {};
    std::string result = *word++;
    for (int i = 0; i < 2 && word != value.end() && (i || is_quote(*word)); ++i)
        result += *word++;
    return result;
}

// An empty value in a file, as in DEPEND="".
static const char* const empty_value = "\"\"";

word_list all_words(int index, int slot)
{
    word_list words;
    const int count = StringListNumWords(index, slot);
    for (int x = 1; x <= count; ++x)
        if (const auto word = StringListWordX(index, slot, x); word && *word != empty_value)
            words.push_back(*word);
    return words;
}

word_list all_lines(int index, int slot)
{
    word_list lines;
    const int count = StringListNumLines(index, slot);
    for (int x = 1; x <= count; ++x)
        if (const auto line = *StringListLineX(index, slot, x);
            !line.empty() && line != empty_value)
            lines.push_back(line);
    return lines;
}

std::optional<std::string> FindStringListText(const word_list& arguments, const std::string& prefix)
{
    for (const std::string& argument : arguments)
        if (argument.starts_with(prefix))
            return argument.substr(prefix.size());
    return {};
}

int EnsureNotDefined(const word_list& arguments, const std::string& prefix)
{
    if (!FindStringListText(arguments, prefix))
        return 0;
    failed("ISA specific parameter %s supplied as arg but bcfg bus != ISA", prefix.c_str());
    return 1;
}

bool has_isa_arguments(const word_list& arguments)
{
    for (const char* prefix : {"IRQ=", "DMAC=", "IOADDR=", "MEMADDR=", "OLDIRQ=", "OLDDMAC=",
                               "OLDIOADDR=", "OLDMEMADDR="})
        if (EnsureNotDefined(arguments, prefix))
            return true;
    return false;
}

std::optional<int> whole_number(const std::string& text)
{
    if (text.empty() || text.size() > 9 ||
        text.find_first_not_of("0123456789") != std::string::npos)
        return {};
    return std::stoi(text);
}

std::optional<int> leading_number(const std::string& text)
{
    int number;
    if (std::sscanf(text.c_str(), "%d", &number) != 1)
        return {};
    return number;
}

word_list split_words(const std::string& text)
{
    std::istringstream stream(text);
    word_list words;
    for (std::string word; stream >> word;)
        words.push_back(word);
    return words;
}

std::string join(const word_list& words, const std::string& separator)
{
    std::string text;
    for (const std::string& word : words)
        text += (&word == words.data() ? "" : separator) + word;
    return text;
}

// Unlike tolower(), this does not depend on the locale.
static char lower(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

static char upper(char c)
{
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

std::string strtolower(std::string text)
{
    std::transform(text.begin(), text.end(), text.begin(), lower);
    return text;
}

std::string upper_case(std::string text)
{
    std::transform(text.begin(), text.end(), text.begin(), upper);
    return text;
}

std::string strtoupper(std::string text)
{
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] == 'x')
            ++i;
        else
            text[i] = upper(text[i]);
    return text;
}
