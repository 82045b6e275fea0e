/*
 * Reads how a widget looks from its dictionaries and gives it as a style in points of paper.
 * Position, border and colours come from the widget itself, while the default appearance and the
 * alignment may come from the groups above it or from the form. Entries that are absent or
 * malformed fall back to plain values, and only a missing rectangle makes the whole result null.
 */
import type { TextAlign } from "@quorvel/annotations/model/markupRecord";
import { BLACK, colourFromPdf } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { writtenRotation } from "@quorvel/core/geometry/page";
import { rectFromArray, transformRect } from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { fieldFamilyOf } from "../fieldFonts";
import type { FieldStyle, ToggleMark } from "./fieldLook";
import { arrayNumbers, decodedText, type FileWidget, fieldTextEntry, inherited, numberIn } from "./fileFields";

const ALIGNMENTS: readonly TextAlign[] = ["left", "centre", "right"];
const MAX_BORDER = 100;
const MAX_FONT_SIZE = 1000;

/** The letters of the symbol font that files give to check boxes and radio buttons. */
const MARKS: Readonly<Record<string, ToggleMark>> = {
  "4": "check",
  "8": "cross",
  l: "circle",
  n: "square",
  u: "square",
};

/** Null for a widget without a place. `userUnit` is how many points of paper a unit of its page has. */
export function fieldStyle(document: PDFDocument, widget: FileWidget, userUnit: number): FieldStyle | null {
  const { dict } = widget;
  const corners = arrayNumbers(dict.lookup(PDFName.of("Rect")));
  // Entries that aren't numbers have been dropped already, so a rectangle with one of them counts
  // as incomplete too.
  if (corners.length < 4) return null;
  const look = dict.lookup(PDFName.of("MK"));
  const colour = (key: string): Colour | null => {
    const components = look instanceof PDFDict ? arrayNumbers(look.lookup(PDFName.of(key))) : [];
    // An empty array stands for no colour, the same as a missing one.
    return components.length > 0 ? colourFromPdf(components) : null;
  };
  const rotation = look instanceof PDFDict ? numberIn(look.lookup(PDFName.of("R"))) : null;
  const font = fontOf(document, decodedText(inherited(document, widget, "DA")) ?? "");
  // Lengths are scaled and the rest is not: with a unit of 2, a border of 1 becomes 2 and a font
  // of 12 becomes 24. A font size of 0 stays 0 and so still means one that fits. An alignment
  // outside 0 to 2 becomes left.
  return {
    rect: transformRect([userUnit, 0, 0, userUnit, 0, 0], rectFromArray(corners)),
    rotation: writtenRotation(rotation ?? 0),
    background: colour("BG"),
    border: colour("BC"),
    borderWidth: borderWidthOf(dict) * userUnit,
    font: { ...font, size: font.size * userUnit },
    align: ALIGNMENTS[numberIn(inherited(document, widget, "Q")) ?? 0] ?? "left",
  };
}

function borderWidthOf(dict: PDFDict): number {
  const style = dict.lookup(PDFName.of("BS"));
  const width = style instanceof PDFDict ? numberIn(style.lookup(PDFName.of("W"))) : null;
  // The width in BS wins over the third number of Border, so [0 0 2] gives 2 only where BS has
  // none. With neither it is 1.
  const known = width ?? arrayNumbers(dict.lookup(PDFName.of("Border")))[2] ?? 1;
  return known >= 0 && known <= MAX_BORDER ? known : 1;
}

export function toggleMark({ dict }: FileWidget, isRadio: boolean): ToggleMark {
  const look = dict.lookup(PDFName.of("MK"));
  const caption = look instanceof PDFDict ? fieldTextEntry(look, "CA") : null;
  // A caption that isn't in the table, or none, gives a circle for radio buttons and a check for
  // boxes.
  return MARKS[caption ?? ""] ?? (isRadio ? "circle" : "check");
}

/** Reads a default appearance, such as "/Helv 12 Tf 0 g". */
function fontOf(document: PDFDocument, appearance: string): FieldStyle["font"] {
  // The example yields "Helv" and "12". Without a match the resource is empty and the size 0,
  // which later means one that fits.
  const [, resource = "", size = "0"] = /\/(\S+)\s+(-?[\d.]+)\s+Tf/.exec(appearance) ?? [];
  const name = baseFontOf(document, resource);
  // The pattern lets a minus sign through, and -12 is read as 12.
  const points = Math.abs(Number(size));
  // A size above the limit, or one like "1.2.3" that is not a number, becomes 0. Weight and slant
  // are judged by the name alone.
  return {
    family: fieldFamilyOf(name),
    size: points <= MAX_FONT_SIZE ? points : 0,
    colour: colourOf(appearance),
    bold: /bold|black|heavy|bo$/i.test(name),
    italic: /italic|oblique/i.test(name),
  };
}

/** The form knows its fonts by short names. */
function baseFontOf({ catalog }: PDFDocument, resource: string): string {
  let node = catalog.lookup(PDFName.of("AcroForm"));
  for (const key of ["DR", "Font", resource]) {
    // A step that is missing or no dictionary leaves undefined for all that follow, and the short
    // name itself is then returned.
    node = node instanceof PDFDict && key ? node.lookup(PDFName.of(key)) : undefined;
  }
  const name = node instanceof PDFDict ? node.lookup(PDFName.of("BaseFont")) : undefined;
  return name instanceof PDFName ? name.decodeText() : resource;
}

function colourOf(appearance: string): Colour {
  const found = /((?:-?[\d.]+\s+){1,4})(g|rg|k)\b/.exec(appearance);
  const components = found?.[1].trim().split(/\s+/).map(Number) ?? [];
  // The count must suit the operator, so "0 0 1 rg" passes and "0 1 rg" turns black. Without a
  // match there are 0 components where 1 is expected, which gives black as well.
  const isWhole = components.length === { g: 1, rg: 3, k: 4 }[found?.[2] ?? "g"];
  return isWhole && components.every(Number.isFinite) ? colourFromPdf(components) : BLACK;
}
