// Files of version 0 lack some variables of version 1. This sets them.

#pragma once

void GiveV0Defaults(int index);
