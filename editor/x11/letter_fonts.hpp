// Fonts for letters that the server's own fonts lack: whichever installed ones have them, in the size and
// style of the text around. Fontconfig knows them, and Xft opens them. Nothing is looked for before the
// first such letter is to be shown, and nothing here but new_letter_fonts waits for the server.
#pragma once

#include "x11/x_records.hpp"

#include <X11/Xft/Xft.h>
#include <memory>
#include <vector>

// Whether an installed font has the character.
bool has_any_font(char32_t code);

// How a letter is drawn. All that is black lies in its width.
struct drawn_letter {
    XftFont* font = nullptr; // null: none can be opened
    FT_UInt glyph = 0;       // in the font
    unsigned number = 0;     // in the server's copy of the style's letters; 0: only Xft can draw it
    short width = 0, origin = 0;
    short ink_start = 0, ink_width = 0; // beside the origin
    bool known = false;
};

// What fonts have to look like to go with a text.
struct letter_style {
    int size, cell; // pixels; 0: widths differ
    bool bold, slanted;
    bool operator==(const letter_style&) const = default;
};

// The letters of one style that were needed so far.
class styled_letters {
    struct opened_font {
        int number, size;
        XftFont* font;
    };

    Display* display;
    FcPattern* pattern;
    FcFontSet* fonts; // those that go best with the style first
    std::vector<opened_font> opened;
    std::vector<std::unique_ptr<drawn_letter[]>> pages; // of 256 letters; null: none was needed
    unsigned last_number = 0;

    XftFont* open(int number, int size);
    drawn_letter look_up(char32_t code, int room);
    unsigned copy_to_server(XftFont* font, FT_UInt glyph, int width);

public:
    const letter_style style;
    GlyphSet server_copy = None; // each as wide as its `width'

    styled_letters(Display* display, const letter_style& style);
    ~styled_letters();
    styled_letters(const styled_letters&) = delete;
    styled_letters& operator=(const styled_letters&) = delete;

    // ROOM: the pixels that it may take; 0: as many as it wants.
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

// Those of one display.
struct letter_fonts;
letter_fonts* new_letter_fonts(Display* display);
void free_letter_fonts(letter_fonts* fonts);

// CELL: the width of all characters of FONT; 0: they differ.
styled_letters& letters_beside(const device* d, const XFontStruct* font, int cell);
