// Statistics of the memory of buffer text, for Lisp.

#include "core/allocate.hpp"
#include "core/define.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/text_memory.hpp"

constexpr struct {
    const char* name;
    long mapping_counters::* counter;
} reported_counters[] = {
    {"mmap-times-mapped", &mapping_counters::times_mapped},
    {"mmap-pages-mapped", &mapping_counters::pages_mapped},
    {"mmap-times-unmapped", &mapping_counters::times_unmapped},
    {"mmap-times-remapped", &mapping_counters::times_remapped},
    {"mmap-didnt-copy", &mapping_counters::didnt_copy},
    {"mmap-pages-copied", &mapping_counters::pages_copied},
    {"mmap-average-bumpval", &mapping_counters::average_bumpval},
    {"mmap-wastage", &mapping_counters::wastage},
    {"mmap-live-pages", &mapping_counters::live_pages},
    {"mmap-had-to-look-up-address", &mapping_counters::had_to_look_up_address},
    {"mmap-hash-table-worked", &mapping_counters::hash_table_worked},
    {"mmap-addrlist-size", &mapping_counters::addrlist_size},
};

// (mmap-allocator-status)
// Return an association list of statistics about the memory of buffer text.
static Lisp_Object mmap_allocator_status()
{
    Lisp_Object result = nil;
    for (size_t i = std::size(reported_counters); i-- > 0;) {
        const auto& row = reported_counters[i];
        result = cons(cons(intern_zstring(row.name), box_int(text_mapping_counters.*row.counter)),
                      result);
    }
    return result;
}

constinit primitive text_memory_primitives[] = {
    {"mmap-allocator-status", mmap_allocator_status},
};

constinit forwarded_variable text_memory_variables[] = {
    // The number of extra bytes in each mapping for buffer text, so that it can grow in place.
    {"mmap-hysteresis", mmap_hysteresis},
};

void register_symbols_ralloc()
{
    define_primitives(text_memory_primitives);
}
void register_variables_ralloc()
{
    define_forwarded_variables(text_memory_variables);
}
