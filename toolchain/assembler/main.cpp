// The driver: starts the modules in order, reads all source files in one pass, and writes the
// object and the listing.
#include "conditionals.hpp"
#include "directives.hpp"
#include "elf_directives.hpp"
#include "i386/target.hpp"
#include "input_stack.hpp"
#include "listing.hpp"
#include "object_file.hpp"
#include "options.hpp"
#include "output_files.hpp"
#include "sections.hpp"
#include "statements.hpp"

#include <libiberty/libiberty.h>
#include <macro.hpp>
#include <standard_streams.hpp>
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

// Evaluates an expression for the macro engine. Returns the index after it.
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
    protect_standard_streams();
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

    output_file_create();
    // If --defsym defines a symbol several times, the first definition counts.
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
        output_file_close();
    input_scrub_end();
    xexit(had_errors() || !listed ? 1 : 0);
}
