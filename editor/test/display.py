"""An X display for tests of the editor. It can type, and do the work of a window manager."""

import contextlib
import ctypes
import socket
import threading
from ctypes import POINTER, byref, c_char_p, c_int, c_long, c_short, c_uint, c_ulong, c_ushort, c_void_p

from virtual_display import Color, VirtualDisplay, bind


EVENT = [("type", c_int), ("serial", c_ulong), ("send_event", c_int), ("display", c_void_p)]
SELECTION = [("requestor", c_ulong), ("selection", c_ulong), ("target", c_ulong), ("property", c_ulong),
             ("time", c_ulong), ("room", c_long * 15)]


class ClientMessage(ctypes.Structure):
    _fields_ = [*EVENT, ("window", c_ulong), ("message_type", c_ulong), ("format", c_int), ("data", c_long * 5),
                ("room", c_long * 12)]


class SelectionRequest(ctypes.Structure):
    _fields_ = [*EVENT, ("owner", c_ulong), *SELECTION]


class SelectionNotify(ctypes.Structure):
    _fields_ = [*EVENT, *SELECTION]


class CursorImage(ctypes.Structure):
    _fields_ = [("x", c_short), ("y", c_short), ("width", c_ushort), ("height", c_ushort), ("xhot", c_ushort),
                ("yhot", c_ushort), ("serial", c_ulong), ("pixels", POINTER(c_ulong))]


FUNCTIONS = {
    "XFixesGetCursorImage": (POINTER(CursorImage), c_void_p),
    "XGrabPointer": (c_int, c_void_p, c_ulong, c_int, c_uint, c_int, c_int, c_ulong, c_ulong, c_ulong),
    "XUngrabPointer": (c_int, c_void_p, c_ulong),
    "XCreateSimpleWindow": (c_ulong, c_void_p, c_ulong, c_int, c_int, c_uint, c_uint, c_uint, c_ulong, c_ulong),
    "XDestroyWindow": (c_int, c_void_p, c_ulong),
    "XUnmapWindow": (c_int, c_void_p, c_ulong),
    "XSelectInput": (c_int, c_void_p, c_ulong, c_long),
    "XSetSelectionOwner": (c_int, c_void_p, c_ulong, c_ulong, c_ulong),
    "XConvertSelection": (c_int, c_void_p, c_ulong, c_ulong, c_ulong, c_ulong, c_ulong),
    "XChangeProperty": (c_int, c_void_p, c_ulong, c_ulong, c_ulong, c_int, c_int, c_char_p, c_int),
    "XDeleteProperty": (c_int, c_void_p, c_ulong, c_ulong),
    "XGetWindowProperty": (c_int, c_void_p, c_ulong, c_ulong, c_long, c_long, c_int, c_ulong) + (c_void_p,) * 5,
    "XCheckTypedEvent": (c_int, c_void_p, c_int, c_void_p),
    "XChangeKeyboardMapping": (c_int, c_void_p, c_int, c_int, c_void_p, c_int),
    "XResizeWindow": (c_int, c_void_p, c_ulong, c_uint, c_uint),
    "XInternAtom": (c_ulong, c_void_p, c_char_p, c_int),
    "XDefaultColormap": (c_ulong, c_void_p, c_int),
    "XLookupColor": (c_int, c_void_p, c_ulong, c_char_p, POINTER(Color), POINTER(Color)),
    "XSendEvent": (c_int, c_void_p, c_ulong, c_int, c_long, c_void_p),
}

# The names of keys that give these characters.
CHARACTERS = {" ": "space", "\r": "Return", ".": "period", "(": "parenleft", ")": "parenright",
              "-": "minus", "!": "exclam"}


class Display(VirtualDisplay):
    """Typed keys go to the window under the pointer, until a window gets the focus."""

    def __init__(self, size="1000x800x24"):
        if not hasattr(Display, "XResizeWindow"):
            bind(Display, FUNCTIONS)
        super().__init__(size)

    def pixels(self, window, x, y, width, height):
        """Return the rows of WINDOW's pixels, as 0xRRGGBB."""
        image = self.XGetImage(self.display, window, x, y, width, height, 0xffffffff, 2).contents
        rows = ctypes.string_at(image.data, image.bytes_per_line * height)
        words = memoryview(rows).cast("I")
        return [[word & 0xffffff for word in words[row * width:(row + 1) * width]] for row in range(height)]

    def pointer_colors(self):
        """The colours of the mouse pointer's picture, as 0xRRGGBB."""
        image = self.XFixesGetCursorImage(self.display)
        pixels = image.contents.pixels[:image.contents.width * image.contents.height]
        self.XFree(image)
        return {pixel & 0xffffff for pixel in pixels if pixel >> 24 & 0xff}

    def color(self, name):
        """The (red, green, blue) of the colour that the server calls NAME."""
        color, shown = Color(), Color()
        self.XLookupColor(self.display, self.XDefaultColormap(self.display, 0), name.encode(), byref(color), byref(shown))
        return tuple(color.rgb)

    def type(self, text):
        for character in text:
            self.key(CHARACTERS.get(character, character))

    def label_key(self, keycode, *names):
        """Make the key KEYCODE give the keysym NAMES[0], and with Shift NAMES[1]."""
        keysyms = (c_ulong * len(names))(*[self.XStringToKeysym(name.encode()) for name in names])
        self.XChangeKeyboardMapping(self.display, keycode, len(names), keysyms, 1)
        self.sync()

    # ---- The window manager

    def top_level(self, window):
        root, parent, children, count = c_ulong(), c_ulong(), POINTER(c_ulong)(), c_uint()
        while True:
            self.XQueryTree(self.display, window, byref(root), byref(parent), byref(children), byref(count))
            if parent.value == root.value:
                return window
            window = parent.value

    def resize(self, window, width, height):
        self.XResizeWindow(self.display, self.top_level(window), width, height)
        self.sync()

    def set_atoms(self, window, name, kind, *values):
        self.XChangeProperty(self.display, window, self.atom(name), self.atom(kind), 32, 0,
                             bytes((c_ulong * len(values))(*values)), len(values))
        self.sync()

    def title(self, window, name="_NET_WM_NAME", encoding="utf-8"):
        """Return the title that window managers show. Old ones use WM_NAME, in Latin-1."""
        kind, size, left, text = c_ulong(), c_ulong(), c_ulong(), c_char_p()
        self.XGetWindowProperty(self.display, self.top_level(window), self.atom(name), 0, 1000, 0, 0,
                                byref(kind), byref(c_int()), byref(size), byref(left), byref(text))
        return (text.value or b"").decode(encoding)

    def hide(self, window):
        """Hide the window, as if the user had made it an icon or switched to another desktop."""
        self.XUnmapWindow(self.display, self.top_level(window))
        self.set_atoms(self.top_level(window), "WM_STATE", "WM_STATE", 3, 0)

    def receive_requests(self):
        """Receive the requests to the window manager."""
        self.XSelectInput(self.display, self.root, 1 << 19)
        self.sync()

    def focus(self, window):
        self.XSetInputFocus(self.display, self.top_level(window), 1, 0)
        self.sync()

    def ask_to_close(self, window):
        """Send the message that a click on the window's close button causes."""
        window = self.top_level(window)
        atom = [self.XInternAtom(self.display, name, 0) for name in (b"WM_PROTOCOLS", b"WM_DELETE_WINDOW")]
        message = ClientMessage(33, 0, 1, self.display, window, atom[0], 32, (c_long * 5)(atom[1]))
        self.XSendEvent(self.display, window, 0, 0, byref(message))
        self.sync()

    # ---- Other programs

    def atom(self, name):
        return self.XInternAtom(self.display, name.encode(), 0)

    def has_property(self, window, name):
        kind = c_ulong()
        self.XGetWindowProperty(self.display, window, self.atom(name), 0, 0, 0, 0, byref(kind), byref(c_int()),
                                byref(c_ulong()), byref(c_ulong()), byref(c_char_p()))
        return kind.value != 0

    def make_window(self):
        return self.XCreateSimpleWindow(self.display, self.root, 0, 0, 1, 1, 0, 0, 0)

    def wait_for_event(self, kind, record):
        event = record()
        self.wait_for(lambda: self.XCheckTypedEvent(self.display, kind, byref(event)), f"event {kind}")
        return event

    def announce_pieces(self, window):
        """Own the selection PRIMARY with WINDOW. When it is requested, announce that it comes in pieces."""
        self.XSetSelectionOwner(self.display, self.atom("PRIMARY"), window, 0)
        self.sync()
        yield
        event = self.wait_for_event(30, SelectionRequest)
        self.XChangeProperty(self.display, event.requestor, event.property, self.atom("INCR"), 32, 0, bytes(8), 1)
        answer = SelectionNotify(31, 0, 1, self.display, event.requestor, event.selection, event.target, event.property,
                                 event.time)
        self.XSendEvent(self.display, event.requestor, 0, 0, byref(answer))
        self.sync()
        yield event.requestor, event.property


class Tunnel:
    """Forwards connections to a display, and breaks them after `limit' bytes of answers."""

    def __init__(self, display):
        self.server = f"\0/tmp/.X11-unix/X{display.name[1:]}"  # not a file, as that folder may be read-only
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.name = f"127.0.0.1:{self.listener.getsockname()[1] - 6000}"
        self.open(2**40)
        threading.Thread(target=self.accept, daemon=True).start()

    def open(self, limit):
        self.passed, self.limit = 0, limit

    def accept(self):
        while True:
            client, server = self.listener.accept()[0], socket.socket(socket.AF_UNIX)
            client.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            server.connect(self.server)
            threading.Thread(target=self.relay, args=(client, server, False), daemon=True).start()
            threading.Thread(target=self.relay, args=(server, client, True), daemon=True).start()

    def relay(self, source, target, answers):
        try:
            while data := source.recv(256):
                if answers:
                    self.passed += len(data)
                    if self.passed > self.limit:
                        break
                target.sendall(data)
        except OSError:
            pass
        for end in source, target:
            with contextlib.suppress(OSError):
                end.shutdown(socket.SHUT_RDWR)
        source.close()
