// A cache of graphics contexts. It compares XGCValues byte by byte, so callers must fill them with
// 0xff bytes before they set any field.
#pragma once

#include "x11/x_headers.hpp"

struct gc_cache;

gc_cache* gc_cache_new(Display* display, Drawable drawable);
GC gc_cache_lookup(gc_cache* cache, const XGCValues& values, unsigned long mask);
void gc_cache_free(gc_cache* cache);
void gc_cache_describe(const gc_cache* cache); // on standard error; call it from a debugger
