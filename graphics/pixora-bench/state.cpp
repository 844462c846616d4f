// The library's state for a display, and the configuration file.

#include "pixora.hpp"

#include <X11/extensions/XShm.h>

#include <bit>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <strings.h>

struct settings {
    bool palette_override = false, dither = false, fast = true;
};

static bool same(const char* a, const char* b)
{
    return strcasecmp(a, b) == 0;
}

struct setting {
    const char* key;
    void (*apply)(PixoraData* data, settings& s, const char* value);
};

static constexpr setting known_settings[] = {
    {"PaletteFile", [](PixoraData* data, settings&, const char* v) { PixoraLoadColors(data, v); }},
    {"PaletteOverride",
     [](PixoraData*, settings& s, const char* v) { s.palette_override = same(v, "yes"); }},
    {"Dither", [](PixoraData*, settings& s, const char* v) { s.dither = same(v, "yes"); }},
    {"Remap", [](PixoraData*, settings& s, const char* v) { s.fast = same(v, "fast"); }},
    {"Mit-Shm",
     [](PixoraData* data, settings&, const char* v) { data->shared_memory &= !same(v, "off"); }},
    {"Shm_Max_Size",
     [](PixoraData* data, settings&, const char* v) {
         long long size = std::strtoll(v, nullptr, 0);
         data->shm_max_size = size > INT_MAX ? INT_MAX : size < 0 ? 0 : int(size);
     }},
};

static FILE* open_configuration()
{
    if (const char* home = std::getenv("HOME"))
        if (FILE* file = std::fopen((std::string(home) + "/.pixorarc").c_str(), "r"))
            return file;
    return std::fopen("/etc/pixorarc", "r");
}

static settings read_configuration(PixoraData* data)
{
    settings result;
    FILE* file = open_configuration();
    if (!file)
        return result;
    char line[4096], key[sizeof line], value[sizeof line];
    while (std::fgets(line, sizeof line, file))
        if (line[0] != '#' && std::sscanf(line, "%s %s", key, value) == 2)
            for (const setting& known : known_settings)
                if (same(key, known.key))
                    known.apply(data, result, value);
    std::fclose(file);
    return result;
}

// Converts an 8-bit colour value to as many bits as the mask has, at the position of the mask.
static unsigned long in_mask(int value, unsigned long mask)
{
    if (!mask)
        return 0;
    const int bits = std::popcount(mask), shift = std::countr_zero(mask);
    const unsigned long part = bits > 8 ? value * ((1UL << bits) - 1) / 255 : value >> (8 - bits);
    return part << shift;
}

PixoraData* PixoraInit(Display* display)
{
    auto* data = new PixoraData{};
    data->display = display;
    data->screen = DefaultScreen(display);
    data->root = RootWindow(display, data->screen);
    data->visual = DefaultVisual(display, data->screen);
    data->depth = DefaultDepth(display, data->screen);
    const unsigned long masks[] = {data->visual->red_mask, data->visual->green_mask,
                                   data->visual->blue_mask};
    for (int i = 0; i < 3; ++i)
        for (int value = 0; value < 256; ++value)
            data->component[i][value] = in_mask(value, masks[i]);
    data->shared_memory = XShmQueryExtension(display);
    data->shm_max_size = INT_MAX;
    data->fast.resize(32 * 32 * 32);
    XWindowAttributes attributes;
    if (XGetWindowAttributes(display, data->root, &attributes))
        data->root_colormap = attributes.colormap;

    settings s = read_configuration(data);
    static constexpr const char* names[] = {"PLAIN ", "PLAIN FAST", "DITH ", "DITH FAST",
                                            "PLAIN TRUCOL"};
    data->type = data->depth < 9 || s.palette_override ? render_type(2 * s.dither + s.fast)
                                                       : render_type::true_color;
    std::printf("%s\n", names[int(data->type)]);
    return data;
}

static bool is_initialised(const PixoraData* data)
{
    if (!data)
        std::fputs("PixOra ERROR: PixoraData struct not initialised\n", stderr);
    return data;
}

int PixoraGetRenderType(const PixoraData* data)
{
    return is_initialised(data) ? int(data->type) : -1;
}

bool PixoraSetRenderType(PixoraData* data, int type)
{
    if (!is_initialised(data))
        return false;
    data->type = render_type(type);
    if (data->type == render_type::true_color && data->depth <= 8)
        data->type = render_type::dithered_fast;
    return true;
}
