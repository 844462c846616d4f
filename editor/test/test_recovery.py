"""The auto-save files that the editor leaves when it ends, and recovering texts from them."""

import os
import pwd
import resource
import signal
import subprocess
import termios
import time

from collection import program
from screen import Terminal
from session import SessionTest, keys


class Recovery(SessionTest):
    def setUp(self):
        super().setUp()
        os.mkdir(self.path("work"))
        self.write(".tessel", '(setq auto-save-directory "~/saves")')
        self.text = self.write("work/text", "old\n")

    def kept(self):
        """Return the names of all files in the text's directory and in `auto-save-directory'."""
        lists = self.path("saves")
        return sorted(os.listdir(self.path("work")) + (os.listdir(lists) if os.path.exists(lists) else []))

    def hang_up(self):
        os.kill(self.terminal.pid, signal.SIGHUP)
        self.assertEqual(os.WTERMSIG(self.wait_for_end()), signal.SIGHUP)

    def test_discarded_and_undone_changes_leave_no_files(self):
        for undo, answers in ("", "nyes RET"), ("C-_", ""):
            self.start(self.text)
            self.type("new SPC", "new old")
            self.type("M-x do-auto-save RET", "Auto-saving...done")
            self.assertIn("#text#", self.kept())
            self.terminal.type(keys(f"{undo} C-x C-c {answers}"))
            self.assertEqual(self.wait_for_end(), 0)
            self.assertEqual(self.kept(), ["text"])

    def test_a_recovered_text_is_not_killed_without_a_question(self):
        for name in "#text#", "#text<2>#":
            self.write("work/" + name, f"from {name}\n")
        os.utime(self.path("work/#text<2>#"), (10**9, 10**9))
        os.mkdir(self.path("saves"))
        self.write("saves/list-99999999-a", "".join(f"{self.text}\n{self.path('work/' + name)}\n"
                                                            for name in ("#text#", "#text<2>#")))
        self.start()
        self.type("M-x recover-session RET", "/text?")
        self.type("yes RET", "/text?")
        self.type("yes RET", "from #text<2>#", "save it to keep it")
        self.type("C-x k RET", "modified; kill anyway?")
        self.type(f"no RET C-x C-v {self.text} RET", "is modified; kill anyway?")
        self.terminal.type(keys("yes RET"))
        self.expect("from #text#")
        self.assertIn("#text#", self.kept())
        self.assertNotIn("#text<2>#", self.kept())

    def test_saving_a_recovered_text_asks_about_changes_by_others(self):
        for command, others in (f"file RET {self.text}", "theirs\n"), ("session", "theirs\n"), ("session", ""):
            self.write("work/text", "old\n")
            self.start(self.text)
            self.type("new SPC", "new old")
            with open(self.text, "a") as file:
                file.write(others)
            self.hang_up()
            self.start()
            self.type(f"M-x recover-{command} RET", "ecover ")
            self.type("yes RET", "save it to keep it")
            if others:
                self.type("C-x C-s", "Overwrite it?")
                self.type("no RET", "Not saved")
                self.assertEqual(self.content(self.text), "old\ntheirs\n")
                self.terminal.type(keys("C-x C-c nyes RET"))
            else:
                self.type("C-x C-s", "Wrote")
                self.terminal.type(keys("C-x C-c"))
            self.wait_for_end()
        self.assertEqual(self.kept(), ["text", "text~"])

    def test_visiting_a_file_reports_its_auto_save_file_until_it_is_deleted(self):
        self.start(self.text)
        self.type("new SPC", "new old")
        self.hang_up()
        for message, answer in ("is newer", ""), ("has an older text", ""), ("has an older text", "no RET yes RET"), ("", ""):
            self.start(self.text)
            self.expect(message)
            self.assertEqual("consider" in self.terminal.screen.text(), message != "")
            if answer:
                self.type("M-x recover-session RET", "older text")
                self.type(answer)
            self.type("newer SPC C-x C-s", "Wrote")
            self.terminal.type(keys("C-x C-c"))
            self.wait_for_end()

    def test_the_text_is_auto_saved_again_if_its_auto_save_file_or_directory_was_removed(self):
        self.start(self.text)
        self.type("x" * 300, "--C301")
        self.type("SPC", "--C302")  # after 300 keys, the text is auto-saved
        os.unlink(self.path("work/#text#"))
        self.hang_up()
        self.assertEqual(self.content(self.path("work/#text#")), "x" * 300 + " old\n")
        os.unlink(self.path("work/#text#"))
        self.start(self.text)
        self.type("newer SPC", "newer old")
        os.rename(self.path("work"), self.path("away"))
        self.hang_up()
        os.rename(self.path("away"), self.path("work"))
        self.start(self.text)
        self.expect("consider M-x recover-file")
        self.type("M-x recover-session RET", "/text?")
        self.type("yes RET", "newer old")

    def test_a_changed_text_is_auto_saved_when_the_user_pauses(self):
        self.start(self.text)
        self.type("new SPC", "Auto-saving...done")
        self.assertEqual(self.content(self.path("work/#text#")), "new old\n")

    def test_texts_without_a_file_can_be_recovered(self):
        for text, erase, count in (("(+ 1 2) 3 071155", "", 1), ("(Call Anna!)", "", 2), ("gone now", "C-a C-k ", 2),
                                   (":wq", "", 2), ("(+ 1 2)", "", 2)):
            self.start()
            self.type(text.encode(), f"--C{len(text) + 1}--")
            self.terminal.type(keys(f"{erase}C-x C-c"))
            self.assertEqual(self.wait_for_end(), 0)
            self.assertEqual(sum("scratch" in file for file in self.kept()), count)
        self.start()
        self.expect("M-x recover-session brings back texts")
        self.type("M-x recover-session RET", "Recover ")
        self.type("yes RET", "Recover ")
        self.type("no RET", "Delete ")
        self.type("yes RET", "Call Anna!")
        self.terminal.type(keys("C-x C-c"))
        self.wait_for_end()
        self.assertEqual(sum("scratch" in file for file in self.kept()), 1)

    def test_auto_saving_keeps_the_match_data(self):
        self.start()
        self.type("Call Anna", "Anna")
        self.type('M-: (progn (search-backward "ll") (do-auto-save) (replace-match "ke")) RET', "Cake Anna")

    def test_killing_a_changed_text_without_a_file_needs_a_confirmation(self):
        self.start()
        for begin, close in (("C-x b one RET", "C-x k RET"), ("C-x b two RET", "C-x 4 0"),
                             ("C-x b three RET", "C-x C-v new RET")):
            self.type(begin + " Call SPC Anna", "Call Anna")
            self.type(close, "kill anyway?")
            self.type("no RET", "Call Anna")
        # There is no question when a program kills a buffer that it has made.
        self.type('M-: (save-excursion (set-buffer (get-buffer-create "new")) (insert-char ?x 300) (kill-buffer nil)) RET',
                  "\nt")

    def test_a_text_without_a_file_is_auto_saved_when_the_editor_ends(self):
        def leave():
            self.terminal.type(keys("C-x C-c"))
            self.assertEqual(self.wait_for_end(), 0)

        # The files of earlier rounds remain. The last round adds none, because auto-saving is off.
        for begin, end, count in (("", leave, 1), ("", self.hang_up, 2),
                                  ("C-u 0 M-x auto-save-mode RET", self.hang_up, 2)):
            self.start()
            self.type(begin)
            self.type("M-: (insert-char ?x 400) RET", "--C401--")  # too few keys for an auto-save
            end()
            self.assertEqual(sum("scratch" in file for file in self.kept()), count)

    def test_a_second_hang_up_does_not_interrupt_auto_saving(self):  # the shell and the terminal can each send one
        self.start(self.text)
        self.type("M-: (fset 'choose-auto-save-file '(lambda (failed) (signal-process (quill-pid) 1))) RET", "lambda")
        self.type("new SPC", "new old")
        self.hang_up()
        self.assertIn("#text#", self.kept())

    def test_the_editor_ends_even_if_its_terminal_accepts_no_output(self):
        self.start(self.text)
        self.type("new SPC", "new old")
        terminal = os.open(f"/proc/{self.terminal.pid}/fd/1", os.O_RDWR | os.O_NOCTTY)
        termios.tcflow(terminal, termios.TCOOFF)
        os.close(terminal)
        self.hang_up()
        self.assertIn("#text#", self.kept())

    def test_batch_programs_leave_no_auto_save_files(self):
        subprocess.check_call([program("tessel-tty"), "-batch", "-eval", f'(progn (find-file "{self.text}") (insert "x"))'],
                              env=os.environ | self.environment)
        self.assertEqual(self.kept(), ["text"])

    def test_a_text_that_has_shrunk_a_lot_gets_another_auto_save_file(self):
        # C-z auto-saves, too. While M-x asks for a command, there is no message: it would hide the question.
        for save, message in ("M-x do-auto-save RET", "has shrunk a lot"), ("C-z", "has shrunk a lot"), ("M-x C-z C-g", ""):
            with self.subTest(save):
                self.start(self.text)
                self.type("M-: (insert-char ?x 9000) RET", "C9001")
                self.type("M-x do-auto-save RET", "Auto-saving...done")
                self.type("C-_ new", "newold\n")
                self.type(save, message)
                self.type("er SPC", "newer old")
                self.hang_up()
                saved = [self.path(f"work/#text{number}#") for number in ("", "<2>")]
                self.assertEqual([self.content(name) for name in saved], ["x" * 9000 + "old\n", "newer old\n"])
                for name in saved:
                    os.remove(name)

    def test_suspending_auto_saves_and_a_suspended_editor_can_be_killed(self):
        path = f"{os.path.dirname(program('tessel-tty'))}:{os.environ['PATH']}"  # the program's directory may contain blanks
        self.terminal = Terminal(["/bin/bash", "--norc", "--noediting", "-i"],
                                 environment=self.environment | {"PS1": "ready> ", "PATH": path})
        self.addCleanup(self.terminal.close)
        self.type(f"tessel-tty {self.text} RET", "--All--")
        self.type("M-: (setq auto-save-hook 'mistake) RET new SPC", "new old")
        self.type("C-z", "Stopped", "ready>")
        self.assertEqual(self.content(self.path("work/#text#")), "new old\n")
        self.type("kill %1; while kill -0 %1; do sleep 0.1; done 2>/dev/null; echo It has en\\ded RET",
                  "It has ended")
        self.assertEqual(self.content(self.path("work/#text#")), "new old\n")

    def test_a_program_that_the_editor_waits_for_ends_with_the_editor(self):
        os.mkdir(self.path("tmp"))
        self.environment["TMPDIR"] = self.path("tmp")
        # The output is too large for a pipe, so `begun' exists only after the editor has read some of it.
        # The shell's messages go to /dev/null. After the editor has ended, writing them to the pipe would kill
        # the shell before it creates `ended'.
        self.write("program", "exec 2>/dev/null; trap 'echo > ended; exit' HUP\n"
                              "head -c 200000 /dev/zero; echo > begun; while :; do sleep 0.1; done")
        self.start(self.text)
        self.type('new SPC M-: (cd "~") RET C-x h C-u M-|', "Shell command on region:")
        self.terminal.type(keys("exec sh program RET"))
        self.terminal.wait_for(lambda screen: os.path.exists(self.path("begun")))
        self.hang_up()
        self.terminal.wait_for(lambda screen: os.path.exists(self.path("ended")))
        self.assertEqual(os.listdir(self.path("tmp")), [])
        self.assertEqual(self.content(self.path("work/#text#")), "new old\n")

    def test_a_save_beyond_the_file_size_limit_is_an_error(self):
        self.start(self.text)
        resource.prlimit(self.terminal.pid, resource.RLIMIT_FSIZE, (100, 100))
        self.type("C-u 200x C-x C-s", "File too large")
        self.assertEqual(self.content(self.text), "old\n")

    def test_failed_auto_saves_are_reported_when_the_editor_ends(self):
        for limit, lost in (100, True), (resource.RLIM_INFINITY, False):
            self.start(self.text)
            resource.prlimit(self.terminal.pid, resource.RLIMIT_FSIZE, (limit, resource.RLIM_INFINITY))
            self.type("C-u 200x", "xxx")
            os.kill(self.terminal.pid, signal.SIGTERM)
            self.wait_for_end()
            self.assertEqual(b"Not all of your files could be auto-saved." in self.terminal.output, lost)

    def test_private_files_are_only_made_in_a_home_directory_that_belongs_to_the_user(self):
        other = "/"
        if os.getuid() == 0:
            other = self.folder
            os.chown(other, 12345, 12345)
        form = "(progn (princ (own-auto-save-directory)) (princ lock-directory))"
        own = pwd.getpwuid(os.getuid()).pw_dir
        for home in other, "/dev/null":  # some service accounts have the home directory /dev/null
            output = subprocess.check_output([program("tessel-tty"), "-batch", "-eval", form], text=True,
                                             env={"HOME": home})
            self.assertEqual(output, f"{own}/.tessel-saves/{own}/.tessel-locks/\n")

    def test_an_editor_is_recognized_by_its_program_not_by_the_name_it_was_started_by(self):
        os.symlink(program("tessel-tty"), self.path("e"))
        form = "(princ (if (editor-runs-p (quill-pid)) 'yes))"
        self.assertEqual(subprocess.check_output([self.path("e"), "-batch", "-eval", form]), b"yes\n")
