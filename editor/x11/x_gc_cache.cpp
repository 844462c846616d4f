// The cache of graphics contexts (x_gc_cache.hpp). When it is full, a new context replaces the
// least recently used one.

#include "x11/x_gc_cache.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/start_up.hpp"

#include <bit>
#include <cstddef>
#include <cstring>

constexpr int GC_CACHE_LIMIT = 100;
constexpr int bucket_count = 128;

namespace {
struct gc_cache_key {
    XGCValues values;
    unsigned long mask;
};
static_assert(sizeof(gc_cache_key) % sizeof(uint64_t) == 0);

struct gc_cache_entry {
    gc_cache_key key;
    GC gc;
    uint32_t hash;
    gc_cache_entry *previous, *next; // from the least to the most recently used
    gc_cache_entry* same_bucket;
};
} // namespace

struct gc_cache {
    Display* display;
    Drawable drawable;
    int size, created, deleted;
    gc_cache_entry *head, *tail;
    gc_cache_entry* buckets[bucket_count];
};

// ---- Keys

static uint32_t gc_cache_hash(const gc_cache_key& key)
{
    uint64_t words[sizeof key / sizeof(uint64_t)], hash = 0;
    std::memcpy(words, &key, sizeof key);
    for (uint64_t word : words)
        hash = std::rotl(hash, 7) ^ word;
    hash ^= hash >> 32;
    hash ^= hash >> 16;
    return uint32_t(hash ^ hash >> 8);
}

static bool gc_cache_keys_equal(const gc_cache_key& a, const gc_cache_key& b)
{
    return std::memcmp(&a, &b, sizeof a) == 0;
}

static gc_cache_entry*& bucket(gc_cache* cache, uint32_t hash)
{
    return cache->buckets[hash % bucket_count];
}

// ---- The list, in the order of use

static void unlink_entry(gc_cache* cache, gc_cache_entry* entry)
{
    (entry->previous ? entry->previous->next : cache->head) = entry->next;
    (entry->next ? entry->next->previous : cache->tail) = entry->previous;
}

static void append_entry(gc_cache* cache, gc_cache_entry* entry)
{
    entry->previous = cache->tail;
    entry->next = nullptr;
    (cache->tail ? cache->tail->next : cache->head) = entry;
    cache->tail = entry;
}

// ---- Contexts

gc_cache* gc_cache_new(Display* display, Drawable drawable)
{
    auto* cache = static_cast<gc_cache*>(checked_malloc_zeroed(sizeof(gc_cache)));
    cache->display = display;
    cache->drawable = drawable;
    return cache;
}

static gc_cache_entry* entry_to_fill(gc_cache* cache)
{
    if (cache->size < GC_CACHE_LIMIT) {
        auto* entry = static_cast<gc_cache_entry*>(checked_malloc(sizeof(gc_cache_entry)));
        ++cache->size;
        return entry;
    }
    gc_cache_entry* oldest = cache->head;
    unlink_entry(cache, oldest);
    gc_cache_entry** place = &bucket(cache, oldest->hash);
    while (*place != oldest)
        place = &(*place)->same_bucket;
    *place = oldest->same_bucket;
    XFreeGC(cache->display, oldest->gc);
    ++cache->deleted;
    return oldest;
}

GC gc_cache_lookup(gc_cache* cache, const XGCValues& values, unsigned long mask)
{
    gc_cache_key key;
    std::memcpy(&key.values, &values, sizeof values);
    key.mask = mask;
    if (cache->tail && gc_cache_keys_equal(cache->tail->key, key))
        return cache->tail->gc;

    uint32_t hash = gc_cache_hash(key);
    for (gc_cache_entry* entry = bucket(cache, hash); entry; entry = entry->same_bucket)
        if (entry->hash == hash && gc_cache_keys_equal(entry->key, key)) {
            unlink_entry(cache, entry);
            append_entry(cache, entry);
            return entry->gc;
        }

    gc_cache_entry* entry = entry_to_fill(cache);
    std::memcpy(&entry->key, &key, sizeof key);
    entry->hash = hash;
    entry->gc = XCreateGC(cache->display, cache->drawable, mask, &entry->key.values);
    entry->same_bucket = bucket(cache, hash);
    bucket(cache, hash) = entry;
    append_entry(cache, entry);
    ++cache->created;
    return entry->gc;
}

void gc_cache_free(gc_cache* cache)
{
    for (gc_cache_entry* entry = cache->head; entry;) {
        gc_cache_entry* next = entry->next;
        XFreeGC(cache->display, entry->gc);
        checked_free(entry);
        entry = next;
    }
    checked_free(cache);
}

// ---- For debuggers

static void describe_values(const XGCValues& values)
{
    struct field {
        const char* label;
        size_t offset, size;
    };
#define FIELD(label, name) {label, offsetof(XGCValues, name), sizeof(XGCValues::name)}
    constexpr field fields[] = {
        FIELD("function:", function),        FIELD("plane_mask:", plane_mask),
        FIELD("foreground:", foreground),    FIELD("background:", background),
        FIELD("line_width:", line_width),    FIELD("line_style:", line_style),
        FIELD("cap_style:", cap_style),      FIELD("join_style:", join_style),
        FIELD("fill_style:", fill_style),    FIELD("fill_rule:", fill_rule),
        FIELD("arc_mode:", arc_mode),        FIELD("tile:", tile),
        FIELD("stipple:", stipple),          FIELD("tsx_origin:", ts_x_origin),
        FIELD("tsy_origin:", ts_y_origin),   FIELD("font:", font),
        FIELD("subwindow:", subwindow_mode), FIELD("gexposures:", graphics_exposures),
        FIELD("clip_x:", clip_x_origin),     FIELD("clip_y:", clip_y_origin),
        FIELD("clip_mask:", clip_mask),      FIELD("dash_off:", dash_offset),
    };
#undef FIELD
    for (const field& f : fields) {
        uint64_t value = 0, unset = ~uint64_t(0) >> (64 - 8 * f.size);
        std::memcpy(&value, reinterpret_cast<const char*>(&values) + f.offset, f.size);
        if (value != unset)
            print_to_stderr("\t%-12s%8lx\n", f.label, value);
    }
}

void gc_cache_describe(const gc_cache* cache)
{
    print_to_stderr("\nsize:    %d\ncreated: %d\ndeleted: %d", cache->size, cache->created,
                    cache->deleted);
    int count = 0;
    const gc_cache_entry* last = nullptr;
    for (const gc_cache_entry* entry = cache->head; entry; entry = entry->next, ++count) {
        if (last == cache->tail && last)
            print_to_stderr("\nERROR!  tail is here!\n\n");
        print_to_stderr("\n%d:\t%p  GC: %p  hash: 0x%08x\n", count, static_cast<const void*>(entry),
                        static_cast<void*>(entry->gc), entry->hash);
        int other = 0;
        for (const gc_cache_entry* e = cache->head; e; e = e->next, ++other)
            if (e != entry && e->hash == entry->hash)
                print_to_stderr("\tHASH COLLISION with cell %d\n", other);
        print_to_stderr("\tmask:       %8lx\n", entry->key.mask);
        describe_values(entry->key.values);
        last = entry;
    }
    if (last != cache->tail)
        print_to_stderr("\nERROR!  tail is not at the end\n\n");
    if (count != cache->size)
        print_to_stderr("\nERROR!  count should be %d\n\n", cache->size);
}
