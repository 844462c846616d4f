// For modules that provide a feature of their own.
#pragma once

#include "core/object.hpp"

Lisp_Object provide(Lisp_Object feature);
