"""An X display without a screen, for tests that type, point and look at windows."""

import ctypes
import os
import random
import subprocess
import threading
import time
from ctypes import POINTER, byref, c_char, c_char_p, c_int, c_long, c_short, c_uint, c_ulong, c_ushort, c_void_p

from collection import wait_until


class Image(ctypes.Structure):
    _fields_ = [("width", c_int), ("height", c_int), ("xoffset", c_int), ("format", c_int),
                ("data", POINTER(c_char)), ("byte_order", c_int), ("bitmap_unit", c_int),
                ("bitmap_bit_order", c_int), ("bitmap_pad", c_int), ("depth", c_int),
                ("bytes_per_line", c_int), ("bits_per_pixel", c_int)]


class Color(ctypes.Structure):
    _fields_ = [("pixel", c_ulong), ("rgb", c_ushort * 3), ("flags", c_char), ("pad", c_char)]


class Attributes(ctypes.Structure):
    _fields_ = [("x", c_int), ("y", c_int), ("width", c_int), ("height", c_int), ("border", c_int),
                ("depth", c_int), ("visual", c_void_p), ("root", c_ulong), ("window_class", c_int),
                ("gravities", c_int * 3), ("planes", c_ulong * 2), ("save_under", c_int),
                ("colormap", c_ulong), ("installed", c_int), ("map_state", c_int),
                ("event_masks", c_long * 3), ("override", c_int), ("screen", c_void_p)]


FUNCTIONS = {
    "XOpenDisplay": (c_void_p, c_char_p),
    "XCloseDisplay": (c_int, c_void_p),
    "XSync": (c_int, c_void_p, c_int),
    "XFree": (c_int, c_void_p),
    "XDefaultRootWindow": (c_ulong, c_void_p),
    "XQueryTree": (c_int, c_void_p, c_ulong, c_void_p, c_void_p, POINTER(POINTER(c_ulong)), POINTER(c_uint)),
    "XFetchName": (c_int, c_void_p, c_ulong, POINTER(c_void_p)),
    "XGetWindowAttributes": (c_int, c_void_p, c_ulong, POINTER(Attributes)),
    "XSetInputFocus": (c_int, c_void_p, c_ulong, c_int, c_ulong),
    "XRaiseWindow": (c_int, c_void_p, c_ulong),
    "XMoveResizeWindow": (c_int, c_void_p, c_ulong, c_int, c_int, c_uint, c_uint),
    "XResizeWindow": (c_int, c_void_p, c_ulong, c_uint, c_uint),
    "XSelectInput": (c_int, c_void_p, c_ulong, c_long),
    "XPending": (c_int, c_void_p),
    "XNextEvent": (c_int, c_void_p, c_void_p),
    "XSendEvent": (c_int, c_void_p, c_ulong, c_int, c_long, c_void_p),
    "XMapWindow": (c_int, c_void_p, c_ulong),
    "XGetWMNormalHints": (c_int, c_void_p, c_ulong, c_void_p, c_void_p),
    "XTranslateCoordinates": (c_int, c_void_p, c_ulong, c_ulong, c_int, c_int, POINTER(c_int), POINTER(c_int),
                              POINTER(c_ulong)),
    "XGetImage": (POINTER(Image), c_void_p, c_ulong, c_int, c_int, c_uint, c_uint, c_ulong, c_int),
    "XQueryColors": (c_int, c_void_p, c_ulong, POINTER(Color), c_int),
    "XStringToKeysym": (c_ulong, c_char_p),
    "XKeysymToKeycode": (ctypes.c_ubyte, c_void_p, c_ulong),
    "XkbKeycodeToKeysym": (c_ulong, c_void_p, ctypes.c_ubyte, c_int, c_int),
    "XTestFakeKeyEvent": (c_int, c_void_p, c_uint, c_int, c_ulong),
    "XTestFakeButtonEvent": (c_int, c_void_p, c_uint, c_int, c_ulong),
    "XTestFakeMotionEvent": (c_int, c_void_p, c_int, c_int, c_int, c_ulong),
}


def bind(kind, functions):
    """Add functions of the X libraries to the class `kind`."""
    libraries = {"XTest": "libXtst.so.6", "XFixes": "libXfixes.so.3"}
    for name, (result, *arguments) in functions.items():
        library = next((file for prefix, file in libraries.items() if name.startswith(prefix)), "libX11.so.6")
        function = getattr(ctypes.CDLL(library), name)
        function.restype, function.argtypes = result, arguments
        setattr(kind, name, staticmethod(function))


class VirtualDisplay:
    """Has no window manager, so windows have the place and size that the program chooses."""

    def __init__(self, screen="1000x800x24"):
        if not hasattr(VirtualDisplay, "XSync"):
            bind(VirtualDisplay, FUNCTIONS)
        # The server itself would find no free number where /tmp/.X11-unix is read-only.
        names = (self.start_server(screen, random.randrange(1000, 50000)) for _ in range(10))
        self.name = next(filter(None, names))
        self.display = self.XOpenDisplay(self.name.encode())
        self.root = self.XDefaultRootWindow(self.display)

    def start_server(self, screen, number):
        """Return the display's name, or None if the number is taken."""
        read_end, write_end = os.pipe()
        self.server = subprocess.Popen(
            ["Xvfb", f":{number}", "-displayfd", str(write_end), "-screen", "0", screen, "-nolisten", "tcp"],
            pass_fds=[write_end], stderr=subprocess.DEVNULL)
        os.close(write_end)
        with os.fdopen(read_end) as pipe:
            if pipe.readline():
                return f":{number}"
        self.server.wait()
        return None

    def close(self):
        if self.server.poll() is None:
            self.XCloseDisplay(self.display)
            self.server.terminate()
            self.server.wait()

    def kill(self):
        """End the display without warning."""
        self.XCloseDisplay(self.display)
        self.server.kill()
        self.server.wait()

    def sync(self):
        self.XSync(self.display, 0)

    # ---- Windows

    def attributes(self, window):
        result = Attributes()
        self.XGetWindowAttributes(self.display, window, byref(result))
        return result

    def titles(self):
        """Return a dictionary of the visible windows, by title."""
        children, count, found = POINTER(c_ulong)(), c_uint(), {}
        nothing = (c_ulong * 2)()
        self.sync()
        self.XQueryTree(self.display, self.root, nothing, byref(nothing, 8), byref(children), byref(count))
        for window in children[:count.value]:
            name = c_void_p()
            if self.XFetchName(self.display, window, byref(name)) and self.attributes(window).map_state == 2:
                found[ctypes.string_at(name.value).decode()] = window
        self.XFree(children)
        return found

    def window(self, title):
        return self.wait_for(lambda: self.titles().get(title), f"window called {title}")

    wait_for = staticmethod(wait_until)

    def picture(self, window):
        """Return the visible colours: rows of (red, green, blue), 0 to 255."""
        self.sync()
        size, screen, (left, top) = self.attributes(window), self.attributes(self.root), self.place(window)
        # Only what is on the screen can be read.
        width, height = min(size.width, screen.width - left), min(size.height, screen.height - top)
        image = self.XGetImage(self.display, window, 0, 0, width, height, 2**64 - 1, 2).contents
        data = ctypes.string_at(image.data, image.bytes_per_line * image.height)
        rows = [data[n:n + image.bytes_per_line] for n in range(0, len(data), image.bytes_per_line)]
        if image.bits_per_pixel == 32:
            return [[(row[n + 2], row[n + 1], row[n]) for n in range(0, 4 * image.width, 4)] for row in rows]
        colors = (Color * 256)(*[Color(pixel=n) for n in range(256)])
        self.XQueryColors(self.display, size.colormap, colors, 256)
        palette = [tuple(part >> 8 for part in color.rgb) for color in colors]
        return [[palette[pixel] for pixel in row[:image.width]] for row in rows]

    def place(self, window):
        """Return the place of the window's upper left corner."""
        x, y = c_int(), c_int()
        self.XTranslateCoordinates(self.display, window, self.root, 0, 0, byref(x), byref(y), byref(c_ulong()))
        return x.value, y.value

    def key_in(self, window, key, *modifiers):
        self.XSetInputFocus(self.display, window, 1, 0)
        self.key(key, *modifiers)

    def drag_in(self, window, start, end):
        """Press the first button at one point of the window and release it at another one."""
        self.XRaiseWindow(self.display, window)
        left, top = self.place(window)
        self.drag(1, *[(left + x, top + y) for x, y in (start, end)])

    def is_idle(self, process):
        """Whether a program waits for the user: neither it nor the display has anything to do."""
        def states():
            for number in process.pid, self.server.pid:
                with open(f"/proc/{number}/status") as file:
                    fields = dict(line.split(":", 1) for line in file)
                yield fields["State"], fields["voluntary_ctxt_switches"]  # how often it has slept
        before = list(states())
        time.sleep(0.05)
        return all("S (sleeping)" in state for state, _ in before) and list(states()) == before

    # ---- The user

    def keycode(self, key):
        code = self.XKeysymToKeycode(self.display, self.XStringToKeysym(key.encode()))
        assert code, f"no key is called {key}"
        return code

    def hold(self, key, down):
        self.XTestFakeKeyEvent(self.display, self.keycode(key), down, 0)

    def key(self, key, *modifiers):
        """Press a key by its name, with Shift if it needs that, while modifiers are held down."""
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
        """Hold a button down at the first point, and release it at the last one."""
        self.point(*points[0])
        self.press(button)
        for point in points[1:]:
            time.sleep(0.02)
            self.point(*point)
        time.sleep(0.02)
        self.press(button, 0)


class WindowManager:
    """Makes new windows fit the screen unless the user chose their size. Lets no program move or
    resize its windows. Works only while one of its methods runs."""

    def __init__(self, screen):
        self.screen = screen
        redirect = 1 << 20
        screen.XSelectInput(screen.display, screen.root, redirect)
        screen.sync()

    def window(self, title):
        return self.screen.wait_for(lambda: self.work() and self.screen.titles().get(title), f"window called {title}")

    def wait_until_idle(self, process):
        """Wait until the program waits for the user, and not for this window manager."""
        def is_idle():
            self.work()
            return self.screen.is_idle(process) and not self.screen.XPending(self.screen.display)
        self.screen.wait_for(is_idle, "idle program")

    def work(self):
        screen, display = self.screen, self.screen.display
        map_request, configure_request, configure_notify = 20, 23, 22
        event = (c_long * 24)()
        for _ in range(screen.XPending(display)):
            screen.XNextEvent(display, event)
            kind, window = event[0] & 0xff, event[5]
            if kind not in (map_request, configure_request):
                continue
            size, whole = screen.attributes(window), screen.attributes(screen.root)
            if kind == map_request:
                hints, user_size = (c_long * 12)(), 2
                screen.XGetWMNormalHints(display, window, hints, byref(c_long()))
                if not hints[0] & user_size:
                    screen.XMoveResizeWindow(display, window, 0, 0, min(size.width, whole.width),
                                             min(size.height, whole.height))
                screen.XMapWindow(display, window)
            else:
                answer = (c_long * 24)(configure_notify, 0, 0, 0, window, window, size.x | size.y << 32,
                                       size.width | size.height << 32)
                structure_notify = 1 << 17
                screen.XSendEvent(display, window, 0, structure_notify, answer)
        screen.sync()
        return True


class FittingManager(threading.Thread):
    """Gives a window each size that it requests. When its size hints change, reduces the current
    size to whole steps of the new hints, as many window managers do."""

    def __init__(self, screen, window):
        super().__init__()
        self.screen, self.window, self.ended = screen, window, threading.Event()
        self.display = screen.XOpenDisplay(screen.name.encode())
        redirect, property_change = 1 << 20, 1 << 22
        screen.XSelectInput(self.display, screen.root, redirect)
        screen.XSelectInput(self.display, window, property_change)
        screen.XSync(self.display, 0)
        self.start()

    def run(self):
        configure_request, property_notify, size_hints = 23, 28, 40
        event = (c_long * 24)()
        while not self.ended.is_set():
            if not self.screen.XPending(self.display):
                time.sleep(0.001)
                continue
            self.screen.XNextEvent(self.display, event)
            kind = event[0] & 0xff
            if kind == property_notify and event[5] == size_hints:
                self.fit()
            elif kind == configure_request:
                self.resize(event[7] & 0xffffffff, event[7] >> 32)

    def end(self):
        self.ended.set()
        self.join()
        self.screen.XCloseDisplay(self.display)

    def fit(self):
        hints, size = (c_long * 12)(), Attributes()
        self.screen.XGetWMNormalHints(self.display, self.window, hints, byref(c_long()))
        self.screen.XGetWindowAttributes(self.display, self.window, byref(size))
        self.resize(*(base + (old - base) // step * step for old, base, step in (
            (size.width, hints[8] & 0xffffffff, hints[5] & 0xffffffff),
            (size.height, hints[8] >> 32, hints[5] >> 32))))

    def resize(self, width, height):
        self.screen.XResizeWindow(self.display, self.window, width, height)
        self.screen.XSync(self.display, 0)


def read_picture(path):
    """Return the comments of a P6 file, and its rows of (red, green, blue)."""
    with open(path, "rb") as file:
        magic, width, height = file.readline().split()
        assert magic == b"P6"
        comments = []
        while (line := file.readline()).startswith(b"#"):
            comments.append(line.decode().strip())
        assert line == b"255\n"
        data = file.read()
    pixels = [tuple(data[n:n + 3]) for n in range(0, len(data), 3)]
    width = int(width)
    assert len(pixels) == width * int(height)
    return comments, [pixels[n:n + width] for n in range(0, len(pixels), width)]
