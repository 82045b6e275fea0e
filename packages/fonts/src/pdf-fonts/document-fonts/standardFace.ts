import { type DocumentFont, fontCharWidth } from "./documentFont";

type FaceFamily = "Helvetica" | "Times" | "Courier";

/** One of the standard fonts, symbol fonts aside. */
export type StandardFontName =
  | "Helvetica"
  | "Helvetica-Bold"
  | "Helvetica-Oblique"
  | "Helvetica-BoldOblique"
  | "Times-Roman"
  | "Times-Bold"
  | "Times-Italic"
  | "Times-BoldItalic"
  | "Courier"
  | "Courier-Bold"
  | "Courier-Oblique"
  | "Courier-BoldOblique";

/** The face of a caption: the file's own font where it was read, and the standard face that stands in for it. */
export interface CaptionFont {
  readonly base: StandardFontName;
  readonly family: FaceFamily;
  readonly bold: boolean;
  readonly italic: boolean;
  /** Only for symbol fonts, whose other fields are those of Helvetica. */
  readonly symbolic?: "Symbol" | "ZapfDingbats";
  readonly embedded?: DocumentFont;
}

/** The short resource names of form fields. */
const STANDARD_FONT_ABBREVIATIONS: ReadonlyMap<string, StandardFontName> = new Map([
  ["helv", "Helvetica"],
  ["hebo", "Helvetica-Bold"],
  ["heob", "Helvetica-Oblique"],
  ["hebi", "Helvetica-BoldOblique"],
  ["tiro", "Times-Roman"],
  ["tibo", "Times-Bold"],
  ["tiit", "Times-Italic"],
  ["tibi", "Times-BoldItalic"],
  ["cour", "Courier"],
  ["cobo", "Courier-Bold"],
  ["coob", "Courier-Oblique"],
  ["cobi", "Courier-BoldOblique"],
]);

const MAX_NAME_LENGTH = 128;

const DINGBATS = /zapf|dingbat|zadb/;

/** The standard face that comes closest to a font, told by its `BaseFont` or else by its resource name. */
export function standardFaceOf(resourceName: string | null | undefined, baseFont?: string | null): CaptionFont {
  const resource = resourceName ?? "";
  const name = (baseFont || STANDARD_FONT_ABBREVIATIONS.get(resource.toLowerCase()) || resource)
    .slice(0, MAX_NAME_LENGTH)
    .replace(/^[A-Z]{6}\+/, "")
    .toLowerCase();
  if (DINGBATS.test(name) || name.includes("symbol")) {
    const symbolic = DINGBATS.test(name) ? "ZapfDingbats" : "Symbol";
    return { base: "Helvetica", family: "Helvetica", bold: false, italic: false, symbolic };
  }
  const family = familyOf(name);
  const bold = /bold|black|heavy|demi/.test(name);
  const italic = /italic|oblique/.test(name);
  return { base: baseName(family, bold, italic), family, bold, italic };
}

function familyOf(name: string): FaceFamily {
  if (/times|tiro|serif$/.test(name) && !name.includes("sans")) return "Times";
  return /cour|mono/.test(name) ? "Courier" : "Helvetica";
}

function baseName(family: FaceFamily, bold: boolean, italic: boolean): StandardFontName {
  if (family === "Times") {
    if (italic) return bold ? "Times-BoldItalic" : "Times-Italic";
    return bold ? "Times-Bold" : "Times-Roman";
  }
  if (italic) return bold ? `${family}-BoldOblique` : `${family}-Oblique`;
  return bold ? `${family}-Bold` : family;
}

/** The font to draw a caption with: without the file's own font unless that one has every character of it. */
export function usableCaptionFont(font: CaptionFont, caption: string | null): CaptionFont {
  const { embedded, ...standard } = font;
  if (!embedded) return font;
  const isCovered =
    caption !== null && [...caption].every((character) => fontCharWidth(embedded, character.codePointAt(0)!) > 0);
  return isCovered ? font : standard;
}
