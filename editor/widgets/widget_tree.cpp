// Calls a function for each widget of a tree (xzw_backend.hpp). The function may destroy its
// widget, so each list of children is copied first.

#include "widgets/xzw_backend.hpp"

#include <cstdlib>
#include <cstring>

Widget* wlib_composite_children(Widget widget, unsigned* count)
{
    *count = 0;
    if (!XtIsComposite(widget))
        return nullptr;
    const CompositePart& composite = reinterpret_cast<CompositeWidget>(widget)->composite;
    if (composite.num_children == 0)
        return nullptr;
    size_t size = composite.num_children * sizeof(Widget);
    auto* copy = static_cast<Widget*>(std::malloc(size));
    if (copy) {
        std::memcpy(copy, composite.children, size);
        *count = composite.num_children;
    }
    return copy;
}

void wlib_apply_to_descendants(Widget widget, void (*function)(Widget widget, XtPointer argument),
                               XtPointer argument)
{
    unsigned count;
    Widget* children = wlib_composite_children(widget, &count);
    for (unsigned i = 0; i < count; ++i) {
        wlib_apply_to_descendants(children[i], function, argument);
        function(children[i], argument);
    }
    std::free(children);
}

int wlib_apply_until(Widget widget, int (*function)(Widget widget, XtPointer argument),
                     XtPointer argument)
{
    unsigned count;
    Widget* children = wlib_composite_children(widget, &count);
    int result = 0;
    for (unsigned i = 0; i < count && !result; ++i) {
        if (!XtIsWidget(children[i]))
            continue;
        result = function(children[i], argument);
        if (!result)
            result = wlib_apply_until(children[i], function, argument);
    }
    std::free(children);
    return result;
}

bool wlib_widget_being_destroyed(Widget widget)
{
    return widget->core.being_destroyed;
}
