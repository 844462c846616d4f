// What the assembler, the preprocessor and the linker say about their licence with --version.
#pragma once

constexpr char legal_notice[] =
    "Copyright 2026 the Norvik developers\n"
    "This program has no licence: ask its developers before you copy or change it.\n"
    "It has no warranty.\n";
