#!/usr/bin/python3
"""Makes the faces in which the page draws its text and that of markups, out of the very files that saved PDFs embed, so
that a markup looks the same on the screen and in the file.

Needs python3-fonttools with python3-brotli and the installed npm packages. Run it from anywhere:
/usr/bin/python3 scripts/data/makePageFaces.py
"""
from pathlib import Path

from fontTools import varLib
from fontTools.designspaceLib import AxisDescriptor, DesignSpaceDocument, SourceDescriptor
from fontTools.ttLib import TTFont
from fontTools.varLib.instancer import instantiateVariableFont

ROOT = Path(__file__).resolve().parents[2]
PACKAGES = ROOT / "node_modules/@expo-google-fonts"
INTER = ROOT / "node_modules/inter-ui/variable/InterVariable.woff2"
ARABIC = ROOT / "node_modules/@fontsource-variable/noto-sans-arabic/files/noto-sans-arabic-arabic-wght-normal.woff2"
TARGET = ROOT / "public/fonts"

STYLES = {"400": "400Regular", "700": "700Bold", "400i": "400Regular_Italic", "700i": "700Bold_Italic"}
VARIABLE_FAMILIES = {"Roboto": "roboto", "OpenSans": "open-sans", "RobotoMono": "roboto-mono"}
STATIC_FAMILIES = {"Carlito": "carlito", "Caladea": "caladea"}
LICENSED = ["inter", *VARIABLE_FAMILIES.values(), *STATIC_FAMILIES.values(), "noto-sans-arabic"]

# Inter for text: its design for large sizes has other widths than the embedded faces.
TEXT_SIZE = 14
ON_CURVE = 1


def static_face(name, folder, style):
    face = STYLES[style]
    return TTFont(PACKAGES / folder / face / f"{name}_{face}.ttf")


def drop_overlap_marks(font):
    """They mark glyphs in one weight and not in the other, which otherwise counts as two different drawings."""
    glyphs = font["glyf"]
    for name in glyphs.keys():
        flags = getattr(glyphs[name], "flags", None)
        for index in range(len(flags or [])):
            flags[index] &= ON_CURVE


def joined(name, folder, slope):
    """One face for all weights from regular to bold."""
    space = DesignSpaceDocument()
    space.addAxis(AxisDescriptor(tag="wght", name="Weight", minimum=400, default=400, maximum=700))
    for weight in (400, 700):
        font = static_face(name, folder, f"{weight}{slope}")
        drop_overlap_marks(font)
        space.addSource(SourceDescriptor(font=font, name=str(weight), location={"Weight": weight}))
    return varLib.build(space)[0]


def without_kerning(font):
    """Saved files place Arabic letters by their widths alone."""
    features = font["GPOS"].table.FeatureList.FeatureRecord
    for record in features:
        if record.FeatureTag == "kern":
            record.Feature.LookupListIndex = []
            record.Feature.LookupCount = 0
    return font


def save(font, name):
    font.flavor = "woff2"
    path = TARGET / f"{name}.woff2"
    font.save(path)
    print(path.name, path.stat().st_size)


def licences():
    """All of them are under the same licence, after a line of their own."""
    texts = [(PACKAGES / folder / "LICENSE_FONT").read_text().split("\n", 1) for folder in LICENSED]
    return "\n".join(owner for owner, _ in texts) + "\n" + texts[0][1]


def main():
    save(instantiateVariableFont(TTFont(INTER), {"opsz": TEXT_SIZE}), "Inter")
    for name, folder in VARIABLE_FAMILIES.items():
        save(joined(name, folder, ""), name)
        save(joined(name, folder, "i"), f"{name}-Italic")
    for name, folder in STATIC_FAMILIES.items():
        for style in STYLES:
            save(static_face(name, folder, style), f"{name}-{style}")
    save(without_kerning(TTFont(ARABIC)), "NotoSansArabic")
    (TARGET / "licences.txt").write_text(licences())


main()
