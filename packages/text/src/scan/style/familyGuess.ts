import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { MOST_SLANT, type ScanLettering } from "./lettering";

export type ScanFamily = "Helvetica" | "Times" | "Courier";

/** The standard face that comes nearest to a scan's lettering. */
export interface ScanFamilyGuess {
  readonly family: ScanFamily;
  readonly bold: boolean;
  readonly italic: boolean;
  /** Hollow letters. */
  readonly outline: boolean;
  readonly why: string;
}

export type EditedStyle = Pick<TextStyle, "family" | "bold" | "italic" | "size" | "colour">;

/** Size and colour are there only where they were changed. */
export type ResolvedStyle = Pick<ScanFamilyGuess, "family" | "bold" | "italic"> &
  Partial<Pick<TextStyle, "size" | "colour">>;

/** Strokes as thick as this, as a share of the letters' height, are bold. */
const BOLD_STROKE: Record<ScanFamily, number> = { Helvetica: 0.165, Times: 0.17, Courier: 0.14 };
const LEAST_ITALIC_SLANT = 0.12;
const MOST_SIZE = 500;

/** `fontName`: the standard font whose widths suit the words best. `serif`: how much stems widen at their foot, from 0 to 1. */
export function guessScanFamily(fontName: string, lettering: ScanLettering | null, serif = 0): ScanFamilyGuess {
  const named = familyOfName(fontName);
  if (!lettering) {
    const italic = /Italic|Oblique/.test(fontName);
    return { family: named, bold: fontName.includes("Bold"), italic, outline: false, why: "widths only" };
  }
  const { stroke, contrast, slant, outline } = lettering;
  const why = [`widths ${named}`];
  const isHollow = outline >= 0.45;
  if (isHollow) why.push(`outline ${outline.toFixed(2)}`);

  const hasSerifs = serif >= 0.3 && slant < 0.12;
  let family = named;
  if (named === "Helvetica" && hasSerifs) {
    family = "Times";
    why.push(`serif ${serif.toFixed(2)}`);
  } else if (named === "Helvetica" && contrast >= 1.7) {
    family = "Times";
    why.push(`contrast ${contrast.toFixed(2)} serif`);
  } else if (named === "Times" && !hasSerifs && (contrast < 1.2 || (serif < 0.15 && contrast < 1.7))) {
    family = "Helvetica";
    why.push(`contrast ${contrast.toFixed(2)} sans`);
  }

  const bold = !isHollow && stroke >= BOLD_STROKE[family];
  const italic = slant >= LEAST_ITALIC_SLANT && slant <= MOST_SLANT;
  why.push(`stroke ${stroke.toFixed(3)} ${bold ? "bold" : "regular"}`, `slant ${slant.toFixed(2)}`);
  return { family, bold, italic, outline: isHollow, why: why.join(", ") };
}

function familyOfName(fontName: string): ScanFamily {
  return (["Times", "Courier"] as const).find((family) => fontName.startsWith(family)) ?? "Helvetica";
}

/** What to write a scan's words in, when a person changed their style: the scan's own look where they left it alone. */
export function resolveEditStyle(edited: EditedStyle, own: EditedStyle, fontName: string): ResolvedStyle {
  const chosen = (["Helvetica", "Times", "Courier"] as const).find((family) => edited.family === `std:${family}`);
  const isResized = Math.abs(edited.size - own.size) > 1e-6 && edited.size > 0;
  const isRecoloured = (["r", "g", "b"] as const).some((channel) => edited.colour[channel] !== own.colour[channel]);
  return {
    family: (edited.family !== own.family && chosen) || familyOfName(fontName),
    bold: edited.bold === own.bold ? fontName.includes("Bold") : edited.bold,
    italic: edited.italic,
    ...(isResized && { size: Math.min(MOST_SIZE, edited.size) }),
    ...(isRecoloured && { colour: edited.colour }),
  };
}
