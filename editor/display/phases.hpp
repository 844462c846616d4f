// The start-up steps of display/.
#pragma once

void register_symbols_vertical_motion();
