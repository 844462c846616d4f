"""What files contain after failed, interrupted and simultaneous writes."""

import fcntl
import os
import random
import resource
import signal
import subprocess
import time
import unittest

from collection import PATIENCE, FolderTest, program, wait_until
from namespaces import UNSHARE, needs_namespaces


class FailingWrite(FolderTest):
    def run_with_small_files(self, form):
        """Evaluate FORM where no file can be larger than 8192 bytes."""
        script = self.write("test.el", "(setq purify-flag nil)\n" + form)
        limit = lambda: resource.setrlimit(resource.RLIMIT_FSIZE, (8192, 8192))
        # The child must ignore SIGXFSZ, as Python does, or the signal would end it.
        return subprocess.run([program("tquill"), "-batch", "-l", script], cwd=self.folder,
                              preexec_fn=limit, restore_signals=False, capture_output=True, timeout=PATIENCE)

    def test_the_old_text_stays(self):
        self.write("large", "x" * 100000)
        os.link(self.write("linked", ""), self.path("twin"))  # a file with two names is written over, not replaced
        for name in "old", "linked":
            for form in '(write-region-internal (make-string 100000 ?x) nil "%s")', '(copy-file "large" "%s" t)':
                self.write(name, "old text")
                result = self.run_with_small_files(form % name)
                self.assertEqual(result.returncode, 1)
                self.assertIn(b"File too large", result.stderr.replace(b"file", b"File"))
                with open(self.path(name)) as file:
                    self.assertEqual(file.read(), "old text")
        self.assertEqual(sorted(os.listdir(self.folder)), ["large", "linked", "old", "test.el", "twin"])


class Killed(FolderTest):
    def test_auto_saved_texts_are_complete_whenever_the_editor_is_killed(self):
        line = b"0123456789abcdefghijklmnopqrstu\n"
        self.write("text", line * 2**18)
        script = self.write("edit.el", """(find-file "text") (insert "<")
            (external-debugging-output "begun\n")
            (while t (goto-char 1) (insert "<") (goto-char (point-max)) (insert ">"))""")
        for signal_number in [signal.SIGTERM, signal.SIGSEGV] * 5:
            process = subprocess.Popen([program("tessel-tty"), "-batch", "-l", script], cwd=self.folder,
                                       env=os.environ | {"HOME": self.folder}, stdout=subprocess.DEVNULL,
                                       stderr=subprocess.PIPE)
            with process:
                self.assertEqual(process.stderr.readline(), b"begun\n")
                time.sleep(random.uniform(0, 0.05))
                process.send_signal(signal_number)
                self.assertEqual(process.wait(PATIENCE), -signal_number)
            saved = self.path("#text#")
            with open(saved, "rb") as file:
                self.assertEqual(file.read().strip(b"<>"), line * 2**18)
            os.unlink(saved)

    def test_a_text_is_auto_saved_in_its_format_while_a_program_runs(self):
        script = self.write("edit.el", """(setq file-formats '((marked "MARK" ignore (lambda (start end) '((1 . "MARK"))))))
            (find-file "text") (insert "secret") (setq buffer-file-format '(marked))
            (call-process-region 1 7 "sh" nil nil nil "-c" "kill $PPID; sleep 1")""")
        subprocess.run([program("tessel-tty"), "-batch", "-l", script], cwd=self.folder,
                       env=os.environ | {"HOME": self.folder}, capture_output=True, timeout=PATIENCE)
        with open(self.path("#text#"), encoding="ascii") as file:
            self.assertEqual(file.read(), "MARKsecret")

    def test_an_interrupted_copy_leaves_no_file(self):
        self.write("text", "x" * 9999999)
        script = self.write("copy.el", """(external-debugging-output "begun\n")
            (while t (copy-file "text" "text~" t))""")
        for _ in range(5):
            process = subprocess.Popen([program("tessel-tty"), "-batch", "-l", script], cwd=self.folder,
                                       env=os.environ | {"HOME": self.folder}, stderr=subprocess.PIPE)
            with process:
                self.assertEqual(process.stderr.readline(), b"begun\n")
                wait_until(lambda: any(".new-" in name for name in os.listdir(self.folder)), pause=0)
                process.send_signal(signal.SIGTERM)
                self.assertEqual(process.wait(PATIENCE), -signal.SIGTERM)
            self.assertEqual([name for name in os.listdir(self.folder) if ".new-" in name], [])


class OwnOutput(FolderTest):
    def test_text_for_the_standard_output_is_appended(self):
        self.write("part", "part\n")
        for form in ['(write-region "part\n" nil "/dev/stdout")', '(write-region "part\n" nil "/dev/fd/1" t)',
                     '(copy-file "part" "/proc/self/fd/1" t)']:
            log = self.write("log", "log\n")
            with open(log, "ab") as output:
                subprocess.run([program("tessel-tty"), "-batch", "-eval", f'(progn (princ "1\n") {form} (princ "2\n"))'],
                               cwd=self.folder, env=os.environ | {"HOME": self.folder}, stdout=output,
                               timeout=PATIENCE, check=True)
                output.write(b"end\n")
            with open(log, encoding="ascii") as file:
                self.assertEqual(file.read(), "log\n1\npart\n2\nend\n", form)


class SideBySide(FolderTest):
    def test_batch_runs_that_write_to_one_file_take_turns(self):
        form = """(let ((i 300)) (while (> (setq i (1- i)) -1) (write-region "line\n" nil "log" t 'quiet)))"""
        processes = [subprocess.Popen([program("tessel-tty"), "-batch", "-eval", form], cwd=self.folder,
                                      env=os.environ | {"HOME": self.folder}) for _ in range(8)]
        self.assertEqual([process.wait(PATIENCE) for process in processes], [0] * 8)
        with open(self.path("log"), "rb") as file:
            self.assertEqual(file.read(), b"line\n" * 2400)

    def test_a_file_that_another_program_is_writing_is_not_replaced(self):
        for mode, seen in ("ab", b"note\nlog\nmore\n"), ("rb", b"note\nlog\n"):
            with open(self.write("log", "log\n"), mode) as log:
                form = '(progn (find-file "log") (insert "note\n") (save-buffer))'
                subprocess.run([program("tessel-tty"), "-batch", "-eval", form], cwd=self.folder,
                               env=os.environ | {"HOME": self.folder}, capture_output=True, timeout=PATIENCE, check=True)
                if mode == "ab":
                    log.write(b"more\n")
                else:  # a program that is reading the file still sees the old text
                    self.assertEqual(log.read(), b"log\n")
            with open(self.path("log"), "rb") as file:
                self.assertEqual(file.read(), seen)

    def test_saving_waits_for_a_lease_on_the_file(self):
        with open(self.write("text", "old\n"), "rb") as kept:
            give_back = lambda *_: fcntl.fcntl(kept, fcntl.F_SETLEASE, fcntl.F_UNLCK)
            self.addCleanup(signal.signal, signal.SIGIO, signal.signal(signal.SIGIO, give_back))
            fcntl.fcntl(kept, fcntl.F_SETLEASE, fcntl.F_RDLCK)
            form = '(progn (find-file "text") (insert "new\n") (save-buffer))'
            subprocess.run([program("tessel-tty"), "-batch", "-eval", form], cwd=self.folder,
                           env=os.environ | {"HOME": self.folder}, capture_output=True, timeout=PATIENCE, check=True)
        with open(self.path("text"), "rb") as file:
            self.assertEqual(file.read(), b"new\nold\n")


class FilesOfOtherProcesses(FolderTest):
    def test_files_of_other_processes_are_saved_through_proc(self):
        # The file is deleted, so its link in /proc leads to a name that does not exist.
        with open(self.write("text", "text\n"), "rb") as file:
            os.unlink(file.name)
            name = f"/proc/{os.getpid()}/fd/{file.fileno()}"
            os.symlink(name, self.path("link"))
            for way in (name, "link"):
                form = f'(progn (find-file "{way}") (insert "new ") (save-buffer))'
                subprocess.run([program("tessel-tty"), "-batch", "-eval", form], cwd=self.folder,
                               env=os.environ | {"HOME": self.folder}, capture_output=True, timeout=PATIENCE, check=True)
            self.assertEqual(file.read(), b"new new text\n")
        self.assertEqual([name for name in os.listdir(self.folder) if "text" in name], [])


class RefusedLinks(FolderTest):
    @needs_namespaces
    def test_links_that_the_system_does_not_follow_are_not_followed(self):
        own = self.write("own", "old\n")
        os.mkdir(self.path("shared"))
        form = '(progn (find-file "shared/text") (insert "new\n") (save-buffer))'
        result = subprocess.run(
            [*UNSHARE, "sh", "-ec", f"""mount -t tmpfs -o nosymfollow none shared
                ln -s '{own}' shared/text
                exec "$@" """, "sh", program("tessel-tty"), "-batch", "-eval", form],
            cwd=self.folder, env=os.environ | {"HOME": self.folder}, capture_output=True, timeout=PATIENCE)
        self.assertIn(b"Finding truename", result.stderr)
        with open(own, encoding="ascii") as file:
            self.assertEqual(file.read(), "old\n")


class MovedFiles(FolderTest):
    @needs_namespaces
    def test_renaming_between_two_mounts_of_a_file_keeps_its_text(self):
        os.mkdir(self.path("here"))
        os.mkdir(self.path("there"))
        self.write("mounted", "")
        for source, target, text in [("here/text", "there/text", "old"),  # two names of one file
                                     ("there/new", "mounted", "new")]:
            self.write("here/text", "old")
            self.write("here/new", "new")
            subprocess.run([*UNSHARE, "sh", "-ec", 'mount --bind here there; mount --bind here/text mounted; exec "$@"',
                            "sh", program("tessel-tty"), "-batch", "-eval", f'(rename-file "{source}" "{target}" t)'],
                           cwd=self.folder, env=os.environ | {"HOME": self.folder}, capture_output=True, timeout=PATIENCE)
            with open(self.path("here/text"), encoding="ascii") as file:
                self.assertEqual(file.read(), text)


class SeveralUsers(FolderTest):
    def test_simultaneous_saves_and_appends_lose_no_text(self):
        path = self.write("text", "")
        save = '(revert-buffer t t) (goto-char (point-max)) (insert "line\\n") (save-buffer)'
        append = '(write-region "line\\n" nil "text" t)'
        editors = []
        for user, begin, times, write in [("a", '(find-file "text")', 20, save), ("b", '(find-file "text")', 20, save),
                                          ("c", "", 60, append)]:
            script = self.write(user + ".el", f"""{begin} (setq written 0)
                (while (< written {times})
                  (condition-case nil (progn {write} (setq written (1+ written))) (error nil)))""")
            # Lock files are in the home directory, so users do not see each other's locks.
            home = self.path(user)
            os.mkdir(home)
            editors.append(subprocess.Popen([program("tessel-tty"), "-batch", "-l", script], cwd=self.folder,
                                            env=os.environ | {"HOME": home, "XDG_RUNTIME_DIR": ""},
                                            stdin=subprocess.DEVNULL, stderr=subprocess.DEVNULL))
        self.assertEqual([editor.wait(PATIENCE) for editor in editors], [0, 0, 0])
        with open(path, encoding="ascii") as file:
            self.assertEqual(file.read(), "line\n" * 100)


if __name__ == "__main__":
    unittest.main()
