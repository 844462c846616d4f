#include "display/change_flags.hpp"

#include "display/frame.hpp"

constinit redisplay_change_flags redisplay_changes{};

void mark_changed_everywhere(change_kind kind)
{
    uint32_t bit = change_bits(kind);
    if (!(redisplay_changes.marked_everywhere & bit)) {
        for_each_device([&](device* d) { d->changes |= bit; });
        for_every_frame([&](frame* f) {
            f->changes |= bit;
            ++f->change_tick;
        });
        redisplay_changes.marked_everywhere |= bit;
    }
    redisplay_changes.dirty |= bit;
}

void mark_frame_changed(frame* f, change_kind kind)
{
    uint32_t bit = change_bits(kind);
    f->changes |= bit;
    ++f->change_tick;
    device_of(f)->changes |= bit;
    redisplay_changes.dirty |= bit;
}

void mark_device_changed(device* d, change_kind kind)
{
    for (Lisp_Object f = d->frame_list; is_cons(f); f = cdr_of(f))
        mark_frame_changed(as<frame>(car_of(f)), kind);
    d->changes |= change_bits(kind);
    redisplay_changes.dirty |= change_bits(kind);
}

void clear_marked_everywhere()
{
    redisplay_changes.marked_everywhere = 0;
}

void mark_clip_changed_everywhere(Lisp_Object, Lisp_Object*, Lisp_Object, int)
{
    mark_changed_everywhere(change_kind::clip);
}
