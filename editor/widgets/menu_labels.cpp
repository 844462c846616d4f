#include "widgets/menu_record.hpp"

#include "widgets/xzw_backend.hpp"

#include <algorithm>
#include <cctype>

static std::string spaced_value(std::string_view spaces, std::string_view value)
{
    if (value.empty())
        return {};
    return std::string(size_t(std::count(spaces.begin(), spaces.end(), ' ')), ' ')
        .append(value)
        .append(size_t(std::count(spaces.begin(), spaces.end(), '-')), ' ');
}

std::string menu_label(std::string_view name, std::string_view value)
{
    std::string_view rest = name;
    std::string label;
    bool substituted = false;
    while (!rest.empty()) {
        size_t plain = std::min(rest.find('%'), rest.size());
        label += rest.substr(0, plain);
        rest.remove_prefix(plain);
        if (rest.starts_with("%%")) {
            label += '%';
            rest.remove_prefix(2);
            continue;
        }
        size_t end = rest.find_first_not_of(" -", 1);
        if (end != rest.npos && rest[end] == '1') {
            label += spaced_value(rest.substr(1, end - 1), value);
            substituted = true;
            rest.remove_prefix(end + 1);
        } else if (!rest.empty()) {
            label += '%';
            rest.remove_prefix(1);
        }
    }
    if (!substituted && !value.empty())
        label.append(" ").append(value);
    return label;
}

std::string menu_resource_name(const char* label)
{
    std::string name;
    bool word_begins = false;
    for (; *label; ++label) {
        auto c = (unsigned char)*label;
        if (c == '+')
            c = 'P';
        else if (!std::isalnum(c) && c != '_' && c < 161) {
            word_begins = !name.empty();
            continue;
        }
        if (name.empty())
            c = (unsigned char)std::tolower(c);
        else if (word_begins)
            c = (unsigned char)std::toupper(c);
        name += char(c);
        word_begins = false;
    }
    return name;
}

const char* label_of_item(Widget w, wlib_value* item)
{
    if (item->label)
        return item->label->c_str();
    const char* text = item->name.c_str();
    if (menu_part(w).resource_labels) {
        std::string name = menu_resource_name(text);
        const char* found = nullptr;
        if (!item->value.empty())
            found = wlib_label_resource(w, (name + "Named").c_str());
        if (!found)
            found = wlib_label_resource(w, name.c_str());
        if (found)
            text = found;
    }
    item->label = menu_label(text, item->value);
    std::replace(item->label->begin(), item->label->end(), '\n', ' ');
    return item->label->c_str();
}
