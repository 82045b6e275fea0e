import type { Colour } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";

// Numbers as PDF files and XFDF write them.

/** Plain decimals, at most 6 places, never an exponent. */
export function numberText(value: number): string {
  if (!Number.isFinite(value)) return "0";
  // From 1e21 on, toFixed and String write exponents.
  if (Number.isInteger(value))
    return value === 0 ? "0" : Math.abs(value) < 1e21 ? String(value) : String(BigInt(value));
  const shortest = String(value);
  if (shortest.length - shortest.indexOf(".") <= 7 && !shortest.includes("e")) return shortest;
  const text = value.toFixed(6).replace(/\.?0+$/, "");
  return text === "-0" ? "0" : text;
}

export function numberList(values: readonly number[], separator = ","): string {
  return values.map(numberText).join(separator);
}

/** To 3 decimals; a value that has no more of them stays. */
export function roundUp(value: number): number {
  return Number.isInteger(value) ? value : Math.ceil(value * 1000 - 1e-9) / 1000;
}

/** The three numbers before "rg" in a default appearance. */
export function colourOperands({ r, g, b }: Colour): string {
  return numberList(
    [r, g, b].map((channel) => roundTo(channel / 255, 4)),
    " ",
  );
}
