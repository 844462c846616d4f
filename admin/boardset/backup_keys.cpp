#include "backup_keys.hpp"

#include "diagnostics.hpp"
#include "resource_manager.hpp"
#include "values.hpp"

#include <algorithm>
#include <cstring>

static int g_backupkey = -1;

int active_backup_key()
{
    return g_backupkey;
}

int CreateNewBackupKey(int realkey)
{
    static const char* const self = "CreateNewBackupKey";
    resmgr_session session(self, for_both);
    int key;
    if (!session || ResmgrNextKey(key))
        return failed("CreateNewBackupKey: ResmgrNextKey failed");
    const std::string identity = value_at(self, realkey, "BRDID");
    if (is_set(identity) && put_text(key, "BRDID", identity))
        return failed("CreateNewBackupKey: resput for BRDID failed");
    if (put_text(key, "REALKEY", std::to_string(realkey)))
        return failed("CreateNewBackupKey: resput for REALKEY failed");
    if (put_text(realkey, "BACKUPKEY", std::to_string(key)))
        return failed("CreateNewBackupKey: resput for BACKUPKEY failed");
    return session.close() ? -1 : key;
}

void StartBackupKey(int key)
{
    if (g_backupkey >= 0)
        notice("StartBackupKey: already doing backups to key %d!", g_backupkey);
    g_backupkey = key;
}

void EndBackupKey()
{
    if (g_backupkey < 0)
        return;
    const int key = g_backupkey;
    g_backupkey = -1;
    if (put_text(key, "MODNAME", "boardset"))
        notice("EndBackupKey: resput failed");
}

static bool belongs_to_place(const std::string& name)
{
    static const word_list names = {"REALKEY", "BRDID",      "IPL",    "ITYPE",
                                    "IRQ",     "MEMADDR",    "IOADDR", "DMAC",
                                    "BINDCPU", "BRDBUSTYPE", "MODNAME"};
    return std::find(names.begin(), names.end(), name) != names.end();
}

int CopyAllParams(int newkey, int backupkey)
{
    resmgr_session session("CopyAllParams", for_both);
    if (!session)
        return -1;
    std::string name, driver;
    for (int i = 0; !RMnextparam(backupkey, i, name); ++i) {
        if (belongs_to_place(name) || name == "BACKUPMODNAME")
            continue;
        if (const int status = RMcopyparam(backupkey, newkey, name))
            return failed("CopyAllParams: RMputvals key=%d param='%s' failed with %d(%s)", newkey,
                          name.c_str(), status, std::strerror(status));
    }
    if (const int status = RMgetvals(backupkey, "BACKUPMODNAME,s", 0, driver))
        return failed("CopyAllParams: RMgetvals failed with %d", status);
    if (const int status = put_without_backup(newkey, "MODNAME", driver))
        return failed("CopyAllParams: RMputvals key=%d param='MODNAME' failed with %d(%s)", newkey,
                      status, std::strerror(status));
    return link_keys(newkey, backupkey) ? -1 : session.close();
}

int link_keys(int key, int backupkey)
{
    if (put_without_backup(key, "BACKUPKEY,s", std::to_string(backupkey)) ||
        put_without_backup(backupkey, "REALKEY,s", std::to_string(key)))
        return failed("couldn't link resmgr keys %d and %d", key, backupkey);
    return 0;
}
