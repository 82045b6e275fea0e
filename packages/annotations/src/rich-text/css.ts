/** Style attributes come from any program; what stands after this many characters isn't read. */
const MAX_STYLE_LENGTH = 2000;

/** The declarations of a style attribute, properties and values in lower case. */
export function cssDeclarations(style: string): [property: string, value: string][] {
  return style
    .slice(0, MAX_STYLE_LENGTH)
    .toLowerCase()
    .split(";")
    .map((declaration) => {
      const colon = declaration.indexOf(":");
      if (colon < 0) return ["", ""];
      return [declaration.slice(0, colon).trim(), declaration.slice(colon + 1).trim()];
    });
}

/** Red, green and blue of "#rgb", "#rrggbb" or "rgb(r, g, b)" in lower case; numbers above 255 stay as written. */
export function cssColourChannels(value: string): [red: number, green: number, blue: number] | null {
  const numbers = /^rgb\(\s*(\d{1,3})\s*,\s*(\d{1,3})\s*,\s*(\d{1,3})\s*\)$/.exec(value);
  if (numbers) return [Number(numbers[1]), Number(numbers[2]), Number(numbers[3])];
  const digits = /^#(?:[0-9a-f]{3}){1,2}$/.test(value) ? value.slice(1) : "";
  if (!digits) return null;
  const full = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  const code = Number.parseInt(full, 16);
  return [code >> 16, (code >> 8) & 0xff, code & 0xff];
}

export function isBoldWeight(value: string): boolean {
  return value === "bold" || value === "bolder" || Number(value) >= 600;
}

/** What a text-decoration value draws; "word" is an old form of underlining words only. */
export function decorationLines(value: string): { underline: boolean; strikeout: boolean } {
  return { underline: /\b(?:underline|word)\b/.test(value), strikeout: value.includes("line-through") };
}

/** The elements that stand for a style of their own. */
export const STYLE_OF_TAG: ReadonlyMap<string, "bold" | "italic" | "underline" | "strikeout"> = new Map([
  ["b", "bold"],
  ["strong", "bold"],
  ["i", "italic"],
  ["em", "italic"],
  ["u", "underline"],
  ["s", "strikeout"],
  ["strike", "strikeout"],
  ["del", "strikeout"],
]);
