#!/bin/sh
# make_program.sh PROGRAM UNDUMPED PRELOAD LINK-COMMAND...
# Links the editor as UNDUMPED. Then UNDUMPED loads the Lisp library with the file PRELOAD, and writes PROGRAM.
# This script adds pure_size.o and "-o UNDUMPED" to LINK-COMMAND.
#
# pure_size.o contains pure space, the fixed memory for the library's constants. BASE_SIZE is an estimate of its size
# in bytes. If the library needs another size, UNDUMPED writes the difference to puresize_adjust.h in the current
# folder and fails. Then this script links UNDUMPED again, with the corrected size.
set -eu
program=$1 undumped=$2 preload=$3
shift 3

for round in 1 2 3 4; do
    # pure_size.cpp itself includes puresize_adjust.h if it exists. But a compiler cache would not notice that the
    # file is new, and would reuse the old object. Therefore the command line names the file too.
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
