/*
 * Translates between the font and place of a text and the entries DA, DS and Q. On reading, a
 * family in DS goes before the font name in DA, and Helvetica is the last resort; size and colour
 * come from DA alone, lines through or under the text from DS alone. `btxFontOf` and
 * `btxTextPlaceOf` each parse DS through `declarationsIn`. `fontEntries` is their counterpart and
 * writes what they read, so a change to one side has to be matched on the other.
 */
import type { FreeTextMarkup, MarkupFont, TextAlign } from "@quorvel/annotations/model/markupRecord";
import { colourFromPdf, colourToPdf } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { entryNumber, type MarkupDictionary, stringOf, stringOfText, textOfString } from "./markupDictionary";
import type { MarkupDictValue } from "./markupDictValue";

/**
 * The font of a text stands twice in its dictionary: in PDF operators (DA) and in declarations of a style sheet (DS),
 * which alone can name any family, lines through or under a text, and where it stands in its box.
 */

const MAX_TEXT = 1024;
/**
 * Equal to the longest name that FAMILY lets through, one character and up to 63 more, so a name
 * cut to this length isn't refused for its length when read.
 */
const MAX_FAMILY = 64;
const MAX_SIZE = 1000;
const FAMILY = /^[a-z\d][a-z\d -]{0,63}$/i;

interface Face {
  readonly family: string;
  readonly bold?: boolean;
  readonly italic?: boolean;
}

/**
 * The keys are in lower case because `namedFace` lowers a name before it looks here.
 */
const FACES: ReadonlyMap<string, Face> = new Map([
  ["helv", { family: "Helvetica" }],
  ["hebo", { family: "Helvetica", bold: true }],
  ["heob", { family: "Helvetica", italic: true }],
  ["tiro", { family: "Times-Roman" }],
  ["tibo", { family: "Times-Roman", bold: true }],
  ["tiit", { family: "Times-Roman", italic: true }],
  ["cour", { family: "Courier" }],
  ["cobo", { family: "Courier", bold: true }],
  ["coob", { family: "Courier", italic: true }],
]);

export function btxFontOf(dictionary: MarkupDictionary, toolColour: Colour): MarkupFont {
  const operators = shortText(stringOf(dictionary.get("DA")));
  const declarations = declarationsIn(dictionary);
  const styled = styledFace(declarations);
  const decoration = declarations.get("text-decoration") ?? "";
  // DA is asked for a face only if DS names no family. Otherwise /HeBo beside font-family:Arial
  // would make the Arial bold, although DS doesn't say so.
  const named = styled.family ? null : namedFace(operators);
  // Without a match this is NaN, which fails the comparison below just as 0, a negative size or
  // 2000 does, and the size becomes 12.
  const size = Number(/([+-]?(?:\d+\.?\d*|\.\d+))\s+Tf/.exec(operators)?.[1]);
  return {
    family: styled.family ?? named?.family ?? "Helvetica",
    size: size > 0 && size <= MAX_SIZE ? size : 12,
    colour: colourIn(operators) ?? toolColour,
    ...((styled.bold || named?.bold) && { bold: true }),
    ...((styled.italic || named?.italic) && { italic: true }),
    ...(/\bunderline\b/i.test(decoration) && { underline: true }),
    ...(/\bline-through\b/i.test(decoration) && { strikeout: true }),
  };
}

type TextPlace = Pick<FreeTextMarkup, "align" | "verticalAlign">;

/** Q tells the first three by their places. */
const ALIGNMENTS: readonly TextAlign[] = ["left", "centre", "right", "justify"];
/**
 * In the same order as ALIGNMENTS, since an index found in one is used in the other: "center" is
 * at 1 here and gives "centre" there.
 */
const STYLED_ALIGNMENTS = ["left", "center", "right", "justify"];

export function btxTextPlaceOf(dictionary: MarkupDictionary): TextPlace {
  const declarations = declarationsIn(dictionary);
  const styled = STYLED_ALIGNMENTS.indexOf(declarations.get("text-align")?.toLowerCase() ?? "");
  // A known text-align wins over Q. A Q outside the list, such as 7, finds no alignment and ends
  // as "left".
  const across = styled >= 0 ? styled : (entryNumber(dictionary.get("Q")) ?? 0);
  const down = declarations.get("vertical-align")?.toLowerCase();
  return {
    align: ALIGNMENTS[across] ?? "left",
    verticalAlign: down === "middle" || down === "bottom" ? down : "top",
  };
}

function declarationsIn(dictionary: MarkupDictionary): ReadonlyMap<string, string> {
  const text = shortText(textOfString(stringOf(dictionary.get("DS")) ?? ""));
  return new Map(
    text.split(";").map((declaration) => {
      // Only the first colon separates, so the rest of the value gets its colons back: "Font: a:b"
      // gives font with "a:b". Of two declarations of one property the later stays in the map.
      const [property, ...value] = declaration.split(":");
      return [property.trim().toLowerCase(), value.join(":").trim()];
    }),
  );
}

/**
 * A text over the limit is dropped whole, not cut, which keeps half a declaration from being read
 * and bounds the work of the patterns.
 */
function shortText(text: string | null): string {
  return text && text.length <= MAX_TEXT ? text : "";
}

function colourIn(operators: string): Colour | null {
  const number = "([+-]?[\\d.]+)\\s+";
  // Three numbers before rg are tried first, then one before g: "0 0 1 rg" gives blue and "0.5 g"
  // a grey. A run such as 1.2.3 passes the pattern but is no finite number, so the result is null
  // and the tool's colour is used.
  const found = new RegExp(`${number}${number}${number}rg`).exec(operators) ?? new RegExp(`${number}g`).exec(operators);
  const components = found?.slice(1).map(Number);
  return components?.every(Number.isFinite) ? colourFromPdf(components) : null;
}

function styledFace(values: ReadonlyMap<string, string>): Partial<Face> {
  // In the shorthand the family is whatever follows the size: "italic 700 12pt 'Arial',x" passes
  // over 700 because another number comes after it, takes 12pt as the size and leaves 'Arial',x
  // for `familyIn`. A line height behind a slash is skipped too. A font-family of its own goes
  // before this.
  const font = values.get("font") ?? "";
  // A weight can stand before the size, and looks like one.
  const [, afterSize] = /(?:^|\s)(?![1-9]00\s+[\d.])[\d.]+(?:pt|px)?(?:\s*\/\s*[\w.%]+)?\s+(.+)$/i.exec(font) ?? [];
  return {
    family: familyIn(values.get("font-family") ?? "") ?? familyIn(afterSize ?? ""),
    bold: /^(?:bold|[6-9]00)$/i.test(values.get("font-weight") ?? "") || /\bbold\b/i.test(font),
    italic: /^(?:italic|oblique)/i.test(values.get("font-style") ?? "") || /\b(?:italic|oblique)\b/i.test(font),
  };
}

/**
 * Takes the first family of a list without its quotes, so "'Open Sans', Arial" gives Open Sans. A
 * name with other characters than FAMILY allows gives undefined, and the caller goes on to its
 * next source.
 */
function familyIn(value: string): string | undefined {
  const family = value.replace(/["']/g, "").split(",")[0].trim();
  return FAMILY.test(family) ? family : undefined;
}

function namedFace(operators: string): Face | null {
  const [, name] = /\/([\w-]{1,64})\s+[+-]?[\d.]+\s+Tf/.exec(operators) ?? [];
  if (!name) return null;
  const face = FACES.get(name.toLowerCase());
  if (face) return face;
  // A name outside the table is taken as the family itself: Open_Sans_Bold becomes "Open Sans
  // Bold" and counts as bold because the word is in it.
  const family = familyIn(name.replaceAll("_", " "));
  return family ? { family, bold: /bold/i.test(name), italic: /italic|oblique/i.test(name) } : null;
}

/** The entries that tell a font, and where the text stands. */
export function fontEntries(text: TextPlace & Pick<FreeTextMarkup, "font">): [key: string, value: MarkupDictValue][] {
  const { font, verticalAlign } = text;
  const { family, size, colour, bold, italic, underline, strikeout } = font;
  const across = ALIGNMENTS.indexOf(text.align);
  const lines = [...(underline ? ["underline"] : []), ...(strikeout ? ["line-through"] : [])];
  // A transparent colour has no components, and rg without numbers would be broken, so black is
  // written for it.
  const colourText = colour.a === 0 ? "0 g" : `${colourComponents(colour).join(" ")} rg`;
  // Quotes, colons and semicolons are taken out of the family since they would end the value or
  // the declaration early. Left and top are left out, being what the reader assumes without them.
  const declarations = [
    `font-family:${family.replace(/[;:"]/g, "").slice(0, MAX_FAMILY)}`,
    `font-size:${size}pt`,
    ...(bold ? ["font-weight:bold"] : []),
    ...(italic ? ["font-style:italic"] : []),
    ...(lines.length > 0 ? [`text-decoration:${lines.join(" ")}`] : []),
    ...(across > 0 ? [`text-align:${STYLED_ALIGNMENTS[across]}`] : []),
    ...(verticalAlign !== "top" ? [`vertical-align:${verticalAlign}`] : []),
  ];
  // Q is written just for centre and right: left is its default, and justify, at 3, is told by DS
  // alone.
  return [
    ["DA", { kind: "string", bytes: `/${resourceName(font)} ${size} Tf ${colourText}` }],
    ["DS", stringOfText(declarations.join(";"))],
    ...(across === 1 || across === 2 ? [["Q", across] satisfies [string, number]] : []),
  ];
}

/** A PDF colour as dictionaries hold it; a transparent one has no components. */
export function colourComponents(colour: Colour): readonly number[] {
  return colourToPdf(colour).map((component) => roundTo(component, 4));
}

function resourceName({ family, bold, italic }: MarkupFont): string {
  const standard = standardFamily(family);
  // "Open Sans" becomes OpenSans, as a space would end the name in DA; the true spelling survives
  // in DS. A family with no usable character gets Helv.
  if (!standard) return family.replace(/[^a-z\d-]/gi, "").slice(0, MAX_FAMILY) || "Helv";
  const [regular, boldName, italicName] = standard;
  // There is no name for both at once, so a bold italic font takes the bold one here and keeps its
  // italics through DS.
  if (bold) return boldName;
  return italic ? italicName : regular;
}

function standardFamily(family: string): readonly [string, string, string] | null {
  // Arial has to match whole, while any name beginning with Helvetica counts. "Arial Narrow" is
  // therefore written under its own name.
  if (/^(?:helvetica|arial$|sans-serif$)/i.test(family)) return ["Helv", "HeBo", "HeOb"];
  if (/^times/i.test(family)) return ["TiRo", "TiBo", "TiIt"];
  return /^courier/i.test(family) ? ["Cour", "CoBo", "CoOb"] : null;
}
