// A small image library: it loads pictures into 24-bit memory and draws them, at any size, into
// pixmaps of an X display.
#pragma once

#include <X11/Xlib.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct PixoraColor {
    int r, g, b;
};

// How pictures are drawn. The first four types use the colours of a palette.
enum class render_type { plain, plain_fast, dithered, dithered_fast, true_color };

struct palette_entry {
    int r, g, b;
    unsigned long pixel;
};

// The nearest palette entry of a colour, and how far the colour is from it.
struct match {
    unsigned long pixel;
    int r_error, g_error, b_error;
};

struct PixoraData {
    Display* display;
    int screen;
    Window root;
    Visual* visual;
    int depth;
    // The pixel bits for each value of red, green and blue, on true-colour displays.
    unsigned long component[3][256];
    Colormap root_colormap;
    render_type type;
    std::vector<palette_entry> palette; // as the server granted it
    // The nearest entry for each colour with five bits per component.
    std::vector<match> fast;
    bool shared_memory;
    int shm_max_size; // in bytes; larger pictures are sent through the connection
    std::shared_ptr<class shared_segment> segment; // of the last picture, reused for the next one
};

struct PixoraImage {
    int rgb_width, rgb_height;
    std::vector<uint8_t> rgb; // rows from top to bottom
    int width, height;        // of the pixmap
    PixoraColor shape;        // the transparent colour; -1: none
    Pixmap pixmap, mask;
};

// ---- The library's state for a display (state.cpp)

PixoraData* PixoraInit(Display* display);
int PixoraGetRenderType(const PixoraData* data);
bool PixoraSetRenderType(PixoraData* data, int type);

// ---- Pictures (image.cpp)

// Prints an error and returns null if the image can't be loaded. shape is the colour that becomes
// transparent; null: none.
PixoraImage* PixoraLoadImage(PixoraData* data, const char* name, const PixoraColor* shape);
void PixoraDestroyImage(PixoraData* data, PixoraImage* image);
Pixmap PixoraCopyImageToPixmap(PixoraData* data, const PixoraImage* image);
Pixmap PixoraCopyMaskToPixmap(PixoraData* data, const PixoraImage* image);
// The caller now owns the pixmap.
Pixmap PixoraMoveImageToPixmap(PixoraData* data, PixoraImage* image);
Pixmap PixoraMoveMaskToPixmap(PixoraData* data, PixoraImage* image);

// Draws the image in this size into a new pixmap. If it has a transparent colour, also creates its
// mask (render.cpp).
bool PixoraRender(PixoraData* data, PixoraImage* image, int width, int height);

// ---- The palette (palette.cpp)

bool PixoraLoadColors(PixoraData* data, const char* path);
match PixoraBestColorMatch(const PixoraData* data, int r, int g, int b);
void PixoraFreeColors(PixoraData* data);

inline const match& fast_match(const PixoraData* data, int r, int g, int b)
{
    return data->fast[size_t((r >> 3) << 10 | (g >> 3) << 5 | b >> 3)];
}

// ---- For the loader and its tests

std::string _PixoraGetExtension(const std::string& name);
// Reads a binary PPM or PGM stream. Returns false if there is no picture.
bool _LoadPPM(FILE* stream, int* width, int* height, std::vector<uint8_t>* rgb);
