#include "options.hpp"

#include "numbers.hpp"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <unistd.h>

static int argument_count;
static char** arguments;
static void (*refuse)();

const char* next_argument()
{
    if (optind >= argument_count)
        refuse();
    return arguments[optind++];
}

const char* value_after_comma()
{
    if (optind >= argument_count || arguments[optind][0] != ',')
        return nullptr;
    ++optind;
    return next_argument();
}

double real_number(const char* text)
{
    char* end;
    const double number = std::strtod(text, &end);
    if (end != text && *end) {
        std::fprintf(stderr, "%s: `%s' is not a number\n", arguments[0], text);
        std::exit(1);
    }
    return number;
}

int whole_number(const char* text)
{
    return truncated(real_number(text));
}

void parse_options(int argc, char** argv, const std::vector<program_option>& options,
                   const std::vector<option_word>& words, void (*usage)())
{
    argument_count = argc;
    arguments = argv;
    refuse = usage;
    std::string letters;
    for (const program_option& option : options)
        letters.append(1, option.letter).append(option.has_value ? ":" : "");
    for (int letter; (letter = getopt(argc, argv, letters.c_str())) != -1;) {
        const auto word = std::find_if(words.begin(), words.end(), [&](const option_word& known) {
            return known.word[0] == letter && optarg && !std::strcmp(known.word + 1, optarg);
        });
        const auto option =
            std::find_if(options.begin(), options.end(),
                         [&](const program_option& known) { return known.letter == letter; });
        if (word != words.end())
            word->apply();
        else if (option != options.end())
            option->apply(optarg);
        else
            usage();
    }
    if (optind < argc) {
        std::fprintf(stderr, "%s: unexpected argument `%s'\n", argv[0], argv[optind]);
        usage();
    }
}
