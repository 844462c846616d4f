#!/bin/sh
# make_program.sh PROGRAM UNDUMPED PRELOAD LINK-COMMAND...
# Links the undumped editor UNDUMPED with a pure space of the right size and lets it load the Lisp
# library and write PROGRAM. LINK-COMMAND lacks only "-o UNDUMPED" and pure space. How much the library
# takes is known after loading it: the editor then leaves puresize_adjust.h and ends, and the next round
# fits. Runs in the folder where that file may stay. SOURCES is the editor's folder, CXX the compiler,
# BASE_SIZE the size of pure space before it is fitted.
set -eu
program=$1 undumped=$2 preload=$3
shift 3

for round in 1 2 3 4; do
    # Named here, because a compiler cache does not notice that there is such a file now.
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
