// Substitution in statements: first replaces names, variables and string functions, then converts
// numbers to decimal. In strings, only variables are replaced; comments stay as they are.
#include "premac.hpp"

#include <cstdint>

int radix = 10;

// Strings -----------------------------------------------------------------------------------------

bool starts_string(char c)
{
    return c == '"' || c == '<' || (alternate && c == '\'');
}

static int copy_character_code(int index, sb& line, sb& out)
{
    int value = 0;
    index = exp_get_abs("Character code in string must be absolute expression.\n", index + 1, line,
                        value);
    sb_add_char(out, value);
    if (at(line, index) == '>')
        return index + 1;
    report_error("Missing > for character code.\n");
    return index;
}

int getstring(int index, sb& line, sb& out)
{
    while (starts_string(at(line, index))) {
        if (line.ptr[index] != '<')
            index = copy_quoted(index, line, out, alternate);
        else if (alternate || mri)
            index = copy_bracketed(index, line, out);
        else
            index = copy_character_code(index, line, out);
    }
    return index;
}

int get_any_string(int index, sb& line, sb& out, bool expand, bool whole)
{
    constexpr std::string_view separators = "\t \"(),;<>";
    index = sb_skip_white(index, line);
    char c = at(line, index);
    if (alternate && expand && c == '%') {
        int value = 0;
        index = exp_get_abs("% operator needs absolute expression", index + 1, line, value);
        sb_add_string(out, std::to_string(value).c_str());
        return index;
    }
    if (starts_string(c))
        return getstring(index, line, out);
    if (at(line, index + 1) == '\'' && starts_name(c)) {
        // A number with its base, as in H'1f: this quote does not open a string.
        sb_add_buffer(out, line.ptr + index, 2);
        index += 2;
    }
    return copy_until(whole ? "" : separators, index, line, out);
}

// The length of the character constant at INDEX, like 'a or '\n; 0 if there is none. The closing
// quote is optional. In the alternate and MRI syntaxes, single quotes enclose strings instead.
static int character_constant(const sb& line, int index)
{
    if (alternate || mri || at(line, index) != '\'')
        return 0;
    int end = index + 1;
    if (at(line, end) == '\\') {
        ++end;
        if (std::string_view("&$(").find(at(line, end)) != std::string_view::npos)
            return 0; // no constant: \&name and \$name are variables, and \(10) is a number
    }
    end += end < line.len;
    end += at(line, end) == '\'';
    return end - index;
}

// Whether a number like H'1f begins here. In $'a, the quote begins a character constant instead.
static bool has_base(const sb& line, int index)
{
    char c = at(line, index);
    return !mri && c != '$' && starts_name(c) && at(line, index + 1) == '\'';
}

// Whether a '$' stands here before a name or number. It marks an immediate operand, unless a name
// that begins with this '$' is defined.
static bool is_immediate(const sb& line, int index)
{
    char next = at(line, index + 1);
    return !mri && at(line, index) == '$' && (next == '.' || continues_name(next));
}

// Replacement -------------------------------------------------------------------------------------

namespace {

enum class scope {
    statement, // a comment at its end stays as it is; change_base converts the numbers later
    text,
    string, // only variables are replaced
};

class replacement {
public:
    replacement(int index, sb& in, sb& out, scope scope)
        : in(in), out(out), scope_(scope), index(index)
    {
    }

    void run()
    {
        while (index < in.len) {
            char c = in.ptr[index];
            char next = at(in, index + 1);
            if (c == '\\') {
                backslash(next);
            } else if (quoted || scope_ == scope::string) {
                if (c == quoted)
                    quoted = 0;
                copy(1);
            } else if (scope_ == scope::statement && c == comment_char) {
                copy(in.len - index);
            } else if (is_digit(c)) {
                copy_word();
            } else if (has_base(in, index)) {
                copy(2);
                copy_word();
            } else if (int length = character_constant(in, index)) {
                copy(length);
            } else if (c == '.' && !follows_name() && string_function()) {
                continue;
            } else if (starts_name(c)) {
                name();
            } else {
                if (opens_text(c))
                    quoted = c;
                copy(1);
            }
        }
    }

private:
    sb& in;
    sb& out;
    const scope scope_;
    int index;
    char quoted = 0; // the quote that ends the text here; 0 outside of texts

    // In the alternate and MRI syntaxes, single quotes enclose texts too. But in `'a, n, 'b', they
    // begin characters.
    bool opens_text(char c) const
    {
        if (c != '\'' || !(alternate || mri))
            return c == '"';
        size_t end = in.text().find(c, size_t(index) + 1);
        return end != std::string_view::npos && !continues_name(at(in, int(end) + 1));
    }

    // Whether the dot here belongs to a name, as in pkt.len(%ebx). In $.LEN("ab"), it begins a
    // string function instead.
    bool follows_name() const
    {
        int last = index - 1;
        return last >= 0 && continues_name(in.ptr[last]) &&
               (in.ptr[last] != '$' || (last > 0 && continues_name(in.ptr[last - 1])));
    }

    void copy(int count)
    {
        count = std::min(count, in.len - index);
        sb_add_buffer(out, in.ptr + index, count);
        index += count;
    }

    void copy_word()
    {
        while (continues_name(at(in, index)))
            copy(1);
    }

    // Numbers in TEXT are decimal. If the radix is not 10, \( and ) protect them from conversion.
    void add_decimal(std::string_view text)
    {
        bool protect =
            scope_ == scope::statement && !quoted && radix != 10 && text.find(')') == text.npos;
        sb_add_string(out, protect ? "\\(" : "");
        sb_add_buffer(out, text.data(), text.size());
        sb_add_string(out, protect ? ")" : "");
    }

    void backslash(char next)
    {
        if (next == '(') {
            size_t end = in.text().find(')', index);
            copy(end == std::string_view::npos ? in.len : end + 1 - index);
        } else if ((next == '&' || next == '$') && starts_name(at(in, index + 2))) {
            variable(next);
        } else {
            copy(quoted && (next == '"' || next == '\\') ? 2 : 1);
        }
    }

    void variable(char kind)
    {
        std::string_view name = name_at(in, index + 2);
        if (const hs* found = hash_lookup(vars, name)) {
            if (found->type == hs::hash_integer)
                add_decimal(std::to_string(found->value));
            else
                sb_add_buffer(out, found->text.data(), found->text.size());
        } else if (kind == '$') {
            sb_add_char(out, '0');
        } else {
            report_warning("Can't find preprocessor variable %s.\n", std::string(name).c_str());
        }
        index += 2 + name.size();
        index += at(in, index) == '\'';
    }

    void name()
    {
        std::string_view name = dotted_name_at(in, index);
        // .size is a directive, even if `size' is defined.
        bool has_dot = index > 0 && in.ptr[index - 1] == '.';
        const hs* found = has_dot ? nullptr : hash_lookup(assign_hash_table, name);
        if (!found) {
            copy(is_immediate(in, index) ? 1 : name.size());
            return;
        }
        add_decimal(found->text);
        index += name.size();
    }

    // String functions ----------------------------------------------------------------------------

    bool string_function()
    {
        struct {
            std::string_view name;
            void (replacement::*evaluate)();
        } const functions[] = {{"LEN", &replacement::len},
                               {"INSTR", &replacement::instr},
                               {"SUBSTR", &replacement::substr}};
        std::string_view name = name_at(in, index + 1);
        for (const auto& function : functions) {
            if (!equal_without_case(name, function.name))
                continue;
            index = sb_skip_white(index + 1 + name.size(), in);
            if (at(in, index) != '(') {
                report_error("misplaced ( .\n");
                return true;
            }
            ++index;
            (this->*function.evaluate)();
            index = sb_skip_white(index, in);
            if (at(in, index) == ')')
                ++index;
            else
                report_error("misplaced ).\n");
            return true;
        }
        return false;
    }

    std::string get_and_process()
    {
        sb written, text;
        index = sb_skip_white(index, in);
        bool literal = starts_string(at(in, index));
        index = get_any_string(index, in, written, true, false);
        replacement(0, written, text, literal ? scope::string : scope::text).run();
        return std::string(text.text());
    }

    // Returns the next expression, after substitution. A comma or closing parenthesis ends it.
    sb number_operand()
    {
        sb written, text;
        index = sb_skip_comma(index, in);
        for (int depth = 0; index < in.len; ++index) {
            char c = in.ptr[index];
            if (depth == 0 && (c == ',' || c == ')'))
                break;
            depth += (c == '(') - (c == ')');
            sb_add_char(written, c);
        }
        process_statement(0, written, text);
        return text;
    }

    void len() { add_decimal(std::to_string(get_and_process().size())); }

    void instr()
    {
        std::string text = get_and_process();
        index = sb_skip_comma(index, in);
        std::string wanted = get_and_process();
        sb operand = number_operand();
        int start = 0;
        if (is_digit(at(operand, 0)))
            check_end(exp_get_abs(".instr needs absolute expresson.\n", 0, operand, start),
                      operand);
        size_t found = start < 0 ? text.npos : text.find(wanted, start);
        add_decimal(found == text.npos ? "-1" : std::to_string(found));
    }

    void substr()
    {
        std::string text = get_and_process();
        sb operand = number_operand();
        int position = 0, length = 0;
        check_end(exp_get_abs("need absolute position.\n", 0, operand, position), operand);
        operand = number_operand();
        check_end(exp_get_abs("need absolute length.\n", 0, operand, length), operand);
        if (position < 0 || length < 0 || int64_t(position) + length > int64_t(text.size()))
            sb_add_char(out, ' ');
        else
            add_quoted(std::string_view(text).substr(position, length), out);
    }
};

} // namespace

void process_assigns(int index, sb& line, sb& out)
{
    replacement(index, line, out, scope::text).run();
}

// Numbers -----------------------------------------------------------------------------------------

int digit_value(char c)
{
    if (is_digit(c))
        return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : 16;
}

// Converts a number to decimal, digit by digit, since numbers for .octa do not fit into an integer.
static int convert_number(int index, const sb& line, int base, sb& out)
{
    std::string decimal = "0"; // the last digit first
    for (; index < line.len && digit_value(line.ptr[index]) < base; ++index) {
        int carry = digit_value(line.ptr[index]);
        for (char& digit : decimal) {
            carry += (digit - '0') * base;
            digit = '0' + carry % 10;
            carry /= 10;
        }
        for (; carry; carry /= 10)
            decimal += '0' + carry % 10;
    }
    for (size_t i = decimal.size(); i-- > 0;)
        sb_add_char(out, decimal[i]);
    return index;
}

static int copy_word(int index, const sb& line, sb& out)
{
    while (continues_name(at(line, index)))
        sb_add_char(out, line.ptr[index++]);
    return index;
}

// Copies digits after a dot unchanged: they belong to a fraction (1.05) or to a name (cnt.010).
static int copy_dotted_digits(int index, const sb& line, sb& out)
{
    while (at(line, index) == '.' && is_digit(at(line, index + 1))) {
        sb_add_char(out, '.');
        index = copy_word(index + 1, line, out);
    }
    return index;
}

static int convert_based(int index, const sb& line, sb& out)
{
    int base = 10;
    switch (line.ptr[index] | 0x20) {
    case 'b':
        base = 2;
        break;
    case 'q':
        base = 8;
        break;
    case 'd':
        break;
    case 'h':
        base = 16;
        break;
    default:
        report_error("Illegal base character %c.\n", line.ptr[index]);
    }
    return convert_number(index + 2, line, base, out);
}

static int copy_quoted_whole(int index, const sb& line, sb& out)
{
    char quote = line.ptr[index];
    do {
        if (line.ptr[index] == '\\' && quote == '"' && index + 1 < line.len)
            sb_add_char(out, line.ptr[index++]);
        sb_add_char(out, line.ptr[index++]);
    } while (index < line.len && line.ptr[index] != quote);
    if (index < line.len)
        sb_add_char(out, line.ptr[index++]);
    return index;
}

static void change_base(int index, const sb& line, sb& out, bool characters)
{
    while (index < line.len) {
        char c = line.ptr[index];
        char next = at(line, index + 1);
        if (c == '\\' && next == '(') {
            for (index += 2; index < line.len && line.ptr[index] != ')'; ++index)
                sb_add_char(out, line.ptr[index]);
            ++index;
        } else if (c == comment_char) {
            sb_add_buffer(out, line.ptr + index, line.len - index);
            return;
        } else if (characters && continues_name(c)) {
            index = copy_word(index, line, out);
        } else if (has_base(line, index)) {
            index = convert_based(index, line, out);
        } else if (is_immediate(line, index) && !(radix == 10 && is_digit(next))) {
            // Copy only the $. The number after it is then converted like any other. But with
            // radix 10, $010 is copied whole, and the assembler reads it as octal.
            sb_add_char(out, c);
            ++index;
        } else if (starts_name(c)) {
            sb_add_char(out, c);
            index = copy_dotted_digits(copy_word(index + 1, line, out), line, out);
        } else if (is_digit(c)) {
            index = copy_word(convert_number(index, line, radix, out), line, out);
            index = copy_dotted_digits(index, line, out);
        } else if (c == '.' && is_digit(next)) {
            index = copy_dotted_digits(index, line, out);
        } else if (int length = character_constant(line, index)) {
            sb_add_buffer(out, line.ptr + index, length);
            index += length;
        } else if (c == '"' || c == '\'') {
            index = copy_quoted_whole(index, line, out);
        } else {
            sb_add_char(out, c);
            ++index;
        }
    }
}

bool takes_characters(std::string_view directive)
{
    return equal_without_case(directive, "IRPC") || equal_without_case(directive, "IREPC");
}

void process_statement(int index, sb& line, sb& out, bool characters)
{
    sb replaced;
    replacement(index, line, replaced, scope::statement).run();
    change_base(0, replaced, out, characters);
}
