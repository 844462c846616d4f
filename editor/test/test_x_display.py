"""The editor on an X display: frames, keys, the mouse, resources, and displays that vanish."""

import os
import select
import signal
import socket
import subprocess
import time
import unittest

from collection import PATIENCE, FolderTest, program, wait_until
from display import ClientMessage, Display, Tunnel
from test_session import OpenedTerminal
from virtual_display import FittingManager

# The editor evaluates the forms that the test writes to a pipe, and writes notes to standard error.
COMMANDS = r"""
(defun note (value)
  (princ (concat (prin1-to-string value) "\n") 'external-debugging-output)
  value)
(defun command-error (data) (note data))
(set-process-filter (start-process "forms" nil "cat" "%s")
                    '(lambda (process form)
                       (note (condition-case problem (eval (read form)) (t problem)))))
(note 'ready)
"""

LARGE_FONT = '"-*-courier-medium-r-*-*-*-180-*-*-*-*-iso8859-*"'


class OnDisplay(FolderTest):
    screen_size = "1000x800x24"

    def display(self):
        display = Display(self.screen_size)
        self.addCleanup(display.close)
        return display

    def start(self, *arguments, **environment):
        self.screen = self.display()
        forms = self.path("forms")
        os.mkfifo(forms)
        start = self.write("start.el", COMMANDS % forms)
        self.editor = subprocess.Popen(
            [program("tessel"), "-q", "-l", start, *arguments], stdin=subprocess.DEVNULL,
            stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, cwd=self.folder,
            env={**os.environ, "HOME": self.folder, "DISPLAY": self.screen.name, **environment})
        self.addCleanup(self.stop)
        self.text = b""
        self.expect("ready")
        self.forms = open(forms, "w", buffering=1)
        self.addCleanup(self.forms.close)

    def stop(self):
        if self.editor.poll() is None:
            self.editor.kill()
        self.editor.wait()
        self.editor.stderr.close()

    def read(self):
        """Read the notes that arrive within a second. Return true at the end of the output."""
        if not select.select([self.editor.stderr], [], [], 1)[0]:
            return False
        data = os.read(self.editor.stderr.fileno(), 65536)
        self.text += data
        return not data

    def next_note(self):
        wait_until(lambda: b"\n" in self.text or self.read(), "note", pause=0)
        line, _, self.text = self.text.partition(b"\n")
        return line.decode("latin-1")

    def expect(self, *notes):
        for note in notes:
            self.assertEqual(self.next_note(), note)

    def eval(self, form):
        self.forms.write(form + "\n")
        return self.next_note()

    def check(self, form, value):
        self.assertEqual(self.eval(form), value, form)

    def wait_for(self, form, value):
        """Wait until FORM has this value. The server works asynchronously."""
        wait_until(lambda: self.eval(form) == value, lambda: f"{value}, but {self.eval(form)} from {form}")

    def property(self, name, frame="nil"):
        return self.eval(f"(frame-property {frame} '{name})")

    def window(self, frame="nil"):
        return int(self.eval(f"(x-window-id {frame})").strip('"'))

    def wait_until_idle(self):
        self.screen.wait_for(lambda: self.screen.is_idle(self.editor), "editor that waits for the user")


class Frames(OnDisplay):
    def test_options_for_the_first_frame(self):
        self.start("--geometry=70+-30+40", "-fn", "fixed", "-title", "Mine", "-xrm",
                   "*QuillFrame.internalBorderWidth: 7")
        self.check("""(mapcar '(lambda (p) (frame-property nil p))
                              '(width height left top internal-border-width))""", "(70 40 -30 40 7)")
        self.check("(list frame-title-format (font-instance-name (face-property-instance 'default 'font)))",
                   '("Mine" "fixed")')

    def test_properties(self):
        self.start()
        self.eval("(set-frame-properties nil '(width 50 height 15 left 100 internal-border-width 9))")
        self.wait_for("(mapcar '(lambda (p) (frame-property nil p)) '(width height left top))",
                      "(50 15 100 0)")
        self.eval("""(set-frame-properties nil '(border-color "red" "interline" 3))""")
        self.check("(list (frame-property nil 'border-color) (frame-property nil 'inter-line-space))",
                   '("#ffff00000000" 3)')
        for action in "set-frame-properties nil", "make-frame":
            self.check(f"({action} '(internal-border-width wide))", "(wrong-type-argument integerp wide)")
        self.check("(length (device-frame-list))", "1")

    def test_titles(self):
        self.start(LC_ALL="C.UTF-8")
        self.eval(r'(switch-to-buffer "\303\234ber\351")')  # the last letter is damaged
        self.screen.wait_for(lambda: self.screen.title(self.window()) == "quill: \xdcber\xe9", "title in UTF-8")
        self.assertEqual(self.screen.title(self.window(), "WM_NAME", "latin-1"), "quill: \xdcber\xe9")
        self.eval("""(progn (setq frame-title-format '("t:" (-8 "%-") "x")) (redraw-modeline))""")
        self.screen.wait_for(lambda: self.screen.title(self.window()) == "t:x", "title without dashes")

    def test_the_window_manager_chooses_the_size(self):
        self.start("-fn", "6x13")
        shell = self.screen.top_level(self.window())
        for width, height in ((501, 333), (640, 411), (499, 335)):
            self.screen.resize(shell, width, height)
            self.wait_for("(frame-pixel-width)", str(width))
            self.eval("(sit-for 0)")
            size = self.screen.attributes(shell)
            self.assertEqual((size.width, size.height), (width, height))
        self.eval("(set-frame-size nil 40 12)")
        self.wait_for("(list (frame-width) (frame-height))", "(40 12)")

    def test_requested_sizes_are_limited_to_the_screen(self):
        self.start("-fn", "6x13", "-geometry", "200x100")
        self.check("(list (frame-width) (frame-height))", "(200 100)")
        # The window manager's title and borders: left, right, top, bottom.
        shell = self.screen.top_level(self.window())
        self.screen.set_atoms(shell, "_NET_FRAME_EXTENTS", "CARDINAL", 10, 10, 30, 10)
        for form in "(set-frame-size nil 300 80)", f"(set-face-font 'default {LARGE_FONT})":
            self.eval(f"(progn {form} (sit-for 0))")
            self.wait_for("(and (<= (frame-pixel-width) 980) (<= (frame-pixel-height) 760))", "t")
            size = self.screen.attributes(shell)
            self.assertTrue(930 < size.width <= 980 and 710 < size.height <= 760, form)
            self.eval("(setq sizes (cons (list (frame-width) (frame-height)) (and (boundp 'sizes) sizes)))")
        self.eval("(progn (set-face-font 'default \"6x13\") (sit-for 0))")
        self.wait_for("(equal (list (frame-width) (frame-height)) (nth 1 sizes))", "t")

    def test_a_window_that_grows_stays_on_the_screen(self):
        self.start("-fn", "6x13", "-geometry", "60x28+300+250")
        window = self.screen.top_level(self.window())
        self.eval(f"(progn (set-face-font 'default {LARGE_FONT}) (sit-for 0))")

        def is_at_edges():
            size = self.screen.attributes(window)
            return size.width > 850 and size.x + size.width == 1000 and size.y + size.height == 800

        self.screen.wait_for(is_at_edges, "window at the edges")
        self.check("(list (frame-width) (frame-height))", "(60 28)")

    def test_a_window_manager_that_adapts_sizes_to_new_hints(self):
        self.start("-geometry", "60x20", "-fn", "6x13")
        manager = FittingManager(self.screen, self.screen.top_level(self.window()))
        self.addCleanup(manager.end)
        for first, second, size in (
                ("(set-frame-properties nil '(internal-border-width 12))", "(set-frame-width nil 50)", "(50 20)"),
                (f"(set-face-font 'default {LARGE_FONT})",
                 "(set-specifier scrollbar-width 0)", "(50 20)"),
                ("(set-frame-size nil 40 15)", "(set-specifier top-toolbar-height 40)", "(40 15)")):
            self.eval(f"(progn {first} {second})")
            self.wait_for("(list (frame-width) (frame-height))", size)

    def test_a_question_shows_the_hidden_window(self):
        self.start()
        self.eval('(progn (set-visited-file-name "file") (insert "text") nil)')
        self.screen.hide(self.window())
        self.wait_for("(frame-visible-p)", "nil")
        self.screen.ask_to_close(self.window())
        self.wait_for("(frame-visible-p)", "t")

    def test_closing_a_window_interrupts_a_pause(self):
        self.start()
        window = self.window()
        self.assertEqual(self.eval("(progn (note 'waiting) (sit-for 1000))"), "waiting")
        self.screen.ask_to_close(window)
        self.expect("nil")

    def test_selecting_a_hidden_frame_shows_it(self):
        self.start()
        self.eval("(progn (setq first (selected-frame) other (make-frame '(left 600))) nil)")
        self.wait_for("(frame-visible-p other)", "t")
        self.screen.hide(self.window("other"))
        self.wait_for("(frame-visible-p other)", "nil")
        self.eval("(progn (select-frame first) (setq select-frame-hook '((lambda () (note 'focused)))))")
        self.screen.focus(self.window("first"))
        self.expect("focused")
        self.screen.receive_requests()
        self.eval("(select-frame other)")
        message = self.screen.wait_for_event(33, ClientMessage)
        self.assertEqual((message.window, message.message_type), (
            self.screen.top_level(self.window("other")), self.screen.atom("_NET_ACTIVE_WINDOW")))
        self.wait_for("(frame-visible-p other)", "t")  # even if no window manager answers

    def test_frames_come_and_go(self):
        self.start()
        self.eval("(setq other (make-frame '(width 30 height 10 left 600 top 500 popup t)))")
        self.check("(list (frame-property other 'width) (length (device-frame-list)))", "(30 2)")
        self.screen.resize(self.window("other"), 500, 300)
        self.wait_for("(frame-pixel-width other)", "500")
        self.eval("(setq visits nil mouse-enter-frame-hook '((lambda (f) (setq visits (cons f visits)))))")
        self.screen.point(700, 600)
        self.wait_for("(equal visits (list other))", "t")
        self.screen.focus(self.window("other"))
        self.wait_for("(eq (selected-frame) other)", "t")
        self.eval("(make-frame-invisible other)")
        self.wait_for("(frame-visible-p other)", "nil")
        self.screen.ask_to_close(self.window("other"))
        self.wait_for("(list (frame-live-p other) (length (device-frame-list)))", "(nil 1)")

    def test_nohup_protects_from_the_end_of_the_terminal(self):
        self.addCleanup(signal.signal, signal.SIGHUP, signal.signal(signal.SIGHUP, signal.SIG_IGN))
        self.start()
        self.editor.send_signal(signal.SIGHUP)
        self.assertEqual(self.eval("(progn (sleep-for 1) (note 'here))"), "here")

    def test_frame_names_with_separators(self):
        self.start("-xrm", "*my-face.attributeBackground: red")
        self.eval('(mapcar (quote make-face) (list (intern "") (quote my.face)))')
        for name in "*shell*<2>", "*", "":
            self.check(f"""(frame-name (setq other (make-frame '(name "{name}"))))""", f'"{name}"')
        self.check("(color-instance-name (face-property-instance 'my.face 'background other))", '"red"')

    def test_errors_in_faces_do_not_prevent_a_frame(self):
        self.start()
        self.eval("""(fset 'init-frame-faces '(lambda (frame) (error "No faces")))""")
        self.check("(frame-live-p (make-frame))", "t")
        self.wait_for("""(save-excursion (set-buffer (get-buffer-create "*Warnings*")) (goto-char 1)
                                         (null (search-forward "No faces" nil t)))""", "nil")

    def test_a_frame_without_a_minibuffer_uses_another(self):
        self.start()
        self.eval("(setq old (selected-frame) other (make-frame '(minibuffer nil)))")
        self.check("(eq (minibuffer-window other) (minibuffer-window old))", "t")
        self.eval("(setq gone (minibuffer-window (setq third (make-frame))))")
        self.eval("(delete-frame third)")
        self.assertIn("window-live-p", self.eval("(set-frame-properties other (list 'minibuffer gone))"))

    def test_a_window_configuration_is_restored_after_a_font_change(self):
        self.start("-geometry", "60x20")
        self.eval("""(progn (split-window) (setq saved (current-window-configuration))
                            (set-face-font 'default "-*-courier-medium-r-*-*-*-180-*-*-*-*-iso8859-*")
                            (sit-for 0) (set-window-configuration saved))""")
        self.check("(= (+ (nth 3 (window-pixel-edges (minibuffer-window))) 8) (frame-pixel-height))", "t")

    def test_a_minibuffer_frame_shows_buffers_in_other_frames(self):
        self.start()
        self.eval("(setq window (selected-window))")
        for command in "find-file", "display-buffer":
            self.check(f"""(progn
              (select-frame (make-frame '(minibuffer only)))
              (set-window-buffer window "*scratch*")
              ({command} "letter")
              (buffer-name (window-buffer window)))""", '"letter"')
        # When only minibuffer frames are visible, `next-window' must skip them.
        self.eval("""(progn (select-frame (make-frame '(minibuffer only)))
                            (make-frame-invisible (window-frame window) t))""")
        self.wait_for("(null (memq nil (mapcar 'frame-visible-p (delq (window-frame window) (frame-list)))))", "t")
        self.check("(eq (next-window window nil 'visible) window)", "t")
        self.check("(other-window-for-scrolling)", '(error "There is no other window")')

    def test_a_quit_in_a_hook_does_not_stop_a_deletion(self):
        self.start()
        self.eval("""(progn
          (setq old (selected-frame) other (make-frame) delete-frame-hook '((lambda (f) (setq quit-flag t))))
          (define-key global-map 'f5 '(lambda () (interactive) (delete-frame other))))""")
        self.screen.key("F5")
        self.expect("(quit)")
        self.check("(list (frame-live-p other) (equal (device-frame-list) (list old)) (sit-for 0))", "(nil t t)")

    def test_a_window_configuration_keeps_a_newer_minibuffer(self):
        self.start()
        self.eval("""(setq other (make-frame (list 'minibuffer (minibuffer-window)))
                            saved (current-window-configuration other))""")
        self.eval("(progn (set-frame-properties other '(minibuffer t)) (set-window-configuration saved))")
        self.check("""(progn (set-frame-size other 60 20)
                             (= (nth 3 (window-pixel-edges (frame-root-window other)))
                                (nth 1 (window-pixel-edges (minibuffer-window other)))))""", "t")


class Input(OnDisplay):
    def test_keys(self):
        self.start(LC_ALL="C")
        # Here the space bar also switches the keyboard's layout. That must not count as a key after C-u.
        self.screen.label_key(65, "space", "ISO_Next_Group")
        self.screen.key("u", "Control_L")
        self.screen.key("ISO_Next_Group")
        self.screen.type(" aB!")
        self.screen.label_key(250, "eacute")
        self.screen.key("eacute")
        self.screen.key("KP_Add")
        self.screen.key("Caps_Lock")
        self.screen.type("a1")
        self.eval("(define-key global-map [(control T)] 'ignore)")
        self.screen.key("t", "Control_L")  # transposes the last two characters
        self.screen.key("Caps_Lock")
        self.screen.key("b", "Alt_L")
        self.wait_for("(list (buffer-string) (point))", '("    aB!\xe9+1A" 10)')

    def test_letters_that_need_no_tables(self):
        # Some programs type a letter by relabelling a key for a moment. If the editor read tables first,
        # it would look up the key too late.
        tables = self.write("tables", "")
        self.start(LC_ALL="C.UTF-8", XCOMPOSEFILE=tables)
        os.remove(tables)
        os.mkfifo(tables)  # reading this would wait forever
        for keycode, name in enumerate(("eacute", "U0142", "U0175"), 248):
            self.screen.label_key(keycode, name)
            self.screen.key(name)
        self.wait_for("(buffer-string)", '"\xe9\u0142\u0175"'.encode().decode("latin-1"))

    def test_letters_in_utf_8(self):
        self.start(LC_ALL="C.UTF-8")
        names = "eacute", "EuroSign", "Cyrillic_ve", "dead_acute", "dead_circumflex", "Greek_alpha"
        for keycode, name in enumerate(names, 248):
            self.screen.label_key(keycode, name)
        self.eval("(define-key global-map [(control ?\\;)] '(lambda () (interactive) (note 'semicolon)))")
        for keys, typed in ((names[:3], "\xe9\u20ac\u0432"), (("dead_acute", "e"), "\xe9"),
                            (("dead_circumflex", "space", "dead_circumflex", "dead_circumflex"), "^^")):
            self.eval("(erase-buffer)")
            for key in keys:
                self.screen.key(key)
            self.wait_for("(buffer-string)", f'"{typed}"'.encode().decode("latin-1"))
        self.eval("(progn (erase-buffer) (setq buffer-undo-list nil))")
        self.screen.key("u", "Control_L")
        for key in "3", "EuroSign", "x":
            self.screen.key(key)
        self.wait_for("(buffer-string)", '"\u20ac\u20ac\u20acx"'.encode().decode("latin-1"))
        # In a command, the position of the key is used, not its letter.
        self.screen.label_key(47, "Greek_psi")
        self.screen.key("Greek_psi", "Control_L")
        self.expect("semicolon")
        self.eval("(define-key global-map [(control c) ?\\;] '(lambda () (interactive) (note 'sequence)))")
        self.eval("(define-key global-map 'f6 '(lambda () (interactive) (note 'busy) (sleep-for 0.5)))")
        self.screen.key("F6")
        self.expect("busy")
        self.screen.key("c", "Control_L")  # typed ahead
        self.screen.key("Greek_psi")
        self.expect("sequence")
        # Hebrew keyboards have an apostrophe on the key of w. Commands use the w.
        self.eval("(define-key global-map [(control w)] '(lambda () (interactive) (note 'letter)))")
        self.screen.label_key(25, "apostrophe")
        self.screen.label_key(38, "hebrew_shin")
        self.screen.key("apostrophe", "Control_L")
        self.expect("letter")
        self.screen.label_key(29, "Cyrillic_en")
        self.eval("(define-key global-map 'f5 '(lambda () (interactive) (note (y-or-n-p \"Sure? \"))))")
        self.screen.key("F5")
        self.wait_for("cursor-in-echo-area", "t")
        self.screen.key("Cyrillic_en")
        self.expect("t")
        # A click is no answer.
        shown = "(save-excursion (set-buffer \" *Echo Area*\") (buffer-string))"
        for ask, question, answer in (('(y-or-n-p "Sure? ")', '"Sure? (y or n) "', "nil"),
                                      ('(progn (message "Which? ") (read-char))', '"Which? "', "110")):
            self.eval(f"(define-key global-map 'f6 '(lambda () (interactive) (read-string \"\") (note {ask})))")
            self.screen.key("F6")
            self.wait_for("(minibuffer-depth)", "1")
            self.screen.type("\r")
            self.wait_for(shown, question)
            self.screen.click(1)
            self.wait_for("last-input-char", "nil")
            self.screen.type("n")
            self.expect(answer)

    def test_searching_and_replacing_read_the_keypad(self):
        self.start()
        self.eval('(progn (insert "1+2+3+4") (goto-char 1))')
        self.screen.key("s", "Control_L")
        self.screen.key("KP_Add")
        self.screen.key("KP_Enter")
        self.wait_for("(list (buffer-string) (point))", '("1+2+3+4" 3)')
        self.screen.key("percent", "Alt_L")
        self.screen.key("KP_Add")
        self.screen.type("\r-\r")
        self.screen.type("y")
        self.screen.key("KP_Enter")
        self.wait_for("(list (buffer-string) (point) (car (car message-stack)))", '("1+2-3+4" 7 message)')

    def test_the_quit_character_interrupts_what_runs(self):
        self.start()
        self.eval("(define-key global-map 'f5 '(lambda () (interactive) (note 'busy) (while t)))")
        for _ in range(2):
            self.screen.key("F5")
            self.expect("busy")
            self.screen.key("g", "Control_L")
            self.expect("(quit)")
            self.screen.key("Caps_Lock")

    def go_to(self, frame):
        self.screen.focus(self.window(frame))
        self.wait_for(f"(eq (selected-frame) {frame})", "t")

    def ask_in_two_frames(self):
        for frame, number in ("first", 1), ("other", 2):
            self.go_to(frame)
            self.screen.key("colon", "Alt_L")
            self.screen.type(f"(note {number})")
            self.wait_for("(minibuffer-depth)", str(number))

    def test_quitting_at_a_terminal_discards_earlier_keys(self):
        self.start()
        terminal = OpenedTerminal()
        self.addCleanup(terminal.close)
        self.eval(f"""(make-frame nil (make-device 'tty "{terminal.name}" '(terminal-type "xterm")))""")
        terminal.type(b"a")
        terminal.expect("a\n")
        self.eval("""(add-timeout 0.1 '(lambda (x) (message "On and on") (sit-for 0) (while t)) nil)""")
        terminal.expect("On and on")
        terminal.type(b"\x18")
        time.sleep(0.1)
        terminal.type(b"\x07")
        terminal.expect("Quit")
        terminal.type(b"d")
        terminal.expect("ad\n")

    def test_deleting_the_only_window_of_a_frame(self):
        self.start()
        self.eval("(setq first (selected-frame))")
        terminal = OpenedTerminal()
        self.addCleanup(terminal.close)
        self.eval(f"""(make-frame nil (make-device 'tty "{terminal.name}" '(terminal-type "xterm")))""")
        self.screen.key("x", "Control_L")
        self.screen.key("0")
        self.expect('(error "Attempt to delete the sole visible or iconified frame")')
        self.eval("(setq other (make-frame nil (frame-device first)))")
        self.check("(progn (delete-window (frame-selected-window other)) (list (frame-live-p other) (frame-live-p first)))",
                   "(nil t)")

    def test_a_slow_repeating_timer_does_not_block_processes(self):
        self.start()
        self.eval("""(progn (setq reported nil)
          (add-timeout 0.001 '(lambda (x)
            (or reported (setq reported (note 'late)))
            (let ((i 1000000)) (while (> (setq i (1- i)) 0)))) nil 0.001))""")
        self.expect("late")
        self.check("(+ 1 2)", "3")  # the form reaches the editor as the output of a process

    def test_questions_in_two_frames(self):
        self.start("-geometry", "60x10+0+0")
        self.eval("(setq first (selected-frame) other (make-frame '(width 60 height 10 left 0 top 500)))")
        self.ask_in_two_frames()
        self.go_to("first")
        self.screen.type("\r")
        self.expect('(error "First answer the newer question")')
        self.go_to("other")
        self.screen.type("\r")
        self.expect("2")
        self.wait_for("(minibuffer-depth)", "1")
        self.go_to("first")
        self.screen.type("\r")
        self.expect("1")
        # The older question can be answered even if its frame is deleted.
        self.wait_for("(minibuffer-depth)", "0")
        self.ask_in_two_frames()
        self.eval("(delete-frame first)")
        self.screen.type("\r")
        self.expect("2")
        self.wait_for("(minibuffer-depth)", "1")
        self.screen.key("x", "Control_L")
        self.screen.type("o\r")
        self.expect("1")

    def test_each_question_completes_its_own_names(self):
        self.write("letter", "")
        self.start("-geometry", "60x10+0+0")
        self.eval("(setq first (selected-frame) other (make-frame '(width 60 height 10 left 0 top 500)))")
        self.go_to("first")
        for key in "x", "f":
            self.screen.key(key, "Control_L")
        self.screen.type("let")
        self.go_to("other")
        self.screen.key("x", "Alt_L")
        self.wait_for("(minibuffer-depth)", "2")
        self.go_to("first")
        for in_minibuffer in "nil", "t", "nil":
            self.screen.key("x", "Control_L")
            self.screen.type("o")
            self.wait_for("(eq (selected-window) (minibuffer-window))", in_minibuffer)
        self.eval("(set-mouse-pixel-position (minibuffer-window) 9 9)")
        self.screen.click(1)
        self.screen.key("e", "Control_L")
        self.screen.key("Tab")
        self.wait_for("(file-name-nondirectory (buffer-string))", '"letter"')

    def test_a_question_of_a_frame_without_a_minibuffer(self):
        self.start("-geometry", "60x10+0+0")
        self.eval("""(setq first (selected-frame)
                           other (make-frame (list 'minibuffer (minibuffer-window) 'height 10 'left 0 'top 500)))""")
        self.eval("(progn (select-frame first) (split-window) (other-window 1) (switch-to-buffer \"text\"))")
        for closed in "nil", "(delete-frame other)":
            self.go_to("other")
            self.screen.key("colon", "Alt_L")
            self.wait_for("(minibuffer-depth)", "1")
            self.eval(closed)
            self.screen.type("(note 1)\r")
            self.expect("1")
            self.go_to("first")
            self.screen.type("x")
        self.wait_for('(save-excursion (set-buffer "text") (buffer-string))', '"xx"')

    def test_no_command_goes_on_in_another_frame(self):
        self.start("-geometry", "60x10+0+0")
        self.eval("(defun command-error (data))")
        self.eval('''(progn (setq first (selected-frame) other (make-frame '(width 60 height 10 left 0 top 500)))
                            (select-frame other)
                            (switch-to-buffer "text")
                            (insert "0123 a"))''')
        self.eval("(progn (select-frame first) (insert \"0123 a a\") (goto-char 1) (setq buffer-undo-list nil))")

        def type_in(frame, *keys):
            self.screen.focus(self.window(frame))
            self.wait_for(f"(eq (selected-frame) {frame})", "t")
            for key, *modifiers in keys:
                self.screen.key(key, *modifiers)

        control = ("Control_L",)
        type_in("first", ("space", *control), ("f", *control))  # selects the 0
        type_in("other", ("Home",), ("w", *control), ("z",))
        type_in("first", ("x",), ("y",), ("underscore", *control))
        type_in("other", ("underscore", *control))
        type_in("first", ("percent", "Alt_L"), ("a",), ("Return",), ("b",), ("Return",), ("y",))
        type_in("other", ("exclam",))
        type_in("first", ("z", "Alt_L"))
        type_in("other", ("a",))
        self.wait_for('''(mapcar '(lambda (name) (save-excursion (set-buffer name) (buffer-string)))
                                 '("*scratch*" "text"))''', '("0123 b a" "!a0123 a")')

    def test_shift_keys_that_are_caps_lock_together(self):
        self.start()
        self.eval("(define-key global-map 'f5 '(lambda () (interactive) (note 'typed)))")
        subprocess.run(["setxkbmap", "de", "neo", "-display", self.screen.name], check=True)
        self.screen.key("F5")
        self.expect("typed")
        self.check('(get-buffer "*Warnings*")', "nil")

    def test_sticky_modifiers(self):
        self.start()
        self.eval("""(progn (setq modifier-keys-are-sticky t)
                            (define-key global-map '(control f5) '(lambda () (interactive) (note 'control)))
                            (define-key global-map 'f5 '(lambda () (interactive) (note 'plain))))""")
        for key in ("Control_L", "F5", "F5", "Control_L", "Control_L", "F5"):
            self.screen.key(key)
            time.sleep(0.01)  # without a pause, the second F5 could count as a repeat of the first
        self.expect("control", "plain", "plain")
        # After C-g, Control does not apply to the next key.
        self.eval("(define-key global-map 'f6 '(lambda () (interactive) (note 'busy) (while t)))")
        self.screen.key("F6")
        self.expect("busy")
        self.screen.key("g", "Control_L")
        self.expect("(quit)")
        self.screen.key("F5")
        self.expect("plain")

    def test_the_mouse(self):
        self.start("-geometry", "80x24+0+0", LC_ALL="C.UTF-8")
        self.eval("(progn (setq current-menubar nil) (insert \"word\") (sit-for 0)"
                  " (set-mouse-pixel-position (selected-window) 9 1))")
        # Button 4 is the wheel. Its release must not end the recording of the macro. Running the macro repeats the
        # click of button 1. This must not count as a double click, which would select the word, and must find the
        # empty line that the macro has just made.
        self.screen.key("x", "Control_L")
        self.screen.type("(")
        self.screen.click(4)
        self.screen.key("a", "Control_L")
        self.screen.type("\r")
        self.wait_until_idle()
        self.screen.click(1)
        self.screen.type("Z")
        self.screen.key("x", "Control_L")
        self.screen.type(")")
        self.screen.key("x", "Control_L")
        self.screen.type("e")
        self.wait_for(r'(equal (buffer-string) "Z\nZ\nword")', "t")
        # A keyboard macro contains the command chosen from the menu, so running the macro does not open the menu.
        self.check("(let ((executing-kbd-macro t)) (mouse-edit-menu nil) (popup-up-p))", "nil")
        # Text typed at the end of a line does not go into the hidden lines after it.
        self.eval(r'''(progn (erase-buffer) (insert "ab\n  c\nd") (setq selective-display 1) (sit-for 0)
                         (set-mouse-pixel-position (selected-window) 200 1))''')
        self.screen.click(1)
        self.screen.type("Z")
        self.wait_for(r'(equal (buffer-string) "abZ\n  c\nd")', "t")
        # A click's position is never between the bytes of a letter, even if the text has changed since it was drawn.
        self.eval("""(define-key global-map 'button1 '(lambda (event) (interactive "e")
                       (goto-char 1) (insert "x")
                       (note (equal (event-closest-point event) (letter-beginning (event-closest-point event))))))""")
        self.eval(r"""(progn (erase-buffer) (insert "\342\202\254\342\202\254") (sit-for 0)
                        (set-mouse-pixel-position (selected-window) 15 1))""")
        self.screen.click(1)
        self.expect("t")
        self.eval("""(define-key global-map 'button1 '(lambda (event) (interactive "e")
                       (note (list (event-button event) (event-x-pixel event) (event-y-pixel event)))))""")
        self.screen.point(123, 45)
        self.screen.click(1)
        self.expect("(1 123 45)")
        self.eval("(progn (setq below (split-window)) (sit-for 0) (set-mouse-pixel-position below 0 0))")
        self.check("(equal (mouse-pixel-position) (cons below '(0 . 0)))", "t")


class Resources(OnDisplay):
    def test_values(self):
        self.start()
        for line, kind, value in (
                ("mine: 12", "integer", "12"), ("mine: 12abc", "integer", None),
                ("mine: -3", "integer", "-3"), ("mine: -3", "natnum", None),
                ("mine: off", "boolean", "(nil)"), ("mine: Yes", "boolean", "(t)"),
                ("mine: maybe", "boolean", None), ("mine: a b", "string", '"a b"')):
            self.eval(f'(x-put-resource "*{line}")')
            form = f"""(x-get-resource "mine" "Mine" '{kind})"""
            if value is None:
                self.assertRegex(self.eval(form), r"^\(error ")
                form = form[:-1] + " nil nil t)"
            self.check(form, value or "nil")
        self.check("""(x-get-resource "none" "None" 'boolean)""", "nil")
        self.assertRegex(self.eval('(x-put-resource "no colon")'), "Invalid resource line")

    def test_later_settings_override_general_resources(self):
        self.start("-xrm", "*scrollBarWidth: 25", "-xrm", "*frame.other.scrollBarWidth: 30",
                   "-xrm", "*bold.attributeBackground: red")
        self.eval("""(progn (setq frames (list (selected-frame) (make-frame '(name "other"))))
          (defun look () (mapcar '(lambda (f) (list (specifier-instance scrollbar-width f)
                                                    (color-instance-name (face-property-instance 'bold 'background f)))) frames)))""")
        self.check("(look)", '((25 "red") (30 "red"))')
        self.eval("""(progn (set-specifier scrollbar-width 10) (set-face-background 'bold "blue"))""")
        self.check("(look)", '((10 "blue") (30 "blue"))')


class Displays(OnDisplay):
    def test_names(self):
        self.start()
        name = self.screen.name
        for same in (name, name + ".0", "unix" + name, "localhost" + name + ".0"):
            self.check(f"""(eq (find-device "{same}" 'x) (default-x-device))""", "t")
        self.check(f"""(find-device "{name}.1" 'x)""", "nil")

    def test_one_of_two_displays_vanishes(self):
        self.start(LC_ALL="C.UTF-8")
        self.eval(r'(insert "\305\201")')  # each display has its own font for this letter
        other = self.display()
        self.eval(f"""(progn (setq device (make-device 'x "{other.name}")) (make-frame nil device))""")
        self.check("(eq (default-x-device) device)", "nil")
        # A long command that draws on the display, and sends it other requests.
        self.forms.write("""(let ((frame (selected-frame device)) (i 0))
          (note 'begun)
          (sleep-for 0.5)
          (while (< i 200) (redraw-frame frame t) (x-get-resource "a" "A" 'string frame nil t) (setq i (1+ i)))
          (make-frame nil device))\n""")
        self.expect("begun")
        other.kill()
        self.assertRegex(self.next_note(), "The connection to the display is lost")
        self.editor.send_signal(signal.SIGPIPE)  # as if the library had written to the broken connection
        self.wait_for("(device-live-p device)", "nil")

    def test_a_display_vanishes_while_it_is_opened(self):
        self.start()
        tunnel = Tunnel(self.display())
        form = f"""(condition-case nil (progn (make-frame nil (setq device (make-device 'x "{tunnel.name}"))) 'made)
                     (error 'lost))"""
        form = " ".join(form.split())
        self.check(form, "made")
        self.eval("(delete-device device t)")
        whole = tunnel.passed
        for part in range(16):
            tunnel.open(whole * part // 16)
            self.check(form, "lost")
        tunnel.open(whole * 2)
        self.check(form, "made")
        self.wait_for("(length (frame-list))", "2")

    def test_a_display_vanishes_while_it_gets_the_clipboard(self):
        self.start()
        tunnel = Tunnel(self.display())

        def fill(limit):
            self.eval(f"""(progn (make-frame nil (setq device (make-device 'x "{tunnel.name}")))
                                 (own-selection "text" 'CLIPBOARD device) (sit-for 0.1))""")
            tunnel.open(limit)
            self.check("(x-fill-motif-clipboard 1000)", "nil")

        fill(2**40)
        whole = tunnel.passed
        self.eval("(delete-device device t)")
        for part in range(7):
            tunnel.open(2**40)
            fill(whole * part // 10)
            self.wait_for("(device-live-p device)", "nil")

    def test_a_display_is_closed_and_opened_again(self):
        self.start()
        other = self.display()
        self.eval(f"""(progn (setq frame (selected-frame))
                             (select-frame (make-frame nil (make-device 'x "{other.name}")))
                             (delete-frame frame t)
                             (popup-dialog-box '("Well?" ["Yes" ignore t])))""")
        for _ in range(2):
            self.check(f"""(let* ((device (make-device 'x "{self.screen.name}"))
                                  (frames (list (make-frame nil device) (make-frame nil device))))
              (dolist (frame frames)
                (select-frame frame)
                (popup-dialog-box '("Well?" ["Yes" ignore t]))
                (sit-for 0))
              (dolist (frame frames) (delete-frame frame t)))""", "nil")
        self.check("(sit-for 0.1)", "t")  # a printed X error would be read instead of the "t"

    def test_a_display_is_opened_while_a_process_writes(self):
        self.start()
        other = self.display()
        other.atom("Pixel Sets")  # if this atom exists, Motif waits for an event on the display
        self.check(f"""(progn (set-process-filter (start-process "yes" nil "yes") 'ignore)
                              (frame-live-p (make-frame nil (make-device 'x "{other.name}"))))""", "t")

    def test_a_display_that_never_answers(self):
        self.start()
        with socket.create_server(("127.0.0.1", 0), backlog=0) as silent:
            open_it = f"""(make-device 'x "127.0.0.1:{silent.getsockname()[1] - 6000}")"""
            # The system accepts one connection for the silent server. The second attempt to connect has to wait.
            self.forms.write(f"(let ((inhibit-quit t)) (note 'begun) (condition-case nil {open_it} (error nil)) {open_it})\n")
            self.expect("begun")
            begun = time.monotonic()
            self.screen.key("g", "Control_L")
            self.assertRegex(self.next_note(), "X server|quit")
            self.assertLess(time.monotonic() - begun, 14)  # the editor itself gives up after 15 seconds

    def test_the_last_display_vanishes(self):
        self.start("letter")
        self.eval('(insert "Dear")')
        self.screen.kill()
        self.assertEqual(self.editor.wait(PATIENCE), 70)
        with open(os.path.join(self.folder, "#letter#")) as file:
            self.assertEqual(file.read(), "Dear")

    def test_a_resource_that_would_break_the_toolkit(self):
        editor = subprocess.run([program("tessel"), "-q", "-xrm", "*geometry: 80x24"], stdin=subprocess.DEVNULL,
                                capture_output=True, timeout=PATIENCE, check=False,
                                env={**os.environ, "DISPLAY": self.display().name})
        self.assertEqual(editor.returncode, 255)
        self.assertIn(b"You should always use", editor.stderr)
        self.assertIn(b"Invalid geometry resource", editor.stderr)

    def test_a_display_that_is_not_there(self):
        editor = subprocess.run([program("tessel"), "-d", ":987"], stdin=subprocess.DEVNULL,
                                capture_output=True, timeout=PATIENCE, check=False)
        self.assertNotEqual(editor.returncode, 0)
        self.assertIn(b"X server not responding", editor.stderr)


if __name__ == "__main__":
    unittest.main()
