// Files of version 0 leave out what version 1 has to tell.

#pragma once

void GiveV0Defaults(int index);
