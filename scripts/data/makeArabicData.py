#!/usr/bin/python3
"""Makes what the application needs to draw Arabic without a shaping engine, out of Noto Sans Arabic:
the font files that generated PDF content embeds, with a glyph of its own for each joined letter that Unicode gives no
presentation form, and the tables of forms, advances and mark anchors.

Needs python3-fonttools and the installed npm packages. Run it from anywhere: /usr/bin/python3 scripts/data/makeArabicData.py
"""
import json
import shutil
import subprocess
import unicodedata
from itertools import chain
from pathlib import Path

from fontTools.ttLib import TTFont
from fontTools.ttLib.tables import _g_l_y_f as glyf

ROOT = Path(__file__).resolve().parents[2]
SOURCE = ROOT / "node_modules/@expo-google-fonts/noto-sans-arabic"
FACES = {
    400: SOURCE / "400Regular/NotoSansArabic_400Regular.ttf",
    700: SOURCE / "700Bold/NotoSansArabic_700Bold.ttf",
}
FONTS = ROOT / "public/fonts/pdf"
TABLES = ROOT / "packages/fonts/src/arabic/tables"

FIRST_JOINED_CODE = 0xE800
STACKED_MARKS = {0xE990: "\u0651\u0650", 0xE991: "\u0651\u064d"}
JOINER = "\u200d"
LAM = "\u0644"
FATHA, KASRA = 0x64E, 0x650
FORMS = ["<isolated>", "<final>", "<initial>", "<medial>"]


def codes(text):
    """The code points of hexadecimal ranges such as "620 63b-63f"."""
    for part in text.split():
        first, _, last = part.partition("-")
        yield from range(int(first, 16), int(last or first, 16) + 1)


# The letters without presentation forms, by their joining type in Unicode's ArabicShaping.txt.
DUAL_JOINING = set(codes(
    "620 63b-63f 66e 66f 678 67c 67d 681 682 685 69a-6a3 6a5 6a7 6a8 6aa-6ac 6ae 6b0 6b2 6b4-6b9 6bc 6bd 6bf 6c2 6ce "
    "6d1 6fa-6fc 6ff 750-758 75c-76a 76d-770 772 775-777 77a-77f 8a0-8a9 8af 8b0 8b3-8b8 8ba-8c8"
))
RIGHT_JOINING = set(codes(
    "672 673 675 676 689-68b 68f 690 692-697 699 6c3 6c4 6ca 6cd 6cf 6d5 6ee 6ef 759-75b 76b 76c 771 773 774 778 779 "
    "8aa-8ac 8ae 8b1 8b2 8b9"
))
# Joins to the right by its type, but the font draws it alike in both positions.
WITHOUT_JOINED_GLYPH = {0x8B1}

MARKS = list(codes("610-61a 64b-65f 670 6d6-6dc 6df-6e4 6e7-6e8 6ea-6ed 8ca-8e1 8e3-8ff"))
# Characters that stand on the baseline by themselves; the anchors of all other letters are kept packed.
ANCHORED_BASES = list(codes(
    "20 a0 600-604 608 621 627 62d 62f 631 633 635 637 639 640 644 645 647-649 66e 66f 674 6a1 6a9 6aa 6ba 6be 6c1 6d2 "
    "6d5 6dd 6e5 6e6 8aa 8ac 8ad 8b1 8c9 8e2 fb8e fb8f fb9e fb9f fba6-fbab fbad-fbaf fbfd fe73 fe80 fe8d fe8e fea1-fea4 "
    "fea9 feaa fead feae feb1-feb4 feb9-febc fec1-fec4 fec9-fecc fedb-fee4 fee9-fef0"
))
# Of what stands outside the Arabic blocks, only characters without a width are measured by this face.
MEASURED = list(codes("600-8ff 200b-200f fb50-fdff fe70-feff"))


def shape(face, texts):
    request = json.dumps({"font": str(FACES[face]), "texts": texts})
    script = Path(__file__).with_name("shapeGlyphs.mjs")
    return json.loads(subprocess.run(["node", script], input=request, text=True, stdout=subprocess.PIPE, check=True).stdout)


def joined_letters():
    """Letter: its joining type and its final, initial and medial private codes, 0 where there is none."""
    code = FIRST_JOINED_CODE
    letters = {}
    for letter in sorted(DUAL_JOINING | RIGHT_JOINING):
        if letter in WITHOUT_JOINED_GLYPH:
            letters[letter] = ["R", 0, 0, 0]
        elif letter in DUAL_JOINING:
            letters[letter] = ["D", code, code + 1, code + 2]
            code += 3
        else:
            letters[letter] = ["R", code, 0, 0]
            code += 1
    return letters


def joined_texts(letters):
    """Private code: what stands before the letter, the letter, and what stands after it."""
    texts = {}
    for letter, (_, final, initial, medial) in letters.items():
        texts |= {final: (JOINER, chr(letter), ""), initial: ("", chr(letter), JOINER), medial: (JOINER, chr(letter), JOINER)}
    texts.pop(0)
    return texts


def presentation_forms(ranges, letters_drawn):
    """What a form draws, by its last letter: its isolated, final, initial and medial codes, 0 where there is none."""
    forms = {}
    for code in codes(ranges):
        tag, *letters = unicodedata.decomposition(chr(code)).split() or [""]
        if tag in FORMS and len(letters) == letters_drawn:
            forms.setdefault(int(letters[-1], 16), [0, 0, 0, 0])[FORMS.index(tag)] = code
    return dict(sorted(forms.items()))


def write_font(face, drawn):
    """Saves the face with one more glyph for each private code, put together from the glyphs that shaping gives for its text."""
    font = TTFont(FACES[face])
    names = font.getGlyphOrder()
    glyphs, metrics = font["glyf"], font["hmtx"]
    added = {}
    for code, parts in drawn.items():
        composite = glyf.Glyph()
        composite.numberOfContours = -1
        composite.components = []
        pen = 0
        for part in parts:
            name = names[part["glyph"]]
            if glyphs[name].numberOfContours:
                component = glyf.GlyphComponent()
                component.glyphName, component.flags = name, glyf.ROUND_XY_TO_GRID
                component.x, component.y = pen + part["x"], part["y"]
                composite.components.append(component)
            pen += part["advance"]
        added[code] = f"uni{code:04X}"
        composite.recalcBounds(glyphs)
        glyphs[added[code]] = composite
        metrics[added[code]] = (pen, composite.xMin)
    for table in font["cmap"].tables:
        table.cmap |= added
    for tag in ("GDEF", "GPOS", "GSUB", "STAT"):
        del font[tag]
    font["post"].formatType = 3
    font.recalcTimestamp = False
    font.save(FONTS / f"NotoSansArabic-{face}.ttf")
    return {code: metrics[name][0] for code, name in added.items()}


def packed_advances(face):
    """Runs "first code point:advance,advance,..." of neighbouring characters."""
    font = TTFont(FACES[face])
    cmap, metrics = font.getBestCmap(), font["hmtx"]
    runs, last = [], None
    for code in MEASURED:
        if code not in cmap:
            continue
        if code - 1 == last:
            runs[-1] += f",{metrics[cmap[code]][0]}"
        else:
            runs.append(f"{code:x}:{metrics[cmap[code]][0]}")
        last = code
    return ";".join(runs)


def point(anchor):
    return [anchor.XCoordinate, anchor.YCoordinate]


class Anchors:
    """The mark anchors of the regular face, by character."""

    BELOW_FEH_LOOKUP = 4
    MARK_TO_BASE_LOOKUP = 5
    MARK_TO_MARK_LOOKUPS = range(7, 12)

    def __init__(self):
        font = TTFont(FACES[400])
        self.cmap, self.lookups = font.getBestCmap(), font["GPOS"].table.LookupList.Lookup
        to_base = self.lookup(self.MARK_TO_BASE_LOOKUP)
        self.marks = dict(zip(to_base.MarkCoverage.glyphs, to_base.MarkArray.MarkRecord))
        self.bases = dict(zip(to_base.BaseCoverage.glyphs, to_base.BaseArray.BaseRecord))
        below_feh = self.lookup(self.BELOW_FEH_LOOKUP)
        self.fehs = dict(zip(below_feh.BaseCoverage.glyphs, below_feh.BaseArray.BaseRecord))

    def lookup(self, index):
        table = self.lookups[index].SubTable[0]
        return table.ExtSubTable if table.LookupType == 9 else table

    @staticmethod
    def class_number(font_class):
        """The font's class 6 holds nothing that is typed; the classes after it move up."""
        return font_class - (font_class > 6)

    def of_mark(self, code):
        record = self.marks[self.cmap[code]]
        return [self.class_number(record.Class), *point(record.MarkAnchor)]

    def of_base(self, code):
        name = self.cmap[code]
        anchors = [
            [self.class_number(index), *point(anchor)]
            for index, anchor in enumerate(self.bases[name].BaseAnchor)
            if anchor and index != 6
        ]
        # Below a feh the font tells dots and rings (FEH_BELOW_MARKS) from the vowels, which are the second class there.
        return anchors + [[4, *point(self.fehs[name].BaseAnchor[1])]] if name in self.fehs else anchors

    def between_marks(self):
        """Mark: the anchors by which it attaches to an earlier mark, and those at which later marks attach to it."""
        attach, base = {}, {}
        for index in self.MARK_TO_MARK_LOOKUPS:
            table, number = self.lookup(index), index - 3
            later = dict(zip(table.Mark1Coverage.glyphs, table.Mark1Array.MarkRecord))
            earlier = dict(zip(table.Mark2Coverage.glyphs, table.Mark2Array.Mark2Record))
            for code in MARKS:
                name = self.cmap[code]
                if name in later:
                    attach.setdefault(code, []).append([number, *point(later[name].MarkAnchor)])
                if name in earlier:
                    base.setdefault(code, []).append([number, *point(earlier[name].Mark2Anchor[0])])
        return dict(sorted(attach.items())), dict(sorted(base.items()))

    def packed(self, texts):
        """Where the font's shaping puts a fatha and a kasra on letters that it draws with several glyphs."""
        order = TTFont(FACES[400]).getGlyphOrder()
        marks = (FATHA, KASRA)
        lines = [before + letter + chr(mark) + after for before, letter, after in texts.values() for mark in marks]
        shaped = iter(shape(400, lines))
        entries = []
        for code in texts:
            anchors = [self.place(next(shaped), order, mark) for mark in marks]
            if any(anchors):
                numbers = chain.from_iterable(anchor or ("", "") for anchor in anchors)
                entries.append(f"{code:x}:" + ",".join(map(str, numbers)))
        return ";".join(entries)

    def place(self, glyphs, order, mark):
        pen = 0
        for glyph in glyphs:
            if order[glyph["glyph"]] == self.cmap[mark]:
                _, x, y = self.of_mark(mark)
                return pen + glyph["x"] + x, glyph["y"] + y
            pen += glyph["advance"]
        return None


def letters_with_packed_anchors(forms, lam_alef, joined):
    texts = {letter: ("", chr(letter), "") for letter in joined} | joined_texts(joined)
    drawn = [(chr(letter), row) for letter, row in forms.items()] + [(LAM + chr(alef), row) for alef, row in lam_alef.items()]
    for letters, row in drawn:
        for code, (before, after) in zip(row, [("", ""), (JOINER, ""), ("", JOINER), (JOINER, JOINER)]):
            if code:
                texts[code] = (before, letters, after)
    return {code: texts[code] for code in sorted(texts) if code not in ANCHORED_BASES}


def table(name, kind, rows):
    lines = "".join(f"  0x{code:x}: {json.dumps(row, separators=(',', ':'))},\n" for code, row in rows.items())
    return f"export const {name}: ByCode<{kind}> = {{\n{lines}}};\n"


def write_tables(name, types, *declarations):
    header = f'// Made by scripts/data/makeArabicData.py.\nimport type {{ {", ".join(types)} }} from "./letterForms";\n\n'
    (TABLES / f"{name}.generated.ts").write_text(header + "\n".join(declarations))


def main():
    forms, lam_alef = presentation_forms("fb50-fdff fe70-fefc", 1), presentation_forms("fef5-fefc", 2)
    joined = joined_letters()
    texts = {code: "".join(parts) for code, parts in joined_texts(joined).items()}
    FONTS.mkdir(parents=True, exist_ok=True)
    shutil.copyfile(SOURCE / "LICENSE_FONT", FONTS / "NotoSansArabic-licence.txt")
    advances = {}
    for face in FACES:
        drawn = dict(zip(chain(texts, STACKED_MARKS), shape(face, [*texts.values(), *STACKED_MARKS.values()])))
        advances[face] = write_font(face, drawn)
    widths = {code: [advances[400][code], advances[700][code]] for code in texts}
    packed = {"regular": packed_advances(400), "bold": packed_advances(700)}
    write_tables(
        "letters",
        ["ByCode", "JoinedLetter", "LetterForms"],
        table("ARABIC_FORMS", "LetterForms", forms),
        table("LAM_ALEF", "readonly [isolated: number, final: number]", {alef: row[:2] for alef, row in lam_alef.items()}),
        table("JOINED", "JoinedLetter", joined),
        table("JOINED_WIDTHS", "readonly [regular: number, bold: number]", widths),
        f"export const ARABIC_WIDTHS_PACKED = {json.dumps(packed, indent=2)};\n",
    )
    anchors = Anchors()
    attach, base = anchors.between_marks()
    packed_anchors = anchors.packed(letters_with_packed_anchors(forms, lam_alef, joined))
    write_tables(
        "anchors",
        ["Anchor", "ByCode"],
        table("BASE_ANCHORS", "readonly Anchor[]", {code: anchors.of_base(code) for code in ANCHORED_BASES}),
        f"export const BASE_ANCHORS_PACKED =\n  {json.dumps(packed_anchors)};\n",
        table("MARK_ANCHORS", "Anchor", {mark: anchors.of_mark(mark) for mark in MARKS}),
        table("MARK_TO_MARK_ATTACH", "readonly Anchor[]", attach),
        table("MARK_TO_MARK_BASE", "readonly Anchor[]", base),
    )


main()
