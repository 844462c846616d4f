#include "configuration_change.hpp"

#include "diagnostics.hpp"
#include "platform/root.hpp"
#include "settings.hpp"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <iterator>
#include <unistd.h>

static constexpr int ending_signals[] = {SIGINT, SIGHUP, SIGTERM, SIGPIPE};
static struct sigaction usual_actions[std::size(ending_signals)];
static volatile sig_atomic_t pending_signal;

static bool take_lock(file_lock& lock, const char* operation)
{
    const std::string folder = at("/var/lib/boardset");
    int status = make_folder(folder), left = std::max(RMtimeout, 1);
    while (!status && (status = lock.take(folder + "/changes.lock")) == EBUSY && left > 0) {
        notice("%s: waiting for another change of the boards -- %d seconds left", operation,
               left--);
        sleep(1);
        status = 0;
    }
    if (status == EBUSY)
        return refuse("%s: another process is changing the boards", operation);
    return !status || refuse("%s: couldn't lock the boards: %s", operation, std::strerror(status));
}

configuration_change::configuration_change(const char* operation)
    : is_alone(take_lock(lock, operation))
{
    if (!is_alone)
        return;
    // Use a handler. With SIG_IGN, the programs started here would ignore the signals too.
    struct sigaction action{};
    action.sa_handler = [](int signal) { pending_signal = signal; };
    action.sa_flags = SA_RESTART;
    for (size_t i = 0; i < std::size(ending_signals); ++i) {
        sigaction(ending_signals[i], nullptr, &usual_actions[i]);
        if (usual_actions[i].sa_handler != SIG_IGN)
            sigaction(ending_signals[i], &action, nullptr);
    }
}

configuration_change::~configuration_change()
{
    for (size_t i = 0; is_alone && i < std::size(ending_signals); ++i)
        sigaction(ending_signals[i], &usual_actions[i], nullptr);
}

void raise_pending_signal()
{
    if (pending_signal)
        raise(pending_signal);
}
