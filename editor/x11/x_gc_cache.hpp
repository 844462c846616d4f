// A cache of graphics contexts. It compares all bytes of XGCValues, so start with blank_gc_values().
#pragma once

#include "x11/x_headers.hpp"

#include <cstring>

struct gc_cache;

inline XGCValues blank_gc_values()
{
    XGCValues values;
    std::memset(&values, 0xff, sizeof values);
    values.graphics_exposures = False;
    return values;
}

gc_cache* gc_cache_new(Display* display, Drawable drawable);
GC gc_cache_lookup(gc_cache* cache, const XGCValues& values, unsigned long mask);
void gc_cache_free(gc_cache* cache);
void gc_cache_describe(const gc_cache* cache); // on standard error; call it from a debugger
