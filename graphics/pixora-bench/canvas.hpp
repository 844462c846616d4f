// Pixels that are put together here and sent to the server in one piece, through shared memory
// where that is possible.
#pragma once

#include "pixora.hpp"

#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>

class canvas {
    Display* display;
    XImage* image = nullptr;
    XShmSegmentInfo segment = {};
    bool attached = false;

public:
    canvas(PixoraData* data, int width, int height, int depth, bool shared);
    ~canvas();
    canvas(const canvas&) = delete;
    canvas& operator=(const canvas&) = delete;

    explicit operator bool() const { return image; }
    XImage* operator->() const { return image; }
    void send(Drawable target); // returns when the server has the pixels

    // Writes pixels of a row one behind the other, in the server's order of bytes and bits.
    template <class NextPixel> void fill_row(int y, NextPixel next) const
    {
        char* row = image->data + y * image->bytes_per_line;
        bool host_order =
            image->byte_order == (__BYTE_ORDER == __LITTLE_ENDIAN ? LSBFirst : MSBFirst);
        if (image->bits_per_pixel == 32 && host_order)
            store_row(reinterpret_cast<uint32_t*>(row), next);
        else if (image->bits_per_pixel == 16 && host_order)
            store_row(reinterpret_cast<uint16_t*>(row), next);
        else if (image->bits_per_pixel == 8)
            store_row(reinterpret_cast<uint8_t*>(row), next);
        else
            for (int x = 0; x < image->width; ++x)
                if (unsigned long pixel; next(x, &pixel))
                    XPutPixel(image, x, y, pixel);
    }

private:
    template <class Word, class NextPixel> void store_row(Word* row, NextPixel next) const
    {
        for (int x = 0; x < image->width; ++x)
            if (unsigned long pixel; next(x, &pixel))
                row[x] = Word(pixel);
    }
    bool attach_segment();
};
