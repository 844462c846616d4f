// The memory module that the ODI drivers share: 0 when it is as they need it, 1 when it was
// changed, -1 for failures.

#pragma once

int EnsureODIMEMstatic();
int EnsureLSLnodepend();

// Its buffers grow with the memory of the machine and the number of boards: those that are recorded,
// and new ones that are about to be.
int DoODIMEMTune(int new_boards);

// 64 buffers for each board up to a limit that the memory, in bytes, sets.
int odi_buffers(long long memory, int boards);
