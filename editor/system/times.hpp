// Times as Lisp data: the seconds since 1970 in two halves of 16 bits.
#pragma once

#include "core/object.hpp"

#include <cstdint>

uint32_t time_halves(Lisp_Object time);         // TIME is (HIGH . LOW) or (HIGH LOW)
Lisp_Object time_to_lisp_pair(int64_t seconds); // (HIGH . LOW)
Lisp_Object time_to_lisp_list(int64_t seconds); // (HIGH LOW)
