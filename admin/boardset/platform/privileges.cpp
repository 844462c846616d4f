#include "privileges.hpp"

#include <cerrno>
#include <linux/capability.h>
#include <sys/syscall.h>
#include <system_error>
#include <unistd.h>

// If a user lacks several of them, the error message names only the first.
const privilege privileges[5] = {
    {"owner", CAP_FOWNER},       {"dacread", CAP_DAC_READ_SEARCH}, {"dacwrite", CAP_DAC_OVERRIDE},
    {"loadmod", CAP_SYS_MODULE}, {"setflevel", CAP_MAC_ADMIN},
};

bool holds(const privilege& wanted, privilege_set set)
{
    if (geteuid() == 0)
        return true;
    __user_cap_header_struct header = {_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct data[_LINUX_CAPABILITY_U32S_3] = {};
    if (syscall(SYS_capget, &header, data))
        throw std::system_error(errno, std::generic_category());
    const auto& word = data[wanted.capability / 32];
    return (set == privilege_set::max ? word.permitted : word.effective) >>
               (wanted.capability % 32) &
           1;
}
