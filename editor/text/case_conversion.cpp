// Changing the case of strings, characters, regions and words.

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "text/case_tables.hpp"
#include "text/changes.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"

#include <algorithm>

enum class case_mode { up, down, capitalize, initials };

namespace {
class case_converter {
    const buffer* b;
    case_mode mode;
    bool whole_letters;
    char32_t following; // the character after the text
    bool in_word = false;

    char32_t converted(char32_t code) const
    {
        // Georgian words do not start with a capital: capitals are only used for whole texts.
        bool is_georgian = (code >= 0x10d0 && code <= 0x10ff) || (code >= 0x1c90 && code <= 0x1cbf);
        bool is_initial = !in_word && !is_georgian;
        if (mode == case_mode::initials && !is_initial)
            return code;
        return with_case(b, code, mode == case_mode::up || (mode != case_mode::down && is_initial));
    }

    bool ends_word(std::string_view rest) const
    {
        char32_t next = rest.empty() ? following : first_character(rest, whole_letters).code;
        return !continues_word(b->syntax_table, next, false);
    }

public:
    case_converter(const buffer* b, case_mode mode, bool whole_letters, char32_t following = '\n')
        : b(b), mode(mode), whole_letters(whole_letters), following(following)
    {
    }

    void operator()(unsigned char* text, int length)
    {
        for (int i = 0; i < length;) {
            char* first = reinterpret_cast<char*>(text + i);
            auto [bytes, code] = first_character({first, size_t(length - i)}, whole_letters);
            char32_t letter = converted(code);
            i += bytes;
            // Greek has a separate small sigma for the ends of words.
            constexpr char32_t capital_sigma = 0x3a3, small_sigma = 0x3c3, final_sigma = 0x3c2;
            if (code == capital_sigma && letter == small_sigma && in_word &&
                ends_word({first + bytes, size_t(length - i)}))
                letter = final_sigma;
            put_character(letter, first);
            in_word = continues_word(b->syntax_table, code, in_word);
        }
    }
};
} // namespace

// ---- Strings and characters

static Lisp_Object convert_object(Lisp_Object object, Lisp_Object buffer, case_mode mode)
{
    while (!is_string(object) && !is_integer(object))
        object = signal_wrong_type_continuable(predicates.char_or_string_p, object);
    if (is_string(object))
        object = copy_sequence(object);
    const ::buffer* b = buffer_from_arg(buffer, true);
    if (is_string(object)) {
        auto* text = reinterpret_cast<unsigned char*>(as_string(object).data);
        case_converter(b, mode, whole_letters_wanted())(text, as_string(object).size);
        return object;
    }
    int c = unbox_int(object);
    if (c < 0 || c > 255)
        return object;
    return box_char(mode == case_mode::down ? downcase_byte(b, (unsigned char)c)
                                            : upcase_byte(b, (unsigned char)c));
}

// (upcase OBJ &optional BUFFER)
// Return the string or character OBJ in upper case, using the case table of BUFFER.
Lisp_Object upcase(Lisp_Object object, Lisp_Object buffer)
{
    return convert_object(object, buffer, case_mode::up);
}

// (downcase OBJ &optional BUFFER)
// Return the string or character OBJ in lower case, using the case table of BUFFER.
Lisp_Object downcase(Lisp_Object object, Lisp_Object buffer)
{
    return convert_object(object, buffer, case_mode::down);
}

// (capitalize OBJ &optional BUFFER)
// Return OBJ, a string or character, with an upper-case letter at the start of each word.
// The rest of a string is in lower case.
static Lisp_Object capitalize(Lisp_Object object, Lisp_Object buffer)
{
    return convert_object(object, buffer, case_mode::capitalize);
}

// (upcase-initials OBJ &optional BUFFER)
// Return OBJ, a string or character, with an upper-case letter at the start of each word.
// The rest of a string is unchanged.
Lisp_Object upcase_initials(Lisp_Object object, Lisp_Object buffer)
{
    return convert_object(object, buffer, case_mode::initials);
}

// ---- Regions

static void convert_text(buffer* b, int start, int end, case_mode mode)
{
    // The gap must not divide a word.
    if (int gap = b->text->gap_start; start < gap && gap < end)
        move_gap(b, start);
    char32_t following = end < b->zv_char ? character_in(b, end).code : '\n';
    transform_text(b, start, end, case_converter(b, mode, has_letters(), following));
}

static Lisp_Object convert_region(Lisp_Object from, Lisp_Object to, Lisp_Object buffer,
                                  case_mode mode)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    if (from == to)
        return nil;
    int start, end;
    buffer_range_from_args(b, from, to, &start, &end, 0);
    convert_text(b, start, end, mode);
    return nil;
}

// (upcase-region START END &optional BUFFER)
// Convert the region to upper case.
Lisp_Object upcase_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    return convert_region(start, end, buffer, case_mode::up);
}

// (downcase-region START END &optional BUFFER)
// Convert the region to lower case.
static Lisp_Object downcase_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    return convert_region(start, end, buffer, case_mode::down);
}

// (capitalize-region START END &optional BUFFER)
// Capitalize each word in the region: an upper-case first letter, the rest in lower case.
static Lisp_Object capitalize_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    return convert_region(start, end, buffer, case_mode::capitalize);
}

// (upcase-initials-region START END &optional BUFFER)
// Convert the first letter of each word in the region to upper case.
// The rest is unchanged.
Lisp_Object upcase_initials_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    return convert_region(start, end, buffer, case_mode::initials);
}

// ---- Words

static Lisp_Object convert_words(Lisp_Object count, Lisp_Object buffer, case_mode mode)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    check_integer(count);
    int words = unbox_int(count), point = b->point_char;
    int far = scan_word_position(b, point, words);
    if (!far)
        far = words > 0 ? b->zv_char : b->begv_char;
    convert_text(b, std::min(point, far), std::max(point, far), mode);
    if (b->live() && far > point)
        move_buffer_point(b, std::clamp(far, b->begv_char, b->zv_char));
    return nil;
}

// (upcase-word COUNT &optional BUFFER)
// Convert COUNT words after point to upper case and move over them.
// If COUNT is negative, convert the words before point and do not move.
static Lisp_Object upcase_word(Lisp_Object count, Lisp_Object buffer)
{
    return convert_words(count, buffer, case_mode::up);
}

// (downcase-word COUNT &optional BUFFER)
// Convert COUNT words after point to lower case and move over them.
// If COUNT is negative, convert the words before point and do not move.
static Lisp_Object downcase_word(Lisp_Object count, Lisp_Object buffer)
{
    return convert_words(count, buffer, case_mode::down);
}

// (capitalize-word COUNT &optional BUFFER)
// Capitalize COUNT words after point and move over them.
// If COUNT is negative, capitalize the words before point and do not move.
static Lisp_Object capitalize_word(Lisp_Object count, Lisp_Object buffer)
{
    return convert_words(count, buffer, case_mode::capitalize);
}

constinit primitive case_conversion_primitives[] = {
    {"upcase", upcase, required(1)},
    {"downcase", downcase, required(1)},
    {"capitalize", capitalize, required(1)},
    {"upcase-initials", upcase_initials, required(1)},
    {"upcase-region", upcase_region, required(2), interactive("r")},
    {"downcase-region", downcase_region, required(2), interactive("r")},
    {"capitalize-region", capitalize_region, required(2), interactive("r")},
    {"upcase-initials-region", upcase_initials_region, required(2), interactive("r")},
    {"upcase-word", upcase_word, required(1), interactive("p")},
    {"downcase-word", downcase_word, required(1), interactive("p")},
    {"capitalize-word", capitalize_word, required(1), interactive("p")},
};

void register_symbols_case_conversion()
{
    define_primitives(case_conversion_primitives);
}
