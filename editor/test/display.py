"""An X display for tests: it types, points, and does what window managers do."""

import ctypes
import os
import subprocess
import time
from ctypes import POINTER, byref, c_char_p, c_int, c_long, c_uint, c_ulong, c_void_p


class ClientMessage(ctypes.Structure):
    _fields_ = [("type", c_int), ("serial", c_ulong), ("send_event", c_int), ("display", c_void_p),
                ("window", c_ulong), ("message_type", c_ulong), ("format", c_int), ("data", c_long * 5),
                ("room", c_long * 12)]


class Image(ctypes.Structure):
    _fields_ = [(name, c_int) for name in ("width", "height", "xoffset", "format")] + [
        ("data", c_void_p)] + [(name, c_int) for name in (
            "byte_order", "unit", "bit_order", "pad", "depth", "bytes_per_line", "bits_per_pixel")]


FUNCTIONS = {
    "XOpenDisplay": (c_void_p, c_char_p),
    "XCloseDisplay": (c_int, c_void_p),
    "XSync": (c_int, c_void_p, c_int),
    "XDefaultRootWindow": (c_ulong, c_void_p),
    "XStringToKeysym": (c_ulong, c_char_p),
    "XKeysymToKeycode": (ctypes.c_ubyte, c_void_p, c_ulong),
    "XkbKeycodeToKeysym": (c_ulong, c_void_p, ctypes.c_ubyte, c_int, c_int),
    "XChangeKeyboardMapping": (c_int, c_void_p, c_int, c_int, POINTER(c_ulong), c_int),
    "XQueryTree": (c_int, c_void_p, c_ulong, POINTER(c_ulong), POINTER(c_ulong), POINTER(c_void_p),
                   POINTER(c_uint)),
    "XResizeWindow": (c_int, c_void_p, c_ulong, c_uint, c_uint),
    "XGetImage": (POINTER(Image), c_void_p, c_ulong, c_int, c_int, c_uint, c_uint, c_ulong, c_int),
    "XSetInputFocus": (c_int, c_void_p, c_ulong, c_int, c_ulong),
    "XInternAtom": (c_ulong, c_void_p, c_char_p, c_int),
    "XSendEvent": (c_int, c_void_p, c_ulong, c_int, c_long, c_void_p),
    "XTestFakeKeyEvent": (c_int, c_void_p, c_uint, c_int, c_ulong),
    "XTestFakeButtonEvent": (c_int, c_void_p, c_uint, c_int, c_ulong),
    "XTestFakeMotionEvent": (c_int, c_void_p, c_int, c_int, c_int, c_ulong),
}

# The names of keys that give these characters.
CHARACTERS = {" ": "space", "\r": "Return", ".": "period", "(": "parenleft", ")": "parenright",
              "-": "minus", "!": "exclam"}


def bind_functions():
    libraries = [ctypes.CDLL("libX11.so.6"), ctypes.CDLL("libXtst.so.6")]
    for name, (result, *arguments) in FUNCTIONS.items():
        function = getattr(libraries["Test" in name], name)
        function.restype, function.argtypes = result, arguments
        setattr(Display, name, staticmethod(function))


class Display:
    """A display of its own, without a window manager: the window under the pointer gets the keys."""

    def __init__(self, size="1000x800x24"):
        if not hasattr(Display, "XSync"):
            bind_functions()
        read_end, write_end = os.pipe()
        self.server = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write_end), "-screen", "0", size, "-nolisten", "tcp"],
            pass_fds=[write_end], stderr=subprocess.DEVNULL)
        os.close(write_end)
        with os.fdopen(read_end) as pipe:
            self.name = ":" + pipe.readline().strip()
        self.display = self.XOpenDisplay(self.name.encode())

    def close(self):
        if self.server.poll() is None:
            self.XCloseDisplay(self.display)
            self.server.terminate()
            self.server.wait()

    def kill(self):
        """Let the display vanish."""
        self.XCloseDisplay(self.display)
        self.server.kill()
        self.server.wait()

    def sync(self):
        self.XSync(self.display, 0)

    def pixels(self, window, x, y, width, height):
        """Rows of what WINDOW shows, as 0xRRGGBB."""
        image = self.XGetImage(self.display, window, x, y, width, height, 0xffffffff, 2).contents
        rows = ctypes.string_at(image.data, image.bytes_per_line * height)
        words = memoryview(rows).cast("I")
        return [[word & 0xffffff for word in words[row * width:(row + 1) * width]] for row in range(height)]

    # ---- The user

    def keycode(self, key):
        code = self.XKeysymToKeycode(self.display, self.XStringToKeysym(key.encode()))
        assert code, f"no key is called {key}"
        return code

    def hold(self, key, down):
        self.XTestFakeKeyEvent(self.display, self.keycode(key), down, 0)

    def key(self, key, *modifiers):
        """Press the key called KEY, and Shift too if that gives it, while MODIFIERS are held down."""
        code, keysym = self.keycode(key), self.XStringToKeysym(key.encode())
        levels = [self.XkbKeycodeToKeysym(self.display, code, 0, level) for level in (0, 1)]
        if keysym not in levels[:1] and keysym in levels:
            modifiers += ("Shift_L",)
        for modifier in modifiers:
            self.hold(modifier, 1)
        self.XTestFakeKeyEvent(self.display, code, 1, 0)
        self.XTestFakeKeyEvent(self.display, code, 0, 0)
        for modifier in reversed(modifiers):
            self.hold(modifier, 0)
        self.sync()

    def type(self, text):
        for character in text:
            self.key(CHARACTERS.get(character, character))

    def point(self, x, y):
        self.XTestFakeMotionEvent(self.display, -1, x, y, 0)
        self.sync()

    def press(self, button, down=1):
        self.XTestFakeButtonEvent(self.display, button, down, 0)
        self.sync()

    def click(self, button):
        self.press(button)
        self.press(button, 0)

    def drag(self, button, *points):
        """Hold BUTTON down at the first of POINTS, and release it at the last one."""
        self.point(*points[0])
        self.press(button)
        for point in points[1:]:
            time.sleep(0.02)
            self.point(*point)
        time.sleep(0.02)
        self.press(button, 0)

    def label_key(self, keycode, name):
        """Let the key KEYCODE give the keysym called NAME."""
        keysyms = (c_ulong * 1)(self.XStringToKeysym(name.encode()))
        self.XChangeKeyboardMapping(self.display, keycode, 1, keysyms, 1)
        self.sync()

    # ---- The window manager

    def top_level(self, window):
        """The window around WINDOW that the root window holds."""
        root, parent, children, count = c_ulong(), c_ulong(), c_void_p(), c_uint()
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
