import { ARABIC_WIDTHS_PACKED, JOINED_WIDTHS } from "../tables/letters.generated";

type Weight = keyof typeof ARABIC_WIDTHS_PACKED;

const widthMaps = new Map<Weight, ReadonlyMap<number, number>>();

/** The advances of Noto Sans Arabic in 1/1000 em by code point. */
function arabicWidthMap(bold: boolean): ReadonlyMap<number, number> {
  const weight = bold ? "bold" : "regular";
  const known = widthMaps.get(weight);
  if (known) return known;
  const widths = unpackRuns(ARABIC_WIDTHS_PACKED[weight]);
  widthMaps.set(weight, widths);
  return widths;
}

/** Reads runs such as "600:1142,1504;61b:260": the first code point, then the advances of it and those after it. */
function unpackRuns(packed: string): Map<number, number> {
  const widths = new Map<number, number>();
  for (const run of packed.split(";")) {
    const [first, advances] = run.split(":");
    for (const [offset, advance] of advances.split(",").entries()) {
      widths.set(Number.parseInt(first, 16) + offset, Number(advance));
    }
  }
  return widths;
}

/** In 1/1000 em; null where Noto Sans Arabic does not draw the character. */
export function arabicAdvance(code: number, bold: boolean): number | null {
  return JOINED_WIDTHS[code]?.[bold ? 1 : 0] ?? arabicWidthMap(bold).get(code) ?? null;
}
