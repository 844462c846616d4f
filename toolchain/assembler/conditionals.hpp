// Conditional assembly: .if and related directives select the statements to skip.
#pragma once

enum comparison_with_0 { equal, not_equal, less, less_or_equal, greater_or_equal, greater };

// Handlers of directives. NEGATE inverts the condition.
void s_if(int comparison);
void s_ifdef(int negate);
void s_ifc(int negate);
void s_ifeqs(int negate);
void s_else(int);
void s_endif(int);

// Whether to skip the current statement; input_line_pointer is at its operation.
bool ignore_input();

// Reports a conditional that is still open at the end of the macro expansion at depth NEST, or at
// the end of the input if NEST is -1.
void cond_finish_check(int nest);
// Closes the conditionals of the macro expansion at depth NEST, without a message.
void cond_exit_macro(int nest);
