// Text in Motif's format (motif_string.hpp): runs of letters, each with the name of its font.

#include "widgets/motif_string.hpp"

#include "text/letters.hpp"
#include "widgets/font_list.hpp"
#include "x11/x_device.hpp"
#include "x11/x_letters.hpp"

#include <string>

extern "C" {
XftDraw* _XmXftDrawCreate(Display* display, Window window);
void _XmXftDrawDestroy(Display* display, Window window, XftDraw* draw);
}

// Motif keeps one XftDraw for each window number, and _XmXftDrawCreate() returns it. Destroy it with
// the widget. Otherwise, a window with the same number on another display would get it.
static void forget_drawing(Widget widget, XtPointer, XtPointer)
{
    Display* display = XtDisplay(widget);
    if (Window window = XtWindow(widget))
        _XmXftDrawDestroy(display, window, _XmXftDrawCreate(display, window));
}

static XmRenderTable fonts_of(Widget widget)
{
    XmRenderTable fonts = nullptr;
    XtVaGetValues(widget, XmNrenderTable, &fonts, nullptr);
    return fonts;
}

// Return the name of FONT in the widget's font table. Add the font if it is missing there.
static std::string name_of_font(Widget widget, XftFont* font)
{
    std::string name = "letters" + std::to_string(reinterpret_cast<uintptr_t>(font));
    XmRenderTable fonts = fonts_of(widget);
    if (XmRendition known = XmRenderTableGetRendition(fonts, name.data())) {
        XmRenditionFree(known);
        return name;
    }
    // The copy keeps the font open as long as the widget uses it.
    Arg values[2];
    XtSetArg(values[0], const_cast<char*>(XmNfontType), XmFONT_IS_XFT);
    XtSetArg(values[1], const_cast<char*>(XmNxftFont), XftFontCopy(XtDisplay(widget), font));
    XmRendition rendition = XmRenditionCreate(widget, name.data(), values, 2);
    fonts = XmRenderTableAddRenditions(XmRenderTableCopy(fonts, nullptr, 0), &rendition, 1,
                                       XmMERGE_REPLACE);
    XtVaSetValues(widget, XmNrenderTable, fonts, nullptr);
    XtAddCallback(widget, XmNdestroyCallback, forget_drawing, nullptr);
    XmRenderTableFree(fonts);
    XmRenditionFree(rendition);
    return name;
}

// FONT is null for text in the widget's own font.
void motif_string::add(Widget widget, XftFont* font, const std::string& text)
{
    XmString run = font ? XmStringGenerate(const_cast<char*>(text.data()), nullptr, XmCHARSET_TEXT,
                                           name_of_font(widget, font).data())
                        : XmStringCreateLtoR(
                              (has_own_fonts ? text_in_latin_1(text) : text_in_utf_8(text)).data(),
                              const_cast<char*>(XmFONTLIST_DEFAULT_TAG));
    string = string ? XmStringConcatAndFree(string, run) : run;
}

motif_string::motif_string(Widget widget, std::string_view text)
{
    const device* d = x_device_from_display(XtDisplay(widget));
    // The widget's fonts from the X server. There are none if it uses an Xft font.
    std::vector<XFontStruct*> own = fonts_in(fonts_of(widget));
    has_own_fonts = !own.empty();
    XftFont* font = nullptr;
    std::string run;
    while (!text.empty()) {
        std::string_view letter = text.substr(0, size_of_first_letter(text));
        XftFont* next = own.empty() ? nullptr : x_font_of_letter(d, own[0], letter);
        if (next != font && !run.empty()) {
            add(widget, font, run);
            run.clear();
        }
        font = next;
        run += letter;
        text.remove_prefix(letter.size());
    }
    add(widget, font, run);
}
