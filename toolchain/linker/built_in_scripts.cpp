// The scripts differ only in a few lines, so one function writes them all.
#include "built_in_scripts.hpp"

#include <initializer_list>

namespace {

constexpr char code_fill[] = " =0x9090";

struct script_text {
    std::string text;
    const char* address; // written after the name of each section

    void line(const std::string& words) { text += "  " + words + "\n"; }

    void section(const std::string& name, const std::string& inputs, const char* fill = "")
    {
        line(name + address + " : { " + inputs + " }" + fill);
    }

    // Adds output sections that contain the input sections of the same name.
    void own(std::initializer_list<const char*> names)
    {
        for (std::string name : names)
            section(name, "*(" + name + ")");
    }

    // Adds the relocation sections for the section NAME.
    void relocations(const std::string& name, const std::string& linkonce)
    {
        for (const char* kind : {".rel", ".rela"})
            section(kind + name,
                    "*(" + (kind + name) + ") *(" + kind + ".norvik.linkonce." + linkonce + "*)");
    }

    // Adds a table of functions to call, and the symbols around it.
    void function_table(const std::string& name)
    {
        line("PROVIDE (__" + name + "_start = .);");
        section("." + name, "*(." + name + ".*) *(." + name + ")");
        line("PROVIDE (__" + name + "_end = .);");
    }
};

void write_header(script_text& script, bool relocatable)
{
    script.text = "OUTPUT_FORMAT(\"elf32-i386\", \"elf32-i386\", \"elf32-i386\")\n"
                  "OUTPUT_ARCH(i386)\n"
                  "ENTRY(_start)\n";
    if (!relocatable)
        script.text += "SEARCH_DIR(/lib);\n"
                       "SEARCH_DIR(/usr/lib);\n"
                       "SEARCH_DIR(/usr/ccs/lib);\n"
                       "SEARCH_DIR(/usr/local/lib);\n"
                       "SEARCH_DIR(/usr/local/i386-orbel-sysv4/lib);\n";
    else
        script.text += "/* Some linkers mishandle objects whose sections start at other addresses"
                       " than 0. */\n";
    script.text += "SECTIONS\n{\n";
}

void write_text_segment(script_text& script, script_kind kind, bool relocatable)
{
    if (!relocatable)
        script.line(kind == shared_script ? ". = SIZEOF_HEADERS;"
                                          : ". = 0x08048000 + SIZEOF_HEADERS;");
    if (kind != shared_script)
        script.own({".interp"});
    script.own({".hash", ".dynsym", ".dynstr", ".norvik.version", ".norvik.version_d",
                ".norvik.version_r"});
    script.relocations(".text", "t");
    script.relocations(".data", "d");
    script.relocations(".rodata", "r");
    script.own({".rel.got", ".rela.got", ".rel.ctors", ".rela.ctors", ".rel.dtors", ".rela.dtors",
                ".rel.init", ".rela.init", ".rel.fini", ".rela.fini", ".rel.bss", ".rela.bss",
                ".rel.plt", ".rela.plt"});
    if (!relocatable) {
        // Static programs apply these relocations to themselves at startup.
        script.line("PROVIDE (__rel_iplt_start = .);");
        script.own({".rel.iplt"});
        script.line("PROVIDE (__rel_iplt_end = .);");
    }
    script.section(".init", "*(.init)", code_fill);
    script.own({".plt"});
    script.section(".text", "*(.text) *(.norvik.warning) *(.norvik.linkonce.t*)", code_fill);
    if (!relocatable) {
        script.line("_etext = .;");
        script.line("PROVIDE (etext = .);");
    }
    script.section(".fini", "*(.fini)", code_fill);
    script.section(".rodata", "*(.rodata) *(.norvik.linkonce.r*)");
    script.own({".rodata1"});
}

void write_data_segment(script_text& script, script_kind kind, bool relocatable)
{
    bool constructors = kind != relocatable_script;
    if (!relocatable)
        script.line(kind == unpaged_script ? ". = .;" : ". = ALIGN(0x1000) + (. & (0x1000 - 1));");
    script.section(".data", std::string("*(.data) *(.norvik.linkonce.d*)") +
                                (constructors ? " CONSTRUCTORS" : ""));
    script.own({".data1"});
    if (!relocatable) {
        // Thread-local data, and the functions that the C library calls at start and exit.
        script.section(".tdata", "*(.tdata) *(.tdata.*)");
        script.section(".tbss", "*(.tbss) *(.tbss.*)");
        script.line(". = ALIGN(4);");
        script.function_table("preinit_array");
        script.function_table("init_array");
        script.function_table("fini_array");
    }
    script.own({".ctors", ".dtors"});
    script.section(".got", "*(.got.plt) *(.got)");
    script.own({".dynamic", ".sdata"});
    if (!relocatable) {
        script.line("_edata = .;");
        script.line("PROVIDE (edata = .);");
        script.line("__bss_start = .;");
    }
    script.section(".sbss", "*(.sbss) *(.scommon)");
    script.section(".bss", "*(.dynbss) *(.bss) *(COMMON)");
    if (!relocatable) {
        script.line("_end = .;");
        script.line("PROVIDE (end = .);");
    }
}

} // namespace

std::string elf_i386_script(script_kind kind)
{
    bool relocatable = kind == relocatable_script || kind == relocatable_constructors_script;
    script_text script{"", relocatable ? " 0" : ""};
    write_header(script, relocatable);
    write_text_segment(script, kind, relocatable);
    write_data_segment(script, kind, relocatable);
    script.line("/* Debugging information takes no memory. */");
    script.address = " 0";
    script.own({".stab",
                ".stabstr",
                ".stab.excl",
                ".stab.exclstr",
                ".stab.index",
                ".stab.indexstr",
                ".comment",
                ".debug",
                ".line",
                ".debug_srcinfo",
                ".debug_sfnames",
                ".debug_aranges",
                ".debug_pubnames",
                ".debug_info",
                ".debug_abbrev",
                ".debug_line",
                ".debug_frame",
                ".debug_str",
                ".debug_loc",
                ".debug_macinfo",
                ".debug_weaknames",
                ".debug_funcnames",
                ".debug_typenames",
                ".debug_varnames"});
    return script.text + "}\n";
}
