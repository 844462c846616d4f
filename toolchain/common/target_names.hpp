// What the toolchain's one target is called.
#pragma once

constexpr char target_alias[] = "i386-orbel-sysv4"; // by us
constexpr char library_target[] = "elf32-i386";     // by the object-file library
