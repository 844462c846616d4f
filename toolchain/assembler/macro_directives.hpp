// Directives for macros and repetitions. The expansion becomes the next input.
#pragma once

void s_macro(int);
void s_mexit(int);
void s_purgem(int);
void s_rept(int);
void s_irp(int irpc); // 1: .irpc
