#!/bin/sh
# make_program.sh PROGRAM UNDUMPED PRELOAD LINK-COMMAND...
# Links the editor UNDUMPED. Then UNDUMPED loads the Lisp library with the file PRELOAD, and writes PROGRAM.
# LINK-COMMAND lacks only "-o UNDUMPED" and pure space, the fixed memory for the library's constants.
#
# BASE_SIZE estimates how many bytes pure space needs. If the library needs another size, UNDUMPED writes the
# difference to puresize_adjust.h in the current folder and fails. The next round uses this file.
set -eu
program=$1 undumped=$2 preload=$3
shift 3

for round in 1 2 3 4; do
    # pure_size.cpp includes puresize_adjust.h if it exists. The option is for compiler caches: without it, they
    # would not notice the new file, and would reuse the old object.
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
