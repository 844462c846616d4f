#include "x11/x_letters.hpp"

#include <algorithm>

// The letter ends before a combining mark that no font has. Such a mark is shown byte by byte.
letter_size first_letter_of_fonts(std::string_view text)
{
    letter_size letter = first_letter(text);
    if (letter.bytes == 1)
        return letter;
    std::string_view rest = text.substr(0, size_t(letter.bytes));
    char32_t code = take_character(&rest);
    if (code >= latin_1_end && !has_any_font(code))
        return {1, 1};
    int shown = letter.bytes - int(rest.size());
    while (!rest.empty() && has_any_font(take_character(&rest)))
        shown = letter.bytes - int(rest.size());
    return {shown, letter.columns};
}

XftFont* x_font_of_letter(const device* d, XFontStruct* font, std::string_view letter)
{
    letter = letter.substr(0, size_t(first_letter_of_fonts(letter).bytes));
    if (letter.size() == 1)
        return nullptr;
    char32_t code = take_character(&letter);
    styled_letters& others = letters_matching(d, font, 0);
    if (code >= latin_1_end)
        return others.find(code, 0).font;
    return letter.empty() ? nullptr : others.find(take_character(&letter), 0).font;
}

// ---- Texts

void x_string::begin(const device* device, XFontStruct* own_font, int cell_width)
{
    d = device;
    font = own_font;
    cell = cell_width;
    others = nullptr;
    pixel_width = gap = 0;
    characters.clear();
    pieces.clear();
    letters.clear();
}

styled_letters& x_string::other_letters()
{
    if (!others)
        others = &letters_matching(d, font, cell);
    return *others;
}

void x_string::add_letter(std::string_view letter, int width)
{
    int start = pixel_width;
    char32_t code = take_character(&letter);
    if (code < latin_1_end) {
        add_character(char(code), width);
    } else {
        const drawn_letter& l = other_letters().find(code, cell ? width : 0);
        letters.append({&l, start + l.origin});
        pixel_width += width;
        gap += width;
    }
    while (!letter.empty()) { // combining marks: centred over the letter
        const drawn_letter& mark = other_letters().find(take_character(&letter), cell);
        letters.append({&mark, start + (width - mark.ink_width) / 2 - mark.ink_start});
    }
}

int x_string::width_of(std::string_view letter, int columns)
{
    if (cell)
        return cell * columns;
    char32_t code = letter.size() == 1 ? (unsigned char)letter[0] : take_character(&letter);
    char character = char(code);
    if (code < latin_1_end)
        return XTextWidth(font, &character, 1);
    return other_letters().find(code, 0).width;
}

void x_string::add(std::string_view text)
{
    while (!text.empty()) {
        size_t size = size_of_first_letter(text);
        letter_size shown = first_letter_of_fonts(text);
        std::string_view letter = text.substr(0, size_t(shown.bytes));
        if (letter.size() == 1 && size > 1 && (unsigned char)letter[0] >= 128)
            letter = "?"; // no font has it, or it is invisible
        int width = width_of(letter, shown.columns);
        if (letter.size() == 1)
            add_character(letter[0], width);
        else
            add_letter(letter, width);
        text.remove_prefix(size);
    }
}

// One request draws all letters that the server has stored.
void x_string::draw_letters(Drawable target, const XColor& color, int x, int baseline,
                            XRectangle area) const
{
    static constinit Dynarr<unsigned> numbers{};
    static constinit Dynarr<XGlyphElt32> pieces{};
    static constinit Dynarr<XftGlyphFontSpec> rest{};
    numbers.clear();
    pieces.clear();
    rest.clear();
    int end = 0; // of the last letter
    for (auto [letter, start] : letters) {
        if (letter->number == 0) {
            if (letter->font)
                rest.append({letter->font, letter->glyph, short(x + start), short(baseline)});
            continue;
        }
        if (pieces.cur == 0 || start != end)
            pieces.append({others->server_copy, nullptr, 0, start - end, 0});
        ++pieces[pieces.cur - 1].nchars;
        numbers.append(letter->number);
        end = start + letter->width;
    }
    unsigned* next = numbers.data;
    for (XGlyphElt32& piece : pieces) {
        piece.chars = next;
        next += piece.nchars;
    }

    Display* display = x_display(d);
    XftDraw* draw = XftDrawCreate(display, target, DefaultVisual(display, DefaultScreen(display)),
                                  DefaultColormap(display, DefaultScreen(display)));
    XftDrawSetClipRectangles(draw, 0, 0, &area, 1);
    XftColor xft_color{color.pixel, {color.red, color.green, color.blue, 0xffff}};
    if (pieces.cur > 0) {
        pieces[0].xOff += x;
        pieces[0].yOff = baseline;
        XRenderCompositeText32(display, PictOpOver, XftDrawSrcPicture(draw, &xft_color),
                               XftDrawPicture(draw), nullptr, 0, 0, 0, 0, pieces.data, pieces.cur);
    }
    if (rest.cur > 0)
        XftDrawGlyphFontSpec(draw, &xft_color, rest.data, rest.cur);
    XftDrawDestroy(draw);
}

void x_string::draw(Drawable target, GC gc, const XColor& color, int x, int baseline,
                    bool background, XRectangle area)
{
    if (background) {
        XDrawImageString(x_display(d), target, gc, x, baseline, characters.data, characters.cur);
    } else if (pieces.cur > 0) {
        char* next = characters.data;
        for (XTextItem& item : pieces) {
            item.chars = next;
            next += item.nchars;
        }
        XDrawText(x_display(d), target, gc, x, baseline, pieces.data, pieces.cur);
    }
    if (letters.cur > 0)
        draw_letters(target, color, x, baseline, area);
}
