"""What the editor draws on an X display, pixel by pixel."""

import subprocess
import unittest

from collection import wait_until
from test_x_display import OnDisplay

WHITE, BLACK, RED, GREEN, BLUE = 0xffffff, 0, 0xff0000, 0xff00, 0xff

# Removes what is above and beside the text, so that the text begins in the frame's corner.
PLAIN = r"""
(let ((inhibit-read-only t))
  (set-specifier default-toolbar-visible-p nil)
  (set-specifier scrollbar-width 0) (set-specifier scrollbar-height 0)
  (set-specifier left-margin-width 0)
  (set-face-foreground 'default "black") (set-face-background 'default "white")
  (set-face-foreground 'text-cursor "white") (set-face-background 'text-cursor "red")
  (erase-buffer) (setq truncate-lines t)
  (defun paint (name from to &rest properties)
    (make-face name)
    (while properties
      (set-face-property name (car properties) (nth 1 properties))
      (setq properties (nthcdr 2 properties)))
    (set-extent-face (make-extent from to) name))
  (defun draw ()
    (redraw-frame nil t)
    (list-fonts "-")) ; waits until the server has drawn
  (setq place (make-extent 1 1))
  (defun picture (image)
    (set-extent-begin-glyph place (make-glyph image))
    (draw))
  nil)"""


class OnPlainFrame(OnDisplay):
    def setUp(self):
        super().setUp()
        self.start("-geometry", "40x10+0+0", "-fn", "fixed", "-ib", "0", LC_ALL="C.UTF-8")
        self.check(PLAIN, "nil")
        size = self.eval("""(let ((font (face-property-instance 'default 'font)))
          (list (font-instance-width font) (font-instance-ascent font) (font-instance-descent font)))""")
        self.width, self.ascent, descent = map(int, size.strip("()").split())
        self.height = self.ascent + descent

    def cell(self, column, row=0, width=1):
        return self.screen.pixels(self.window(), column * self.width, row * self.height, width * self.width,
                                  self.height)

    def colors(self, column, row=0, width=1):
        return {pixel for line in self.cell(column, row, width) for pixel in line}

    def wait_for_colors(self, colors, *place):
        wait_until(lambda: self.colors(*place) == colors, lambda: f"{colors}, but {self.colors(*place)}")


def escaped(text):
    """Return TEXT with its letters outside ASCII as octal escapes of their UTF-8 bytes."""
    return "".join(c if c.isascii() else "".join(f"\\{byte:03o}" for byte in c.encode()) for c in text)


class Drawing(OnPlainFrame):
    def insert(self, text):
        self.check(f'(progn (insert "{escaped(text)}") (goto-char (point-max)) nil)', "nil")

    def test_faces(self):
        self.insert(r"ab____cd    ef  \n")
        self.eval("""(progn (paint 'marked 3 5 'foreground "blue" 'background "green") (paint 'exchanged 15 17 'reverse t)
                            (paint 'under 9 11 'underline t) (paint 'through 11 13 'strikethru t))""")
        self.wait_for_colors({0xff00, BLUE}, 2, 0, 2)
        self.assertEqual(self.colors(0), {WHITE, BLACK})
        self.assertEqual(self.colors(14, 0, 2), {BLACK})
        buffer_name_color, mode_name_color = 0x80, 0xb22222
        modeline_colors = self.colors(0, 8, 40)
        self.assertLessEqual({buffer_name_color, mode_name_color}, modeline_colors)
        for column in (8, 10):
            lines = self.cell(column, 0, 2)
            self.assertEqual([len(set(line)) for line in lines], [1] * self.height)
            self.assertEqual(sum(line[0] == BLACK for line in lines), 1)

    def test_letters_of_latin_1(self):
        self.insert(r"\303\251\337|\n")  # \337 alone is not a letter in UTF-8
        self.eval("(draw)")
        letter, escape = self.cell(0), self.colors(5)
        left, top = self.screen.place(self.window())
        self.screen.point(left + 5 * self.width + 1, top + 1)
        self.screen.click(1)
        self.wait_for("(char-after (point))", "124")
        self.eval(r'(progn (setq ctl-arrow 160) (erase-buffer) (insert "\351\n") (draw))')
        self.assertEqual((letter, escape), (self.cell(0), {WHITE, BLACK}))

    def test_letters_that_the_font_lacks(self):
        self.insert("|Ł|日|e\u0301|\U0010fffd|")  # the last letter is in no font
        self.eval("(draw)")
        bar = self.cell(0)
        self.assertEqual([column for column in range(25) if self.cell(column) == bar], [0, 2, 5, 7, 24])
        self.eval("""(progn (erase-buffer) (insert "e   ") (draw))""")
        plain, blank = self.cell(0), self.cell(1)
        self.insert("Ł日e\u0301")
        self.eval("(draw)")
        self.assertNotIn(blank, [self.cell(column) for column in (4, 5, 6)])
        accents = [line for line, other in zip(self.cell(7), plain) if line != other]
        self.assertTrue(0 < len(accents) < self.ascent / 2)
        self.screen.point(10, 10)
        self.screen.focus(self.window())
        self.eval("(goto-char 7)")
        self.eval("(draw)")
        self.assertEqual([RED in self.colors(column) for column in range(4, 8)], [False, True, True, False])

    def test_accents_on_capitals_are_within_their_line(self):
        self.eval("""(set-face-font 'default "-*-courier-medium-r-*-*-*-120-*-*-*-*-iso8859-*")""")
        self.insert("a\nÑ\n")
        for change in ("(progn (goto-char 1) (insert \"b\"))", "(delete-region 4 6)"):
            self.eval(f"(progn {change} (sit-for 0) (list-fonts \"-\"))")
            seen = self.screen.pixels(self.window(), 0, 0, 60, 60)
            self.eval("(draw)")
            self.assertTrue(seen == self.screen.pixels(self.window(), 0, 0, 60, 60), change)

    def test_margins(self):
        self.insert(r"text\n\nmore text")
        self.eval("""(progn (set-face-background 'left-margin "green") (set-face-background 'right-margin "blue")
                            (set-specifier scrollbar-width 20) (draw))""")
        for columns in (3, 0, 1):
            self.eval(f"""(progn (set-specifier left-margin-width {columns} (current-buffer))
                                 (set-specifier right-margin-width {columns} (current-buffer))
                                 (sit-for 0) (list-fonts "-"))""")
            rows = self.screen.pixels(self.window(), 0, 0, int(self.eval("(frame-pixel-width)")), 5 * self.height)
            size = columns * self.width
            self.assertEqual({(tuple(row[:size]), row.count(GREEN), row.count(BLUE)) for row in rows},
                             {((GREEN,) * size, size, size)})

    def test_forms_of_the_cursor(self):
        self.insert("   ")
        self.eval("(goto-char 2)")
        self.wait_for_colors({RED, WHITE}, 1)  # an outline, because the frame has no focus
        self.screen.point(10, 10)
        self.screen.focus(self.window())
        self.wait_for_colors({RED}, 1)
        self.eval("(setq bar-cursor 2)")
        self.eval("(goto-char 3)")
        self.wait_for_colors({WHITE}, 1)
        self.assertEqual({tuple(line) for line in self.cell(2)},
                         {(RED, RED) + (WHITE,) * (self.width - 2)})
        self.eval("(setq bar-cursor nil)")
        self.eval("(progn (set-specifier text-cursor-visible-p nil) (redraw-frame))")
        self.wait_for_colors({WHITE}, 0, 0, 4)

    def test_a_question_hides_the_cursors_of_other_frames_only_while_it_waits(self):
        self.eval("(progn (setq frame (selected-frame)) (select-frame (make-frame '(left 400))) nil)")
        window = self.window("frame")
        for waits in "t", "nil":
            self.eval(f"(setq cursor-in-echo-area {waits})")
            wait_until(lambda: (RED in self.screen.pixels(window, 0, 0, 1, 1)[0]) == (waits == "nil"), "cursor")

    def test_a_minibuffer_shows_its_text_while_its_frame_is_selected(self):
        top = int(self.eval("(frame-pixel-height)")) - self.height
        self.eval("""(progn (set-buffer (window-buffer (minibuffer-window))) (insert "HHH")
                            (setq frame (selected-frame) other (make-frame '(left 400))) nil)""")
        window = self.window("frame")
        for selected, colors in ("other", {WHITE}), ("frame", {WHITE, BLACK}), ("other", {WHITE}):
            self.eval(f"(progn (select-frame {selected}) (message nil) (sit-for 0))")
            wait_until(lambda: {pixel for row in self.screen.pixels(window, 0, top, 9, self.height)
                                for pixel in row} == colors, f"{selected} that is selected")

    def test_the_cursor_moves_after_a_message_that_is_already_shown(self):
        top = int(self.eval('(progn (message "Key? ") (sit-for 0) (frame-pixel-height))')) - self.height

        def places():
            return [column for column in range(10) if any(
                RED in row for row in self.screen.pixels(self.window(), column * self.width, top, 1, self.height))]

        for waits, wanted in ("t", [5]), ("nil", []):
            self.eval(f"(progn (setq cursor-in-echo-area {waits}) (sit-for 0))")
            wait_until(lambda: places() == wanted, "cursor")

    def test_more_colours_than_cached_graphics_contexts(self):
        self.eval(r"""(let ((i 0))
          (while (< i 155)
            (insert (if (= 30 (% i 31)) "\n" " "))
            (setq i (1+ i))
            (paint (intern (format "face%d" i)) i (1+ i) 'background (format "#%02x0000" i))))""")
        for _ in range(2):
            self.eval("(redraw-frame nil t)")
            for i in (0, 20, 77, 140):
                self.wait_for_colors({i + 1 << 16}, i % 31, i // 31)

    def test_partial_and_full_redraws_give_the_same_picture(self):
        self.insert("Łódź t日本\\nmore Сe\u0301Д text")

        def look():
            # Let the scrollbars draw themselves, then wait until the server has drawn.
            self.eval("""(progn (sit-for 0.05) (list-fonts "-"))""")
            size = self.screen.attributes(self.window())
            return self.screen.pixels(self.window(), 0, 0, size.width, size.height)

        for change in (
                "(set-specifier scrollbar-width 15)", "(set-specifier scrollbar-height 15)",
                "(split-window-horizontally)", "(set-specifier has-modeline-p nil)",
                "(set-specifier has-modeline-p t)", "(set-specifier modeline-shadow-thickness 7)",
                "(set-specifier modeline-shadow-thickness 2)", "(delete-other-windows)",
                """(setq overlay-arrow-string "=>" overlay-arrow-position (copy-marker (point-at-bol)))""",
                "(beginning-of-line)", '(insert "a")', '(insert "b")', "(goto-char 2)", "(forward-char 1)",
                """(progn (setq cursor-in-echo-area t) (message "Well? "))""", "(setq cursor-in-echo-area nil)",
                "(delete-char 2)", "(progn (end-of-line) (backward-char 3))", "(scroll-left 2)", "(scroll-right 2)",
                "(progn (goto-char (point-max)) (sit-for 0) (goto-char 3) (delete-region 2 3))",
                """(progn (make-face 'large) (set-face-font 'large "-*-courier-medium-r-*-*-*-180-*-*-*-*-iso8859-*")
                          (setq modeline-format (list "small" (modeline-part-in-face 'large "large")))
                          (redraw-modeline))""",
                '(progn (setq modeline-format "small") (redraw-modeline))',
                """(set-glyph-image continuation-glyph "<=>")""", "(set-specifier left-toolbar '([:style 3D]))",
                "(set-specifier left-toolbar-width 30 (current-buffer))", "(remove-specifier left-toolbar-width)",
                """(progn (set-face-background 'default "yellow" (get-buffer-create "other"))
                          (set-face-background 'modeline "red" (get-buffer "other")) (switch-to-buffer "other"))""",
                "(progn (setq-default truncate-lines t) (sit-for 0))", '(switch-to-buffer "a third")',
                "(set-frame-properties nil '(border-width 3))", "(set-frame-properties nil '(border-width 0))",
                """(set-extent-end-glyph (make-extent 1 1) (make-glyph "a") 'whitespace)""",
                """(let ((window-min-height 1))
                     (set-specifier scrollbar-width 0) (split-window-horizontally) (split-window)
                     (save-window-excursion (enlarge-window 1) (sit-for 0)))""",
                "(select-window (minibuffer-window))"):
            self.eval(change)
            seen = look()
            self.eval("(redraw-frame nil t)")
            self.assertTrue(seen == look(), change)
        self.check("(= (frame-pixel-width) (nth 2 (window-pixel-edges)))", "t")

    def test_scrollbars_change_sides_at_once(self):
        self.insert("x")
        self.eval("(progn (set-specifier scrollbar-width 15) (draw))")
        letter = self.cell(0)
        self.eval("""(progn (set-frame-properties nil '(scrollbar-placement "top_left")) (draw))""")
        self.assertEqual(self.screen.pixels(self.window(), 15, 0, self.width, self.height), letter)

    def test_horizontal_scrolling_does_not_cut_the_overlay_arrow(self):
        self.insert(r"ab\nmore")
        self.eval("""(progn (setq overlay-arrow-string "=>" overlay-arrow-position (copy-marker 1)) (draw))""")
        arrow = self.cell(0, width=2)
        self.assertIn(BLACK, self.colors(1))
        self.eval("(progn (scroll-left 2) (draw))")  # a mark narrower than a letter replaces "ab"
        self.assertEqual(self.cell(0, width=2), arrow)

    def test_what_was_covered_is_drawn_again(self):
        self.insert(r"some text\nmore of it")
        self.eval("(split-window-horizontally)")
        self.eval("(draw)")
        window = self.window()
        area = (0, 0, 40 * self.width, 9 * self.height)
        before = self.screen.pixels(window, *area)
        self.eval("(progn (setq frame (selected-frame) other (make-frame '(left 20 top 0 width 20 height 5))) nil)")
        self.wait_for("(frame-visible-p other)", "t")
        self.eval("(progn (delete-frame other) (select-frame frame) nil)")
        wait_until(lambda: self.screen.pixels(window, *area) == before, "picture as before")

    def test_shrinking_a_frame_clears_its_old_text(self):
        self.insert("x" * 40)
        for frame in "(selected-frame)", "(make-frame '(minibuffer nil left 400 width 40 height 10))":
            self.eval(f"(progn (select-frame {frame}) (draw))")
            self.eval("(progn (set-frame-size nil 20 5 t) (sit-for 0))")
            self.wait_for_colors({WHITE}, 21, 0, 18)
            for row in range(6, 10):  # the modeline was there
                self.wait_for_colors({WHITE}, 0, row, 40)


def gif(rows, interlaced):
    """Return a GIF with four colours. It clears the code table after every two pixels, so all codes have 3 bits."""
    order = [y for start, step in ((0, 8), (4, 8), (2, 4), (1, 2)) for y in range(start, len(rows), step)]
    pixels = [pixel for y in (order if interlaced else range(len(rows))) for pixel in rows[y]]
    codes = [code for i, pixel in enumerate(pixels) for code in ([4] if i % 2 == 0 else []) + [pixel]] + [5]
    bits = sum(code << 3 * i for i, code in enumerate(codes)).to_bytes(len(codes) * 3 // 8 + 1, "little")
    size = bytes((len(rows[0]), 0, len(rows), 0))
    colors = bytes.fromhex("ffffff ff0000 00ff00 0000ff")
    return (b"GIF87a" + size + b"\x81\0\0" + colors + b",\0\0\0\0" + size + (b"\x40" if interlaced else b"\0") +
            b"\x02" + bytes((len(bits),)) + bits + b"\0;")


def gray_jpeg_of_four_inks():
    """Return a CMYK JPEG of 8 by 8 pixels with half of each ink, so that all coefficients are 0."""
    def part(kind, *data):
        data = b"".join(bytes((x,)) if isinstance(x, int) else x for x in data)
        return b"\xff" + bytes((kind,)) + (len(data) + 2).to_bytes(2, "big") + data

    one_code = bytes((1,)) + bytes(16)  # a Huffman table with one code, for a coefficient of 0
    return (b"\xff\xd8" + part(0xdb, 0, b"\1" * 64) + part(0xc0, 8, b"\0\x08\0\x08", 4, b"\1\x11\0\2\x11\0\3\x11\0\4\x11\0") +
            part(0xc4, 0, one_code) + part(0xc4, 0x10, one_code) + part(0xda, 4, b"\1\0\2\0\3\0\4\0", b"\0\x3f\0") +
            b"\0\xff\xd9")


class Images(OnPlainFrame):
    def shown(self, image, width, height):
        """Show IMAGE at the beginning of the buffer, and return its pixels."""
        self.eval(f"(picture {image})")
        return self.screen.pixels(self.window(), 0, 0, width, height)

    def test_formats(self):
        rows = [[y % 4] * 3 for y in range(10)]
        striped = [[(WHITE, RED, GREEN, BLUE)[y % 4]] * 3 for y in range(10)]
        for interlaced in (False, True):
            animation = gif(rows, interlaced)[:-1] + b",and more that is not read"
            file = self.write(f"{interlaced}.gif", animation)
            self.assertEqual(self.shown(f'"{file}"', 3, 10), striped)

        jpeg = subprocess.run(["cjpeg", "-quality", "100"], input=b"P6 8 8 255\n" + b"\xff\0\0" * 64,
                              capture_output=True, check=True).stdout
        picture = self.shown(f'"{self.write("a.jpg", jpeg)}"', 8, 8)
        self.assertEqual({pixel & 0xf0f0f0 for line in picture for pixel in line}, {0xf00000})
        picture = self.shown(f'"{self.write("inks.jpg", gray_jpeg_of_four_inks())}"', 8, 8)
        self.assertLess(max(pixel & 0xff for line in picture for pixel in line), 0x80)  # the black ink makes it darker

        xpm = b"""/* XPM */
static char *a[] = {
"3 1 3 1",
"a c #0000FF",
"b c None",
"c s hole c red",
"abc"};"""
        file = self.write("a.xpm", xpm)
        self.assertEqual(self.shown(f'"{file}"', 3, 1), [[BLUE, WHITE, RED]])
        self.assertEqual(self.shown(f"""[xpm :file "{file}" :color-symbols (("hole" . "green"))]""", 3, 1),
                         [[BLUE, WHITE, 0xff00]])

        bitmap = '[xbm :data (9 2 "\\005\\001\\002\\000") %s]'
        self.assertEqual(self.shown(bitmap % "", 9, 2),
                         [[BLACK, WHITE, BLACK] + [WHITE] * 5 + [BLACK], [WHITE, BLACK] + [WHITE] * 7])
        self.assertEqual(self.shown(bitmap % ':foreground "red" :background "blue"', 3, 1), [[RED, BLUE, RED]])
        masked = bitmap % ':foreground "red" :background "blue" :mask-data (9 2 "\\003\\000\\000\\000")'
        self.assertEqual(self.shown(masked, 3, 1), [[RED, BLUE, WHITE]])

    def test_baselines_of_images(self):
        self.eval(r"""(progn (setq glyph (make-glyph '[xbm :data (8 4 "\377\377\377\377")]))
                            (insert "x") (set-extent-begin-glyph place glyph))""")
        for percentage, top in (("nil", 0), (100, self.ascent - 4), (25, self.ascent - 1)):
            self.eval(f"""(progn (set-glyph-property glyph 'baseline {percentage}) (sit-for 0) (list-fonts "-"))""")
            rows = self.screen.pixels(self.window(), 0, 0, 1, 2 * self.height)
            self.assertEqual([y for y, row in enumerate(rows) if row == [BLACK]], list(range(top, top + 4)))

    def test_a_picture_higher_than_the_window_is_scrolled_past(self):
        self.check(r"""(let (starts)
          (insert (make-string 99 ?\n))
          (set-extent-begin-glyph (make-extent 5 6) (make-glyph (vector 'xbm :data (list 8 400 (make-string 400 ?x)))))
          (goto-char 1)
          (while (< (length starts) 6)
            (sit-for 0)
            (setq starts (cons (window-start) starts))
            (scroll-up nil))
          (equal starts (sort (copy-sequence starts) '>)))""", "t")

    def test_faces_of_mail_headers(self):
        header = rb"""X-Face:  NN>4=V?NP6{xR*]=mQ;)Np3#?+q@{.'ie0p$tK8?30q1e0\Cyd]DE0z=7D^^sNRUiDJ8y3J
"""
        eyes = {(x, y) for x in (16, 17, 30, 31) for y in range(20)}
        self.assertEqual(
            self.shown(f"""[xface :file "{self.write('face', header)}"]""", 48, 48),
            [[BLACK if (x - 24) ** 2 + (y - 24) ** 2 < 400 and (x, y) not in eyes else WHITE for x in range(48)]
             for y in range(48)])

    def test_files_beside_a_bitmap(self):
        xbm = b"#define a_width 8\n#define a_height 1\n%sstatic char a_bits[] = {\n0x0f};\n"
        file = self.write("a.xbm", xbm % b"#define a_x_hot 3\n#define a_y_hot 0\n")
        self.write("a.xbmMask", xbm % b"")
        self.check(f"""(let ((i (make-image-instance "{file}" nil 'pointer)))
                         (list (image-instance-hotspot-x i) (image-instance-hotspot-y i)
                               (file-name-nondirectory (image-instance-mask-file-name i))))""",
                   '(3 0 "a.xbmMask")')
        self.check(f"""(progn (setq x-bitmap-file-path '("{self.folder}"))
                              (image-instance-width (make-image-instance [xbm :file "a.xbm"])))""", "8")

    def test_pointers(self):
        xpm = '/* XPM */\nstatic char *a[] = {\n"2 1 2 1",\n"a c blue",\n"b c white",\n"ab"};'
        watch = '[cursor-font :data "watch" :foreground "red"]'
        for image, colors in ((f'[xpm :file "{self.write("a.xpm", xpm)}"]', {BLUE, WHITE}), (watch, {RED, WHITE})):
            self.check(f"""(let ((i (make-image-instance '{image} nil 'pointer)))
                             (set-frame-pointer nil i)
                             (image-instance-hotspot-x i))""", "nil")
            self.screen.point(10, len(image))  # the server shows the new pointer after a movement
            self.screen.wait_for(lambda: self.screen.pointer_colors() == colors, f"pointer with {colors}")

    def test_errors(self):
        jpeg = bytearray(subprocess.run(["cjpeg"], input=b"P6 8 8 255\n" + bytes(192), capture_output=True,
                                        check=True).stdout)
        size = jpeg.index(b"\xff\xc0") + 5
        jpeg[size:size + 4] = b"\xff\xdc\xff\xdc"
        xbm = "#define a_width %d\n#define a_height %d\nstatic char a_bits[] = {\n0x0f};\n"
        for image, types, message in (
                (f'[jpeg :file "{self.write("huge.jpg", jpeg)}"]', "nil", "Unable to create pixmap"),
                (f'[xbm :file "{self.write("huge.xbm", xbm % (2000000000, 2000000000))}"]', "nil",
                 "invalid data in file"),
                (f'[xbm :file "{self.write("less.xbm", xbm % (-5, 1))}"]', "nil", "invalid data in file"),
                ('(vector \'xbm :data (list 70000 1 (make-string 8750 ?x)))', "nil", "Unable to create pixmap"),
                ('[xbm :data (8 1 "a") :hotspot-x 50]', "'pointer", "Unable to create pointer"),
                ('[xbm :data (8 10 "ab")]', "nil", "data is too short for W and H"),
                ('[xbm :data (0 10 "ab")]', "nil", "Width must be > 0"),
                ('[xbm :data ("8" 10 "ab")]', "nil", "Must be (width height bits)"),
                ('[xbm :file "/nowhere"]', "nil", "Opening bitmap file"),
                ('[xbm :file "/dev/zero"]', "nil", "Opening bitmap file"),
                ('[xpm :data "no picture"]', "nil", "invalid XPM data"),
                ('[gif :data "GIF89a"]', "nil", "Unable to decode GIF"),
                ('[jpeg :data "no picture"]', "nil", "JPEG decoding error"),
                ('[jpeg :data "no picture"]', "'pointer", "No compatible image-instance types given"),
                ('[cursor-font :data "no cursor"]', "nil", "Unrecognized cursor-font name"),
                ('[font :data "FONT cursor"]', "nil", "invalid cursor specification"),
                ('[font :data "FONT cursor 9999"]', "nil", "invalid cursor specification"),
                ('[font :data "FONT nowhere 1"]', "nil", "couldn't load font")):
            made = f"(make-image-instance {image} nil {types})"
            texts = "(mapcar '(lambda (x) (if (stringp x) x)) e)"  # other values may contain whole files
            self.assertIn(message, self.eval(f"(condition-case e {made} (error {texts}))"))
        self.check("""(image-instance-type (make-image-instance "watch" nil 'pointer))""", "pointer")
        self.check("""(image-instance-type (make-image-instance "watch" nil 'text))""", "text")


class ColorsAndFonts(OnDisplay):
    def test_colours(self):
        self.start()
        self.check("""(list (color-instance-rgb-components (make-color-instance "#1234ab"))
                            (equal (make-color-instance "red") (make-color-instance "#ff0000"))
                            (valid-color-name-p "red") (valid-color-name-p "no colour")
                            (make-color-instance "no colour" nil t))""",
                   "((4626 13364 43947) t t nil nil)")
        self.assertIn("unrecognized color", self.eval('(make-color-instance "no colour")'))

    def test_built_in_colours_have_the_values_of_the_server(self):
        self.start()
        for name in ("black", "white", "gray30", "gray35", "gray40", "gray75", "gray80", "WhiteSmoke", "navy", "blue",
                     "light sky blue", "PaleTurquoise", "DarkSlateGray", "cyan", "dark cyan", "dark green", "DarkGreen",
                     "ForestGreen", "light green", "LightGreen", "khaki", "SaddleBrown", "salmon", "firebrick", "red3"):
            with self.subTest(name):
                self.check(f'(color-instance-rgb-components (make-color-instance "{name}"))',
                           "({} {} {})".format(*self.screen.color(name)))

    def test_colours_of_faces_fit_the_background(self):
        self.start()
        self.eval("(set-face-background 'highlight \"red\" nil '(x color))")
        for background, region in (("black", "gray40"), ("white", "gray75")):
            self.check(f"""(progn (set-face-background 'default "{background}")
                                  (mapcar (lambda (face) (color-instance-name (face-background-instance face)))
                                          '(zquill-region highlight)))""", f'("{region}" "red")')

    def test_fonts(self):
        self.start("-fn", "fixed")
        self.check("""(let* ((font (make-font-instance "fixed")) (name (font-instance-truename font)))
                        (list (> (font-instance-ascent font) (font-instance-descent font))
                              (font-instance-proportional-p font)
                              (equal (downcase name) (downcase (car (list-fonts name))))
                              (equal name (cdr (assq 'FONT (font-instance-properties font))))))""",
                   "(t nil t t)")
        self.assertIn("couldn't load font", self.eval('(make-font-instance "no font")'))

    def test_faces_warn_of_what_the_display_lacks(self):
        self.start()
        self.eval("""(progn (set-face-font 'bold "no font") (set-face-background 'bold "no colour" nil 'tty)
                            (set-face-background-pixmap 'bold "/no.xpm") (make-glyph "/no.xbm")
                            (set-face-background 'bold "no hue") (set-face-background 'bold "red"))""")
        self.wait_for("""(save-excursion
                           (set-buffer (get-buffer-create "*Warnings*"))
                           (mapcar (lambda (name) (goto-char 1) (not (null (search-forward name nil t))))
                                   '("no font" "no hue" "no colour" "red" "/no.xpm" "/no.xbm")))""",
                      "(t t nil nil t t)")


if __name__ == "__main__":
    unittest.main()
