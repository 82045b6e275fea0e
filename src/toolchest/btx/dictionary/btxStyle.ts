/*
 * Works out the look of a markup from the entries of a tool's dictionary. `btxStyleOf` reads each
 * entry through readers that give null for a missing value or one of the wrong kind, and then puts
 * a default in its place or holds it to a limit, so a poor dictionary still gives a complete
 * style. The main colour is read first because the font of a text falls back on it.
 */
import type { MarkupBorder, MarkupFont } from "@quorvel/annotations/model/markupRecord";
import { BLACK, colourFromPdf, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { btxFontOf } from "./fonts";
import {
  dictionaryOf,
  entryList,
  entryName,
  entryNumber,
  entryNumbers,
  type MarkupDictionary,
  stringOf,
  textOfString,
} from "./markupDictionary";

const MAX_STROKE = 1000;
const MAX_CLOUD = 2;
/**
 * Longer patterns are cut to this many entries.
 */
const MAX_DASHES = 16;
const DASH = [3];

/** How far a fill covers what lies under it. Such dictionaries have no entry of their own for it. */
export const FILL_OPACITY_KEY = "QuorvelFillOpacity";

export interface BtxStyle {
  readonly colour: Colour;
  readonly fillColour: Colour;
  readonly opacity: number;
  readonly strokeWidth: number;
  readonly border: MarkupBorder;
  /** Of texts only. */
  readonly font: MarkupFont | null;
  readonly subject: string | null;
}

export function btxStyleOf(dictionary: MarkupDictionary, isText: boolean): BtxStyle {
  const colour = colourIn(dictionary, "C", BLACK);
  const opacity = entryNumber(dictionary.get("CA"));
  const subject = stringOf(dictionary.get("Subj"));
  // A missing BS and a BS without a numeric W both end as null and give a width of 1. A width of 0
  // is kept, -1 becomes 1 and 5000 becomes 1000.
  const width = entryNumber(dictionaryOf(dictionary.get("BS"))?.get("W"));
  return {
    colour,
    fillColour: fillColourIn(dictionary),
    opacity: opacity !== null && opacity >= 0 && opacity <= 1 ? opacity : 1,
    strokeWidth: width !== null && width >= 0 ? Math.min(width, MAX_STROKE) : 1,
    border: borderOf(dictionary),
    font: isText ? btxFontOf(dictionary, colour) : null,
    subject: subject === null ? null : textOfString(subject),
  };
}

/** Without the entry `missing`, with a wrong one black. */
function colourIn(dictionary: MarkupDictionary, key: string, missing: Colour): Colour {
  if (!dictionary.has(key)) return missing;
  const components = entryNumbers(dictionary.get(key));
  // PDF colours have no, one, three or four components. A list of another length, or one with an
  // item that is no number, gives `missing`: black for C, no fill for IC.
  return components && [0, 1, 3, 4].includes(components.length) ? colourFromPdf(components) : missing;
}

function fillColourIn(dictionary: MarkupDictionary): Colour {
  const colour = colourIn(dictionary, "IC", TRANSPARENT);
  const opacity = entryNumber(dictionary.get(FILL_OPACITY_KEY));
  // An opacity counts only strictly between 0 and 1, so 0.25 on a red fill gives red with an alpha
  // of 0.25. A transparent fill stays as it is, or the opacity alone would make a fill appear.
  return colour.a > 0 && opacity !== null && opacity > 0 && opacity < 1 ? { ...colour, a: opacity } : colour;
}

function borderOf(dictionary: MarkupDictionary): MarkupBorder {
  const effect = dictionaryOf(dictionary.get("BE"));
  // A cloudy effect goes before the line style, so dashes in BS are not looked at once BE names a
  // cloud. Intensity 1 stays 1, 7 is held to 2, and a missing one or 0 becomes 2.
  if (entryName(effect?.get("S")) === "C") {
    const intensity = entryNumber(effect?.get("I")) ?? 0;
    return { style: "cloudy", cloudIntensity: intensity > 0 ? Math.min(intensity, MAX_CLOUD) : MAX_CLOUD };
  }
  const border = dictionaryOf(dictionary.get("BS"));
  if (entryName(border?.get("S")) !== "D") return { style: "solid" };
  // Unusable items are dropped one by one: [4 -1 2] leaves [4 2]. Only when none is left does the
  // default pattern step in. The filter is also what makes the cast to numbers below hold.
  const dashes = (entryList(border?.get("D")) ?? []).filter((dash) => typeof dash === "number" && dash >= 0);
  return { style: "dashed", dashes: dashes.length > 0 ? (dashes as number[]).slice(0, MAX_DASHES) : DASH };
}
