#include "display/gui_items.hpp"

#include "display/start_up_steps.hpp"

constinit struct gui_item_symbols gui_item_symbols;

void register_symbols_gui()
{
    define_symbol_globals(gui_item_symbols);
}
