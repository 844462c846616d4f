// Lets native modules provide features.
#pragma once

#include "core/object.hpp"

Lisp_Object provide(Lisp_Object feature);
