// Graphics contexts, kept for as long as they are in use. Who asks for one fills the values with
// all-ones bytes first, so that equal requests are equal in every byte.
#pragma once

#include "x11/x_headers.hpp"

struct gc_cache;

gc_cache* gc_cache_new(Display* display, Drawable drawable);
GC gc_cache_lookup(gc_cache* cache, const XGCValues& values, unsigned long mask);
void gc_cache_free(gc_cache* cache);
void gc_cache_describe(const gc_cache* cache); // on standard error, for debuggers
