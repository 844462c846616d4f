;;; tutorial.el --- a first lesson, which users can read and change in the editor

(defconst tutorial-text
  "A first lesson in the editor. This text is not a file, so you can change it
as you like.

KEYS
C-x means: hold Control and press x. M-x means: hold Alt and press x, or
press ESC and then x. C-g cancels whatever you have begun. C-x C-c ends
the editor. In a terminal, C-z suspends it, and the shell command fg
brings it back.

MOVING
C-v shows the next screen of text, M-v the one before. Try both now. The
arrow keys move the cursor, and so do these keys:

    C-f  C-b    forward or back by one character
    C-n  C-p    down or up by one line
    M-f  M-b    forward or back by one word
    C-a  C-e    to the beginning or end of the line
    M-<  M->    to the beginning or end of the text

CHANGING TEXT
Type to insert text at the cursor. C-d deletes the character under the
cursor, and Backspace the one before it. C-k cuts the rest of the line,
and M-d the next word. C-y inserts what you have cut, here or elsewhere.
Try it: cut a line of this text, move, and insert it again.

In C and Lisp files, C-j begins a new line with the right indentation,
and TAB indents the line of the cursor.

C-_ undoes the last change. Type it again to undo the change before that.

To cut a longer text, go to its beginning and type C-SPC (Control and the
space bar). Then go to its end and type C-w. M-w copies the text instead.

SEARCHING
C-s searches while you type. Try it with the word \"lesson\". C-s again
goes to the next match, RET ends the search, and C-g returns to where you
began.

FILES
C-x C-f opens a file, or creates a new one. TAB completes its name.
C-x C-s saves the file, and C-x C-w saves it under another name. The line
at the bottom shows the name; ** means that there are unsaved changes.

WINDOWS AND BUFFERS
C-x 2 splits the window, C-x o goes to the other part, and C-x 1 shows
only one part again. Each open text is a buffer. C-x b goes to another
buffer, and C-x C-b lists them all.

HELP
C-h k and a key shows what the key does. C-h a finds commands by a part of
their names. M-x runs a command by its name. C-h ? shows all keys for
help.

C-x k RET closes this text. Your changes are lost then, unless you have
saved them with C-x C-w.
"
  "The text of the tutorial.")

(defun help-with-tutorial ()
  "Show the tutorial, a first lesson in the editor."
  (interactive)
  (let ((new (null (get-buffer "*Tutorial*"))))
    (switch-to-buffer "*Tutorial*")
    (when new
      (text-mode)
      (insert tutorial-text)
      (goto-char (point-min))
      (set-buffer-modified-p nil))))
