// Loads pictures from files, and handles their pixmaps. Formats other than PPM and PGM are read
// through a converter program.

#include "pixora.hpp"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

constexpr int largest_side = 32767;

std::string _PixoraGetExtension(const std::string& name)
{
    size_t dot = name.rfind('.');
    std::string extension = dot == std::string::npos ? name : dot == 0 ? "" : name.substr(dot + 1);
    std::transform(extension.begin(), extension.end(), extension.begin(),
                   [](unsigned char c) { return char(std::tolower(c)); });
    return extension;
}

// Reads a number from the header, after any blanks, newlines and comments.
static bool read_number(FILE* stream, int* number)
{
    for (bool comment = false;;) {
        const int next = std::getc(stream);
        if (next == EOF)
            return false;
        if (next == '#' || next == '\n') {
            comment = next == '#';
        } else if (!comment && !std::isspace(next)) {
            std::ungetc(next, stream);
            return std::fscanf(stream, "%d", number) == 1;
        }
    }
}

// Reads all complete pixels, and returns their number. Samples range from 0 (black) to largest.
static size_t read_pixels(FILE* stream, bool color, int largest, std::vector<uint8_t>& rgb)
{
    const size_t samples = color ? 3 : 1, bytes = largest > 255 ? 2 : 1;
    std::vector<uint8_t> piece(samples * bytes * 4096);
    uint8_t* next = rgb.data();
    size_t left = rgb.size() / 3;
    while (size_t count =
               std::fread(piece.data(), samples * bytes, std::min<size_t>(left, 4096), stream)) {
        left -= count;
        for (size_t i = 0; i < count * samples; ++i) {
            const int value = bytes == 1 ? piece[i] : piece[2 * i] << 8 | piece[2 * i + 1];
            const auto shade = uint8_t((std::min(value, largest) * 255 + largest / 2) / largest);
            next = std::fill_n(next, color ? 1 : 3, shade);
        }
    }
    return rgb.size() / 3 - left;
}

bool _LoadPPM(FILE* stream, int* width, int* height, std::vector<uint8_t>* rgb)
{
    char kind[2] = "";
    const bool is_read = std::fread(kind, 1, 2, stream) == 2 && std::isspace(std::getc(stream));
    const bool color = kind[1] == '6';
    if (!is_read || kind[0] != 'P' || (!color && kind[1] != '5'))
        return false;
    if (!read_number(stream, width) || !read_number(stream, height) || *width <= 0 || *height <= 0)
        return false;
    for (auto [side, name] : {std::pair{*width, "width"}, std::pair{*height, "height"}})
        if (side > largest_side) {
            std::fprintf(stderr, "PixOra ERROR: Image %s > 32767 pixels for file\n", name);
            return false;
        }
    int largest;
    if (!read_number(stream, &largest) || !std::isspace(std::getc(stream)))
        return false;
    if (largest < 1 || largest > 65535)
        largest = 255;

    // The missing part of an incomplete picture is black.
    try {
        rgb->assign(size_t(*width) * size_t(*height) * 3, 0);
    } catch (const std::bad_alloc&) {
        std::fputs("PixOra ERROR: Cannot allocate RAM for RGB data in file\n", stderr);
        return false;
    }
    return read_pixels(stream, color, largest, *rgb) > 0 || !color;
}

// ---- Converters

struct converter {
    const char* extensions; // with a blank before and after each
    const char* command;    // %s is the file
};

static constexpr converter converters[] = {
    {" bmp ", "bmptoppm %s"},
    {" ilbm ilb iff ", "ilbmtoppm %s"},
    {" img ", "imgtoppm %s"},
    {" mtv ", "mtvtoppm %s"},
    {" pcx ", "pcxtoppm %s"},
    {" pgm ", "pgmtoppm rgb:ffff/ffff/ffff %s"},
    {" pi1 ", "pi1toppm %s"},
    {" pict pic ", "picttoppm %s"},
    {" pj ", "pjtoppm %s"},
    {" qrt ", "qrttoppm %s"},
    {" sld ", "sldtoppm %s"},
    {" spc ", "spctoppm %s"},
    {" spu ", "sputoppm %s"},
    {" tga ", "tgatoppm %s"},
    {" xim ", "ximtoppm %s"},
    {" xpm ", "xpmtoppm %s"},
    {" gif ", "giftopnm %s"},
    {" rast ras ", "rasttopnm %s"},
    {" sgi ", "sgitopnm %s"},
    {" sir ", "sirtopnm %s"},
    {" tiff tif ", "tifftopnm %s"},
    {" wxd ", "wxdtopnm %s"},
    {" zeiss zei zis ", "zeisstopnm -ppm %s"},
    {" jpeg jpg ", "djpeg -targa %s | tgatoppm"},
};

static const char* command_for(const std::string& extension)
{
    for (const converter& row : converters)
        if (std::strstr(row.extensions, (" " + extension + " ").c_str()))
            return row.command;
    return "anytopnm %s";
}

// Quotes a file name for the shell. A name that starts with - gets the prefix ./, so that it is not
// read as an option.
static std::string quoted(const std::string& name)
{
    std::string result = name[0] == '-' ? "'./" : "'";
    for (char c : name)
        result.append(c == '\'' ? "'\\''" : std::string(1, c));
    return result + "'";
}

static std::string command_line(std::string command, const std::string& name)
{
    return command.replace(command.find("%s"), 2, quoted(name));
}

static bool load_from_pipe(const std::string& command, PixoraImage* image)
{
    FILE* pipe = popen(command.c_str(), "r");
    if (!pipe)
        return false;
    bool loaded = _LoadPPM(pipe, &image->rgb_width, &image->rgb_height, &image->rgb);
    pclose(pipe);
    return loaded;
}

static bool load_directly(const std::string& name, PixoraImage* image)
{
    FILE* file = std::fopen(name.c_str(), "r");
    if (!file)
        return false;
    bool loaded = _LoadPPM(file, &image->rgb_width, &image->rgb_height, &image->rgb);
    std::fclose(file);
    return loaded;
}

PixoraImage* PixoraLoadImage(PixoraData*, const char* name, const PixoraColor* shape)
{
    auto* image = new PixoraImage{};
    image->shape = shape ? *shape : PixoraColor{-1, -1, -1};
    std::string extension = _PixoraGetExtension(name);
    bool loaded = extension == "ppm" || extension == "pgm"
                      ? load_directly(name, image)
                      : load_from_pipe(command_line("convert %s pnm:-", name), image);
    if (loaded || load_from_pipe(command_line(command_for(extension), name), image))
        return image;
    std::fprintf(stderr, "PixOra ERROR: Cannot load image: %s\n", name);
    delete image;
    return nullptr;
}

// ---- Pixmaps

static Pixmap copy_of(PixoraData* data, Pixmap source, const PixoraImage* image, int depth)
{
    if (!source)
        return 0;
    auto width = unsigned(image->width), height = unsigned(image->height);
    Pixmap copy = XCreatePixmap(data->display, data->root, width, height, unsigned(depth));
    GC gc = XCreateGC(data->display, copy, 0, nullptr);
    XCopyArea(data->display, source, copy, gc, 0, 0, width, height, 0, 0);
    XFreeGC(data->display, gc);
    return copy;
}

Pixmap PixoraCopyImageToPixmap(PixoraData* data, const PixoraImage* image)
{
    return copy_of(data, image->pixmap, image, DefaultDepth(data->display, data->screen));
}

Pixmap PixoraCopyMaskToPixmap(PixoraData* data, const PixoraImage* image)
{
    return copy_of(data, image->mask, image, 1);
}

Pixmap PixoraMoveImageToPixmap(PixoraData*, PixoraImage* image)
{
    return std::exchange(image->pixmap, 0);
}

Pixmap PixoraMoveMaskToPixmap(PixoraData*, PixoraImage* image)
{
    return std::exchange(image->mask, 0);
}

void PixoraDestroyImage(PixoraData* data, PixoraImage* image)
{
    if (!image)
        return;
    for (Pixmap pixmap : {image->pixmap, image->mask})
        if (pixmap)
            XFreePixmap(data->display, pixmap);
    delete image;
}
