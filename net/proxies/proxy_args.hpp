// The options of proxy_vortad and relay_keeper.

#pragma once

#include <ostream>

struct ProxyArgs {
    bool debug_flag = false;
    bool bg_flag = true;
    bool mux_flag = true; // only printed and passed on: the proxy always multiplexes

    void parseArgs(int argc, char** argv);
};

std::ostream& operator<<(std::ostream& out, const ProxyArgs& shown);

extern ProxyArgs args;
