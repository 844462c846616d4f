// Draws text with letters that its font lacks: those beyond Latin-1, and letters with combining
// marks. Drawing never waits for the server.
#pragma once

#include "core/dynarr.hpp"
#include "text/letters.hpp"
#include "x11/letter_fonts.hpp"

#include <string_view>

// Like `first_letter', but a letter that no installed font has is shown byte by byte.
letter_size first_letter_of_fonts(std::string_view text);

// Return the font that replaces FONT for LETTER, or null if none does.
XftFont* x_font_of_letter(const device* d, XFontStruct* font, std::string_view letter);

// A text prepared for drawing. Use a static object: its memory is reused for the next text.
class x_string {
    struct placed_letter {
        const drawn_letter* letter;
        int x;
    };

    const device* d = nullptr;
    XFontStruct* font = nullptr;
    int cell = 0;                     // the width of every character; 0: they differ
    styled_letters* others = nullptr; // for the letters that FONT lacks; null until one is added
    int pixel_width = 0;
    int gap = 0;                   // pixels since the last character
    Dynarr<char> characters;       // the characters that FONT has
    Dynarr<XTextItem> pieces;      // runs of characters, with the gaps before them
    Dynarr<placed_letter> letters; // the letters that FONT lacks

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
    void add_letter(std::string_view letter, int width); // with its combining marks
    void add(std::string_view text);                     // each letter in its natural width

    int width() const { return pixel_width; }
    // Whether draw() can also paint the background. It can't if there are gaps, or too many characters for one request.
    bool paints_background() const
    {
        return gap == 0 && pieces.cur == 1 && pieces[0].delta == 0 && characters.cur <= 255;
    }
    // BACKGROUND: also paint the background, in GC's background colour. AREA clips the letters that
    // FONT lacks; GC clips the others.
    void draw(Drawable target, GC gc, const XColor& color, int x, int baseline, bool background,
              XRectangle area);
};
