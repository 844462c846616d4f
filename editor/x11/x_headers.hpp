// The X library, the toolkit and its widget sets. Only x11/ and widgets/ use them. Include this
// after the editor's own headers, because it defines many macros.
#pragma once

#include <X11/IntrinsicP.h>
// Some of these need the header above.
#include <X11/CoreP.h>
#include <X11/ShellP.h>
#include <X11/StringDefs.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/Xmu/Editres.h>
#include <X11/Xmu/Error.h>
#include <X11/Xresource.h>
#include <X11/Xutil.h>
#include <X11/cursorfont.h>
#include <X11/keysym.h>
#include <Xm/ManagerP.h>
#include <Xm/PrimitiveP.h>
#include <Xm/XmP.h>

// The editor uses these names, so they must not be macros.
#undef Always
#undef Bool
#undef False
#undef None
#undef Status
#undef True
using Bool = int;
using Status = int;
constexpr Bool False = 0, True = 1;
constexpr XID None = 0;
constexpr int Always = 2; // a value for backing_store
#undef index
#undef max
#undef min

// Xt modifies these data when it first uses them, but a dumped program must start with the compiled
// values. So the dump takes this section from the old program file, not from memory.
#define WIDGET_CLASS_DATA __attribute__((section(".widget_classes")))
