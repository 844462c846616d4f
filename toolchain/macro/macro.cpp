// The body of a macro or loop is read line by line, up to the directive that ends it. A macro call
// stores its arguments in the formals (the macro's parameters), and expands the body in one pass.

#include "macro.hpp"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <strings.h>

namespace {

struct macro_table {
    hash_control hash = hash_new();

    ~macro_table()
    {
        for (hash_entry& entry : hash.hash_where)
            delete static_cast<macro_struct*>(entry.hash_value);
    }
};

} // namespace

bool macro_defined;
int macro_number;

static std::unique_ptr<macro_table> macro_hash;
static bool macro_alternate;
static bool macro_mri;
static macro_evaluator macro_expr;
static int loccnt; // number of generated local labels

static constexpr std::string_view separators = " \t\"(),;<>";

void macro_init(bool alternate, bool mri, macro_evaluator expr)
{
    macro_hash = std::make_unique<macro_table>();
    macro_defined = false;
    macro_alternate = alternate;
    macro_mri = mri;
    macro_expr = expr;
}

static bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

static bool is_name_beginner(char c)
{
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '$';
}

static bool is_part_of_name(char c)
{
    return is_name_beginner(c) || is_digit(c);
}

static bool is_white(char c)
{
    return c == ' ' || c == '\t';
}

static bool is_one_of(char c, std::string_view set)
{
    return set.find(c) != set.npos;
}

static void lower(sb& text)
{
    for (int i = 0; i < text.len; ++i)
        if (text.ptr[i] >= 'A' && text.ptr[i] <= 'Z')
            text.ptr[i] += 'a' - 'A';
}

static char at(const sb& text, int index)
{
    return index < text.len ? text.ptr[index] : 0;
}

static int get_token(int index, const sb& in, sb& token)
{
    sb_reset(token);
    if (!is_name_beginner(at(in, index)))
        return index;
    int start = index;
    while (is_part_of_name(at(in, index)))
        ++index;
    sb_add_buffer(token, in.ptr + start, index - start);
    return index;
}

// Bodies ------------------------------------------------------------------------------------------

static std::string_view take_name(std::string_view& text)
{
    size_t length = std::find_if_not(text.begin(), text.end(), is_part_of_name) - text.begin();
    std::string_view name = text.substr(0, length);
    text.remove_prefix(length);
    return name;
}

static void skip_white(std::string_view& text)
{
    text.remove_prefix(std::find_if_not(text.begin(), text.end(), is_white) - text.begin());
}

static void skip_label(std::string_view& text)
{
    take_name(text);
    if (text.starts_with(':'))
        text.remove_prefix(1);
    skip_white(text);
}

namespace {

struct directive {
    std::string_view name;
    bool has_dot;

    bool is(std::string_view other) const { return name.size() == other.size() && begins(other); }
    bool begins(std::string_view other) const
    {
        return name.size() >= other.size() &&
               strncasecmp(name.data(), other.data(), other.size()) == 0;
    }
};

} // namespace

static directive take_directive(std::string_view text)
{
    skip_white(text);
    bool has_dot = text.starts_with('.');
    if (has_dot)
        text.remove_prefix(1);
    return {take_name(text), has_dot};
}

// Whether FOUND begins a nested body. ENDR ends several kinds of loops, so if TO is ENDR, each of
// these kinds counts, not only FROM.
static bool opens_level(const directive& found, const char* from, const char* to)
{
    if (strcmp(to, "ENDR") != 0)
        return found.begins(from);
    // Without its dot, rep is an instruction.
    return found.begins("REPT") || found.begins("IRP") || found.begins("IREP") ||
           (found.has_dot && found.is("REP"));
}

// Returns 1 if LINE begins a nested body, -1 if it ends a body, otherwise 0.
static int nesting(std::string_view line, const char* from, const char* to)
{
    if (!macro_alternate && !macro_mri) {
        skip_white(line);
        skip_label(line);
        directive found = take_directive(line);
        return found.has_dot ? opens_level(found, from, to) - found.begins(to) : 0;
    }
    directive found = take_directive(line);
    if (int change = opens_level(found, from, to) - found.begins(to))
        return change;
    // The first word may be a label before a directive, or an instruction before an operand such as
    // `macros'. begins() would take `macros' for MACRO, so use is().
    if (line.empty() || !is_name_beginner(line[0]))
        return 0;
    skip_label(line);
    found = take_directive(line);
    return found.is(from) - found.is(to);
}

bool buffer_and_nest(const char* from, const char* to, sb& body, macro_line_source get_line)
{
    int depth = 1;
    for (int line_start = body.len; get_line(body); line_start = body.len) {
        depth += nesting(body.text().substr(line_start), from, to);
        if (depth == 0) {
            body.len = line_start;
            return true;
        }
        sb_add_char(body, '\n');
    }
    return false;
}

// Arguments ---------------------------------------------------------------------------------------

int copy_quoted(int index, const sb& in, sb& out, bool alternate)
{
    char quote = in.ptr[index++];
    while (index < in.len) {
        char c = in.ptr[index++];
        if (alternate && c == '!' && index < in.len) {
            c = in.ptr[index++];
        } else if (c == quote) {
            if (at(in, index) != quote)
                break;
            ++index;
        }
        sb_add_char(out, c);
    }
    return index;
}

int copy_bracketed(int index, const sb& in, sb& out)
{
    int depth = 1;
    ++index;
    while (index < in.len) {
        char c = in.ptr[index++];
        if (c == '!' && index < in.len)
            c = in.ptr[index++];
        else if (c == '<')
            ++depth;
        else if (c == '>' && --depth == 0)
            break;
        sb_add_char(out, c);
    }
    return index;
}

// Copies a character that is given by its code, as in <65>. The evaluator must not see the '>',
// which it could take for an operator.
static int copy_character_code(int index, const sb& in, sb& out)
{
    sb code;
    for (++index; index < in.len && in.ptr[index] != '>'; ++index)
        sb_add_char(code, in.ptr[index]);
    int value = 0;
    macro_expr("character code in string must be absolute expression", 0, code, value);
    sb_add_char(out, value);
    return std::min(index + 1, in.len);
}

static bool starts_string(char c)
{
    return c == '"' || c == '<' || (macro_alternate && c == '\'');
}

static int getstring(int index, const sb& in, sb& out)
{
    while (starts_string(at(in, index))) {
        if (in.ptr[index] != '<')
            index = copy_quoted(index, in, out, macro_alternate);
        else if (macro_alternate || macro_mri)
            index = copy_bracketed(index, in, out);
        else
            index = copy_character_code(index, in, out);
    }
    return index;
}

void add_quoted(std::string_view text, sb& out)
{
    sb_add_char(out, '"');
    for (char c : text) {
        if (c == '"')
            sb_add_char(out, c);
        sb_add_char(out, c);
    }
    sb_add_char(out, '"');
}

// Returns the end of the text that begins with the quote at INDEX. In the normal syntax, the
// character 'a and the number H'1f need no closing quote.
static int end_of_quoted(const sb& in, int index)
{
    size_t second = in.text().find(in.ptr[index], index + 1);
    int closed = second == std::string_view::npos ? in.len : int(second) + 1;
    if (in.ptr[index] == '"' || macro_alternate || macro_mri)
        return closed;
    char before = index > 0 ? in.ptr[index - 1] : 0;
    if (is_part_of_name(before) && before != '$')
        return index + 1;
    bool escaped = at(in, index + 1) == '\\';
    int end = index + (escaped ? 3 : 2);
    if (at(in, end) == '\'')
        return end + 1;
    bool is_word = !escaped && is_part_of_name(at(in, end));
    bool closes = second != std::string_view::npos &&
                  (is_word || !is_one_of(in.ptr[second - 1], " \t($+-*/")) &&
                  (closed == in.len || is_one_of(in.ptr[closed], " \t,;)>"));
    return closes ? closed : std::min(end, in.len);
}

int copy_until(std::string_view separators, int index, const sb& in, sb& out)
{
    while (index < in.len && !is_one_of(in.ptr[index], separators)) {
        char c = in.ptr[index];
        int end = c == '"' || c == '\'' ? end_of_quoted(in, index) : index + 1;
        sb_add_buffer(out, in.ptr + index, end - index);
        index = end;
    }
    return index;
}

static int get_any_string(int index, sb& in, sb& out, bool expand)
{
    sb_reset(out);
    index = sb_skip_white(index, in);
    char c = at(in, index);
    if (is_one_of(c, "BDHQbdhq") && at(in, index + 1) == '\'') {
        // A number with its base, as in H'1f.
        for (; index < in.len && !is_one_of(in.ptr[index], separators); ++index)
            sb_add_char(out, in.ptr[index]);
        return index;
    }
    if (macro_alternate && expand && c == '%') {
        int value = 0;
        index = macro_expr("% operator needs absolute expression", index + 1, in, value);
        sb_add_string(out, std::to_string(value).c_str());
        return index;
    }
    if (starts_string(c)) {
        if (!macro_alternate || !expand)
            return getstring(index, in, out);
        sb text;
        index = getstring(index, in, text);
        add_quoted(text.text(), out);
        return index;
    }
    return copy_until(" \t,<", index, in, out);
}

// Definitions -------------------------------------------------------------------------------------

static formal_struct& add_formal(std::list<formal_struct>& formals, sb&& name, int index)
{
    return formals.emplace_back(formal_struct{std::move(name), {}, {}, index});
}

// Finds a formal by its name. An empty NAME finds none, although some formals have no name.
static auto find_formal(auto& formals, const sb& name) -> decltype(&formals.front())
{
    for (auto& formal : formals)
        if (name.len && formal.name.text() == name.text())
            return &formal;
    return nullptr;
}

static int do_formals(macro_struct& macro, int index, sb& in)
{
    index = sb_skip_white(index, in);
    for (;;) {
        sb name;
        index = sb_skip_white(get_token(index, in, name), in);
        if (name.len == 0)
            break;
        formal_struct& formal = add_formal(macro.formals, std::move(name), macro.formal_count++);
        if (at(in, index) == '=')
            index = get_any_string(index + 1, in, formal.def, true);
        index = sb_skip_comma(index, in);
    }
    if (macro_mri) {
        sb name;
        sb_add_string(name, "NARG");
        add_formal(macro.formals, std::move(name), formal_struct::argument_count);
    }
    return index;
}

// Copies the text in the parentheses that open at INDEX. Returns false if they are not closed.
static bool take_parenthesized(int index, const sb& line, sb& inside)
{
    int depth = 0;
    char quote = 0;
    for (int i = index; i < line.len; ++i) {
        char c = line.ptr[i];
        if (quote)
            quote = c == quote ? 0 : quote;
        else if (c == '"')
            quote = c;
        else if (c == '(')
            ++depth;
        else if (c == ')' && --depth == 0) {
            sb_add_buffer(inside, line.ptr + index + 1, i - index - 1);
            return true;
        }
    }
    return false;
}

const char* define_macro(int index, sb& line, const sb& label, macro_line_source get_line,
                         const char*& name)
{
    auto macro = std::make_unique<macro_struct>();
    if (!buffer_and_nest("MACRO", "ENDM", macro->sub, get_line))
        return "unexpected end of file in macro definition";

    index = sb_skip_white(index, line);
    if (label.len == 0) {
        index = get_token(index, line, macro->name);
        if (macro->name.len == 0)
            return "missing macro name";
        do_formals(*macro, sb_skip_comma(index, line), line);
    } else {
        sb_add_sb(macro->name, label);
        sb inside;
        if (at(line, index) != '(')
            do_formals(*macro, index, line);
        else if (!take_parenthesized(index, line, inside) ||
                 do_formals(*macro, 0, inside) != inside.len)
            return "missing ) after formals";
    }
    lower(macro->name);

    name = sb_terminate(macro->name);
    macro_struct* former = static_cast<macro_struct*>(hash_find(macro_hash->hash, name));
    if (const char* failure = hash_jam(macro_hash->hash, name, macro.get()))
        return failure;
    macro.release();
    delete former;
    macro_defined = true;
    return nullptr;
}

void delete_macro(const char* name)
{
    delete static_cast<macro_struct*>(hash_delete(macro_hash->hash, name));
}

// Expansion ---------------------------------------------------------------------------------------

namespace {

// Copies the body of a macro or loop, and replaces the formals by their values.
class body_expansion {
public:
    body_expansion(const sb& body, sb& out, const std::list<formal_struct>& formals,
                   char comment_char, bool allow_locals)
        : in(body), out(out), formals(formals), comment_char(comment_char),
          allow_locals(allow_locals)
    {
    }

    const char* run()
    {
        while (index < in.len) {
            char c = in.ptr[index];
            bool words = macro_alternate || macro_mri;
            if (c == '&') {
                ampersand();
            } else if (c == '\\') {
                if (const char* error = backslash())
                    return error;
            } else if (words && is_name_beginner(c)) {
                word();
            } else if (words && is_digit(c)) {
                // The letters in 1b or 10h are not names.
                while (is_part_of_name(at(in, index)))
                    copy();
            } else if (comment_char && c == comment_char && next() == c && !quoted) {
                drop_line();
            } else if (macro_mri && c == '=' && next() == '=') {
                presence();
            } else {
                if (c == '"' || (macro_mri && c == '\''))
                    quoted = !quoted;
                else if (c == '\n')
                    quoted = false;
                copy();
            }
        }
        return nullptr;
    }

private:
    const sb& in;
    sb& out;
    const std::list<formal_struct>& formals;
    const char comment_char;
    const bool allow_locals;
    std::list<formal_struct> locals;
    int index = 0;
    bool quoted = false;

    char next() const { return at(in, index + 1); }
    void copy() { sb_add_char(out, in.ptr[index++]); }

    void drop_line()
    {
        while (index < in.len && in.ptr[index] != '\n')
            ++index;
    }

    const formal_struct* find(const sb& name) const
    {
        const formal_struct* formal = find_formal(formals, name);
        return formal ? formal : find_formal(locals, name);
    }

    void add_value(const formal_struct& formal)
    {
        sb_add_sb(out, formal.actual.len ? formal.actual : formal.def);
    }

    // Copies a prefix of PREFIX bytes, such as a backslash, and the name after it. If the name is a
    // formal, writes its value instead, and drops a JOINT that follows.
    void reference(int prefix, char joint)
    {
        sb name;
        int end = get_token(index + prefix, in, name);
        if (const formal_struct* formal = find(name)) {
            add_value(*formal);
            index = end + (joint && at(in, end) == joint);
        } else {
            sb_add_buffer(out, in.ptr + index, end - index);
            index = end;
        }
    }

    void ampersand()
    {
        if (!macro_mri)
            reference(1, '&');
        else if (next() == '&')
            reference(2, 0);
        else
            copy();
    }

    const char* backslash()
    {
        char c = next();
        if (comment_char && c == comment_char) {
            drop_line();
        } else if (c == '(') {
            const char* text = in.ptr + index + 2;
            const void* end = memchr(text, ')', in.len - index - 2);
            if (!end)
                return "missplaced )";
            int length = static_cast<const char*>(end) - text;
            sb_add_buffer(out, text, length);
            index += 2 + length + 1;
        } else if (c == '@') {
            char number[16];
            snprintf(number, sizeof number, "%05d", macro_number);
            sb_add_string(out, number);
            index += 2;
        } else if (c == '&') {
            copy();
            copy();
        } else if (macro_mri && is_part_of_name(c) && c != '_' && c != '$') {
            int position = is_digit(c) ? c - '0' : (c | 0x20) - 'a' + 10;
            for (const formal_struct& formal : formals)
                if (formal.index == position - 1)
                    add_value(formal);
            index += 2;
        } else {
            reference(1, macro_mri ? 0 : '\'');
        }
        return nullptr;
    }

    // Replaces a formal without a prefix, as the alternate and MRI syntax allow, or executes LOCAL.
    void word()
    {
        sb name;
        int end = get_token(index, in, name);
        bool is_local = allow_locals && !quoted && name.len == 5 && is_white(at(in, end)) &&
                        strncasecmp(name.ptr, "LOCAL", 5) == 0;
        if (is_local) {
            declare_locals(end);
        } else if (const formal_struct* formal = find(name)) {
            add_value(*formal);
            bool joint = at(in, end) == '\'' || (macro_alternate && at(in, end) == '&');
            index = end + joint;
        } else {
            sb_add_sb(out, name);
            index = end;
        }
    }

    void declare_locals(int from)
    {
        index = sb_skip_white(from, in);
        for (;;) {
            sb name;
            index = get_token(index, in, name);
            if (name.len == 0)
                break;
            formal_struct& local = add_formal(locals, std::move(name), formal_struct::local);
            char label[16];
            snprintf(label, sizeof label, "LL%04x", ++loccnt);
            sb_add_string(local.actual, label);
            index = sb_skip_comma(index, in);
        }
        drop_line();
    }

    // "==name" becomes -1 if the formal has a value, else 0.
    void presence()
    {
        sb name;
        int end = get_token(index + 2, in, name);
        if (const formal_struct* formal = find(name)) {
            sb_add_string(out, formal->actual.len ? "-1" : "0");
            index = end;
        } else {
            copy();
            copy();
        }
    }
};

} // namespace

static bool is_keyword_argument(int index, const sb& in)
{
    while (index < in.len && in.ptr[index] != '=' && !is_one_of(in.ptr[index], separators) &&
           in.ptr[index] != '\'') // in '=, the = is a character
        ++index;
    return at(in, index) == '=';
}

// Returns the formal with number LAST + 1. If the macro has none, returns nullptr, or adds one in
// MRI mode.
static formal_struct* next_positional(std::list<formal_struct>& formals, int last)
{
    for (formal_struct& formal : formals)
        if (formal.index == last + 1)
            return &formal;
    if (!macro_mri)
        return nullptr;
    return &formals.emplace_back(formal_struct{{}, {}, {}, last + 1});
}

// Sets the values of the formals, and adds the number of non-empty arguments to COUNT.
static const char* read_arguments(int index, sb& in, macro_struct& macro, char comment_char,
                                  int& count)
{
    int positional = -1;
    bool keywords = false;
    index = sb_skip_white(index, in);
    while (index < in.len && !(comment_char && in.ptr[index] == comment_char)) {
        formal_struct* formal;
        bool keyword = !macro_alternate && !macro_mri && is_keyword_argument(index, in);
        if (keyword ? positional >= 0 : keywords)
            return "can't mix positional and keyword arguments";
        if (keyword) {
            keywords = true;
            sb name;
            index = get_token(index, in, name);
            if (at(in, index) != '=')
                return "confusion in formal parameters";
            formal = find_formal(macro.formals, name);
            if (!formal)
                return "macro formal argument does not exist";
            ++index;
        } else {
            formal = next_positional(macro.formals, positional++);
            if (!formal)
                return "too many positional arguments";
        }
        index = get_any_string(index, in, formal->actual, !keyword);
        count += formal->actual.len > 0;

        if (!macro_mri) {
            index = sb_skip_comma(index, in);
            continue;
        }
        index += at(in, index) == ',';
        if (is_white(at(in, index)))
            break; // the rest is a comment
    }
    return nullptr;
}

static const char* macro_expand(int index, sb& in, macro_struct& macro, sb& out, char comment_char)
{
    for (formal_struct& formal : macro.formals)
        sb_reset(formal.actual);
    if (macro_mri && at(in, index) == '.') {
        formal_struct& size =
            macro.formals.emplace_front(formal_struct{{}, {}, {}, formal_struct::size_qualifier});
        for (++index; index < in.len && !is_white(in.ptr[index]); ++index)
            sb_add_char(size.actual, in.ptr[index]);
    }

    int count = 0;
    const char* error = read_arguments(index, in, macro, comment_char, count);
    if (!error) {
        for (formal_struct& formal : macro.formals)
            if (formal.index == formal_struct::argument_count)
                sb_add_string(formal.actual, std::to_string(count).c_str());
        error = body_expansion(macro.sub, out, macro.formals, comment_char, true).run();
    }
    // Formals without a name were added for this call.
    macro.formals.remove_if([](const formal_struct& formal) { return formal.name.len == 0; });
    macro_number += !error;
    return error;
}

bool check_macro(const char* line, sb& out, char comment_char, const char*& error)
{
    if (!is_name_beginner(*line) && !(macro_mri && *line == '.'))
        return false;
    const char* end = line + 1;
    while (is_part_of_name(*end))
        ++end;
    sb name;
    sb_add_buffer(name, line, end - line);
    lower(name);
    auto macro = static_cast<macro_struct*>(hash_find(macro_hash->hash, sb_terminate(name)));
    if (!macro)
        return false;

    sb arguments;
    sb_add_buffer(arguments, end, strcspn(end, "\n\r"));
    sb_reset(out);
    error = macro_expand(0, arguments, *macro, out, comment_char);
    return true;
}

const char* expand_irp(bool irpc, int index, sb& line, sb& out, macro_line_source get_line,
                       char comment_char)
{
    sb body;
    if (!buffer_and_nest(irpc ? "IRPC" : "IRP", "ENDR", body, get_line))
        return "unexpected end of file in irp or irpc";

    sb name;
    index = get_token(sb_skip_white(index, line), line, name);
    if (name.len == 0)
        return "missing model parameter";
    std::list<formal_struct> formals;
    formal_struct& formal = add_formal(formals, std::move(name), 1);

    auto expand = [&] { return body_expansion(body, out, formals, comment_char, false).run(); };
    auto at_end = [&] {
        return index >= line.len || (comment_char && line.ptr[index] == comment_char);
    };
    sb_reset(out);
    index = sb_skip_comma(index, line);
    if (at_end())
        return expand();

    bool quoted = irpc && line.ptr[index] == '"';
    index += quoted;
    const char* error = nullptr;
    while (!error && (quoted ? index < line.len : !at_end())) {
        if (irpc) {
            char c = line.ptr[index++];
            if (c == '"') {
                int rest = sb_skip_white(index, line);
                if (rest >= line.len || (comment_char && line.ptr[rest] == comment_char))
                    break;
            }
            sb_reset(formal.actual);
            sb_add_char(formal.actual, c);
            index = sb_skip_white(index, line);
        } else {
            index = get_any_string(index, line, formal.actual, true);
            index = sb_skip_comma(index, line);
        }
        error = expand();
    }
    return error;
}
