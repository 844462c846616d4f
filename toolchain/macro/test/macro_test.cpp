#include "macro.hpp"

#include <gtest/gtest.h>

#include <sstream>

static std::istringstream input;

static bool get_line(sb& line)
{
    std::string text;
    if (!std::getline(input, text))
        return false;
    sb_add_string(line, text.c_str());
    return true;
}

static int number(const char* message, int index, sb& text, int& value)
{
    const char* start = sb_terminate(text) + index;
    char* end;
    value = strtol(start, &end, 10);
    if (end == start)
        ADD_FAILURE() << message;
    return end - text.ptr;
}

static sb text(const std::string& from)
{
    sb result;
    sb_add_buffer(result, from.data(), from.size());
    return result;
}

enum syntax { normal, alternate, mri };

static void start(syntax syntax)
{
    macro_init(syntax == alternate, syntax == mri, number);
    macro_number = 0;
}

static std::string define(const std::string& operands, const std::string& body,
                          const std::string& label = "")
{
    input = std::istringstream(body);
    sb line = text(operands);
    const char* name;
    const char* error = define_macro(0, line, text(label), get_line, name);
    return error ? error : "";
}

// Returns the expansion, "no macro", or "error: " and the text of the error.
static std::string call(const std::string& line)
{
    sb out;
    const char* error;
    if (!check_macro(line.c_str(), out, '!', error))
        return "no macro";
    return error ? std::string("error: ") + error : std::string(out.text());
}

struct expansion {
    syntax mode;
    const char* formals;
    const char* body;
    const char* call;
    const char* expected;
};

TEST(macro, arguments_and_bodies)
{
    const expansion cases[] = {
        {normal, "a, b=5", "\\a-\\b", "m 1", "1-5\n"},
        {normal, "a, b=5", "\\a-\\b", "M b=7", "-7\n"},
        {normal, "a, b=5", "\\a-\\b", "m b=7, 1",
         "error: can't mix positional and keyword arguments"},
        {normal, "a, b=5", "\\a-\\b", "m 1, b=7",
         "error: can't mix positional and keyword arguments"},
        {normal, "a", "\\a", "m c=7", "error: macro formal argument does not exist"},
        {normal, "a", "\\a", "m 5=7", "error: confusion in formal parameters"},
        {normal, "a", "\\a", "m 1 2", "error: too many positional arguments"},
        {normal, "a b", "\\a|\\b", "m ,\"x, y\" ! rest", "|x, y\n"},
        {normal, "a b", "\\a|\\b", "m H'ff+1 (1+'),')", "H'ff+1|(1+'),')\n"},
        {normal, "a", "\\a", "m <65>\"b\"\"\"<67>", "Ab\"C\n"},
        {normal, "a", "\\a'b &a&c \\(\\a)\\x \\&a", "m 1", "1b 1c \\a\\x \\&a\n"},
        {normal, "a", "x&mask, y & 15, a", "m 1", "x&mask, y & 15, a\n"},
        {normal, "a", "\\(a", "m 1", "error: missplaced )"},
        {normal, "", "1 \\! one\n2 !! two\n\"3!!\" ! three", "m", "1 \n2 \n\"3!!\" ! three\n"},
        {alternate, "a b", "a b", "m \"x\" %3", "\"x\" 3\n"},
        {alternate, "a", "a", "m <p !> \"q\">", "\"p > \"\"q\"\"\"\n"},
        {alternate, "a", "a 1a lab&a&lab n&m", "m 7", "7 1a lab7lab n&m\n"},
        {mri, "a", "\\1 \\2 \\0 NARG ==a ==NARG \\C", "m.w x,y z", "x y w 2 -1 -1 \n"},
        {mri, "a", "a&&a&b 'x", "m", "&b 'x\n"},
    };
    for (const expansion& test : cases) {
        start(test.mode);
        EXPECT_EQ(define(std::string("m ") + test.formals, std::string(test.body) + "\n .endm"),
                  "");
        EXPECT_EQ(call(test.call), test.expected) << test.call << " of " << test.body;
    }
}

TEST(macro, counters_and_local_names)
{
    start(alternate);
    define("m x", "\tLOCAL here, there ! labels\nhere there \\@ x \"local time\"\nendm");
    int first;
    ASSERT_EQ(sscanf(call("m").c_str(), "\t\nLL%4x", &first), 1);
    char expected[80];
    snprintf(expected, sizeof expected, "\t\nLL%04x LL%04x 00001 here \"local time\"\n", first + 2,
             first + 3);
    EXPECT_EQ(call("m here"), expected);
}

TEST(macro, definitions)
{
    start(normal);
    EXPECT_EQ(define("m", "a\n"), "unexpected end of file in macro definition");
    EXPECT_EQ(define("(a, b", ".endm", "n"), "missing ) after formals");
    EXPECT_EQ(define("(a, b)", "\\b\\a\n.endm", "N"), "");
    EXPECT_EQ(call("n 1 2"), "21\n");
    define("n", "new\n.endm");
    EXPECT_EQ(call("n"), "new\n");
    delete_macro("N");
    EXPECT_EQ(call("n"), "new\n");
    delete_macro("n");
    EXPECT_EQ(call("n"), "no macro");
}

TEST(macro, nested_bodies)
{
    struct {
        syntax mode;
        const char* from;
        const char* to;
        const char* body;
    } const cases[] = {
        {normal, "MACRO", "ENDM", "x: .Macro y\nendm\nlab .endm\n"},
        {normal, "REPT", "ENDR", ".irp x,1\n.rep 2\n .irepc y,1\n.endr\n.endr\n.endr\n"},
        {normal, "IRP", "ENDR", ".rept 2\nrept\n.endr\n.report\n"},
        {alternate, "MACRO", "ENDM", "inner macro a\nendm\ncall endmost\n"},
        {mri, "REPT", "ENDR", " rep movsb\n IRPC x,1\nl ENDR\n"},
    };
    for (const auto& test : cases) {
        start(test.mode);
        input = std::istringstream(std::string(test.body) + "1: ." + test.to + "\nrest");
        if (test.mode != normal)
            input = std::istringstream(std::string(test.body) + " " + test.to + "\nrest");
        sb body;
        EXPECT_TRUE(buffer_and_nest(test.from, test.to, body, get_line)) << test.body;
        EXPECT_EQ(body.text(), test.body);
    }
}

TEST(macro, repetitions)
{
    struct {
        bool irpc;
        const char* operands;
        const char* expected;
    } const cases[] = {
        {false, "x", "<>"},
        {false, "x,1,\"a b\" 3 !4", "<1><a b><3>"},
        {true, "x,\"a b!\" ", "<a><b><!>"},
        {true, "x,ab !c", "<a><b>"},
        {true, "x,\"\"", ""},
        {false, " ", "missing model parameter"},
    };
    for (const auto& test : cases) {
        start(normal);
        input = std::istringstream("<\\x>\n.endr");
        sb line = text(test.operands), out;
        const char* error = expand_irp(test.irpc, 0, line, out, get_line, '!');
        std::string result(error ? error : out.text());
        std::erase(result, '\n');
        EXPECT_EQ(result, test.expected) << test.operands;
    }
    input = std::istringstream("x");
    sb line, out;
    EXPECT_STREQ(expand_irp(false, 0, line, out, get_line, 0),
                 "unexpected end of file in irp or irpc");
}
