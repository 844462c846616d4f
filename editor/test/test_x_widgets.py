"""Menus, dialog boxes, scrollbars and toolbars on an X display, and the mouse in text."""

import signal
import time
import unittest

from test_x_display import OnDisplay

# With this font, menu items are 19 pixels high, and the menubar 23. The text has a border of 4 pixels.
FONTS = ("-fn", "6x13", "-xrm", "*menubar*Font: 6x13", "-xrm", "*popup*Font: 6x13")
TEXT_TOP = 23 + 4


class Widgets(OnDisplay):
    def start(self, *arguments, **environment):
        super().start("-geometry", "80x24+0+0", *FONTS, *arguments, **environment)
        self.wait_for("(frame-visible-p (selected-frame))", "t")
        self.wait_until_idle()

    def settle(self):
        self.eval("(sit-for 0)")


class Menus(Widgets):
    def test_menubar(self):
        self.start()
        self.eval("""(setq current-menubar
          '(("File" ["Open" (note 'open) t] ["Off" (note 'off) nil]
                    ("More" :filter (lambda (items) (cons ["Made" (note 'made) t] items)) ["Old" old t]))
            ("Gone" :included nil ["X" x t])
            nil
            ("Help" ["Me" (note 'help) t])))""")
        self.settle()
        self.screen.point(10, 10)
        self.screen.click(1)
        self.settle()
        self.screen.point(10, 30)
        self.screen.click(1)
        self.expect("open")
        # Over the disabled item to the submenu, and into it.
        self.screen.drag(1, (10, 10), (10, 30), (10, 50), (10, 70), (60, 70), (70, 70))
        self.expect("made")
        self.screen.drag(1, (10, 10), (10, 50))
        # A release outside of the menu chooses nothing.
        self.screen.drag(1, (10, 10), (10, 30), (300, 200))
        width = int(self.eval("(frame-pixel-width)"))
        self.screen.drag(1, (width - 20, 10), (width - 20, 30))
        self.expect("help")
        # A key closes the menu, and does nothing else.
        self.screen.focus(self.window())
        self.screen.point(10, 10)
        self.screen.click(1)
        self.settle()
        for key in ("Escape", "d"):
            self.screen.key(key)
        self.wait_for("(buffer-string)", '"d"')
        # An error in one item does not affect the others.
        self.eval("""(setq current-menubar '(("Some" ["Bad" bad (error "No")] ["Good" (note 'good) t])))""")
        self.settle()
        self.screen.drag(1, (10, 10), (10, 30), (10, 50))
        self.expect("good")
        # Hiding the menubar leaves room for one more line. The frame keeps its size.
        self.check("""(mapcar '(lambda (shown) (set-specifier menubar-visible-p shown) (sit-for 0) (frame-height))
                              '(nil t nil t))""", "(25 24 25 24)")

    def test_a_choice_waits_for_earlier_keys(self):
        self.start()
        self.eval("""(progn (insert "text") (setq current-menubar
          '(("Edit" ["Copy" (note (buffer-substring (mark) (point))) t]))))""")
        self.screen.focus(self.window())
        self.wait_until_idle()
        self.editor.send_signal(signal.SIGSTOP)  # all events arrive at once, as on a slow connection
        for key in "a", "space", "e":
            self.screen.key(key, "Control_L")
        for y in 10, 30:
            self.screen.point(10, y)
            self.screen.click(1)
            time.sleep(0.01)  # gives each click its own time stamp
        self.editor.send_signal(signal.SIGCONT)
        self.expect('"text"')
        self.wait_until_idle()
        # The menu has released the pointer, so other programs can grab it.
        self.assertEqual(self.screen.XGrabPointer(self.screen.display, self.screen.root, 0, 0, 1, 1, 0, 0, 0), 0)

    def test_a_menu_opens_after_earlier_drags(self):
        self.start()
        self.eval("""(progn (insert "some text") (setq current-menubar
          '(("Edit" ["Copy" (note (buffer-substring (mark) (point))) (mark)]))))""")
        self.screen.focus(self.window())
        self.wait_until_idle()
        self.editor.send_signal(signal.SIGSTOP)  # all events arrive at once, as on a slow connection
        self.screen.key("x")
        self.screen.drag(1, (5, TEXT_TOP + 5), (29, TEXT_TOP + 5))
        self.screen.drag(1, (10, 10), (10, 30))
        self.editor.send_signal(signal.SIGCONT)
        self.expect('"some"')

    def test_prefix_arguments(self):
        self.start()
        self.eval("""(setq current-menubar '(("Edit" ["Note" (note current-prefix-arg) t])))""")
        self.screen.focus(self.window())
        self.screen.key("3", "Alt_L")
        self.screen.key("x")
        for expected in "nil", "2":
            self.wait_until_idle()
            self.screen.drag(1, (10, 10), (10, 30))
            self.expect(expected)
            self.screen.key("2", "Alt_L")
        self.screen.key("y")
        self.wait_for("(buffer-string)", '"xxxyy"')

    def test_double_clicks_on_items(self):
        self.start("-xrm", "*multiClickTime: 100000")  # all clicks at one place count as double clicks
        self.eval("""(progn (insert "text") (setq current-menubar
          '(("File" ["Save As" (note (read-string "Name: ")) t]
                    ["Describe Key" (note (key-description (read-key-sequence "Key: "))) t]))))""")
        self.screen.focus(self.window())
        for item, answer in (30, "new\r"), (49, "k"):
            for y in 10, item, item:
                self.screen.point(10, y)
                self.screen.click(1)
                self.wait_until_idle()
            self.screen.type(answer)
            self.expect(f'"{answer.strip()}"')
        self.screen.point(20, 30)
        self.screen.click(1)
        self.wait_for("(point)", "3")

    def test_a_choice_ends_query_replace(self):
        self.start()
        self.screen.focus(self.window())
        for command in "end-of-buffer", "(goto-char 4)":  # an item has a command or a form
            self.eval(f"""(progn (erase-buffer) (insert "one") (goto-char 1)
                                 (setq current-menubar '(("Edit" ["End" {command} t]))))""")
            self.screen.key("percent", "Alt_L")
            self.screen.type("o\rx\r")
            self.wait_until_idle()
            self.screen.drag(1, (10, 10), (10, 30))
            self.wait_for("(point)", "4")
            self.screen.type("y")
            self.wait_for("(buffer-string)", '"oney"')

    def test_each_display_has_its_own_menu(self):
        self.start()
        other = self.display()
        self.eval(f"""(progn (setq current-menubar '(("File" ["Open" (note 'open) t])))
                             (make-frame nil (make-device 'x "{other.name}")) (sit-for 0))""")

        def open_menu(display):
            display.point(10, 10)
            display.click(1)
            self.settle()
            display.point(100, 100)

        def type_into(display, text):
            display.key("x")
            self.wait_for('(save-excursion (set-buffer "*scratch*") (buffer-string))', f'"{text}"')

        open_menu(self.screen)
        type_into(other, "x")
        open_menu(other)
        other.key("Escape")
        type_into(other, "xx")
        self.screen.key("Escape")
        type_into(self.screen, "xxx")
        open_menu(self.screen)
        open_menu(other)
        self.screen.point(10, 30)
        self.screen.click(1)
        self.expect("open")

    def test_a_frame_is_deleted_while_its_menu_opens(self):
        self.start()
        # Opening the File menu deletes its frame. A new frame's menu may then get the same memory, but the editor must
        # not take it for the deleted one.
        self.eval("""(progn (setq old (selected-frame) current-menubar
          '(("File" :filter (lambda (items)
                              (setq-default current-menubar '(("Edit" ["Good" (note 'good) t])))
                              (make-frame '(left 0 top 400))
                              (delete-frame old t)
                              (make-frame '(left 0 top 0))
                              items)
             ["Bad" (note 'bad) t]))) (sit-for 0))""")
        self.screen.drag(1, (10, 10), (10, 30))
        self.check("(progn (sit-for 0) (frame-live-p old))", "nil")
        self.screen.drag(1, (10, 10), (10, 30))
        self.expect("good")

    def test_menubars_with_mistakes(self):
        self.start()
        self.eval("""(progn
          (defun handles-its-error (&optional items) (condition-case nil (car 5) (error (or items t))))
          (setq activate-menubar-hook '(handles-its-error (lambda () (note 'opened)))
                current-menubar
                '(("Some" :filter handles-its-error 3 ["Bad" bad] ["Good" (note 'good) (handles-its-error)])
                  unknown nil ("Wrong" :colour t ["X" x t]) nil ("Last" ["Me" (note 'last) t]))))""")
        self.check("(sit-for 0)", "t")  # redisplay works
        width = int(self.eval("(frame-pixel-width)"))
        for x, answer in ((10, "good"), (width - 20, "last"), (10, "good")):
            self.screen.drag(1, (x, 10), (x, 30))
            self.expect("opened", answer)
        self.check("""(let ((warnings 0))
          (set-buffer "*Warnings*")
          (goto-char 1)
          (while (re-search-forward "^(" nil t) (setq warnings (1+ warnings)))
          warnings)""", "5")  # one for each mistake
        self.check("(progn (setq current-menubar (nconc current-menubar current-menubar)) (sit-for 0))", "t")

    def test_letters_of_latin_1(self):
        self.start(LC_ALL="C.UTF-8")

        def bar(title):
            self.eval(f"""(progn (setq current-menubar '(("{title}" ["X" x t]))) (sit-for 0))""")
            self.wait_until_idle()
            return self.screen.pixels(self.screen.top_level(self.window()), 0, 0, 100, 20)

        # A byte that is not part of a UTF-8 letter is shown as a letter of Latin-1.
        self.assertEqual(bar(r"caf\303\251"), bar(r"caf\351"))
        self.assertNotEqual(bar(r"\342\202\254"), bar("?"))  # a euro sign
        self.assertNotEqual(bar(r"caf\351 ?"), bar("cafe ?"))
        self.assertEqual(bar(r"a\342\200\213b"), bar("a?b"))  # a letter without a width

    def test_popup_menus(self):
        self.start()
        self.eval("""(setq menu-no-selection-hook '((lambda () (note 'nothing)))
                           menu '("Title" ["One" one t] ["Two" (note (popup-up-p)) t]))""")
        self.eval("""(define-key global-map 'button3 '(lambda (e) (interactive "e") (popup-menu menu e)))""")
        self.screen.point(200, 200)
        self.screen.click(3)
        self.wait_for("(popup-up-p)", "t")
        self.screen.point(210, 250)  # on the second item
        self.screen.click(1)
        self.expect("nil")
        self.eval("""(list-fonts "-")""")  # waits until the server has released the pointer
        self.screen.point(200, 200)
        self.screen.click(3)
        self.wait_for("(popup-up-p)", "t")
        time.sleep(0.25)  # an immediate click would count as a part of the click that opened the menu
        self.screen.point(100, 100)
        self.screen.click(1)
        self.expect("nothing")

    def test_keys_close_menus(self):
        self.start()
        screen = self.screen
        self.eval("""(defun open-menu () (popup-menu '("Title" ["One" one t] ["Two" two t])) (sit-for 0) (popup-up-p))""")

        def type_into(window):
            screen.focus(window)
            screen.key("a")
            self.wait_for("(prog1 (buffer-string) (erase-buffer))", '"a"')

        # The focus follows the pointer into the menu.
        screen.point(200, 200)
        self.check("(open-menu)", "t")
        screen.point(210, 250)
        screen.key("Escape")
        self.wait_for("(popup-up-p)", "nil")
        type_into(self.window())
        # Escape closes a menu even if another program has grabbed the pointer.
        screen.XGrabPointer(screen.display, screen.root, 0, 0, 1, 1, 0, 0, 0)
        self.check("(open-menu)", "t")
        screen.focus(self.window())
        screen.key("Escape")
        self.wait_for("(popup-up-p)", "nil")
        screen.XUngrabPointer(screen.display, 0)
        type_into(self.window())
        # C-g closes a menu while Lisp is busy.
        self.check("(open-menu)", "t")
        screen.focus(self.window())
        self.forms.write("(let ((inhibit-quit nil)) (note 'busy) (while t))\n")
        self.expect("busy")
        screen.key("g", "Control_L")
        self.expect("(quit)")
        self.wait_for("(popup-up-p)", "nil")
        type_into(self.window())
        # The menu closes when the user goes to another program.
        self.check("(open-menu)", "t")
        screen.XSetInputFocus(screen.display, screen.root, 1, 0)
        screen.sync()
        self.wait_for("(popup-up-p)", "nil")
        type_into(self.window())
        # A new frame closes the menu.
        self.check("(open-menu)", "t")
        self.eval("(progn (setq other (make-frame '(left 600 width 30))) (sit-for 0))")
        type_into(self.window("other"))
        type_into(self.window())

    def test_clicks_that_choose_nothing(self):
        self.start("-xrm", "*multiClickTime: 100000")  # all clicks at one place count as double clicks
        self.eval("""(define-key global-map 'button3 '(lambda (e) (interactive "e")
          (popup-menu '("Title" ["One" (note 1) t] ["Two" (note 2) t]) e)))""")
        self.eval("(progn (set-frame-position nil 495 403) (sit-for 0))")
        # The menu is moved to fit on the screen, so an item is under the pointer.
        self.screen.point(990, 785)
        self.screen.press(3)
        self.wait_for("(popup-up-p)", "t")
        self.screen.point(989, 784)
        self.screen.press(3, 0)
        self.screen.click(5)  # the wheel
        self.check("(list (popup-up-p) (list-fonts \"-\"))", "(t nil)")
        self.screen.drag(1, (990, 785), (985, 765))
        self.expect("1")

    def test_wrong_descriptions(self):
        self.start()
        for item, message in (
                ('["A" b]', "button descriptors must be at least 3 long"),
                ('["A" b :active]', "button descriptor has an odd number of keywords and values"),
                ('["A" b :active t c t]', "not a keyword"),
                ('["A" b :colour t]', "unknown menu item keyword"),
                ('["A" b :filter t]', ":filter keyword not permitted on leaf nodes"),
                ('["A" b :style wide]', "unknown style"),
                ('["A" b :style text :selected t]',
                 ":selected only makes sense with :style toggle, radio or button"),
                ("nil", "nil may not appear in menu descriptions"),
                ("3", "unrecognized menu descriptor"),
                ("(a)", "menu name (first element) must be a string"),
                ('("A" :filter)', "keyword in menu lacks a value"),
                ('("A" :active t)', "unknown menu cascade keyword"),
                ('["A" b :included nil]', "no menu")):
            title = "" if "included" in item else '["A" b t]'
            titles = "(popup-menu-titles nil)"
            form = f"""(let ({titles}) (condition-case e (popup-menu '("M" {title} {item})) (error (nth 1 e))))"""
            self.check(form, f'"{message}"')
        self.check("(popup-up-p)", "nil")

    def test_dialog_boxes(self):
        self.start()
        self.eval("(setq menu-no-selection-hook '((lambda () (note 'nothing))))")
        for answer, key in (("yes", ("Return",)), ("no", ("Tab", "space")), ("no", ("Tab", "Return")),
                            ("yes", ("KP_Enter",)), ("no", ("Tab", "KP_Enter")), ("nothing", ("g Control_L",)),
                            ("nothing", ("Escape",)), ("nothing", ("Tab", "Escape"))):
            self.eval("""(popup-dialog-box '("Well?" ["Yes" (note 'yes) t] ["No" (note 'no) t]))""")
            self.wait_until_idle()
            width, height = (int(self.eval(f"(frame-pixel-{size})")) for size in ("width", "height"))
            self.screen.point(width // 2, height // 2)
            for name in key:
                self.screen.key(*name.split())
            self.expect(answer)
        for enter in "Return", "KP_Enter":
            self.eval("""(popup-dialog-box '("Name?" ["" note :style text] ["Yes" (note 'yes) t]))""")
            self.wait_until_idle()
            for name in "y", "x", "Home", "End", "Left", "BackSpace", enter:
                self.screen.key(name)
            self.expect('"x"', "yes")
        self.check("(popup-up-p)", "nil")

    def test_copying_and_pasting_in_dialog_boxes(self):
        self.start()
        self.eval("""(own-selection "ab" 'CLIPBOARD)""")
        self.eval("""(popup-dialog-box '("Name?" ["" note :style text] ["Yes" (note 'yes) t]))""")
        self.wait_until_idle()
        self.screen.focus(self.screen.window("Prompt"))
        for key in ("Insert Shift_L", "Left Shift_L", "Insert Control_L", "End", "Insert Shift_L",
                    "Left Shift_L", "Insert Shift_L", "Return"):  # the last paste replaces what is selected
            self.screen.key(*key.split())
            self.wait_until_idle()
        self.expect('"abb"', "yes")

    def test_letters_in_dialog_boxes(self):
        self.start(LC_ALL="C.UTF-8")
        self.screen.label_key(200, "eacute")

        def box(question):
            self.eval(f"""(popup-dialog-box '("{question}" ["x" note :style text] ["Yes" (note 'yes) t]))""")
            self.wait_until_idle()
            window = self.screen.window("Prompt")
            picture = self.screen.pixels(window, 0, 0, 100, 50)
            self.screen.focus(window)
            for event in 1, 0:
                self.screen.XTestFakeKeyEvent(self.screen.display, 200, event, 0)
            self.screen.key("Return")
            self.expect('"\u00e9"'.encode().decode("latin-1"), "yes")
            return picture

        self.assertNotEqual(box(r"\305\201"), box("?"))

    def test_letters_in_dialog_boxes_with_256_colours(self):
        self.screen_size = "1000x800x8"
        self.start(LC_ALL="C.UTF-8")
        self.eval(r"""(popup-dialog-box '("\320\250" ["Yes" note t]))""")
        self.wait_until_idle()
        message = self.screen.picture(self.screen.window("Question"))[5:40]
        rows = {tuple(row[20:45]) for row in message}
        self.assertGreater(len(rows), 2)  # a black box would have equal rows


class Bars(Widgets):
    def scrollbar(self, frame="(selected-frame)"):
        """Return pixels of the frame's scrollbar."""
        self.settle()
        self.wait_until_idle()
        x = int(self.eval(f"(frame-pixel-width {frame})")) - 10
        return self.screen.pixels(self.screen.top_level(self.window(frame)), x, 30, 1, 300)

    def test_scrollbar(self):
        self.start()
        self.eval("(progn (setq current-menubar nil) (let ((i 0)) (while (< i 200) (setq i (1+ i)) "
                  "(insert (format \"%03d\\n\" i)))) (goto-char 1))")
        self.settle()
        x = int(self.eval("(frame-pixel-width)")) - 10
        bottom = 4 + int(self.eval("(- (window-pixel-height) 30)"))

        def wait_for_top(condition):
            self.wait_for(f"(let ((line (progn (sit-for 0) (/ (1- (window-start)) 4)))) {condition})", "t")

        self.screen.point(x, bottom)
        self.screen.click(1)
        wait_for_top("(= line 1)")
        self.screen.point(x, bottom - 30)
        self.screen.click(1)
        wait_for_top("(> line 15)")
        self.screen.hold("Control_L", 1)
        self.screen.point(x, 10)
        self.screen.click(1)
        self.screen.hold("Control_L", 0)
        wait_for_top("(= line 0)")
        # The thumb follows the mouse down to the end, and back to the beginning.
        self.screen.drag(1, (x, 25), (x, 100), (x, 200), (x, 400))
        wait_for_top("(= line 199)")
        self.screen.drag(1, (x, bottom - 15), (x, 100), (x, 0))
        wait_for_top("(= line 0)")
        # The Delete key, pressed during a drag, scrolls the window back to where it was.
        self.screen.drag(1, (x, 40), (x, 70), (x, 120))
        wait_for_top("(> line 15)")
        self.wait_until_idle()
        start = self.eval("(window-start)")
        self.screen.point(x, 120)
        self.screen.press(1)
        self.screen.point(x, 200)
        wait_for_top("(> line 80)")
        self.screen.key("Delete")
        self.wait_for("(progn (sit-for 0) (window-start))", start)
        self.screen.press(1, 0)
        # Delete does not scroll back if the mouse button scrolled by pages.
        self.screen.point(x, 30)
        self.screen.press(1)
        wait_for_top("(< line 15)")
        self.screen.key("Delete")
        self.screen.press(1, 0)
        self.wait_until_idle()
        self.check(f"(progn (sit-for 0) (< (window-start) {start}))", "t")

    def test_the_thumb_returns_with_the_text(self):
        self.start()
        self.eval(r"(progn (insert (make-string 100 ?\n)) (goto-char 1))")
        thumb = self.scrollbar()
        x = int(self.eval("(frame-pixel-width)")) - 10
        self.screen.drag(1, (x, 60), (x, 100), (x, 200))
        self.wait_for("(progn (sit-for 0) (> (window-start) 20))", "t")
        self.wait_until_idle()
        self.eval("(goto-char 1)")
        self.assertEqual(self.scrollbar(), thumb)

    def test_a_frame_is_deleted_while_its_thumb_is_held(self):
        self.start()
        self.eval("""(progn (insert "a buffer with few lines, but more letters than the other shows")
                            (setq first (selected-frame) other (make-frame '(left 600 width 40))))""")
        self.wait_for("(frame-visible-p other)", "t")
        thumb = self.scrollbar("first")
        self.eval(r"""(progn (switch-to-buffer "long") (insert (make-string 200 ?\n)) (goto-char 1)
                             (set-window-buffer (frame-selected-window other) "long") (sit-for 0))""")
        self.screen.point(600 + int(self.eval("(frame-pixel-width other)")) - 10, 60)
        self.screen.press(1)
        self.screen.point(700, 200)
        self.wait_for("(progn (sit-for 0) (> (window-start (frame-selected-window other)) 1))", "t")
        self.eval("""(progn (delete-frame other) (list-fonts "-"))""")  # waits until the server has deleted the window
        self.screen.focus(self.window("first"))
        self.screen.key("a")
        self.wait_for("(char-before (point))", "97")
        self.eval('(switch-to-buffer "*scratch*")')
        self.assertEqual(self.scrollbar("first"), thumb)

    def test_a_scrollbar_disappears_while_it_is_held(self):
        self.start()
        self.eval("(setq current-menubar nil)")
        right = int(self.eval("(frame-pixel-width)")) - 4
        arrow, rim = right - 8, right - 15
        for x, form in ((arrow, "(delete-other-windows)"), (rim, "(delete-other-windows)"),
                        (arrow, "(progn (make-frame-invisible nil t) (sit-for 0.1) (make-frame-visible))")):
            self.eval("(progn (split-window) (sit-for 0) nil)")
            self.screen.point(x, int(self.eval("(nth 3 (append (window-pixel-edges (next-window)) nil))")) - 26)
            self.screen.press(1)
            self.wait_until_idle()
            self.eval(f"""(progn {form} (sit-for 0) (list-fonts "-") nil)""")  # waits until the server has made the change
            self.wait_for("(frame-visible-p)", "t")
            self.screen.point(100, 100)
            self.screen.press(1, 0)
            self.screen.focus(self.window())
            self.screen.key("a")
            self.wait_for("(prog1 (char-before (point)) (erase-buffer))", "97")

    def test_shadows_of_a_pattern(self):
        file = self.write("a.xbm", "#define a_width 2\n#define a_height 2\nstatic char a_bits[] = {\n0x01, 0x02};\n")
        widgets = "menubar*top", "menubar*bottom", "XzwScrollBar*top", "XzwScrollBar*bottom", "topToolBar", "bottomToolBar"
        self.start(*(word for name in widgets for word in ("-xrm", f"*{name}ShadowPixmap: {file}")))
        frame = self.screen.pixels(self.screen.top_level(self.window()), 10, 1, 100, 1)
        self.assertEqual(len(set(frame[0])), 2)

    def test_toolbar(self):
        self.start()
        self.eval("(set-specifier top-toolbar-height 0)")
        height = int(self.eval("(frame-pixel-height)"))
        self.eval("""(progn
          (set-specifier top-toolbar-height 30)
          (set-specifier top-toolbar (list (vector (list (make-glyph [string :data "Go"])) '(note 'gone) t "")
                                           (vector (list (make-glyph [string :data "Off"])) '(note 'off) nil "")
                                           nil
                                           (vector (list (make-glyph [string :data "End"])) '(note 'end) t ""))))""")
        self.settle()
        self.check("(list (frame-height) (frame-pixel-height))", f"(24 {height + 30})")
        width = int(self.eval("(frame-pixel-width)"))
        for x in (5, 25, width - 10):
            self.screen.point(x, 23 + 15)
            self.screen.click(1)
        self.expect("gone", "end")
        self.screen.drag(1, (5, 38), (300, 200))  # released somewhere else
        self.screen.drag(1, (5, 38), (300, 200), (6, 38))
        self.expect("gone")
        self.eval("(progn (set-specifier top-toolbar-visible-p nil) (sit-for 0))")
        self.check("(list (frame-height) (frame-pixel-height))", f"(24 {height})")
        self.eval("""(progn (set-specifier left-toolbar (list (vector (list (make-glyph "Go")) '(note 'gone) t "")))
                            (set-specifier left-toolbar-width 30))""")
        self.settle()
        self.screen.point(5, 23 + 2)  # beside the border above the text
        self.screen.click(1)
        self.expect("gone")
        # A button can take its glyphs from a variable. A wrong value in the variable must do no harm.
        self.eval("""(progn (setq glyphs (list (make-glyph "a")))
                            (set-specifier top-toolbar (list [glyphs ignore t nil]))
                            (set-specifier top-toolbar-visible-p t) (sit-for 0) (setq glyphs '("a"))
                            (set-specifier toolbar-buttons-captioned-p nil) (sit-for 0))""")
        self.check("(frame-height)", "24")

    def test_toolbars_of_single_buffers(self):
        self.start("-ib", "0")
        self.check("""(progn
          (setq a (current-buffer) b (get-buffer-create "b"))
          (defun edges () (sit-for 0) (append (window-pixel-edges) (list (window-height))))
          (set-specifier default-toolbar '([:style 3D])) (set-specifier default-toolbar-height 39)
          (setq shown (edges))
          (defun changes (buffer)
            (set-window-buffer nil buffer)
            (let ((old shown)) (mapcar '(lambda (new) (prog1 (- new (car old)) (setq old (cdr old)))) (edges))))
          (changes a))""", "(0 0 0 0 0)")
        for form, changes in (
                ("default-toolbar-visible-p nil", "(0 0 0 39 3)"),
                ("default-toolbar-height 78", "(0 0 0 -39 -3)"),
                ("left-toolbar '([:style 2D])) (set-specifier left-toolbar-width 40", "(0 0 -40 0 0)")):
            self.check(f"(progn (set-specifier {form} b) (changes b))", changes)
            self.check("(changes a)", "(0 0 0 0 0)")
            self.eval(f"(remove-specifier {form.split()[0]} b)")

    def test_what_is_under_the_mouse(self):
        self.start()
        self.eval("""(progn
          (set-specifier default-toolbar (list (vector (list (make-glyph "Go")) '(note 'gone) t "Goes away")))
          (insert "on this") (set-extent-mouse-face (make-extent 4 8) 'highlight) (sit-for 0))""")
        window, button, text = self.window(), (5, 40), (4 + 6 * 4, TEXT_TOP + 37 + 6)
        # First over the minibuffer, where nothing is highlighted.
        self.screen.point(100, TEXT_TOP - 12 + int(self.eval("(frame-pixel-height)")))
        self.wait_until_idle()
        self.screen.point(*text)
        light_green = 0x90ee90
        self.screen.wait_for(lambda: light_green in self.screen.pixels(window, 0, 37 + 6, 60, 1)[0], "highlighted text")
        self.screen.point(*button)
        self.wait_for("(car message-stack)", '(help-echo . "Goes away")')
        up = self.screen.pixels(window, 1, 0, 1, 1)
        self.screen.press(1)
        self.screen.wait_for(lambda: self.screen.pixels(window, 1, 0, 1, 1) != up, "button that is down")
        self.screen.point(*text)
        self.screen.wait_for(lambda: self.screen.pixels(window, 1, 0, 1, 1) == up, "button that came up")
        self.screen.press(1, 0)
        self.screen.drag(1, button, text, button)
        self.expect("gone")


class Mouse(Widgets):
    def place(self, line, column):
        return 4 + 6 * column + 3, TEXT_TOP + 13 * line + 6

    def test_text(self):
        self.start()
        self.eval(r'(progn (insert "one two\nthree fo_r\nfive\n") (goto-char 1))')
        self.settle()
        self.screen.drag(1, self.place(0, 4), self.place(0, 6), self.place(1, 5))
        self.wait_for(r'(list (point) (mark) (equal (get-selection) "two\nthree"))', "(14 5 t)")
        self.screen.point(*self.place(1, 7))
        self.screen.click(1)
        time.sleep(0.01)  # a double click needs two different time stamps
        self.screen.click(1)
        self.wait_for("(list (point) (mark) (get-selection))", '(19 15 "fo_r")')
        self.screen.point(*self.place(2, 0))
        self.screen.click(2)
        self.wait_for("(buffer-substring 20 28)", '"fo_rfive"')
        self.screen.point(1, self.place(1, 0)[1])  # on the border left of the text
        self.screen.click(1)
        self.wait_for("(point)", "9")
        # Clicks in two windows are no double click, even at the same position.
        self.eval("(progn (goto-char 1) (split-window-vertically) (sit-for 0))")
        below = int(self.eval("(nth 1 (window-pixel-edges (next-window)))"))
        x, y = self.place(0, 1)
        for top in 0, below:
            self.screen.point(x, y + top)
            self.screen.click(1)
        self.wait_for("(list (nth 1 (window-pixel-edges)) (point) (mark))", f"({below} 2 nil)")

    def test_selecting_in_a_clipped_last_line_does_not_scroll(self):
        self.start()
        # A picture makes the first line taller, so the last line is clipped.
        self.eval("""(progn
          (let ((line 0)) (while (< line 99) (insert "one two\n") (setq line (1+ line))))
          (set-extent-begin-glyph (make-extent 1 2) (make-glyph (vector 'xbm :data (list 8 17 (make-string 17 ?x)))))
          (goto-char 1)
          (split-window-vertically))""")
        self.settle()
        x, y = self.place(int(self.eval("(window-displayed-height)")), 0)
        self.screen.point(x, y + 5)
        self.screen.press(1)
        self.wait_for("(point)", "89")
        self.screen.point(x + 18, y + 5)
        self.wait_for("(point)", "92")
        self.screen.press(1, 0)
        self.wait_for("(list (window-start) (get-selection))", '(1 "one")')

    def test_a_click_after_a_wrapped_line_splits_no_letter(self):
        self.start(LC_ALL="C.UTF-8")
        self.eval(r"""(let ((i 0)) (while (< i 100) (insert "\303\251") (setq i (1+ i))))""")
        self.settle()
        self.screen.point(*self.place(0, 79))
        self.screen.click(1)
        self.wait_for("(point)", "157")

    def test_a_program_selects_another_window_during_a_drag(self):
        self.start()
        self.eval(r'(progn (insert "one two\nthree four\nfive\n") (goto-char 1) (split-window-vertically) (sit-for 0))')
        self.screen.point(*self.place(0, 4))
        self.screen.press(1)
        self.wait_for("(point)", "5")
        self.eval("""(progn (select-window (next-window)) (switch-to-buffer "other") (insert "a text") nil)""")
        self.screen.point(*self.place(1, 5))
        self.wait_for("(point)", "14")
        self.screen.press(1, 0)
        self.wait_for(r'(list (equal (get-selection) "two\nthree") (window-point (next-window)))', "(t 7)")

    def test_a_program_inserts_text_above_during_a_drag(self):
        self.start()
        self.eval(r'(progn (insert "one two\nthree four\nfive\n") (goto-char 1) (sit-for 0))')
        self.screen.point(*self.place(0, 4))
        self.screen.press(1)
        self.wait_for("(point)", "5")
        self.eval(r'(save-excursion (goto-char 1) (insert "zero\n"))')
        self.screen.point(*self.place(2, 5))
        self.screen.press(1, 0)
        self.wait_for(r'(equal (get-selection) "two\nthree")', "t")

    def test_a_drag_scrolls_past_a_picture_taller_than_the_window(self):
        self.start()
        self.eval("""(progn
          (insert-char ?\\n 99)
          (set-extent-begin-glyph (make-extent 50 51) (make-glyph (vector 'xbm :data (list 8 600 (make-string 600 ?x)))))
          (goto-char 1))""")
        self.settle()
        self.screen.point(*self.place(0, 0))
        self.screen.press(1)
        self.screen.point(100, TEXT_TOP + int(self.eval("(window-pixel-height)")) + 5)
        self.wait_for("(> (window-start) 51)", "t")
        self.screen.press(1, 0)

    def test_modeline(self):
        self.start()
        self.eval("(progn (split-window-vertically) (sit-for 0))")
        line = TEXT_TOP + int(self.eval("(window-pixel-height)")) - 8
        self.screen.drag(1, (100, line), (100, line + 20), (100, line + 39))
        self.wait_for("(list (window-height) (window-height (next-window)))", "(16 10)")
        # A modeline that is dragged to the menubar leaves the upper window with its smallest height.
        self.screen.drag(1, (100, line + 39), (100, 10))
        self.wait_for("(list (window-height) (window-height (next-window)))", "(4 22)")

    def test_a_key_ends_a_drag(self):
        self.start()
        self.eval(r'(progn (insert "one two\nthree four\n") (goto-char 1) (sit-for 0))')
        self.screen.focus(self.window())
        self.screen.point(*self.place(0, 4))
        self.screen.press(1)
        self.screen.point(*self.place(1, 5))
        self.wait_for("(point)", "14")
        self.screen.type("x")
        self.screen.point(*self.place(0, 0))
        self.screen.press(1, 0)
        self.screen.type("y")
        self.wait_for(r'(equal (buffer-string) "one two\nthreexy four\n")', "t")

    def test_keymaps_of_extents(self):
        self.start()
        self.eval(r"""(progn
          (setq map (make-sparse-keymap))
          (define-key map 'button1 '(lambda (e) (interactive "e") (note (list (event-point e) (event-modeline-position e)))))
          (defun button (extent) (set-extent-property extent 'keymap map) extent)
          (insert "one\ntwo\nthree\n")
          (set-extent-begin-glyph (button (make-extent 5 8)) (make-glyph "<>"))
          (set-specifier left-margin-width 2 (current-buffer))
          (let ((e (button (make-extent 9 14))))
            (set-extent-begin-glyph e (make-glyph "*"))
            (set-extent-property e 'begin-glyph-layout 'outside-margin))
          (setq modeline-format (list "ab" (cons (button (make-extent nil nil)) "cd") "ef"))
          (goto-char 1))""")
        text, glyph, margin = self.place(1, 4), self.place(1, 2), self.place(2, 0)
        for growth in 0, 1:
            self.settle()
            for place, notes in (text, f"({5 + growth} nil)"), (glyph, "(nil nil)"), (margin, "(nil nil)"):
                self.screen.point(*place)
                self.screen.click(1)
                self.expect(notes)
            self.eval('(progn (goto-char 1) (insert "x"))')
        # Left of the text, the closest position is the beginning of the line.
        self.settle()
        self.eval("""(define-key global-map 'button1 '(lambda (e) (interactive "e") (note (event-closest-point e))))""")
        self.screen.point(*self.place(1, 0))
        self.screen.click(1)
        self.expect("7")
        line = TEXT_TOP + int(self.eval("(window-pixel-height)")) - 8
        for column in 1, 2, 3, 4:
            self.screen.point(self.place(0, column)[0], line)
            self.screen.click(1)
        self.expect("(nil 3)", "(nil 4)")

    def test_selecting_with_shift_starts_from_point_before_scrolling(self):
        self.start()
        self.eval(r"""(let ((line 0)) (while (< line 99) (insert "ab\n") (setq line (1+ line))) (goto-char 1))""")
        self.screen.focus(self.window())
        for notches, clicked, key, region in (
            (8, 1, None, "(2 80)"),
            (0, 0, None, "(73 80)"),
            # A key makes the editor forget where point was before scrolling, even if the key's command fails. In the
            # last case, the command fails at the end of the text.
            (0, 1, "Next", "(142 149)"),
            (20, 1, "Next", "(295 298)"),
        ):
            self.settle()
            self.screen.point(*self.place(0, clicked))
            self.screen.click(1)
            self.settle()
            for _ in range(notches):
                self.screen.click(5)
            if key:
                self.screen.key(key)
            self.wait_until_idle()  # the position of a click depends on what the window shows
            self.screen.point(*self.place(2, 1))
            self.screen.hold("Shift_L", 1)
            self.screen.click(1)
            self.screen.hold("Shift_L", 0)
            self.wait_for("(list (mark) (point))", region)

    def test_a_click_ends_query_replace(self):
        self.start()
        self.eval(r'(progn (insert "one two\nthree\none one\n") (goto-char 1))')
        self.screen.focus(self.window())
        self.screen.key("percent", "Alt_L")
        self.screen.type("one\r1\ry")
        self.wait_until_idle()
        self.screen.point(*self.place(1, 5))
        self.screen.click(1)
        self.screen.type(" y")
        self.wait_for(r'(equal (buffer-string) "1 two\nthree y\none one\n")', "t")

    def test_clicks_in_keyboard_macros(self):
        self.start()
        self.eval(r'(progn (insert "abc\ndef\n") (goto-char 1))')
        self.screen.focus(self.window())
        self.screen.key("x", "Control_L")
        self.screen.type("(")
        self.screen.key("d", "Control_L")
        self.wait_until_idle()
        self.screen.point(*self.place(1, 2))
        self.screen.click(1)
        self.wait_until_idle()
        self.screen.type("xy")
        self.screen.key("x", "Control_L")
        self.screen.type(")")
        self.wait_for(r'(equal (buffer-string) "bc\ndexyf\n")', "t")
        self.eval("(goto-char 1)")
        self.screen.key("x", "Control_L")
        self.screen.type("e")
        self.wait_for(r'(equal (buffer-string) "c\ndexyxyf\n")', "t")
        # A macro can also contain a click in another frame that shows the same text.
        self.eval("(progn (setq first (selected-frame) other (make-frame '(left 0 top 500 height 5))) (goto-char 1))")
        self.wait_for("(frame-visible-p other)", "t")
        self.wait_until_idle()
        self.screen.key("x", "Control_L")
        self.screen.type("(")
        self.screen.key("d", "Control_L")
        self.wait_until_idle()
        x, y = self.place(1, 2)
        self.screen.point(x, 500 + y)
        self.screen.click(1)
        self.wait_for("(eq (selected-frame) other)", "t")
        self.screen.key("x", "Control_L")
        self.screen.type(")")
        self.wait_for("defining-kbd-macro", "nil")
        self.check(r"""(progn (select-frame first) (erase-buffer) (insert "abc\ndef\n") (goto-char 1) (sit-for 0)
                              (call-last-kbd-macro) (list (eq (selected-frame) other) (point)))""", "(t 6)")

    def test_wheel(self):
        self.start()
        self.eval(r'(progn (insert (make-string 100 ?\n)) (goto-char 1))')
        self.settle()
        self.screen.point(*self.place(5, 5))
        self.screen.click(5)
        self.wait_for("(window-start)", "4")
        self.screen.click(4)
        self.wait_for("(window-start)", "1")
        self.screen.point(int(self.eval("(frame-pixel-width)")) - 10, 100)  # over the scrollbar
        self.screen.click(5)
        self.wait_for("(window-start)", "4")


if __name__ == "__main__":
    unittest.main()
