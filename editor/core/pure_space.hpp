// Pure space: an area for constants of the preloaded library. A dumped program never marks or
// modifies them, so its processes share this memory.
#pragma once

#include "core/object.hpp"

#include <cstddef>

extern bool purify_flag; // purecopy copies only while this is set
extern char pure_space[];
extern const int pure_space_size;
extern const int pure_space_base_size; // before the build adjusted the size

inline bool is_pure_address(const void* address)
{
    return size_t(static_cast<const char*>(address) - pure_space) < size_t(pure_space_size);
}
inline bool is_pure_object(Lisp_Object x)
{
    return x.tag() != lisp_tag::integer && is_pure_address(x.address());
}

Lisp_Object purecopy(Lisp_Object x);
// If NO_COPY is true, the new string uses TEXT itself, which must be static.
Lisp_Object pure_string_from_bytes(const char* text, int length, Lisp_Object plist, bool no_copy);
Lisp_Object pure_symbol_name_string(const char* text, int length, bool no_copy);
Lisp_Object cons_in_pure_space(Lisp_Object car, Lisp_Object cdr);
Lisp_Object pure_list_from_array(int count, Lisp_Object* values);
Lisp_Object pure_float(double value);
Lisp_Object pure_vector_filled(int count, Lisp_Object init);

// The rows of the usage report.
enum class pure_row {
    conses,
    floats,
    symbol_names,
    compiled_functions,
    byte_code_strings,
    constants_vectors,
    interactive_strings,
    documentation_strings,
    other_function_strings,
    other_vectors,
    other_strings,
    blank,
    all_strings,
    all_vectors,
    count
};

void* take_pure_record(size_t size); // for a compiled function; null if there is no room
Lisp_Object purecopy_counted(Lisp_Object x, pure_row row);
Lisp_Object purecopy_constants(Lisp_Object vector); // of a compiled function

void early_setup_pure_space();
void define_pure_space_primitives();
extern int pure_bytes_used;
bool pure_space_overflowed();
void clear_free_pure_space();
void print_pure_space_report(bool report_impurities, bool die_if_over);
