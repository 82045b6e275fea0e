import type { Colour } from "@quorvel/core/geometry/geometry";
import type { MarkupFont } from "../../model/markupRecord";

/** What a run sets over its markup's font; a member that isn't set is left out. Its colour has alpha 1. */
export type RunStyle = Partial<MarkupFont>;

export interface StyledRun {
  readonly text: string;
  readonly style: RunStyle;
}

const FLAGS = ["bold", "italic", "underline", "strikeout"] as const;

/** Not bold differs from bold not being set: the base font may be bold. */
export function sameStyle(a: RunStyle, b: RunStyle): boolean {
  if (a === b) return true;
  const sameFace = a.bold === b.bold && a.italic === b.italic;
  return sameFace && !a.underline === !b.underline && !a.strikeout === !b.strikeout && sameSizeFamilyColour(a, b);
}

function sameSizeFamilyColour(a: RunStyle, b: RunStyle): boolean {
  return a.size === b.size && a.family === b.family && sameColour(a.colour, b.colour);
}

/** Opacity isn't a run's to set. */
export function sameColour(a: Colour | undefined, b: Colour | undefined): boolean {
  return a?.r === b?.r && a?.g === b?.g && a?.b === b?.b;
}

/** Adds text to the last run when its style is the same, else as a run of its own. */
export function appendRun(runs: StyledRun[], text: string, style: RunStyle): void {
  const last = runs.at(-1);
  if (last && sameStyle(last.style, style)) runs[runs.length - 1] = { text: last.text + text, style: last.style };
  else runs.push({ text, style });
}

/** The font with the run's style over it; the font's opacity stays. */
export function mergeFontStyle(font: MarkupFont, style: RunStyle): MarkupFont {
  return { ...font, ...style, colour: style.colour ? { ...style.colour, a: font.colour.a } : font.colour };
}

/** Whether any run looks different from plain text in that font. */
export function hasOwnStyling(runs: readonly StyledRun[], font: MarkupFont): boolean {
  return runs.some(({ style }) => {
    const drawn = mergeFontStyle(font, style);
    return FLAGS.some((flag) => !drawn[flag] !== !font[flag]) || !sameSizeFamilyColour(drawn, font);
  });
}
