/*
 * Makes functions that turn the numbers of an Indexed, Separation or DeviceN colour space into
 * colour components. The space is read once, and the returned function then serves each colour
 * that is set in it.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { entryName } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import { readColourSpace } from "../codecs/colourSpaces";
import { programOf, readFunction } from "../shadings/functions";
import type { RasterContext } from "./context";
import type { InkColour } from "./readParts";

const MAX_FOLLOWED = 2;

/** Null for a space whose numbers are grey, RGB or CMYK themselves. */
export function inkColour(context: RasterContext, space: MarkupDictValue | undefined): InkColour | null {
  const list = context.list(space);
  const family = entryName(list[0]);
  if (family === "Indexed" || family === "I") return paletteColour(context, list);
  if (family !== "Separation" && family !== "DeviceN") return null;
  // The fourth entry of the space turns amounts of ink into a colour. It is tried as a function of
  // one number first, then as a program that takes all amounts.
  const ofOne = readFunction(context, list[3]);
  if (ofOne) return ([amount = 0]) => ofOne(amount);
  const stored = context.object(list[3]);
  const program = stored && programOf(stored);
  // Range holds a lower and an upper bound for each result, so 8 numbers mean 4 components.
  const count = context.list(stored?.dictionary.get("Range")).length / 2;
  return (amounts) => {
    const colour = program?.run(amounts, count);
    if (count > 0 && colour?.length === count) return colour;
    // More ink is darker, whatever its colour.
    return amounts.length === 1 ? [1 - clamp(amounts[0], 0, 1)] : amounts;
  };
}

function paletteColour(context: RasterContext, list: readonly MarkupDictValue[]): InkColour | null {
  const space = readColourSpace(list, (id) => context.resource(id), MAX_FOLLOWED);
  if (!space?.palette) return null;
  const { components, palette } = space;
  return ([number = 0]) => {
    // Numbers outside the palette take its nearest end. With 3 components, number 2 starts at byte
    // 6.
    const start = clamp(Math.round(number), 0, palette.last) * components;
    return Array.from(palette.colours.subarray(start, start + components), (value) => value / 255);
  };
}
