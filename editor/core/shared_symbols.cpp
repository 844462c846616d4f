#include "core/shared_symbols.hpp"

#include "core/start_up.hpp"

constinit shared_symbols shared;

void register_symbols_general()
{
    define_symbol_globals(shared);
}
