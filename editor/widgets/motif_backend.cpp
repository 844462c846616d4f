// Dialog boxes made of Motif widgets. Each has an icon, a message, perhaps an input area (a text
// field, a few choices or a list), a dividing line, and the buttons. The name of the dialog's type
// selects these parts; see wlib_dialog_type.

#include "widgets/motif_backend.hpp"

#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "core/symbols.hpp"
#include "lisp/calls.hpp"
#include "system/signals.hpp"
#include "text/letters.hpp"
#include "widgets/motif_string.hpp"
#include "widgets/xzw_backend.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_lost_display.hpp"

#include <Xm/ArrowB.h>
#include <Xm/DialogS.h>
#include <Xm/Form.h>
#include <Xm/Label.h>
#include <Xm/List.h>
#include <Xm/PushB.h>
#include <Xm/RowColumn.h>
#include <Xm/Separator.h>
#include <Xm/Text.h>
#include <Xm/TextF.h>
#include <Xm/ToggleB.h>
#include <Xm/ToggleBG.h>
#include <algorithm>
#include <cctype>
#include <string>
#include <utility>
#include <vector>

bool wlib_is_motif_widget(Widget widget)
{
    return XtClass(widget) == xmDialogShellWidgetClass || XmIsPrimitive(widget) ||
           XmIsManager(widget) || XmIsGadget(widget);
}

void motif_set_keyboard_focus(Widget, Widget widget)
{
    XmProcessTraversal(widget, XmTRAVERSE_CURRENT);
}

// ---- Making a dialog

enum class extra_area { none, text, choices, list };

struct dialog_style {
    char letter;
    const char *title, *icon;
    extra_area extra;
};
constexpr dialog_style dialog_styles[] = {
    {'e', "Error", "dbox-error", extra_area::none},
    {'i', "Information", "dbox-info", extra_area::none},
    {'l', "Prompt", "dbox-question", extra_area::list},
    {'p', "Prompt", "dbox-question", extra_area::text},
    {'q', "Question", "dbox-question", extra_area::none},
};

constexpr int gap = 13; // pixels between the parts of a dialog

// Has the same effect as closing the window.
static void dismiss_dialog(Widget widget, XEvent*, String*, Cardinal*)
{
    while (widget && !XmIsDialogShell(XtParent(widget)))
        widget = XtParent(widget);
    if (widget)
        XtUnmanageChild(widget);
}

// Insert the first line of the clipboard into the text field of dialog ID, if that is still open.
static void insert_clipboard(Lisp_Object id)
{
    Lisp_Object text = call_lisp(intern_zstring("get-selection"), intern_zstring("CLIPBOARD"));
    wlib_entry* dialog = wlib_find_entry(unbox_int(id));
    Widget field = dialog ? wlib_name_to_widget(dialog->instances, "value") : nullptr;
    if (!field || !is_string(text))
        return;
    constexpr size_t longest = 10000; // the display refuses to draw a very long line
    std::string line = text_in_latin_1(as_string(text).data);
    line.resize(std::min({line.find('\n'), line.size(), longest}));
    XmTextFieldRemove(field); // what is selected
    XmTextFieldInsert(field, XmTextFieldGetInsertionPosition(field), line.data());
}

// Motif's own action would wait for the clipboard inside of the toolkit. Then the editor could not
// provide it, and closing the dialog meanwhile would crash the editor.
static void paste(Widget widget, XEvent*, String*, Cardinal*)
{
    while (!XtIsShell(widget))
        widget = XtParent(widget);
    x_take_time_from_toolkit(x_device_from_display(XtDisplay(widget)));
    queue_magic_eval_event(unless_lost<insert_clipboard>, box_int(wlib_get_widget_id(widget)));
    poke_signal_event_pipe(); // wakes the command loop
}

// In labels, buttons and text fields, the middle mouse button does nothing, and Escape and C-g
// close the dialog. Without the colon, Ctrl+Insert would paste too, instead of copying.
static XtTranslations translations_of_parts()
{
    static XtTranslations table;
    if (!table)
        table = XtParseTranslationTable("<Btn2Down>: \n"
                                        "<KeyPress>osfCancel: dismiss-dialog()\n"
                                        "Ctrl<KeyPress>g: dismiss-dialog()\n"
                                        ":<KeyPress>osfPaste: insert-clipboard()\n");
    return table;
}

static Widget make_part(const char* name, WidgetClass part_class, Widget parent)
{
    Widget part = XtCreateWidget(name, part_class, parent, nullptr, 0);
    XtOverrideTranslations(part, translations_of_parts());
    return part;
}

static void define_dismissal(Widget widget)
{
    static bool is_defined;
    static char dismiss[] = "dismiss-dialog", insert[] = "insert-clipboard";
    static XtActionsRec actions[] = {{dismiss, dismiss_dialog}, {insert, paste}};
    if (!std::exchange(is_defined, true))
        XtAppAddActions(XtWidgetToApplicationContext(widget), actions, XtNumber(actions));
}

static Widget make_form(wlib_instance* instance, const dialog_style& style)
{
    define_dismissal(instance->parent);
    Widget parent = instance->parent;
    if (instance->popup)
        parent =
            XtVaCreatePopupShell("dialog", xmDialogShellWidgetClass, parent, XmNtitle, style.title,
                                 XmNallowShellResize, True, XmNdeleteResponse, XmUNMAP, nullptr);
    return XtVaCreateWidget(style.title, xmFormWidgetClass, parent, XmNautoUnmanage, False,
                            XmNnavigationType, XmTAB_GROUP, nullptr);
}

static Widget make_button(Widget row, int number)
{
    static XtTranslations pressed_by_return;
    if (!pressed_by_return)
        pressed_by_return = XtParseTranslationTable("<KeyPress>Return: ArmAndActivate()\n"
                                                    "<KeyPress>KP_Enter: ArmAndActivate()\n"
                                                    "<KeyPress>osfActivate: ArmAndActivate()\n"
                                                    "Ctrl<KeyPress>m: ArmAndActivate()\n");
    Widget button =
        make_part(("button" + std::to_string(number)).c_str(), xmPushButtonWidgetClass, row);
    XtVaSetValues(button, XmNnavigationType, XmTAB_GROUP, nullptr);
    XtOverrideTranslations(button, pressed_by_return);
    return button;
}

// Return the first of all buttons.
static Widget make_buttons(Widget row, int left, int right)
{
    std::vector<Widget> buttons;
    for (int i = 1; i <= left; ++i)
        buttons.push_back(make_button(row, i));
    if (left > 0)
        XtVaSetValues(buttons[0], XmNhighlightThickness, 1, XmNshowAsDefault, 1, nullptr);
    Widget space = make_part("separator_button", xmLabelWidgetClass, row);
    // The default label is the widget's name. It would widen all buttons.
    XtVaSetValues(space, XmNmappedWhenManaged, False, XmNlabelString,
                  XmString(motif_string(space, "")), nullptr);
    for (int i = left + 1; i <= left + right; ++i)
        buttons.push_back(make_button(row, i));
    Widget first = buttons.empty() ? nullptr : buttons[0];
    buttons.insert(buttons.begin() + left, space);
    XtManageChildren(buttons.data(), Cardinal(buttons.size()));
    return first;
}

static Widget make_row(Widget form, int columns)
{
    return XtVaCreateWidget("row", xmRowColumnWidgetClass, form, XmNpacking, XmPACK_COLUMN,
                            XmNorientation, XmVERTICAL, XmNnumColumns, columns, XmNmarginWidth, 0,
                            XmNmarginHeight, 0, XmNspacing, gap, XmNadjustLast, False, XmNalignment,
                            XmALIGNMENT_CENTER, XmNisAligned, True, XmNtopAttachment, XmATTACH_NONE,
                            XmNbottomAttachment, XmATTACH_FORM, XmNbottomOffset, gap,
                            XmNleftAttachment, XmATTACH_FORM, XmNleftOffset, gap,
                            XmNrightAttachment, XmATTACH_FORM, XmNrightOffset, gap, nullptr);
}

static void press_default_button(Widget, XtPointer button, XtPointer call_data)
{
    XtCallCallbacks(static_cast<Widget>(button), XmNactivateCallback, call_data);
}

static Widget make_choices(Widget form)
{
    Widget box =
        XtVaCreateWidget("radiobutton1", xmRowColumnWidgetClass, form, XmNradioBehavior, True,
                         XmNmarginWidth, 0, XmNmarginHeight, 0, XmNspacing, gap, XmNalignment,
                         XmALIGNMENT_CENTER, XmNorientation, XmHORIZONTAL, nullptr);
    for (const char* name : {"radio1", "radio2", "radio3"})
        XtCreateManagedWidget(name, xmToggleButtonGadgetClass, box, nullptr, 0);
    return box;
}

static Widget make_extra_area(Widget form, extra_area kind, Widget default_button)
{
    if (kind == extra_area::choices)
        return make_choices(form);
    if (kind == extra_area::text) {
        Widget text = make_part("value", xmTextFieldWidgetClass, form);
        XtVaSetValues(text, XmNcolumns, 50, XmNtopAttachment, XmATTACH_NONE, nullptr);
        return text;
    }
    Widget list = XmCreateScrolledList(form, const_cast<char*>("list"), nullptr, 0);
    XtVaSetValues(list, XmNvisibleItemCount, 5, nullptr);
    XtVaSetValues(XtParent(list), XmNtopAttachment, XmATTACH_NONE, nullptr);
    if (default_button)
        XtAddCallback(list, XmNdefaultActionCallback, press_default_button, default_button);
    XtManageChild(list);
    return list;
}

static void attach_bottom(Widget part, int offset, Widget below)
{
    XtVaSetValues(part, XmNbottomAttachment, XmATTACH_WIDGET, XmNbottomOffset, offset,
                  XmNbottomWidget, below, nullptr);
}

static void attach_beside_icon(Widget part, Widget icon, Widget below)
{
    attach_bottom(part, gap, below);
    XtVaSetValues(part, XmNleftAttachment, XmATTACH_WIDGET, XmNleftOffset, gap, XmNleftWidget, icon,
                  XmNrightAttachment, XmATTACH_FORM, XmNrightOffset, gap, nullptr);
}

static Widget make_line(Widget form, Widget row)
{
    Widget line = XtCreateWidget("", xmSeparatorWidgetClass, form, nullptr, 0);
    attach_bottom(line, gap, row);
    XtVaSetValues(line, XmNtopAttachment, XmATTACH_NONE, XmNleftAttachment, XmATTACH_FORM,
                  XmNleftOffset, 0, XmNrightAttachment, XmATTACH_FORM, XmNrightOffset, 0, nullptr);
    return line;
}

static Widget make_icon(Widget form, const char* name)
{
    Widget icon = make_part(name, xmLabelWidgetClass, form);
    XtVaSetValues(icon, XmNlabelType, XmPIXMAP, XmNtopAttachment, XmATTACH_FORM, XmNtopOffset, gap,
                  XmNbottomAttachment, XmATTACH_NONE, XmNleftAttachment, XmATTACH_FORM,
                  XmNleftOffset, gap, XmNrightAttachment, XmATTACH_NONE, nullptr);
    return icon;
}

// Make an invisible part between the icon and the dividing line. Without it, the line could cross
// the icon when the message is short.
static Widget make_filler(Widget form, Widget icon, Widget line)
{
    Widget filler = make_part("", xmLabelWidgetClass, form);
    attach_bottom(filler, 6, line);
    XtVaSetValues(filler, XmNmappedWhenManaged, False, XmNtopAttachment, XmATTACH_WIDGET,
                  XmNtopOffset, 6, XmNtopWidget, icon, XmNleftAttachment, XmATTACH_NONE,
                  XmNrightAttachment, XmATTACH_NONE, nullptr);
    return filler;
}

static Widget make_message(Widget form, Widget icon, Widget below)
{
    Widget message = make_part("message", xmLabelWidgetClass, form);
    attach_beside_icon(message, icon, below);
    XtVaSetValues(message, XmNalignment, XmALIGNMENT_BEGINNING, XmNtopAttachment, XmATTACH_FORM,
                  XmNtopOffset, gap, nullptr);
    return message;
}

// Make the keys that press BUTTON work in AREA, too: those from resources, and the keypad's Enter.
static void install_keys_of_button(Widget area, Widget button)
{
    static XtAccelerators enter;
    if (!enter)
        enter = XtParseAcceleratorTable("#override<KeyPress>osfActivate: ArmAndActivate()\n");
    XtInstallAccelerators(area, button);
    XtVaSetValues(button, XtNaccelerators, enter, nullptr);
    XtInstallAccelerators(area, button);
}

static void fill_form(Widget form, const char* icon_name, extra_area extra_kind, int left,
                      int right)
{
    Widget row = make_row(form, left + right + 1);
    Widget default_button = make_buttons(row, left, right);
    Widget line = make_line(form, row);
    Widget icon = make_icon(form, icon_name);
    Widget filler = make_filler(form, icon, line);
    Widget extra = nullptr, below_message = line;
    if (extra_kind != extra_area::none) {
        extra = make_extra_area(form, extra_kind, default_button);
        below_message = extra_kind == extra_area::list ? XtParent(extra) : extra;
        attach_beside_icon(below_message, icon, line);
    }
    Widget message = make_message(form, icon, below_message);

    Widget parts[] = {row, line, message, icon, filler, below_message};
    XtManageChildren(parts, extra ? 6 : 5);
    if (default_button && (extra_kind == extra_area::text || extra_kind == extra_area::list))
        install_keys_of_button(extra, default_button);
    if (extra)
        XmProcessTraversal(extra, XmTRAVERSE_CURRENT);
}

static void dialog_went_down(Widget widget, XtPointer closure, XtPointer)
{
    if (wlib_widget_being_destroyed(widget))
        return;
    const auto* instance = static_cast<wlib_instance*>(closure);
    if (instance->widget && instance->entry->selection)
        instance->entry->selection(widget, instance->entry->id, reinterpret_cast<void*>(-1L));
    XtDestroyWidget(widget);
}

Widget motif_create_dialog(wlib_instance* instance)
{
    const char* type = instance->entry->type_name.c_str();
    const dialog_style* style = dialog_styles;
    while (style->letter != std::tolower((unsigned char)type[0]))
        ++style;
    int total = type[1] - '0', right = 1;
    extra_area extra = style->extra;
    if (std::tolower((unsigned char)type[3]) == 't')
        extra = extra_area::choices;
    else if (type[3])
        right = type[4] - '0';
    Widget form = make_form(instance, *style);
    fill_form(form, style->icon, extra, std::max(total - right, 0), right);
    Widget dialog = instance->popup ? XtParent(form) : form;
    if (instance->popup)
        XtAddCallback(dialog, XmNpopdownCallback, dialog_went_down, instance);
    return dialog;
}

// ---- User actions

static void replace_callbacks(Widget widget, const char* name, XtCallbackProc callback,
                              wlib_instance* instance)
{
    XtRemoveAllCallbacks(widget, name);
    XtAddCallback(widget, name, callback, instance);
}

static void activated(Widget widget, XtPointer closure, XtPointer)
{
    if (wlib_widget_being_destroyed(widget))
        return;
    auto* instance = static_cast<wlib_instance*>(closure);
    if (XmIsToggleButton(widget) || XmIsToggleButtonGadget(widget)) {
        // Undo the change: the editor decides what the button shows.
        Boolean on = False;
        XtVaGetValues(widget, XmNset, &on, nullptr);
        XtVaSetValues(widget, XmNset, !on, nullptr);
    }
    wlib_update_other_instances(widget, instance);
    if (!instance->widget || !instance->entry->selection)
        return;
    XtPointer call_data = nullptr;
    XtVaGetValues(widget, XmNuserData, &call_data, nullptr);
    instance->entry->selection(widget, instance->entry->id, call_data);
}

static void text_changed(Widget widget, XtPointer closure, XtPointer)
{
    for (Widget w = widget; w && !XtIsShell(w); w = XtParent(w))
        if (!XtIsManaged(w))
            return;
    wlib_update_other_instances(widget, static_cast<wlib_instance*>(closure));
}

// ---- From items to widgets

static bool is_in_dialog(Widget widget)
{
    while (widget && !XmIsDialogShell(widget))
        widget = XtParent(widget);
    return widget;
}

static void update_label(Widget widget, const wlib_value* item)
{
    bool in_dialog = is_in_dialog(widget);
    if (in_dialog || !item->value.empty()) {
        const std::string& text = in_dialog ? item->value : item->name;
        const char* resource = wlib_label_resource(widget, text.c_str());
        std::string label = resource ? resource : text;
        if (!in_dialog)
            label = label + " " + item->value;
        XtVaSetValues(widget, XmNlabelString, XmString(motif_string(widget, label)), XmNlabelType,
                      XmSTRING, nullptr);
    }
    if (!item->key.empty())
        XtVaSetValues(widget, XmNacceleratorText, XmString(motif_string(widget, item->key)),
                      nullptr);
}

static Widget toggle_named(Widget box, const std::string& name)
{
    return name.empty() ? nullptr : XtNameToWidget(box, name.c_str());
}

static void set_toggle(Widget toggle, bool on)
{
    if (toggle)
        XtVaSetValues(toggle, XmNset, on, nullptr);
}

static void update_choices(Widget box, const wlib_value* item)
{
    for (const wlib_value* child = item->contents.get(); child; child = child->next.get()) {
        Widget toggle = toggle_named(box, child->value);
        if (!toggle)
            continue;
        XtVaSetValues(toggle, XmNsensitive, child->enabled, nullptr);
        if (!item->value.empty())
            set_toggle(toggle, false);
        else if (child->selected)
            set_toggle(toggle, true);
    }
    set_toggle(toggle_named(box, item->value), true);
}

// The editor's locale is "C", so text fields use Latin-1.
static void update_text(Widget widget, const std::string& text)
{
    (XmIsText(widget) ? XmTextSetString : XmTextFieldSetString)(widget,
                                                                text_in_latin_1(text).data());
}

static void update_list(Widget widget, const wlib_value* item)
{
    int position = 0;
    for (const wlib_value* child = item->contents.get(); child; child = child->next.get()) {
        if (child->value.empty())
            continue;
        ++position;
        XmListAddItem(widget, motif_string(widget, child->value), 0);
        if (child->selected)
            XmListSelectPos(widget, position, False);
    }
}

static bool is_radio_box(Widget widget)
{
    Boolean radio = False;
    if (XmIsRowColumn(widget))
        XtVaGetValues(widget, XmNradioBehavior, &radio, nullptr);
    return radio;
}

void motif_update_one_widget(wlib_instance* instance, Widget widget, wlib_value* item, bool)
{
    item->edited = false;
    XtVaSetValues(widget, XmNsensitive, item->enabled, XmNuserData, item->call_data, nullptr);
    if (XmIsLabel(widget))
        update_label(widget, item);
    if (XmIsPushButton(widget) || XmIsArrowButton(widget)) {
        XtVaSetValues(widget, XmNalignment, XmALIGNMENT_CENTER, nullptr);
        replace_callbacks(widget, XmNactivateCallback, activated, instance);
    } else if (XmIsToggleButton(widget) || XmIsToggleButtonGadget(widget)) {
        replace_callbacks(widget, XmNvalueChangedCallback, activated, instance);
        XtVaSetValues(widget, XmNset, item->selected, XmNalignment, XmALIGNMENT_BEGINNING, nullptr);
    } else if (is_radio_box(widget)) {
        replace_callbacks(widget, XmNentryCallback, activated, instance);
        update_choices(widget, item);
    } else if (XmIsText(widget) || XmIsTextField(widget)) {
        update_text(widget, item->value);
        replace_callbacks(widget, XmNactivateCallback, activated, instance);
        replace_callbacks(widget, XmNvalueChangedCallback, text_changed, instance);
    } else if (XmIsList(widget)) {
        replace_callbacks(widget, XmNsingleSelectionCallback, activated, instance);
        update_list(widget, item);
    }
}

// ---- From widgets to items

static void take_text(wlib_value* item, char* text)
{
    item->value = text_from_latin_1(text);
    XtFree(text);
}

static void read_choices(Widget box, wlib_value* item)
{
    const CompositePart& composite = reinterpret_cast<CompositeWidget>(box)->composite;
    for (Cardinal i = 0; i < composite.num_children; ++i) {
        Boolean on = False;
        XtVaGetValues(composite.children[i], XmNset, &on, nullptr);
        if (on)
            item->value = XtName(composite.children[i]);
    }
}

static void read_list(Widget widget, wlib_value* item)
{
    int position = 0;
    for (wlib_value* child = item->contents.get(); child; child = child->next.get()) {
        if (child->value.empty())
            continue;
        child->selected = XmListPosSelected(widget, ++position);
        if (child->selected)
            item->value = child->name;
    }
}

void motif_update_one_value(wlib_instance* instance, Widget widget, wlib_value* item)
{
    const wlib_value* root = instance->entry->tree.get();
    for (const wlib_value* known = root ? root->contents.get() : nullptr; known;
         known = known->next.get())
        if (!item->name.empty() && known->name == item->name)
            item->call_data = known->call_data;

    if (XmIsToggleButton(widget) || XmIsToggleButtonGadget(widget)) {
        Boolean on = False;
        XtVaGetValues(widget, XmNset, &on, nullptr);
        item->selected = on;
    } else if (XmIsText(widget)) {
        take_text(item, XmTextGetString(widget));
    } else if (XmIsTextField(widget)) {
        take_text(item, XmTextFieldGetString(widget));
    } else if (is_radio_box(widget)) {
        read_choices(widget, item);
    } else if (XmIsList(widget)) {
        read_list(widget, item);
    } else {
        return;
    }
    item->edited = true;
}

// ---- Showing, hiding, destroying

void motif_pop_instance(wlib_instance* instance, bool up)
{
    Widget widget = instance->widget;
    if (XtClass(widget) != xmDialogShellWidgetClass) {
        (up ? XtManageChild : XtUnmanageChild)(widget);
        return;
    }
    const CompositePart& composite = reinterpret_cast<CompositeWidget>(widget)->composite;
    Widget form = composite.children[0];
    if (!up) {
        XtUnmanageChild(form);
        return;
    }
    // Sway enlarges windows of other types, so that they fill the screen or half of it.
    wlib_set_window_type(XtDisplay(widget), XtWindow(widget), "_NET_WM_WINDOW_TYPE_DIALOG");
    XtManageChild(form);
    XtVaSetValues(widget, XmNminWidth, widget->core.width, XmNminHeight, widget->core.height,
                  nullptr);
    XmProcessTraversal(widget, XmTRAVERSE_CURRENT);
}

void motif_destroy_instance(wlib_instance* instance)
{
    if (instance->widget)
        XtDestroyWidget(instance->widget);
}
