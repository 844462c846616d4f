// A configured board's parameters are recorded at a second key too, the backup key, so that a
// board that moves to another place in the machine is found again.

#pragma once

int active_backup_key(); // -1 when none is

// The new key, or -1.
int CreateNewBackupKey(int realkey);

// From now on every value that is put goes to this key as well.
void StartBackupKey(int key);
void EndBackupKey();

// Gives the key that a board has now what its backup key recorded.
int CopyAllParams(int newkey, int backupkey);

// Makes a board's key and its backup key tell of each other. The database has to be open for
// writing.
int link_keys(int key, int backupkey);
