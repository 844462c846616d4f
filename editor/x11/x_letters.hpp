// Text with letters that its font lacks: those beyond Latin-1, and the marks on letters. Drawing it never
// waits for the server.
#pragma once

#include "core/dynarr.hpp"
#include "text/letters.hpp"
#include "x11/letter_fonts.hpp"

#include <string_view>

// As `first_letter', for displays: what no font has is shown byte by byte.
letter_size first_letter_of_fonts(std::string_view text);

// What draws LETTER in a text of FONT; null: FONT itself, or nothing does.
XftFont* x_font_of_letter(const device* d, XFontStruct* font, std::string_view letter);

// Text on its way to a display. One in static data keeps its room for the next text.
class x_string {
    struct placed_letter {
        const drawn_letter* letter;
        int x;
    };

    const device* d = nullptr;
    XFontStruct* font = nullptr;
    int cell = 0;                     // the width of each of its characters; 0: they differ
    styled_letters* others = nullptr; // null until a letter is to be found there
    int pixel_width = 0;
    int gap = 0;                   // pixels since the last character
    Dynarr<char> characters;       // that the font has
    Dynarr<XTextItem> pieces;      // where they lie
    Dynarr<placed_letter> letters; // that it lacks

    styled_letters& other_letters();
    int width_of(std::string_view letter, int columns);
    void draw_letters(Drawable target, const XColor& color, int x, int baseline,
                      XRectangle area) const;

public:
    void begin(const device* device, XFontStruct* own_font, int cell_width);
    void add_character(char character, int width)
    {
        pixel_width += width;
        if (gap > 0 && character == ' ') {
            gap += width;
            return;
        }
        if (gap > 0 || pieces.cur == 0) {
            pieces.append({nullptr, 0, gap, None});
            gap = 0;
        }
        characters.append(character);
        ++pieces[pieces.cur - 1].nchars;
    }
    void add_letter(std::string_view letter, int width); // with the marks on it
    void add(std::string_view text);                     // each letter as wide as it is

    int width() const { return pixel_width; }
    // Whether the server can paint the background with the characters: all in one piece, without letters
    // beside them, and not too many for one request.
    bool paints_background() const
    {
        return gap == 0 && pieces.cur == 1 && pieces[0].delta == 0 && characters.cur <= 255;
    }
    // With BACKGROUND, that of GC is painted, too. AREA is where letters may be; for characters, GC knows.
    void draw(Drawable target, GC gc, const XColor& color, int x, int baseline, bool background,
              XRectangle area);
};
