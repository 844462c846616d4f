#include "proxy_args.hpp"

#include <unistd.h>

ProxyArgs args;

void ProxyArgs::parseArgs(int argc, char** argv)
{
    int letter;
    while ((letter = getopt(argc, argv, "bdfmn")) != -1) {
        switch (letter) {
        case 'b':
        case 'f':
            bg_flag = letter == 'b';
            break;
        case 'd':
            debug_flag = true;
            break;
        case 'm':
        case 'n':
            mux_flag = letter == 'm';
            break;
        }
    }
}

std::ostream& operator<<(std::ostream& out, const ProxyArgs& shown)
{
    return out << "ProxyArgs are:\n"
               << "\tdebugging is " << shown.debug_flag << "\n"
               << "\tbackground mode is " << shown.bg_flag << "\n"
               << "\tmultiplexed mode is " << shown.mux_flag << "\n";
}
