;;; tutorial.el --- a first lesson, to be read and changed in the editor itself

(defconst tutorial-text
  "A first lesson in the editor. This text is yours: change it as you like,
it is no file.

KEYS
C-x means: hold Control and press x. M-x means: hold Alt and press x, or
press ESC first and then x. When you are lost in the middle of something,
C-g gives it up. C-x C-c ends the editor. C-z only puts it aside: in a
terminal, the command fg brings it back.

MOVING
C-v shows the next screenful, M-v the one before. Try both now. The arrow
keys move the cursor, and so do these:

    C-f  C-b    one character on, one back
    C-n  C-p    one line down, one up
    M-f  M-b    one word on, one back
    C-a  C-e    to the beginning of the line, to its end
    M-<  M->    to the beginning of the text, to its end

CHANGING
What you type goes where the cursor is. C-d deletes the character under
it, and the Backspace key the one before. C-k takes away the rest of a
line, M-d a word. What was taken away comes back with C-y, here or
elsewhere. Take a line of this text away, move, and bring it back.

C-_ undoes the last change; again, the one before that.

To take away a longer piece, go to its beginning and type C-SPC, which is
Control with the space bar; go to its end and type C-w. M-w only copies
it.

SEARCHING
C-s searches while you type. Try it with the word \"lesson\": C-s again
finds the next place, RET stays there, and C-g goes back to where you
began.

FILES
C-x C-f opens a file, or makes a new one. TAB completes its name. C-x C-s
saves it, and C-x C-w saves it under another name. The line at the bottom
tells its name; ** in it means that there are changes that are not saved.

SEVERAL THINGS AT ONCE
C-x 2 divides the window, C-x o goes to the other part, and C-x 1 leaves
one window only. C-x b goes to another text that is open, C-x C-b lists
them.

HELP
C-h k and a key tells what the key does. C-h a finds commands by a part of
their names. M-x runs a command by its name. C-h ? lists all kinds of
help.

That is all it takes to begin. C-x k RET closes this text. What you have
written into it goes with it, unless C-x C-w has put it into a file.
"
  "The text of the first lesson.")

(defun help-with-tutorial ()
  "Show a first lesson in the editor, which can be changed like any text."
  (interactive)
  (let ((new (null (get-buffer "*Tutorial*"))))
    (switch-to-buffer "*Tutorial*")
    (when new
      (text-mode)
      (insert tutorial-text)
      (goto-char (point-min))
      (set-buffer-modified-p nil))))
