// Names of the toolchain's only target.
#pragma once

constexpr char target_alias[] = "i386-orbel-sysv4"; // shown to users
constexpr char library_target[] = "elf32-i386";     // for the object-file library
