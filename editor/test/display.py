"""An X display for tests of the editor: it types, and does what window managers do."""

import ctypes
from ctypes import POINTER, byref, c_int, c_long, c_uint, c_ulong, c_void_p

from virtual_display import VirtualDisplay, bind


class ClientMessage(ctypes.Structure):
    _fields_ = [("type", c_int), ("serial", c_ulong), ("send_event", c_int), ("display", c_void_p),
                ("window", c_ulong), ("message_type", c_ulong), ("format", c_int), ("data", c_long * 5),
                ("room", c_long * 12)]


FUNCTIONS = {
    "XChangeKeyboardMapping": (c_int, c_void_p, c_int, c_int, c_void_p, c_int),
    "XResizeWindow": (c_int, c_void_p, c_ulong, c_uint, c_uint),
    "XInternAtom": (c_ulong, c_void_p, ctypes.c_char_p, c_int),
    "XSendEvent": (c_int, c_void_p, c_ulong, c_int, c_long, c_void_p),
}

# The names of keys that give these characters.
CHARACTERS = {" ": "space", "\r": "Return", ".": "period", "(": "parenleft", ")": "parenright",
              "-": "minus", "!": "exclam"}


class Display(VirtualDisplay):
    """The window under the pointer gets the keys."""

    def __init__(self, size="1000x800x24"):
        if not hasattr(Display, "XResizeWindow"):
            bind(Display, FUNCTIONS)
        super().__init__(size)

    def pixels(self, window, x, y, width, height):
        """Rows of what WINDOW shows, as 0xRRGGBB."""
        image = self.XGetImage(self.display, window, x, y, width, height, 0xffffffff, 2).contents
        rows = ctypes.string_at(image.data, image.bytes_per_line * height)
        words = memoryview(rows).cast("I")
        return [[word & 0xffffff for word in words[row * width:(row + 1) * width]] for row in range(height)]

    def type(self, text):
        for character in text:
            self.key(CHARACTERS.get(character, character))

    def label_key(self, keycode, name):
        """Let the key KEYCODE give the keysym called NAME."""
        keysyms = (c_ulong * 1)(self.XStringToKeysym(name.encode()))
        self.XChangeKeyboardMapping(self.display, keycode, 1, keysyms, 1)
        self.sync()

    # ---- The window manager

    def top_level(self, window):
        """The window around WINDOW that the root window holds."""
        root, parent, children, count = c_ulong(), c_ulong(), POINTER(c_ulong)(), c_uint()
        while True:
            self.XQueryTree(self.display, window, byref(root), byref(parent), byref(children), byref(count))
            if parent.value == root.value:
                return window
            window = parent.value

    def resize(self, window, width, height):
        self.XResizeWindow(self.display, self.top_level(window), width, height)
        self.sync()

    def focus(self, window):
        self.XSetInputFocus(self.display, self.top_level(window), 1, 0)
        self.sync()

    def ask_to_close(self, window):
        """What happens when the user closes the window by its frame."""
        window = self.top_level(window)
        atom = [self.XInternAtom(self.display, name, 0) for name in (b"WM_PROTOCOLS", b"WM_DELETE_WINDOW")]
        message = ClientMessage(33, 0, 1, self.display, window, atom[0], 32, (c_long * 5)(atom[1]))
        self.XSendEvent(self.display, window, 0, 0, byref(message))
        self.sync()
