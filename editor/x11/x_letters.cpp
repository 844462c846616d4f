// Letters that fonts of texts lack (x_letters.hpp). Fontconfig knows which installed font has a letter,
// and Xft draws it. Fonts are looked for when the first such letter is to be shown.

#include "x11/x_letters.hpp"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>
#include <vector>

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

// The letters that any of them has.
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

// Takes the first character away from TEXT, which is not damaged.
static FcChar32 take_character(std::string_view* text)
{
    FcChar32 code = 0;
    int bytes = FcUtf8ToUcs4(fc_text(text->data()), &code, int(text->size()));
    text->remove_prefix(size_t(std::max(bytes, 1)));
    return code;
}

constexpr FcChar32 latin_1_end = 0x100;

// As much of LETTER, which TEXT begins with, as fonts have. It ends before a mark that none has.
static letter_size part_in_fonts(std::string_view text, letter_size letter)
{
    if (letter.bytes == 1)
        return letter;
    std::string_view rest = text.substr(0, size_t(letter.bytes));
    int shown = 0;
    while (!rest.empty()) {
        FcChar32 code = take_character(&rest);
        bool is_own = shown == 0 && code < latin_1_end;
        if (!is_own && !FcCharSetHasChar(installed_letters(), code))
            break;
        shown = letter.bytes - int(rest.size());
    }
    return shown > 1 ? letter_size{shown, letter.columns} : letter_size{1, 1};
}

letter_size first_letter_of_fonts(std::string_view text)
{
    return part_in_fonts(text, first_letter(text));
}

// ---- Fonts of a display

namespace {
// What fonts have to look like to go with a text.
struct letter_style {
    int size, cell; // pixels; 0: widths differ
    bool bold, slanted;
    bool operator==(const letter_style&) const = default;
};

struct drawn_letter {
    XftFont* font = nullptr; // null: none can be opened
    FT_UInt glyph = 0;
    int advance = 0;
    int ink_start = 0, ink_width = 0; // of what is black
};
} // namespace

class styled_letters {
    struct opened_font {
        int number, size;
        XftFont* font;
    };

    Display* display;
    FcPattern* pattern;
    FcFontSet* fonts; // those that go best with the style first
    std::vector<opened_font> opened;
    std::unordered_map<FcChar32, drawn_letter> letters;

    XftFont* open(int number, int size);
    drawn_letter look_up(FcChar32 code, int room);

public:
    const letter_style style;

    styled_letters(Display* display, const letter_style& style);
    ~styled_letters();
    styled_letters(const styled_letters&) = delete;
    styled_letters& operator=(const styled_letters&) = delete;

    // ROOM: the pixels that it may take; 0: as many as it wants.
    const drawn_letter& find(FcChar32 code, int room)
    {
        auto [place, is_new] = letters.try_emplace(code);
        if (is_new)
            place->second = look_up(code, room);
        return place->second;
    }
};

styled_letters::styled_letters(Display* display, const letter_style& style)
    : display(display), pattern(pattern_of_family(style.cell ? "monospace" : "sans-serif")),
      style(style)
{
    FcPatternAddDouble(pattern, FC_PIXEL_SIZE, style.size);
    FcPatternAddInteger(pattern, FC_WEIGHT, style.bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddInteger(pattern, FC_SLANT, style.slanted ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    // Without the server's help, smooth letters would have to wait for what is below them.
    if (!XftDefaultHasRender(display))
        FcPatternAddBool(pattern, FC_ANTIALIAS, FcFalse);
    FcConfigSubstitute(nullptr, pattern, FcMatchPattern);
    XftDefaultSubstitute(display, DefaultScreen(display), pattern);
    fonts = sort_fonts(pattern, nullptr);
}

styled_letters::~styled_letters()
{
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

drawn_letter styled_letters::look_up(FcChar32 code, int room)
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
            if (room == 0 || width <= room)
                return {font, glyph, info.xOff, -info.x, info.width};
            size = std::min(size - 1, size * room / width);
        }
    }
    return {};
}

struct letter_fonts {
    Display* display;
    std::vector<std::unique_ptr<styled_letters>> styles;
};

letter_fonts* new_letter_fonts(Display* display)
{
    XftDefaultHasRender(display); // asks the server, once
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
    // Hardly a letter is higher than this part of its font's size.
    constexpr double highest = 0.92;
    return {std::max(int(std::lround(font->ascent / highest)), 1), cell,
            is_one_of(value(atoms.WEIGHT_NAME), atoms.bold),
            is_one_of(value(atoms.SLANT), atoms.slanted)};
}

static styled_letters& letters_beside(const device* d, const XFontStruct* font, int cell)
{
    letter_fonts& fonts = *x_data(d)->letters;
    letter_style style = style_of(d, font, cell);
    for (const auto& known : fonts.styles)
        if (known->style == style)
            return *known;
    fonts.styles.push_back(std::make_unique<styled_letters>(fonts.display, style));
    return *fonts.styles.back();
}

XftFont* x_font_of_letter(const device* d, XFontStruct* font, std::string_view letter)
{
    letter = letter.substr(0, size_t(first_letter_of_fonts(letter).bytes));
    if (letter.size() == 1)
        return nullptr;
    FcChar32 code = take_character(&letter);
    styled_letters& others = letters_beside(d, font, 0);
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
        others = &letters_beside(d, font, cell);
    return *others;
}

void x_string::add_letter(std::string_view letter, int width)
{
    int start = pixel_width;
    // All of it lies in the letter's own room: what is beside it is drawn at other times.
    auto place = [&](const drawn_letter& l, int x) {
        x = std::clamp(x, -l.ink_start, std::max(width - l.ink_width, 0) - l.ink_start);
        if (l.font)
            letters.append({l.font, l.glyph, short(start + x), 0});
    };
    FcChar32 code = take_character(&letter);
    if (code < latin_1_end) {
        add_character(char(code), width);
    } else {
        const drawn_letter& l = other_letters().find(code, cell ? width : 0);
        place(l, (width - l.advance) / 2);
        pixel_width += width;
        gap += width;
    }
    while (!letter.empty()) {
        const drawn_letter& mark = other_letters().find(take_character(&letter), cell);
        place(mark, (width - mark.ink_width) / 2 - mark.ink_start);
    }
}

int x_string::width_of(std::string_view letter, int columns)
{
    if (cell)
        return cell * columns;
    FcChar32 code = letter.size() == 1 ? (unsigned char)letter[0] : take_character(&letter);
    char character = char(code);
    if (code < latin_1_end)
        return XTextWidth(font, &character, 1);
    const drawn_letter& l = other_letters().find(code, 0);
    return std::max(l.advance, l.ink_width);
}

void x_string::add(std::string_view text)
{
    while (!text.empty()) {
        letter_size whole = first_letter(text), shown = part_in_fonts(text, whole);
        std::string_view letter = text.substr(0, size_t(shown.bytes));
        if (letter.size() == 1 && whole.bytes > 1 && (unsigned char)letter[0] >= 128)
            letter = "?"; // no font has it
        int width = width_of(letter, shown.columns);
        if (letter.size() == 1)
            add_character(letter[0], width);
        else
            add_letter(letter, width);
        text.remove_prefix(size_t(whole.bytes));
    }
}

void x_string::move_letters(int x, int y)
{
    for (XftGlyphFontSpec& letter : letters) {
        letter.x = short(letter.x + x);
        letter.y = short(letter.y + y);
    }
}

void x_string::draw(Drawable target, GC gc, const XColor& color, int x, int baseline,
                    bool background, XRectangle area)
{
    Display* display = x_display(d);
    if (background) {
        XDrawImageString(display, target, gc, x, baseline, characters.data, characters.cur);
    } else if (pieces.cur > 0) {
        char* next = characters.data;
        for (XTextItem& item : pieces) {
            item.chars = next;
            next += item.nchars;
        }
        XDrawText(display, target, gc, x, baseline, pieces.data, pieces.cur);
    }
    if (letters.cur == 0)
        return;
    XftDraw* draw = XftDrawCreate(display, target, DefaultVisual(display, DefaultScreen(display)),
                                  DefaultColormap(display, DefaultScreen(display)));
    if (!draw)
        return;
    XftDrawSetClipRectangles(draw, 0, 0, &area, 1);
    XftColor xft_color{color.pixel, {color.red, color.green, color.blue, 0xffff}};
    move_letters(x, baseline);
    XftDrawGlyphFontSpec(draw, &xft_color, letters.data, letters.cur);
    move_letters(-x, -baseline);
    XftDrawDestroy(draw);
}
