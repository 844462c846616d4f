// Syntax tables: what role each character plays in text.
#pragma once

#include "core/object.hpp"

extern Lisp_Object standard_syntax_table;
