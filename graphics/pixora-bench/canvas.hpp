// Draws a picture in memory and sends it to the server as a whole, if possible by shared memory.
#pragma once

#include "pixora.hpp"

#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>

// Memory that is shared with the server. It holds several pictures, so that the server can read one
// while the next is drawn.
class shared_segment {
    Display* display;
    XShmSegmentInfo info = {};
    size_t size = 0; // 0: not available
    size_t used = 0; // by pictures that the server may not have read yet

public:
    shared_segment(Display* display, size_t size);
    ~shared_segment();
    shared_segment(const shared_segment&) = delete;
    shared_segment& operator=(const shared_segment&) = delete;

    bool holds(size_t wanted) const { return wanted <= size; }
    void send(XImage* image, Drawable target, GC gc);
};

// Draws the pixels in ordinary memory, because writing single pixels to memory that the server has
// just read is slow.
class canvas {
    Display* display;
    XImage* image = nullptr;
    std::shared_ptr<shared_segment> segment; // null: sends through the connection

public:
    canvas(PixoraData* data, int width, int height, int depth, bool shared);
    ~canvas();
    canvas(const canvas&) = delete;
    canvas& operator=(const canvas&) = delete;

    explicit operator bool() const { return image; }
    void send(Drawable target);

    // Writes the pixels of a row in the server's byte and bit order.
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
