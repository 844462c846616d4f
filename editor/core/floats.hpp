#pragma once

#include "core/object.hpp"

double number_to_double(Lisp_Object x);
Lisp_Object truncate(Lisp_Object x); // signals range-error if the result does not fit an integer
