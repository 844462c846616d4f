// tquill: the editor without its Lisp library, for tests and for compiling the library. It is never dumped.

#include "start_up_tables.hpp"

constexpr start_up_table table{first_steps, undumped_steps, dumped_steps, last_steps};

int main(int argc, char** argv)
{
    run_editor(table, argc, argv);
}
