// The driver: starts the modules in their order, reads every source file in one pass and has the
// object and the listing written.
#include "conditionals.hpp"
#include "directives.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "listing.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "sections.hpp"
#include "statements.hpp"

#include <filesystem>
#include <libiberty/libiberty.h>
#include <macro.hpp>
#include <output_check.hpp>
#include <string>
#include <unistd.h>
#include <utility>
#include <vector>

static const char* myname;
static long start_time;
static char* start_of_heap;

static void dump_statistics()
{
    long run_time = get_run_time() - start_time;
    fprintf(stderr, "%s: total time in assembly: %ld.%06ld\n", myname, run_time / 1000000,
            run_time % 1000000);
    fprintf(stderr, "%s: data size %ld\n", myname,
            long(static_cast<char*>(sbrk(0)) - start_of_heap));
    subsegs_print_statistics(stderr);
    write_print_statistics();
    symbol_print_statistics(stderr);
    read_print_statistics(stderr);
    i386_print_statistics(stderr);
}

// The macro engine's way to the value of an expression.
static int macro_expr(const char* message, int index, sb& text, int& value)
{
    sb_terminate(text);
    char* saved = std::exchange(input_line_pointer, text.ptr + index);
    expressionS result;
    expression(&result);
    if (result.X_op != O_constant)
        koda_bad("%s", message);
    value = result.X_add_number;
    return int(std::exchange(input_line_pointer, saved) - text.ptr);
}

// Whether the file of the object's name is none of this run: when it fails, an older one goes, too.
static bool output_is_stale;

static void remove_stale_output()
{
    if (output_is_stale)
        remove_output(out_file_name);
}

void spare_sources(const std::vector<std::string>& files)
{
    for (const char* output : {out_file_name, listing_file_name})
        if (std::string input = output ? overwritten_input(output, files) : ""; !input.empty()) {
            output_is_stale = false;
            koda_fatal("the output `%s' would overwrite the source %s", output, input.c_str());
        }
}

static void check_outputs(const std::vector<std::string>& files)
{
    spare_sources(files.empty() ? std::vector<std::string>{""} : files); // "" is the standard input
    std::error_code problem;
    auto place = [&](const char* name) {
        return std::filesystem::weakly_canonical(std::filesystem::absolute(name, problem), problem);
    };
    if (listing_file_name && place(listing_file_name) == place(out_file_name) &&
        !std::filesystem::is_other(out_file_name, problem)) // such as /dev/null
        koda_fatal("the listing would overwrite the object `%s'", out_file_name);
}

static void make_sections()
{
    text_section = subseg_new(".text", 0);
    data_section = subseg_new(".data", 0);
    bss_section = subseg_new(".bss", 0);
    flagword applicable = bfd_applicable_section_flags(stdoutput);
    bfd_set_section_flags(
        text_section, applicable & (SEC_ALLOC | SEC_LOAD | SEC_RELOC | SEC_CODE | SEC_READONLY));
    bfd_set_section_flags(data_section, applicable & (SEC_ALLOC | SEC_LOAD | SEC_RELOC));
    bfd_set_section_flags(bss_section, applicable & SEC_ALLOC);
    seg_info(bss_section)->bss = true;
    subseg_get(BFD_ABS_SECTION_NAME);
    subseg_get(BFD_UND_SECTION_NAME);
    reg_section = subseg_get("*VASK `reg' section*");
    expr_section = subseg_get("*VASK `expr' section*");
    subseg_set(text_section, 0);
}

static void perform_an_assembly_pass(const std::vector<std::string>& files)
{
    make_sections();
    md_begin();
    elf_begin();
    for (const std::string& file : files)
        read_a_source_file(file.c_str());
    if (files.empty())
        read_a_source_file("");
}

int main(int argc, char** argv)
{
    start_time = get_run_time();
    start_of_heap = static_cast<char*>(sbrk(0));
    myname = argv[0];
    xmalloc_set_program_name(myname);
    hex_init();
    bfd_init();
    bfd_set_error_program_name(myname);
    catch_library_messages();
    symbol_begin();
    frag_init();
    subsegs_begin();

    std::vector<std::string> files = parse_args(argc, argv);
    check_outputs(files);
    read_begin();
    input_scrub_begin();
    if (flag_print_statistics)
        xatexit(dump_statistics);
    macro_init(false, flag_mri, macro_expr);

    xatexit(remove_stale_output);
    output_file_create(out_file_name);
    output_is_stale = true;
    // The first of several definitions of a symbol counts.
    for (const defsym& entry : defsym_list)
        if (!symbol_find(entry.name.c_str()))
            symbol_table_insert(
                symbol_new(entry.name.c_str(), absolute_section, entry.value, &zero_address_frag));

    perform_an_assembly_pass(files);
    cond_finish_check(-1);
    bool complete = seen_at_least_1_file() && (flag_always_generate_output || !had_errors());
    if (complete)
        write_object_file();
    bool listed = listing_print(listing_file_name);
    if (complete)
        output_file_close(out_file_name);
    output_is_stale = !complete || (!flag_always_generate_output && had_errors());
    input_scrub_end();
    xexit(had_errors() || !listed ? 1 : 0);
}
