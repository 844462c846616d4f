#include "widgets/font_list.hpp"

std::vector<XFontStruct*> fonts_in(XmFontList list)
{
    std::vector<XFontStruct*> result;
    XmFontContext context;
    if (!XmFontListInitFontContext(&context, list))
        return result;
    while (XmFontListEntry entry = XmFontListNextEntry(context)) {
        XmFontType type;
        XtPointer font = XmFontListEntryGetFont(entry, &type);
        if (type == XmFONT_IS_FONT && font) {
            result.push_back(static_cast<XFontStruct*>(font));
        } else if (type == XmFONT_IS_FONTSET && font) {
            XFontStruct** fonts;
            char** names;
            int count = XFontsOfFontSet(static_cast<XFontSet>(font), &fonts, &names);
            result.insert(result.end(), fonts, fonts + count);
        }
    }
    XmFontListFreeFontContext(context);
    return result;
}
