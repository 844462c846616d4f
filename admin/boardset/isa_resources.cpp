#include "isa_resources.hpp"

#include "diagnostics.hpp"
#include "values.hpp"

#include <algorithm>

std::string stored_number(int slot, const std::string& text)
{
    const auto number = whole_number(text);
    return slot == slot::INT && number == 2 ? "9" : number ? std::to_string(*number) : text;
}

bool offers(int index, int slot, const std::string& value)
{
    const word_list words = all_words(index, slot);
    const auto number = whole_number(value);
    return std::any_of(words.begin(), words.end(), [&](const std::string& word) {
        return word == value || (number && whole_number(word) == number);
    });
}

bool is_offered(int index, int slot, const char* argument, const std::string& value)
{
    const std::string wanted = strtolower(value);
    return offers(index, slot, wanted) ||
           refuse("%s=%s value not valid for bcfg file range", argument, wanted.c_str());
}
