// Pixels that are put together here and sent to the server in one piece, through shared memory
// where that is possible.
#pragma once

#include "pixora.hpp"

#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>

// Memory that this program and the server can reach. Pictures lie there one behind the other, so that
// the server can read one while the next is made.
class shared_segment {
    Display* display;
    XShmSegmentInfo info = {};
    size_t size = 0; // 0: it could not be had
    size_t used = 0; // by pictures that the server may still have to read

public:
    shared_segment(Display* display, size_t size);
    ~shared_segment();
    shared_segment(const shared_segment&) = delete;
    shared_segment& operator=(const shared_segment&) = delete;

    bool holds(size_t wanted) const { return wanted <= size; }
    void send(XImage* image, Drawable target, GC gc);
};

// The pixels are put together in ordinary memory: writing them one by one to what the server has just
// read is slow.
class canvas {
    Display* display;
    XImage* image = nullptr;
    std::shared_ptr<shared_segment> segment; // none: they go through the connection

public:
    canvas(PixoraData* data, int width, int height, int depth, bool shared);
    ~canvas();
    canvas(const canvas&) = delete;
    canvas& operator=(const canvas&) = delete;

    explicit operator bool() const { return image; }
    void send(Drawable target);

    // Writes pixels of a row one behind the other, in the server's order of bytes and bits.
    template <class PixelAt> void fill_row(int y, PixelAt pixel_at) const
    {
        char* row = image->data + y * image->bytes_per_line;
        bool host_order =
            image->byte_order == (__BYTE_ORDER == __LITTLE_ENDIAN ? LSBFirst : MSBFirst);
        if (image->bits_per_pixel == 32 && host_order)
            store_row(reinterpret_cast<uint32_t*>(row), pixel_at);
        else if (image->bits_per_pixel == 16 && host_order)
            store_row(reinterpret_cast<uint16_t*>(row), pixel_at);
        else if (image->bits_per_pixel == 8)
            store_row(reinterpret_cast<uint8_t*>(row), pixel_at);
        else
            for (int x = 0; x < image->width; ++x)
                XPutPixel(image, x, y, pixel_at(x));
    }

private:
    template <class Word, class PixelAt> void store_row(Word* row, PixelAt pixel_at) const
    {
        for (int x = 0, width = image->width; x < width; ++x)
            row[x] = Word(pixel_at(x));
    }
    void attach(PixoraData* data);
};
