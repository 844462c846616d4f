#include "x11/letter_fonts.hpp"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <freetype/ftsynth.h>

// ---- Installed fonts

static const FcChar8* fc_text(const char* text)
{
    return reinterpret_cast<const FcChar8*>(text);
}

static FcFontSet* sort_fonts(FcPattern* pattern, FcCharSet** letters)
{
    FcResult result;
    return FcFontSort(nullptr, pattern, FcTrue, letters, &result);
}

static FcPattern* pattern_of_family(const char* family)
{
    FcPattern* pattern = FcPatternCreate();
    FcPatternAddString(pattern, FC_FAMILY, fc_text(family));
    return pattern;
}

// Return all letters that the installed fonts have.
static const FcCharSet* installed_letters()
{
    static FcCharSet* letters;
    if (!letters) {
        FcPattern* pattern = pattern_of_family("monospace");
        FcConfigSubstitute(nullptr, pattern, FcMatchPattern);
        FcDefaultSubstitute(pattern);
        if (FcFontSet* fonts = sort_fonts(pattern, &letters))
            FcFontSetDestroy(fonts);
        FcPatternDestroy(pattern);
        if (!letters)
            letters = FcCharSetCreate();
    }
    return letters;
}

bool has_any_font(char32_t code)
{
    // A cache. Each entry is twice the code of a character, plus 1 if a font has it.
    static constinit uint32_t known[512]{};
    uint32_t& entry = known[code % std::size(known)];
    if (entry >> 1 != code)
        entry = uint32_t(code) << 1 | FcCharSetHasChar(installed_letters(), code);
    return entry & 1;
}

// ---- Letters of one style

// On screens with a colour table, servers draw Xft's smooth letters as black boxes.
static bool can_smooth_letters(Display* display)
{
    const XRenderPictFormat* format =
        XRenderFindVisualFormat(display, DefaultVisual(display, DefaultScreen(display)));
    return format && format->type == PictTypeDirect;
}

styled_letters::styled_letters(Display* display, const letter_style& style)
    : display(display), pattern(pattern_of_family(style.cell ? "monospace" : "sans-serif")),
      style(style)
{
    FcPatternAddDouble(pattern, FC_PIXEL_SIZE, style.size);
    FcPatternAddInteger(pattern, FC_WEIGHT, style.bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddInteger(pattern, FC_SLANT, style.slanted ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddInteger(pattern, FC_RGBA,
                        FC_RGBA_NONE); // coloured edges would be wider than the letter
    if (can_smooth_letters(display)) {
        server_copy =
            XRenderCreateGlyphSet(display, XRenderFindStandardFormat(display, PictStandardA8));
    } else {
        FcPatternAddBool(pattern, FC_ANTIALIAS, FcFalse);
        FcPatternAddBool(pattern, XFT_RENDER, FcFalse);
    }
    FcConfigSubstitute(nullptr, pattern, FcMatchPattern);
    XftDefaultSubstitute(display, DefaultScreen(display), pattern);
    fonts = sort_fonts(pattern, nullptr);
}

styled_letters::~styled_letters()
{
    if (server_copy)
        XRenderFreeGlyphSet(display, server_copy);
    for (const opened_font& entry : opened)
        if (entry.font)
            XftFontClose(display, entry.font);
    if (fonts)
        FcFontSetDestroy(fonts);
    FcPatternDestroy(pattern);
}

XftFont* styled_letters::open(int number, int size)
{
    for (const opened_font& entry : opened)
        if (entry.number == number && entry.size == size)
            return entry.font;
    FcPattern* wanted = FcPatternDuplicate(pattern);
    FcPatternDel(wanted, FC_PIXEL_SIZE);
    FcPatternAddDouble(wanted, FC_PIXEL_SIZE, size);
    FcPattern* found = FcFontRenderPrepare(nullptr, wanted, fonts->fonts[number]);
    FcPatternDestroy(wanted);
    XftFont* font = XftFontOpenPattern(display, found);
    if (!font)
        FcPatternDestroy(found);
    opened.push_back({number, size, font});
    return font;
}

static int loading_flags(const FcPattern* font)
{
    auto is_on = [font](const char* name, bool otherwise) {
        FcBool on = FcFalse;
        return FcPatternGetBool(font, name, 0, &on) == FcResultMatch ? on != FcFalse : otherwise;
    };
    int hints = FC_HINT_FULL;
    FcPatternGetInteger(font, FC_HINT_STYLE, 0, &hints);
    int flags = FT_LOAD_NO_BITMAP;
    if (!is_on(FC_HINTING, true) || hints == FC_HINT_NONE)
        return flags | FT_LOAD_NO_HINTING;
    if (is_on(FC_AUTOHINT, false))
        flags |= FT_LOAD_FORCE_AUTOHINT;
    return flags | (hints == FC_HINT_SLIGHT ? FT_LOAD_TARGET_LIGHT : FT_LOAD_TARGET_NORMAL);
}

// Copy a letter to the server. Return its number in server_copy, or 0 if it is blank, coloured or
// not smooth. Xft draws those letters, which is slower.
unsigned styled_letters::copy_to_server(XftFont* font, FT_UInt glyph, int width)
{
    FcBool smooth = FcTrue, bold = FcFalse;
    FcPatternGetBool(font->pattern, FC_ANTIALIAS, 0, &smooth);
    FcPatternGetBool(font->pattern, FC_EMBOLDEN, 0, &bold);
    FT_Face face = server_copy && smooth ? XftLockFace(font) : nullptr;
    if (!face)
        return 0;
    unsigned number = 0;
    FT_GlyphSlot slot = face->glyph;
    if (FT_Load_Glyph(face, glyph, loading_flags(font->pattern)) == 0) {
        if (bold)
            FT_GlyphSlot_Embolden(slot);
        const FT_Bitmap& pixels = slot->bitmap;
        if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) == 0 && pixels.rows > 0) {
            size_t row = (pixels.width + 3) & ~3u;
            std::vector<char> copy(row * pixels.rows);
            for (unsigned y = 0; y < pixels.rows; ++y)
                std::memcpy(&copy[y * row], pixels.buffer + int(y) * pixels.pitch, pixels.width);
            XGlyphInfo info{(unsigned short)pixels.width,
                            (unsigned short)pixels.rows,
                            short(-slot->bitmap_left),
                            short(slot->bitmap_top),
                            short(width),
                            0};
            Glyph id = number = ++last_number;
            XRenderAddGlyphs(display, server_copy, &id, &info, 1, copy.data(), int(copy.size()));
        }
    }
    XftUnlockFace(font);
    return number;
}

drawn_letter styled_letters::look_up(char32_t code, int room)
{
    for (int i = 0; fonts && i < fonts->nfont; ++i) {
        FcCharSet* has = nullptr;
        FcPatternGetCharSet(fonts->fonts[i], FC_CHARSET, 0, &has);
        if (!has || !FcCharSetHasChar(has, code))
            continue;
        for (int size = style.size; size > 0;) {
            XftFont* font = open(i, size);
            if (!font)
                break;
            FT_UInt glyph = XftCharIndex(display, font, code);
            XGlyphInfo info;
            XftGlyphExtents(display, font, &glyph, 1, &info);
            int width = std::max<int>(info.xOff, info.width);
            if (room > 0 && width > room) {
                size = std::min(size - 1, size * room / width);
                continue;
            }
            width = std::max(width, room);
            int origin =
                std::clamp<int>((width - info.xOff) / 2, info.x, width - info.width + info.x);
            return {.font = font,
                    .glyph = glyph,
                    .number = copy_to_server(font, glyph, width),
                    .width = short(width),
                    .origin = short(origin),
                    .ink_start = short(-info.x),
                    .ink_width = short(info.width),
                    .known = true};
        }
    }
    return {.known = true};
}

struct letter_fonts {
    Display* display;
    std::vector<std::unique_ptr<styled_letters>> styles;
};

letter_fonts* new_letter_fonts(Display* display)
{
    XftDefaultHasRender(display); // waits for the server now, so that later calls need not
    return new letter_fonts{display, {}};
}

void free_letter_fonts(letter_fonts* fonts)
{
    delete fonts;
}

static letter_style style_of(const device* d, const XFontStruct* font, int cell)
{
    auto value = [font](Atom property) {
        unsigned long number = 0;
        return XGetFontProperty(const_cast<XFontStruct*>(font), property, &number) ? number : 0;
    };
    const x_font_property_atoms& atoms = x_data(d)->font_property;
    auto is_one_of = [](Atom atom, const auto& values) {
        return atom && std::find(std::begin(values), std::end(values), atom) != std::end(values);
    };
    // A typical font's ascent, as a fraction of its size.
    constexpr double usual_ascent = 0.92;
    return {std::max(int(std::lround(font->ascent / usual_ascent)), 1), cell,
            is_one_of(value(atoms.WEIGHT_NAME), atoms.bold),
            is_one_of(value(atoms.SLANT), atoms.slanted)};
}

styled_letters& letters_matching(const device* d, const XFontStruct* font, int cell)
{
    letter_fonts& fonts = *x_data(d)->letters;
    letter_style style = style_of(d, font, cell);
    for (const auto& known : fonts.styles)
        if (known->style == style)
            return *known;
    fonts.styles.push_back(std::make_unique<styled_letters>(fonts.display, style));
    return *fonts.styles.back();
}
