#include "../subsegs.hpp"
#include "../write.hpp"
#include "tc-i386.hpp"
void md_begin()
{
    for (segT s : {text_section, data_section, bss_section})
        record_alignment(s, 2);
}
void md_assemble(char* line)
{
    line[strcspn(line, " ")] = 0;
    koda_bad("no such 386 instruction: `%s'", line);
}
void i386_print_statistics(FILE*) {}
