import { latin1Text } from "@quorvel/pdf/objects/syntax";

const MAX_TEXT_BYTES = 4_194_304;

/** The part of a CMap program that is read. */
export function programText(bytes: Uint8Array): string {
  return latin1Text(bytes.subarray(0, MAX_TEXT_BYTES));
}

/** What stands between each begin keyword and the next end keyword, in order. */
export function* cmapSections(text: string, begin: string, end: string): Generator<string> {
  for (let at = text.indexOf(begin); at >= 0; at = text.indexOf(begin, at)) {
    const start = at + begin.length;
    const stop = text.indexOf(end, start);
    if (stop < 0) return;
    yield text.slice(start, stop);
    at = stop + end.length;
  }
}

export type CMapToken =
  | { readonly kind: "hex"; readonly digits: string }
  | { readonly kind: "number"; readonly value: number }
  /** An array's bracket, or anything that has no place in an entry. */
  | { readonly kind: "other"; readonly text: string };

/** A pattern for single tokens: one that spans a whole array takes minutes on texts made to stall it. */
const TOKEN = /<([\dA-Fa-f\s]*)>|(\d+)|[^\s\d<>[\]]+|\S/g;

/** The tokens of all sections between two keywords, section by section. */
export function* sectionTokens(text: string, begin: string, end: string): Generator<Iterable<CMapToken>> {
  for (const section of cmapSections(text, begin, end)) yield tokensOf(section);
}

function* tokensOf(section: string): Generator<CMapToken> {
  for (const [text, digits, number] of section.matchAll(TOKEN)) {
    if (digits !== undefined) yield { kind: "hex", digits: digits.replace(/\s+/g, "") };
    else if (number !== undefined) yield { kind: "number", value: Number(number) };
    else yield { kind: "other", text };
  }
}

/** The hexadecimal strings of sections that list them two by two. */
export function* hexPairs(text: string, begin: string, end: string): Generator<readonly [string, string]> {
  for (const tokens of sectionTokens(text, begin, end)) {
    let first: string | null = null;
    for (const token of tokens) {
      if (token.kind === "hex" && first !== null) yield [first, token.digits];
      first = token.kind === "hex" && first === null ? token.digits : null;
    }
  }
}

/** 0 for no digits; never so large that counting on from it would stand still. */
export function hexNumber(digits: string): number {
  return Math.min(Number.parseInt(digits || "0", 16), Number.MAX_SAFE_INTEGER);
}
