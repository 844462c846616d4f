#!/usr/bin/env python3
"""make_documentation.py OUTPUT FILE...

Collects the documentation of functions and variables from C++ sources and compiled Lisp files (.elc), and
writes it to the file OUTPUT. The editor reads texts there by their offsets. The digest at the start of the
file shows whether the offsets are still right. In C++, the documentation is written

    // (name ARGUMENT...)
    // Sentences.

above a primitive's function or above its row in a table, and as plain sentences above a variable's row.
Missing documentation is an error, and so is a first line that is not a complete sentence: lists of functions
show only that line.
"""

import hashlib
import re
import sys

TABLE = re.compile(r"(primitive|forwarded_variable) \w+\[\] = \{(.*?)\};", re.DOTALL)
COMMENT = re.compile(r"(?:^ *//.*\n)+", re.MULTILINE)
ROW = re.compile(r'((?:^ *//.*\n)*) *\{"([^"]+)",', re.MULTILINE)
LISP_TEXT = re.compile(rb"^#@(\d+) ", re.MULTILINE)
SENTENCE_END = re.compile(rb"[.:!?]['\")]*(\n|$)")
LISP_DEFINITION = re.compile(rb"\n\((?:fset '|(defvar|defconst) )((?:\\.|[^\s()\\])+)", re.DOTALL)


def comment_text(comment):
    return "\n".join(re.sub(r"^ *// ?", "", line) for line in comment.rstrip("\n").split("\n"))


def split_usage(text):
    """Split a text like "(car LIST) Return..." into "car", "(car LIST)" and "Return..."."""
    if not re.match(r"\([^\s()]+[\s)]", text):
        return None
    end = text.find(")") + 1
    usage = " ".join(text[:end].split())
    return usage[1:-1].split()[0], usage, text[end:].strip("\n")


def function_texts(sources):
    texts = {}
    for comment in COMMENT.findall("\n".join(sources)):
        usage = split_usage(comment_text(comment))
        if usage and usage[2]:
            texts[usage[0]] = usage[2] + "\n\n" + usage[1]
    return texts


def read_tables(source, functions):
    """Yield (kind, name, text or None) for the rows of the tables in a C++ source."""
    for table, rows in TABLE.findall(source):
        for comment, name in ROW.findall(rows):
            if table == "primitive":
                yield "F", name, functions.get(name)
            else:
                yield "V", name, comment_text(comment) or None


def read_compiled(path):
    """Yield (kind, name, text) for the definitions in a compiled Lisp file that have a text."""
    data = open(path, "rb").read()
    position = 0
    while match := LISP_TEXT.search(data, position):
        # The number after #@ is the length of the text, with the blank before it and the byte after it.
        position = match.end() + int(match[1]) - 1
        definition = LISP_DEFINITION.match(data, position)
        if data[position - 1:position] != b"\x1f" or not definition:
            position = match.end() # this #@ is part of some code
            continue
        name = re.sub(rb"\\(.)", rb"\1", definition[2])
        yield "V" if definition[1] else "F", name, data[match.end():position - 1]


def escaped(text):
    return text.replace("\x01", "\x01\x01").replace("\x1f", "\x01_").replace("\0", "\x010").encode()


def main():
    output, *paths = sys.argv[1:]
    sources = {path: open(path, encoding="utf-8").read() for path in paths if path.endswith(".cpp")}
    functions = function_texts(sources.values())
    entries, mistakes = [], []
    for path, source in sources.items():
        for kind, name, text in read_tables(source, functions):
            if text:
                entries.append((kind, name.encode(), escaped(text)))
            else:
                mistakes.append(f"{path}: no documentation of `{name}'")
    for path in paths:
        if path not in sources:
            entries += read_compiled(path)
    for kind, name, text in entries:
        if not SENTENCE_END.search(text.split(b"\n")[0]):
            mistakes.append(f"the documentation of `{name.decode()}' does not begin with a line that is a sentence")
    if mistakes:
        sys.exit("\n".join(mistakes))
    texts = b"".join(b"\x1f" + kind.encode() + name + b"\n" + text for kind, name, text in entries)
    with open(output, "wb") as file:
        file.write(hashlib.md5(texts).hexdigest().encode() + texts)


main()
