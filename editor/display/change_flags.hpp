// What has changed since it was last drawn. Code that changes something visible only marks the kind
// of change, on the frame or device concerned or everywhere (mark_changed_everywhere); redisplay
// looks at the marks and clears them.
#pragma once

#include "core/services.hpp"

struct device;
struct frame;

// The kinds are declared with the services, since the lower layers mark some of them. Each is a bit
// in the change words of frames and devices, and in these.
struct redisplay_change_flags {
    uint32_t dirty;             // somewhere
    uint32_t marked_everywhere; // every frame and device has the bit
};
extern redisplay_change_flags redisplay_changes;

template <class... Kind> constexpr uint32_t change_bits(Kind... kind)
{
    return (... | (1U << int(kind)));
}

void mark_frame_changed(frame* f, change_kind kind);
void mark_device_changed(device* d, change_kind kind); // the device, and each of its frames
void clear_marked_everywhere();                        // after frames or devices have come or gone
