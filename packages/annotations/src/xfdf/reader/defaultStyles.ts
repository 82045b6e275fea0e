/*
 * Reads what a free text says of its font, colour and alignment, from either a PDF default
 * appearance or a CSS default style. Both parsers go through their text from left to right and
 * fill an object of found values, so a later value replaces an earlier one, and what is never
 * named stays missing for the caller to decide. An unreadable size or colour leaves the earlier
 * value in place.
 */
import { colourFromPdf, parseHexColour } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import type { TextAlign, VerticalAlign } from "../../model/markupRecord";
import { leadingNumber } from "./attributeValues";

/** What a default appearance or style says of the text; what it leaves open is missing. */
export interface TextDefaults {
  readonly family?: string;
  readonly size?: number;
  readonly colour?: Colour;
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  readonly strikeout?: boolean;
  readonly align?: TextAlign;
  readonly verticalAlign?: VerticalAlign;
}

type Writable<Type> = { -readonly [Key in keyof Type]: Type[Key] };

/**
 * How many numbers stand before each colour operator: one for grey, three for RGB, four for CMYK.
 */
const COLOUR_OPERANDS: ReadonlyMap<string, number> = new Map([
  ["g", 1],
  ["rg", 3],
  ["k", 4],
]);

/**
 * The order matters for names in the wrong case: "hebo" fits both HeBo and HeBO, and the first
 * one, plain bold, is taken.
 */
const BASE_FONTS = Object.entries({
  Helv: ["Helvetica"],
  HeBo: ["Helvetica", "bold"],
  HeOb: ["Helvetica", "italic"],
  HeBO: ["Helvetica", "bold", "italic"],
  TiRo: ["Times-Roman"],
  TiBo: ["Times-Roman", "bold"],
  TiIt: ["Times-Roman", "italic"],
  TiBI: ["Times-Roman", "bold", "italic"],
  Cour: ["Courier"],
  CoBo: ["Courier", "bold"],
  CoOb: ["Courier", "italic"],
  CoBO: ["Courier", "bold", "italic"],
}).map(([name, [family, ...styles]]) => ({
  name,
  font: { family, bold: styles.includes("bold"), italic: styles.includes("italic") },
}));

/** Reads the operators of a PDF default appearance, such as "0 0 1 rg /HeBo 14 Tf"; later ones win. */
export function parseDefaultAppearance(text: string): TextDefaults {
  // A name needs no blank before it.
  const tokens = text.replaceAll("/", " /").split(/\s+/);
  const found: Writable<TextDefaults> = {};
  // Operands stand before their operator, so each operator looks back. In "0 0 1 rg /HeBo 14 Tf"
  // the token rg at index 3 takes the tokens 0 to 2, and Tf at index 6 takes 14 as size and /HeBo
  // as font.
  tokens.forEach((token, index) => {
    if (token === "Tf" && index >= 2) {
      const size = Number(tokens[index - 1]);
      // A size of 0 or less is passed over, but the font name beside it still counts.
      if (size > 0 && Number.isFinite(size)) found.size = size;
      Object.assign(found, fontOfResource(tokens[index - 2].replace(/^\//, "")));
      return;
    }
    const operands = COLOUR_OPERANDS.get(token);
    // Tokens that aren't colour operators end here, as do operators with too few tokens before
    // them.
    if (operands === undefined || index < operands) return;
    const components = tokens.slice(index - operands, index).map(Number);
    if (components.every(Number.isFinite)) found.colour = colourFromPdf(components);
  });
  return found;
}

function fontOfResource(name: string): Pick<TextDefaults, "family" | "bold" | "italic"> {
  if (name === "") return {};
  const wanted = name.toLowerCase();
  // The exact name goes first, as HeBo and HeBO differ only in case.
  const known =
    BASE_FONTS.find((font) => font.name === name) ?? BASE_FONTS.find((font) => font.name.toLowerCase() === wanted);
  // A name outside the table becomes the family itself, with the styles guessed from it:
  // "Arial-BoldItalic" is both bold and italic.
  return known?.font ?? { family: name, bold: /bold/i.test(name), italic: /italic|oblique/i.test(name) };
}

/** Reads the CSS declarations of a PDF default style. */
export function parseDefaultStyle(text: string): TextDefaults {
  const found: Writable<TextDefaults> = {};
  for (const declaration of text.split(";")) {
    const colon = declaration.indexOf(":");
    if (colon < 0) continue;
    const value = declaration.slice(colon + 1).trim();
    switch (declaration.slice(0, colon).trim().toLowerCase()) {
      case "font":
        Object.assign(found, fontOfShorthand(value));
        break;
      case "font-family": {
        // Only the first family of the list is used, without its quotes.
        const family = value.split(",", 1)[0].replace(/['"]/g, "").trim();
        if (family !== "") found.family = family;
        break;
      }
      case "font-size": {
        const size = leadingNumber(value);
        if (size !== null && size > 0) found.size = size;
        break;
      }
      case "font-weight":
        // Set to false as well as true, so that a later "normal" undoes an earlier "bold".
        found.bold = /bold|[6-9]00/i.test(value);
        break;
      case "font-style":
        found.italic = /italic|oblique/i.test(value);
        break;
      case "text-decoration":
        // Both lines are set by each declaration, so "none" clears them together.
        found.underline = /underline/i.test(value);
        found.strikeout = /line-through/i.test(value);
        break;
      case "color": {
        const colour = colourOfCss(value);
        if (colour) found.colour = colour;
        break;
      }
      case "text-align":
        found.align = alignOf(value);
        break;
      case "text-vertical-align":
      case "vertical-align":
        found.verticalAlign = verticalAlignOf(value);
        break;
    }
  }
  return found;
}

/** The size, the style words and the first family of the list; a quoted family is taken as it stands. */
function fontOfShorthand(value: string): TextDefaults {
  const found: Writable<TextDefaults> = {};
  const styles = new Set<string>();
  const family: string[] = [];
  // True once the first family has ended, at a comma or after a quoted name; further names are
  // then skipped, though sizes and style words still count.
  let complete = false;
  // Traced for "bold 12pt Times New Roman, serif": bold goes to the styles, 12pt gives the size,
  // three words make up the family, the comma completes it and serif is skipped.
  for (const [token] of value.matchAll(/'[^']*'|"[^"]*"|,|[^\s,'"]+/g)) {
    const word = token.toLowerCase();
    // Only the start has to fit, so "12pt/14pt" gives the size 12 and its line height is dropped.
    const size = /^[\d.]+p[tx]/.test(word) ? leadingNumber(word) : null;
    if (size !== null) {
      if (size > 0) found.size ??= size;
    } else if (/^(?:bold|italic|oblique|normal)$/.test(word)) {
      styles.add(word);
    } else if (complete || token === ",") {
      // A comma before any family name doesn't complete anything.
      complete ||= family.length > 0;
    } else if (/^['"]/.test(token)) {
      // After unquoted words a quoted name isn't added; it only ends the family.
      if (family.length === 0) family.push(token.slice(1, -1));
      complete = true;
    } else {
      family.push(token);
    }
  }
  const name = family.join(" ").trim();
  if (name === "") return found;
  // With a family, bold and italic are always given, so the shorthand resets those set by earlier
  // declarations. Without one, only the size is returned and they stay.
  return { ...found, family: name, bold: styles.has("bold"), italic: styles.has("italic") || styles.has("oblique") };
}

function colourOfCss(value: string): Colour | null {
  // The pattern stops after the third number, so the alpha of an rgba colour is not read and the
  // result is opaque.
  const components = /^rgba?\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\b/i.exec(value)?.slice(1).map(Number);
  if (!components) return parseHexColour(value);
  const [r, g, b] = components;
  // Three digits allow up to 999, so a component such as 256 makes the whole colour unreadable.
  return Math.max(r, g, b) <= 255 ? { r, g, b, a: 1 } : null;
}

/** Words and PDF's numbers alike. */
export function alignOf(text: string): TextAlign {
  switch (text.trim().toLowerCase()) {
    case "justify":
    case "justified":
    case "both":
    case "3":
      return "justify";
    case "center":
    case "centre":
    case "centered":
    case "1":
      return "centre";
    case "right":
    case "2":
      return "right";
    // Unknown words count as left, as do "0" and an empty text.
    default:
      return "left";
  }
}

function verticalAlignOf(value: string): VerticalAlign {
  const word = value.toLowerCase();
  if (word === "middle" || word === "center" || word === "centre") return "middle";
  // Anything but the middle words and "bottom" counts as top.
  return word === "bottom" ? "bottom" : "top";
}
