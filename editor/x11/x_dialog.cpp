// Dialog boxes: a question with buttons, over the selected frame. Who asks goes on at once; the
// answer comes as an event when the user has chosen.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/opaque.hpp"
#include "text/excursions.hpp"

#include "widgets/widget_library.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_menu.hpp"

#include <cstdio>

// ---- Describing it to the widget library

constexpr int most_buttons = 9;

// Names of items are not freed with them.
static char* literal(const char* text)
{
    return const_cast<char*>(text);
}

struct dialog_tree {
    wlib_value *first, *last; // the message, then a text field if there is one, then the buttons
    int buttons, right_buttons;
    bool has_partition, has_text_field;

    void append(wlib_value* item)
    {
        (last ? last->next : first) = item;
        last = item;
    }
};

static Lisp_Object free_unfinished_tree(Lisp_Object opaque)
{
    auto* tree = static_cast<dialog_tree*>(opaque_pointer(opaque));
    opaque_pointer_release(opaque);
    free_item_tree(tree->first);
    return nil;
}

static void add_message(dialog_tree* tree, Lisp_Object question)
{
    wlib_value* message = alloc_item_value();
    tree->append(message);
    message->name = literal("message");
    message->value = checked_strdup(as_string(question).data);
    message->enabled = true;
}

static void make_button(dialog_tree* tree, wlib_value* item)
{
    constexpr const char* names[most_buttons] = {"button1", "button2", "button3",
                                                 "button4", "button5", "button6",
                                                 "button7", "button8", "button9"};
    if (tree->buttons == most_buttons)
        signal_error_formatted("too many buttons (9)");
    char* label = checked_strdup(item->name);
    checked_free(item->value);
    item->value = label;
    item->name = literal(names[tree->buttons++]);
    tree->right_buttons += tree->has_partition;
}

static void add_item(dialog_tree* tree, Lisp_Object descriptor)
{
    check_vector(descriptor);
    wlib_value* before = tree->last;
    bool is_first = before == tree->first;
    wlib_value* item = alloc_item_value();
    tree->append(item);
    if (!button_descriptor_to_item(descriptor, item, is_first, true)) {
        before->next = nullptr;
        tree->last = before;
        free_item_tree(item);
    } else if (item->type == TEXT_TYPE) {
        item->name = literal("value"); // that of its widget
        tree->has_text_field = true;
    } else {
        make_button(tree, item);
    }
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
static wlib_value* dialog_spec_to_wlib_value(Lisp_Object description)
{
    check_cons(description);
    check_string(car_of(description));
    if (!is_cons(cdr_of(description)))
        signal_error_formatted("dialog boxes must have some buttons");

    // The items hold texts of Lisp strings.
    int depth = binding_depth();
    push_unwind_handler(restore_gc_forbidden, box_int(gc_forbidden));
    gc_forbidden = 1;
    dialog_tree tree{};
    push_unwind_handler(free_unfinished_tree, opaque_from_pointer(&tree));
    add_message(&tree, car_of(description));
    add_items(&tree, cdr_of(description));

    static char kind[16];
    std::snprintf(kind, sizeof kind, "%c%dBR%d", tree.has_text_field ? 'P' : 'Q', tree.buttons,
                  tree.right_buttons);
    wlib_value* top = alloc_item_value();
    top->name = kind;
    top->contents = tree.first;
    tree.first = nullptr;
    unwind_to_depth(depth);
    return top;
}

// ---- The answer

// The callback of the text field is called with what the user has typed.
static void deliver_text(Widget widget, int id)
{
    wlib_value* probe = alloc_item_value();
    probe->name = literal("value");
    if (wlib_get_values(id, probe) && probe->value)
        item_selection_callback(
            widget, id,
            item_call_data(list_of_two(item_lisp_object(probe->call_data),
                                       string_from_external_text(probe->value))));
    free_item_tree(probe);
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
// DBOX-DESC is a list: the question, a string, and one vector for each
// button, of the form that items of menus have. A nil among them divides
// those on the left from those on the right. The first vector may describe a
// text field, with `:style text'.
static Lisp_Object popup_dialog_box(Lisp_Object description)
{
    const frame* f = resolve_x_frame(nil);
    if (is_symbol(description))
        description = symbol_value(description);
    wlib_value* tree = dialog_spec_to_wlib_value(description);
    int id = next_widget_id();
    wlib_create_widget(tree->name, "dialog", id, tree, x_data(f)->shell, true, nullptr,
                       x_dialog_selection_callback, nullptr);
    wlib_modify_values(id, tree, true);
    wlib_modify_values(id, tree->contents, true);
    free_item_tree(tree);
    protect_popup_callbacks(id);
    if (zquill_regions)
        zquill_region_stays = true;
    ++popup_up_p;
    wlib_pop_up_all(id);
    return nil;
}

// ---- Start-up

constinit primitive x_dialog_primitives[] = {
    {"popup-dialog-box", popup_dialog_box},
};

void register_symbols_x_dialog()
{
    define_primitives(x_dialog_primitives);
}

void register_variables_x_dialog()
{
    provide(intern_zstring("motif-dialogs"));
}
