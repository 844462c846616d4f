#include "isa_resources.hpp"

#include "diagnostics.hpp"
#include "values.hpp"

#include <algorithm>

bool is_offered(int index, int slot, const char* argument, const std::string& value)
{
    const word_list words = all_words(index, slot);
    const std::string wanted = strtolower(value);
    return std::find(words.begin(), words.end(), wanted) != words.end() ||
           refuse("%s=%s value not valid for bcfg file range", argument, wanted.c_str());
}
