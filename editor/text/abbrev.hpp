#pragma once

#include "core/object.hpp"

Lisp_Object expand_typed_abbrev();
