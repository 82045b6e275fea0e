import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";

interface StandardFamily {
  readonly family: "Helvetica" | "Times" | "Courier";
  /** Regular, bold, italic, bold italic; the same in `resourceNames`, which form fields use too. */
  readonly baseFonts: readonly [string, string, string, string];
  readonly resourceNames: readonly [string, string, string, string];
}

const HELVETICA: StandardFamily = {
  family: "Helvetica",
  baseFonts: ["Helvetica", "Helvetica-Bold", "Helvetica-Oblique", "Helvetica-BoldOblique"],
  resourceNames: ["Helv", "HeBo", "HeOb", "HeBO"],
};
const TIMES: StandardFamily = {
  family: "Times",
  baseFonts: ["Times-Roman", "Times-Bold", "Times-Italic", "Times-BoldItalic"],
  resourceNames: ["TiRo", "TiBo", "TiIt", "TiBI"],
};
const COURIER: StandardFamily = {
  family: "Courier",
  baseFonts: ["Courier", "Courier-Bold", "Courier-Oblique", "Courier-BoldOblique"],
  resourceNames: ["Cour", "CoBo", "CoOb", "CoBO"],
};

const HELVETICA_NAME = /^(?:helv.*|arial|sans-serif)$/s;

function familyName({ family = "Helvetica" }: Partial<FontSpec>): string {
  return family.toLowerCase();
}

/** The family of the standard 14 fonts that draws a font. */
function standardFamily(font: Partial<FontSpec>): StandardFamily {
  const name = familyName(font);
  if (name.startsWith("times")) return TIMES;
  return name.startsWith("courier") ? COURIER : HELVETICA;
}

function styleIndex({ bold, italic }: Partial<FontSpec>): number {
  return (bold ? 1 : 0) + (italic ? 2 : 0);
}

/** The BaseFont of the standard font that draws a font. */
export function standard14Name(font: Partial<FontSpec>): string {
  return standardFamily(font).baseFonts[styleIndex(font)];
}

/** The font to measure by where a standard font draws. */
export function drawnStandardFont(font: FontSpec): FontSpec {
  const { family } = standardFamily(font);
  return { family, size: font.size, bold: font.bold ?? false, italic: font.italic ?? false };
}

const RESERVED_NAMES = new Set([HELVETICA, TIMES, COURIER].flatMap((family) => family.resourceNames));

/**
 * The resource name of the standard font that draws a font. A family that is none of theirs keeps its own name, so that
 * a later reader of the file still finds it, as long as that name stands for no other font in `taken`.
 */
export function standardResourceName(font: Partial<FontSpec>, taken: ReadonlyMap<string, string>): string {
  const { family, resourceNames } = standardFamily(font);
  const standardName = resourceNames[styleIndex(font)];
  if (family !== "Helvetica" || HELVETICA_NAME.test(familyName(font))) return standardName;
  const ownName = (font.family ?? "").replace(/[^A-Za-z0-9_-]/g, "");
  const baseFont = standard14Name(font);
  const isFree = ownName !== "" && !RESERVED_NAMES.has(ownName) && (taken.get(ownName) ?? baseFont) === baseFont;
  return isFree ? ownName : standardName;
}
