// The directives of the macro engine. They push their expansion as the reader's next input.
#pragma once

void s_macro(int);
void s_mexit(int);
void s_purgem(int);
void s_rept(int);
void s_irp(int irpc); // 1: .irpc
