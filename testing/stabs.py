"""Debugging information in the format that older compilers wrote with -gstabs."""


def stabs(source, function, line):
    """Assembler lines which say that FUNCTION begins at LINE of SOURCE, and uses a type of a header."""
    return f"""
        .stabs "{source}",100,0,0,{function}
        .stabs "types.h",130,0,0,0
        .stabs "int:t1=r1;-2147483648;2147483647;",128,0,0,0
        .stabn 162,0,0,0
        .stabs "{function}:F1",36,0,0,{function}
        .stabn 68,0,{line},0
    """
