// Dialog boxes: a question with buttons, over the selected frame. The caller continues at once, and
// the answer arrives later as an event.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "text/excursions.hpp"

#include "widgets/widget_library.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_menu.hpp"

#include <string>
#include <utility>

// ---- Items for the widget library

constexpr int most_buttons = 9;

struct dialog_tree {
    wlib_tree first; // the message, then a text field if there is one, then the buttons
    wlib_value* last = nullptr;
    int buttons = 0, right_buttons = 0;
    bool has_partition = false, has_text_field = false;

    wlib_value* append(wlib_tree item)
    {
        wlib_value* added = item.get();
        (last ? last->next : first) = std::move(item);
        return last = added;
    }
};

static void add_message(dialog_tree* tree, Lisp_Object question)
{
    wlib_value* message = tree->append(std::make_unique<wlib_value>());
    message->name = "message";
    message->value = as_string(question).data;
    message->enabled = true;
}

static void make_button(dialog_tree* tree, wlib_value* item)
{
    if (tree->buttons == most_buttons)
        signal_error_formatted("too many buttons (9)");
    item->value = item->name;
    item->name = "button" + std::to_string(++tree->buttons);
    tree->right_buttons += tree->has_partition;
}

static void add_item(dialog_tree* tree, Lisp_Object descriptor)
{
    check_vector(descriptor);
    bool is_first = tree->last == tree->first.get();
    auto item = std::make_unique<wlib_value>();
    if (!button_descriptor_to_item(descriptor, item.get(), is_first, true))
        return;
    if (item->type == TEXT_TYPE) {
        item->name = "value"; // the name of its widget
        tree->has_text_field = true;
    } else {
        make_button(tree, item.get());
    }
    tree->append(std::move(item));
}

static void add_items(dialog_tree* tree, Lisp_Object descriptors)
{
    for (; is_cons(descriptors); descriptors = cdr_of(descriptors)) {
        if (car_of(descriptors) != nil) {
            add_item(tree, car_of(descriptors));
            continue;
        }
        if (tree->has_partition)
            signal_error_formatted("more than one partition (nil) seen in dbox spec");
        tree->has_partition = true;
    }
    if (tree->buttons == 0)
        signal_error_formatted("dialog boxes must have some buttons");
}

// The name of the result is the kind of dialog: "Q3BR1" asks with three buttons, one of them on the
// right; "P2BR0" has a text field too.
static wlib_tree dialog_spec_to_items(Lisp_Object description)
{
    check_cons(description);
    check_string(car_of(description));
    if (!is_cons(cdr_of(description)))
        signal_error_formatted("dialog boxes must have some buttons");

    // Forbid garbage collection, which could free the Lisp objects in the items.
    int depth = binding_depth();
    push_unwind_handler(restore_gc_forbidden, box_int(gc_forbidden));
    gc_forbidden = 1;
    dialog_tree tree;
    add_message(&tree, car_of(description));
    add_items(&tree, cdr_of(description));

    auto top = std::make_unique<wlib_value>();
    top->name = (tree.has_text_field ? "P" : "Q") + std::to_string(tree.buttons) + "BR" +
                std::to_string(tree.right_buttons);
    top->contents = std::move(tree.first);
    unwind_to_depth(depth);
    return top;
}

// ---- The answer

// Call the callback of the text field with the text that the user typed.
static void deliver_text(Widget widget, int id)
{
    wlib_value probe;
    probe.name = "value";
    if (wlib_get_values(id, &probe))
        item_selection_callback(
            widget, id,
            item_call_data(list_of_two(item_lisp_object(probe.call_data),
                                       string_from_external_text(probe.value.c_str()))));
}

static void x_dialog_selection_callback(Widget widget, int id, void* call_data)
{
    const frame* f = x_frame_of_widget(x_device_from_display(XtDisplayOfObject(widget)), widget);
    if (popup_id_live_p(id))
        return;
    lisp_assert(popup_up_p != 0);
    unprotect_popup_callbacks(id);
    --popup_up_p;
    bool dismissed = reinterpret_cast<intptr_t>(call_data) == -1;
    if (!dismissed)
        deliver_text(widget, id);
    item_selection_callback(widget, id, call_data);
    wlib_destroy_all(id);
    if (f)
        wlib_set_keyboard_focus(x_data(f)->shell, x_data(f)->frame_widget);
}

// (popup-dialog-box DBOX-DESC)
// Show a question with buttons over the selected frame.
// DBOX-DESC is a list of the question (a string) and one vector for each button,
// in the form of menu items. A nil separates the buttons on the left from those
// on the right. With `:style text', the first vector describes a text field,
// which accepts only the letters of Latin-1.
static Lisp_Object popup_dialog_box(Lisp_Object description)
{
    const frame* f = resolve_x_frame(nil);
    if (is_symbol(description))
        description = symbol_value(description);
    wlib_tree tree = dialog_spec_to_items(description);
    int id = next_widget_id();
    wlib_create_widget(tree->name.c_str(), "dialog", id, tree.get(), x_data(f)->shell, true,
                       nullptr, x_dialog_selection_callback, nullptr);
    wlib_modify_values(id, tree.get(), true);
    wlib_modify_values(id, tree->contents.get(), true);
    protect_popup_callbacks(id);
    if (zquill_regions)
        zquill_region_stays = true;
    ++popup_up_p;
    wlib_pop_up_all(id);
    return nil;
}

// ---- Start-up

constinit primitive x_dialog_primitives[] = {
    {"popup-dialog-box", error_if_lost<popup_dialog_box>},
};

void register_symbols_x_dialog()
{
    define_primitives(x_dialog_primitives);
}

void register_variables_x_dialog()
{
    provide(intern_zstring("motif-dialogs"));
}
