// Marks for what has changed since the last redisplay. Code that changes something visible marks
// the kind of change on a frame, on a device, or everywhere (mark_changed_everywhere). Redisplay
// reads the marks and clears them.
#pragma once

#include "core/services.hpp"

struct device;
struct frame;

// Each member is a set of bits, one for each change_kind. So is the member `changes' of frames and
// devices.
struct redisplay_change_flags {
    uint32_t dirty;             // set on at least one frame or device
    uint32_t marked_everywhere; // set on every frame and device
};
extern redisplay_change_flags redisplay_changes;

template <class... Kind> constexpr uint32_t change_bits(Kind... kind)
{
    return (... | (1U << int(kind)));
}

void mark_frame_changed(frame* f, change_kind kind);
void mark_device_changed(device* d, change_kind kind); // on the device and each of its frames
// Call this after adding or removing a frame or device. Otherwise mark_changed_everywhere() may skip a new one.
void clear_marked_everywhere();
