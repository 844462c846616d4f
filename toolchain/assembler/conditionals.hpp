// Conditional assembly: .if and its kin decide which statements are skipped.
#pragma once

enum comparison_with_0 { equal, not_equal, less, less_or_equal, greater_or_equal, greater };

// Directives. NEGATE turns the condition around.
void s_if(int comparison);
void s_ifdef(int negate);
void s_ifc(int negate);
void s_ifeqs(int negate);
void s_else(int);
void s_endif(int);

// Whether the statement whose operation the reader stands at has to be skipped.
bool ignore_input();

// Tell about conditionals still open that were opened in an expansion this deep or deeper;
// -1 at the end of all input.
void cond_finish_check(int nest);
void cond_exit_macro(int nest); // forget them
