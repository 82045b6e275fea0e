"""Writes the code point tables of RFC 3454 (Unicode 3.2) that the password rules use, as Python's stringprep has them.

Run it from anywhere: python3 scripts/data/makePasswordTables.py
"""

import stringprep
from pathlib import Path

ROOT = Path(__file__).resolve().parents[2]
TARGET = ROOT / "packages/pdf/src/security/password-protection/codePoints.generated.ts"

PROHIBITED = [
    stringprep.in_table_c12,
    stringprep.in_table_c21,
    stringprep.in_table_c22,
    stringprep.in_table_c3,
    stringprep.in_table_c4,
    stringprep.in_table_c5,
    stringprep.in_table_c6,
    stringprep.in_table_c7,
    stringprep.in_table_c8,
    stringprep.in_table_c9,
]

TABLES = [
    ("PROHIBITED", "Tables C.1.2 to C.9: never allowed in a password.", lambda c: any(t(c) for t in PROHIBITED)),
    ("UNASSIGNED", "Table A.1: not assigned in Unicode 3.2.", stringprep.in_table_a1),
    ("RIGHT_TO_LEFT", "Table D.1: of bidi class R or AL.", stringprep.in_table_d1),
]


def ranges(holds):
    found = []
    for code in range(0x110000):
        if not holds(chr(code)):
            continue
        if found and found[-1] == code - 1:
            found[-1] = code
        else:
            found += [code, code]
    return found


def lines(numbers):
    for start in range(0, len(numbers), 16):
        yield "  " + ", ".join(f"0x{number:x}" for number in numbers[start : start + 16]) + ","


parts = [
    "// Made by scripts/data/makePasswordTables.py from RFC 3454.",
    "// Each table is a list of ranges in ascending order: the first code point, then the last.",
]
for name, comment, holds in TABLES:
    parts += ["", f"/** {comment} */", f"export const {name}: readonly number[] = [", *lines(ranges(holds)), "];"]
TARGET.write_text("\n".join(parts) + "\n")
