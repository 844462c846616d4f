// Symbols that Lisp uses to describe the items of menus, dialogs and toolbars.
#pragma once

#include "core/define.hpp"

extern constinit struct gui_item_symbols {
    symbol_global active{":active"}, suffix{":suffix"}, keys{":keys"}, style{":style"},
        selected{":selected"}, filter{":filter"}, config{":config"}, included{":included"};
    symbol_global toggle{"toggle"}, radio{"radio"}; // values of :style
} gui_item_symbols;
