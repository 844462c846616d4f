// Columns of positions.
#pragma once

void invalidate_column_cache();
