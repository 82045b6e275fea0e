/*
 * Translates between a markup's font and the values that the controls for text show. On the way
 * out each gap is filled, so a look is complete; on the way back only values that pass their check
 * enter the patch. Looks can be compared field by field, and the lists of sizes and families make
 * room for a current value that isn't among the usual ones.
 */
import type { StyleEdit } from "@app/state/engine-access/operations/styles";
import type { MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { toHexColour } from "@quorvel/core/geometry/colour";
import { clamp } from "@quorvel/core/geometry/numbers";

/** What the controls for text show. */
export interface TextLook {
  readonly bold: boolean;
  readonly italic: boolean;
  readonly underline: boolean;
  readonly strikeout: boolean;
  /** "#rrggbb" in lower case. */
  readonly colour: string;
  /** In points. */
  readonly size: number;
  /** Empty when there is none. */
  readonly family: string;
}

const fontFamilyChoices: readonly string[] = [
  ...["Inter", "Helvetica", "Times", "Courier", "Roboto", "Open Sans", "Caladea", "Carlito", "Roboto Mono"],
];

const SIZES = [8, 9, 10, 11, 12, 14, 16, 18, 20, 24, 36, 48, 72, 100];
/**
 * In points; the limit for a patch as well as for the list of sizes.
 */
const MAX_FONT_SIZE = 1000;
/** Sizes this near to each other are shown as one. */
const NEAR_SIZE = 0.05;

export function fontLook({ bold, italic, underline, strikeout, colour, size, family }: MarkupFont): TextLook {
  // Whole numbers from 0 to 255: 254.6 and 300 both give 255, NaN gives 0.
  const channel = (value: number) => (Number.isFinite(value) ? clamp(Math.round(value), 0, 255) : 0);
  const { r, g, b } = colour;
  return {
    bold: bold === true,
    italic: italic === true,
    underline: underline === true,
    strikeout: strikeout === true,
    colour: toHexColour({ r: channel(r), g: channel(g), b: channel(b), a: 1 }).toLowerCase(),
    size,
    family: family ?? "",
  };
}

/** The part of a look that a markup's font can take. */
export function fontPatchOf(look: Partial<TextLook>): StyleEdit {
  // The defaults are values that fail the checks below, so a field left out is treated like an
  // invalid one. The four flags are tested against undefined instead, since false is a real
  // change: it switches the flag off.
  const { bold, italic, underline, strikeout, colour = "", size = 0, family = "" } = look;
  return {
    ...(bold !== undefined && { bold }),
    ...(italic !== undefined && { italic }),
    ...(underline !== undefined && { underline }),
    ...(strikeout !== undefined && { strikeout }),
    ...(/^#[0-9a-f]{6}$/i.test(colour) && { fontColor: colour.toLowerCase() }),
    ...(size > 0 && size <= MAX_FONT_SIZE && { fontSize: size }),
    ...(fontFamilyChoices.includes(family) && { fontFamily: family }),
  };
}

export type StyleAspect = "bold" | "italic" | "decoration" | "colour" | "size" | "family";

export function changedAspects(before: TextLook, after: TextLook): StyleAspect[] {
  const differs = (name: keyof TextLook) => before[name] !== after[name];
  const names = ["bold", "italic", "colour", "size", "family"] as const;
  // Both lines count as one aspect, so changing underline and strikeout together yields
  // "decoration" once.
  const hasOtherLines = differs("underline") || differs("strikeout");
  return [...names.filter(differs), ...(hasOtherLines ? (["decoration"] as const) : [])];
}

export function fontSizeText(size: number): string {
  // At most one decimal: 10.54 reads "10.5", and 11.96 reads "12".
  return String(Number.isInteger(size) ? size : Math.round(size * 10) / 10);
}

export function isNearSize(a: number, b: number): boolean {
  return Math.abs(a - b) < NEAR_SIZE;
}

/** The usual sizes, with the current one among them. */
export function fontSizeList(size: number): number[] {
  // 12.03 is taken for the listed 12 and not added, while 13 is put between 12 and 14. Either way
  // the caller gets a copy, so SIZES can't be altered through it.
  const isListed = SIZES.some((listed) => isNearSize(listed, size));
  const isOffered = size > 0 && size <= MAX_FONT_SIZE && !isListed;
  return isOffered ? [...SIZES, size].sort((a, b) => a - b) : [...SIZES];
}

export function fontFamilyList(family: string): readonly string[] {
  // A family outside the choices comes first, so that the control can show it; fontPatchOf doesn't
  // take it into a patch.
  return family === "" || fontFamilyChoices.includes(family) ? fontFamilyChoices : [family, ...fontFamilyChoices];
}
