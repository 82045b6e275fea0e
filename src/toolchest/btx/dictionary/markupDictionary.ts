import type { Point } from "@quorvel/core/geometry/geometry";
import type { MarkupDictValue } from "./markupDictValue";

/** Reads the entries of a dictionary; what is missing or of another kind gives null. */

export type MarkupDictionary = ReadonlyMap<string, MarkupDictValue>;
type Entry = MarkupDictValue | undefined;

export function dictionaryOf(value: Entry): MarkupDictionary | null {
  return value instanceof Map ? value : null;
}

export function entryList(value: Entry): readonly MarkupDictValue[] | null {
  return Array.isArray(value) ? value : null;
}

export function entryName(value: Entry): string | null {
  return isKind(value, "name") ? value.text : null;
}

/** One character for each byte. */
export function stringOf(value: Entry): string | null {
  return isKind(value, "string") ? value.bytes : null;
}

export function entryNumber(value: Entry): number | null {
  return typeof value === "number" ? value : null;
}

/** Null unless every item is a number. */
export function entryNumbers(value: Entry): readonly number[] | null {
  const items = entryList(value);
  return items?.every((item) => typeof item === "number") ? (items as readonly number[]) : null;
}

/** Null for an odd count or fewer than `least` points. */
export function entryPoints(value: Entry, least: number): readonly Point[] | null {
  const numbers = entryNumbers(value);
  if (!numbers || numbers.length % 2 === 1 || numbers.length < 2 * least) return null;
  return Array.from({ length: numbers.length / 2 }, (_, i) => ({ x: numbers[2 * i], y: numbers[2 * i + 1] }));
}

type Tagged = Extract<MarkupDictValue, { readonly kind: string }>;

function isKind<Kind extends Tagged["kind"]>(value: Entry, kind: Kind): value is Extract<Tagged, { kind: Kind }> {
  return typeof value === "object" && value !== null && "kind" in value && value.kind === kind;
}

/** A text in the bytes of a string: UTF-16 behind its mark, else one character for each byte. */
export function textOfString(bytes: string): string {
  if (!bytes.startsWith("\xfe\xff")) return bytes;
  const units: string[] = [];
  for (let at = 2; at + 1 < bytes.length; at += 2) {
    units.push(String.fromCharCode(bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1)));
  }
  return units.join("");
}

export function stringOfText(text: string): MarkupDictValue {
  // One that begins like the mark would be taken for it.
  const isPlain = /^[\0-\xff]*$/.test(text) && !text.startsWith("\xfe\xff");
  if (isPlain) return { kind: "string", bytes: text };
  const units = text.replace(/[\s\S]/g, (unit) => {
    const code = unit.charCodeAt(0);
    return String.fromCharCode(code >> 8, code & 0xff);
  });
  return { kind: "string", bytes: `\xfe\xff${units}` };
}
