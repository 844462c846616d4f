// The X library, the toolkit and its widget sets, for x11/ and widgets/ only. Include it behind the
// editor's own headers: the macros that it leaves are many.
#pragma once

#include <X11/IntrinsicP.h>
// Behind the first one.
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

// Words that the editor uses too become ordinary names.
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
constexpr int Always = 2; // backing store
#undef index
#undef max
#undef min

// Xt changes the class records of widgets and the resource tables behind them when it first uses
// them. In a section of their own they do not go into a dumped program, which finds them as they
// were compiled.
#define WIDGET_CLASS_DATA __attribute__((section(".widget_classes")))
