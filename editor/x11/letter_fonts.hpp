// Finds fonts for letters that the X server's own fonts lack. Fontconfig finds an installed font
// with the letter, in the size and style of the surrounding text, and Xft opens it. The list of
// installed fonts is read when the first such letter is drawn.
#pragma once

#include "x11/x_records.hpp"

#include <X11/Xft/Xft.h>
#include <memory>
#include <vector>

// Whether an installed font has the character.
bool has_any_font(char32_t code);

// A letter to draw. Its ink is never wider than `width'.
struct drawn_letter {
    XftFont* font = nullptr; // null: none can be opened
    FT_UInt glyph = 0;       // in the font
    unsigned number = 0;     // in styled_letters::server_copy; 0: only Xft can draw it
    short width = 0, origin = 0;
    short ink_start = 0, ink_width = 0; // relative to the origin
    bool known = false;
};

// Describes a font, so that a letter that it lacks can be taken from a similar font.
struct letter_style {
    int size, cell; // in pixels; cell: the width of all characters, or 0 if they differ
    bool bold, slanted;
    bool operator==(const letter_style&) const = default;
};

// The letters of one style that were looked up so far.
class styled_letters {
    struct opened_font {
        int number, size;
        XftFont* font;
    };

    Display* display;
    FcPattern* pattern;
    FcFontSet* fonts; // the best match for the style first
    std::vector<opened_font> opened;
    std::vector<std::unique_ptr<drawn_letter[]>> pages; // of 256 letters; null: none was looked up
    unsigned last_number = 0;

    XftFont* open(int number, int size);
    drawn_letter look_up(char32_t code, int room);
    unsigned copy_to_server(XftFont* font, FT_UInt glyph, int width);

public:
    const letter_style style;
    GlyphSet server_copy = None; // the letters that the server can draw by itself

    styled_letters(Display* display, const letter_style& style);
    ~styled_letters();
    styled_letters(const styled_letters&) = delete;
    styled_letters& operator=(const styled_letters&) = delete;

    // ROOM: the width in pixels that the letter must have; 0: its natural width.
    const drawn_letter& find(char32_t code, int room)
    {
        size_t page = code / 256;
        if (page >= pages.size())
            pages.resize(page + 1);
        if (!pages[page])
            pages[page] = std::make_unique<drawn_letter[]>(256);
        drawn_letter& letter = pages[page][code % 256];
        if (!letter.known)
            letter = look_up(code, room);
        return letter;
    }
};

// The styled letters of one display.
struct letter_fonts;
letter_fonts* new_letter_fonts(Display* display);
void free_letter_fonts(letter_fonts* fonts);

// Return the letters that match FONT. CELL: the width of each character; 0: the widths vary.
styled_letters& letters_matching(const device* d, const XFontStruct* font, int cell);
