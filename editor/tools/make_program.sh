#!/bin/sh
# make_program.sh PROGRAM UNDUMPED PRELOAD LINK-COMMAND...
# Links the undumped editor UNDUMPED, and makes it load the Lisp library and write PROGRAM. LINK-COMMAND contains
# everything but "-o UNDUMPED" and pure space. Only loading the library shows how large pure space must be: if its
# size is wrong, the editor writes puresize_adjust.h into the current folder and ends, and the next round uses
# that file. SOURCES is the editor's folder, CXX the compiler, BASE_SIZE the initial size of pure space.
set -eu
program=$1 undumped=$2 preload=$3
shift 3

for round in 1 2 3 4; do
    # Passed as an option, because a compiler cache does not notice a new file.
    adjustment=
    [ ! -e puresize_adjust.h ] || adjustment="-include puresize_adjust.h"
    "$CXX" -std=gnu++20 -fno-pie -I"$SOURCES" -DPURE_SPACE_BASE_SIZE="$BASE_SIZE" -I. $adjustment \
        -c "$SOURCES/core/pure_size.cpp" -o pure_size.o
    "$@" pure_size.o -o "$undumped"
    if "$undumped" -batch -l "$preload" "$program" >dump.log 2>&1; then
        exit 0
    fi
    grep -q "^Pure size adjusted\|^Tessel: Pure size adjusted" dump.log || break
done
cat dump.log >&2
exit 1
