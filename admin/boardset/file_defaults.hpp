// Sets variables that files of version 0 lack, but version 1 has.

#pragma once

void GiveV0Defaults(int index);
