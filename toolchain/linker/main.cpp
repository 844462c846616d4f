#include "cross_references.hpp"
#include "emulation.hpp"
#include "file_search.hpp"
#include "link.hpp"
#include "map_file.hpp"
#include "messages.hpp"
#include "options.hpp"
#include "output_file.hpp"
#include "script_commands.hpp"
#include "script_grammar.hpp"

#include <cstring>
#include <output_check.hpp>
#include <standard_streams.hpp>
#include <sys/stat.h>
#include <target_names.hpp>
#include <unistd.h>

args_type command_line;
tether_config_type config;
bfd_link_info link_info;
link_state state;

static void remove_failed_output()
{
    if (!state.output_filename || !delete_output_file_on_failure)
        return;
    if (state.output_bfd)
        bfd_cache_close(state.output_bfd);
    remove_output(state.output_filename);
}

static bfd_hash_table* new_hash_table(unsigned buckets = 0)
{
    auto table = make<bfd_hash_table>();
    bool ready =
        buckets ? bfd_hash_table_init_n(table, bfd_hash_newfunc, sizeof(bfd_hash_entry), buckets)
                : bfd_hash_table_init(table, bfd_hash_newfunc, sizeof(bfd_hash_entry));
    if (!ready)
        fatal("%P%F: bfd_hash_table_init failed: %E\n");
    return table;
}

static void add_name(bfd_hash_table*& table, const char* name)
{
    constexpr unsigned few = 61;
    if (!table)
        table = new_hash_table(few);
    if (!bfd_hash_lookup(table, name, true, true))
        fatal("%P%F: bfd_hash_lookup failed: %E\n");
}

void add_ysym(const char* name)
{
    add_name(link_info.notice_hash, name);
}

void add_wrap(const char* name)
{
    add_name(link_info.wrap_hash, name);
}

void add_keepsyms_file(const char* filename)
{
    if (link_info.strip == strip_some)
        einfo("%X%P: error: duplicate retain-symbols-file\n");
    FILE* file = fopen(filename, "r");
    if (!file) {
        bfd_set_error(bfd_error_system_call);
        einfo("%X%P: %s: %E\n", filename);
        return;
    }
    link_info.keep_hash = new_hash_table();
    char* word;
    while (fscanf(file, "%ms", &word) == 1) {
        if (!bfd_hash_lookup(link_info.keep_hash, word, true, true))
            fatal("%P%F: bfd_hash_lookup for insertion failed: %E\n");
        free(word);
    }
    fclose(file);
    if (link_info.strip != strip_none)
        einfo("%P: `-retain-symbols-file' overrides `-s' and `-S'\n");
    link_info.strip = strip_some;
}

// The last -m wins. Names of processors, as in -m486, are ignored.
static const char* get_emulation(int argc, char** argv)
{
    const char* emulation = getenv("TETHEREMULATION");
    if (!emulation)
        emulation = "elf_i386";
    for (int n = 1; n < argc; ++n) {
        if (strncmp(argv[n], "-m", 2) != 0)
            continue;
        std::string_view rest = argv[n] + 2;
        if (rest.empty()) {
            if (++n == argc)
                fatal("%P%F: missing argument to -m\n");
            emulation = argv[n];
        } else if (!rest.starts_with("ri-script") && rest != "ips1" && rest != "ips2" &&
                   rest != "ips3" && rest != "ips4" && rest != "486") {
            emulation = rest.data();
        }
    }
    return emulation;
}

static bool check_for_scripts_dir(const std::string& directory)
{
    struct stat found;
    if (stat((directory + "/tetherscripts").c_str(), &found) != 0 || !S_ISDIR(found.st_mode))
        return false;
    tetherfile_add_library_path(keep(directory), false);
    return true;
}

static void set_scripts_dir()
{
    if (check_for_scripts_dir("/usr/local/i386-orbel-sysv4/lib"))
        return;
    std::string program = state.program_name;
    size_t slash = program.rfind('/');
    if (slash == program.npos)
        return;
    program.resize(slash);
    if (!check_for_scripts_dir(program))
        check_for_scripts_dir(program + "/../lib");
}

static void read_default_script()
{
    bool isfile;
    std::string script = tetheremul_get_script(&isfile);
    if (isfile) {
        parse_script_file(script.c_str(), input_script);
        return;
    }
    constexpr char line[] = "==================================================\n";
    if (state.trace_file_tries)
        info_msg("using internal linker script:\n%s%s\n%s", line, script.c_str(), line);
    lex_redirect(script.c_str());
    yyparse(input_script);
}

// Applies options that depend on each other.
static void combine_options()
{
    if (command_line.relocateable) {
        if (command_line.relax)
            fatal("%P%F: -relax and -r may not be used together\n");
        if (command_line.shared)
            fatal("%P%F: -r and -shared may not be used together\n");
        if (link_info.strip == strip_all) {
            link_info.strip = strip_debugger;
            if (link_info.discard == discard_none)
                link_info.discard = discard_all;
        }
        link_info.type = type_relocatable;
    } else if (command_line.shared) {
        link_info.type = type_dll;
    }
    link_info.resolve_section_groups = !relocatable_link();
    link_info.export_dynamic = command_line.export_dynamic;
    // The program that uses a shared object can define the symbols missing there.
    report_method unresolved = shared_link() ? RM_IGNORE : RM_DIAGNOSE;
    link_info.unresolved_syms_in_objects = unresolved;
    link_info.unresolved_syms_in_shared_libs = unresolved;
}

static void open_map_file()
{
    if (!config.map_filename)
        return;
    if (holds_object(config.map_filename))
        fatal("%P%F: the map would overwrite the object `%s'\n", config.map_filename);
    config.map_file =
        strcmp(config.map_filename, "-") == 0 ? stdout : fopen(config.map_filename, "w");
    if (!config.map_file) {
        bfd_set_error(bfd_error_system_call);
        fatal("%P%F: cannot open map file %s: %E\n", config.map_filename);
    }
    link_info.has_map_file = true;
}

static void print_listings()
{
    if (config.map_file)
        lang_map();
    if (command_line.cref)
        output_cref(config.map_file ? config.map_file : stdout);
    if (!nocrossref_lists.empty())
        check_nocrossrefs();
    if (!config.map_file && !command_line.cref)
        return;
    FILE* written = config.map_file ? config.map_file : stdout;
    if (fflush(written) != 0 || ferror(written)) {
        bfd_set_error(bfd_error_system_call);
        einfo("%X%P: cannot write the map: %E\n");
    }
}

static bool has_exe_suffix(const std::string& name)
{
    return name.size() >= 4 && (strcasecmp(name.c_str() + name.size() - 4, ".exe") == 0 ||
                                strcasecmp(name.c_str() + name.size() - 4, ".dll") == 0);
}

static void copy_to_exe(const std::string& name)
{
    std::string copy = name + ".exe";
    FILE* from = fopen(name.c_str(), "r");
    if (!from) {
        einfo("%X%P: unable to open for source of copy `%s'\n", name.c_str());
        return;
    }
    FILE* to = fopen(copy.c_str(), "w");
    if (!to) {
        einfo("%X%P: unable to open for destination of copy `%s'\n", copy.c_str());
        fclose(from);
        return;
    }
    char block[4096];
    size_t count;
    while ((count = fread(block, 1, sizeof block, from)) > 0)
        if (fwrite(block, 1, count, to) != count)
            einfo("%P: Error writing file `%s'\n", copy.c_str());
    fclose(from);
    struct stat original;
    if (stat(name.c_str(), &original) == 0)
        fchmod(fileno(to), original.st_mode);
    if (fclose(to) != 0)
        einfo("%P: Error closing file `%s'\n", copy.c_str());
}

static void print_statistics(long start_time, const char* start_break)
{
    long run_time = get_run_time() - start_time;
    einfo("%P: total time in link: %ld.%06ld\n", run_time / 1000000, run_time % 1000000);
    einfo("%P: data size %ld\n", static_cast<char*>(sbrk(0)) - start_break);
}

static void set_library_defaults()
{
    constexpr unsigned page = 0x1000;
    link_info.callbacks = &link_callbacks;
    link_info.strip = strip_none;
    link_info.discard = discard_none;
    link_info.keep_memory = true;
    link_info.max_cache_size = bfd_size_type(-1);
    link_info.input_bfds_tail = &link_info.input_bfds;
    link_info.emit_hash = true;
    link_info.check_relocs_after_open_input = true;
    link_info.allow_undefined_version = true;
    link_info.no_warn_rwx_segments = true;
    link_info.init_function = "_init";
    link_info.fini_function = "_fini";
    link_info.maxpagesize = page;
    link_info.commonpagesize = page;
    link_info.path_separator = ':';
    // Undefined weak symbols of shared objects are dynamic: programs may define them.
    link_info.dynamic_undefined_weak = -1;
}

// Closes the output and gives it its name, or ends the program if there were errors.
static void complete_output()
{
    if (!config.make_executable && !state.force_make_executable) {
        if (state.trace_files)
            einfo("%P: link errors found, deleting executable `%s'\n", state.output_filename);
        xexit(1);
    }
    bool executable = state.output_bfd->flags & (EXEC_P | DYNAMIC);
    if (!bfd_close(std::exchange(state.output_bfd, nullptr)))
        fatal("%F%s: final close failed: %E\n", state.output_filename);
    bfd_set_error(bfd_error_system_call);
    if (!name_output(state.output_filename, executable))
        fatal("%P%F: cannot write %s: %E\n", state.output_filename);
    if (command_line.force_exe_suffix && !relocatable_link() &&
        !has_exe_suffix(state.output_filename))
        copy_to_exe(state.output_filename);
}

int main(int argc, char** argv)
{
    long start_time = get_run_time();
    auto start_break = static_cast<const char*>(sbrk(0));
    protect_standard_streams();
    state.program_name = argv[0];
    xmalloc_set_program_name(argv[0]);
    bfd_init();
    bfd_set_error_program_name(argv[0]);
    catch_library_messages();
    xatexit(remove_failed_output);
    if (!bfd_set_default_target(library_target)) {
        einfo("%X%P: can't set BFD default target to `%s': %E\n", target_alias);
        xexit(1);
    }
    bfd_section_already_linked_table_init();
    set_library_defaults();

    tetherfile_add_arch("");
    const char* emulation = get_emulation(argc, argv);
    tetheremul_choose_mode(emulation);
    state.default_target = tetheremul_choose_target();
    lang_init();
    tetheremul_before_parse();
    parse_args(argc, argv);
    tetheremul_set_symbols();
    combine_options();
    set_scripts_dir();
    if (!had_script)
        read_default_script();
    lang_final();
    if (!lang_has_input_file) {
        if (state.version_printed)
            xexit(0);
        fatal("%P%F: no input files\n");
    }
    if (state.trace_files)
        info_msg("%P: mode %s\n", emulation);
    tetheremul_after_parse();
    open_map_file();

    lang_process();
    if (config.text_read_only)
        if (asection* text = bfd_get_section_by_name(state.output_bfd, ".text"))
            text->flags |= SEC_READONLY;
    if (relocatable_link())
        state.output_bfd->flags &= ~flagword(EXEC_P);
    else
        state.output_bfd->flags |= EXEC_P;
    tetherwrite();
    print_listings();
    complete_output();
    if (config.stats)
        print_statistics(start_time, start_break);
    state.output_filename = nullptr;
    xexit(0);
}
