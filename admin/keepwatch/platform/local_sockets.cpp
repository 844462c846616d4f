#include "local_sockets.hpp"

#include <algorithm>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <linux/sock_diag.h>
#include <linux/unix_diag.h>
#include <sys/socket.h>
#include <unistd.h>

static std::string name_in(const nlmsghdr& message)
{
    const auto* socket = static_cast<const unix_diag_msg*>(NLMSG_DATA(&message));
    unsigned left = message.nlmsg_len - NLMSG_LENGTH(sizeof *socket);
    std::string name;
    for (auto* part = reinterpret_cast<const rtattr*>(socket + 1); RTA_OK(part, left);
         part = RTA_NEXT(part, left))
        if (part->rta_type == UNIX_DIAG_NAME)
            name.assign(static_cast<const char*>(RTA_DATA(part)), RTA_PAYLOAD(part));
    if (!name.empty() && name[0]) // a path, which ends with a NUL
        name.pop_back();
    std::replace(name.begin(), name.end(), '\0', '@');
    return name;
}

static bool read_answers(int kernel, std::unordered_map<std::uint64_t, std::string>& names)
{
    alignas(nlmsghdr) char answers[32768];
    for (;;) {
        const ssize_t got = recv(kernel, answers, sizeof answers, 0);
        if (got <= 0)
            return false;
        unsigned left = got;
        for (auto* one = reinterpret_cast<const nlmsghdr*>(answers); NLMSG_OK(one, left);
             one = NLMSG_NEXT(one, left)) {
            if (one->nlmsg_type != SOCK_DIAG_BY_FAMILY)
                return one->nlmsg_type == NLMSG_DONE;
            names[static_cast<const unix_diag_msg*>(NLMSG_DATA(one))->udiag_ino] = name_in(*one);
        }
    }
}

bool ask_for_local_sockets(std::unordered_map<std::uint64_t, std::string>& names)
{
    struct {
        nlmsghdr header;
        unix_diag_req wanted;
    } question{};
    question.header.nlmsg_len = sizeof question;
    question.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    question.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
    question.wanted.sdiag_family = AF_UNIX;
    question.wanted.udiag_states = ~0u;
    question.wanted.udiag_show = UDIAG_SHOW_NAME;

    const int kernel = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    const bool is_answered =
        send(kernel, &question, sizeof question, 0) > 0 && read_answers(kernel, names);
    close(kernel);
    return is_answered;
}
