import { latin1Text } from "@quorvel/pdf/objects/syntax/text";

const TAIL_BYTES = 2048;
const MAX_SECTION_BYTES = 8_388_608;
const MAX_DICTIONARY = 65_536;
const MAX_VALUE = 16_384;
const MAX_REFERENCE = 32;

/** Where a file's newest cross-reference section stands, or null. */
export function findStartXref(file: Uint8Array): number | null {
  const tail = latin1Text(file.subarray(Math.max(0, file.length - TAIL_BYTES)));
  const digits = [...tail.matchAll(/startxref\s+(\d+)/g)].at(-1)?.[1];
  const offset = Number(digits);
  return Number.isSafeInteger(offset) && offset < file.length ? offset : null;
}

/**
 * The Encrypt and ID entries of the cross-reference section at `offset`, as they stand in the file: what an update needs
 * to keep an encrypted file readable. Null when one of them is missing.
 */
export function trailerSecurityText(file: Uint8Array, offset: number): string | null {
  if (!(offset >= 0 && offset < file.length)) return null;
  const dictionary = sectionDictionary(latin1Text(file.subarray(offset, offset + MAX_SECTION_BYTES)));
  const encrypt = dictionary && entryText(dictionary, "Encrypt");
  const id = dictionary && entryText(dictionary, "ID");
  return encrypt && id ? `/Encrypt ${encrypt} /ID ${id}` : null;
}

/** The text with a section's dictionary: behind the table, or at the head of a cross-reference stream. */
function sectionDictionary(section: string): string | null {
  if (!section.startsWith("xref")) return section.slice(0, MAX_DICTIONARY).split("stream", 1)[0];
  const trailer = section.indexOf("trailer");
  return trailer < 0 ? null : section.slice(trailer, trailer + MAX_DICTIONARY);
}

function entryText(dictionary: string, key: string): string | null {
  const entry = new RegExp(`/${key}(?![A-Za-z0-9])\\s*`).exec(dictionary);
  if (!entry) return null;
  const start = entry.index + entry[0].length;
  const reference = /^\d+\s+\d+\s+R/.exec(dictionary.slice(start, start + MAX_REFERENCE));
  return reference?.[0] ?? scanPdfValue(dictionary, start);
}

/** The string, array or dictionary that starts at `index`, as it is written; null for anything else. */
export function scanPdfValue(text: string, index: number): string | null {
  const end = Math.min(text.length, index + MAX_VALUE);
  if (!/[(<[]/.test(text.charAt(index))) return null;
  let depth = 0;
  let at = index;
  while (at < end) {
    const next = text.slice(at, at + 2);
    if (next === "<<" || next === ">>") {
      depth += next === "<<" ? 1 : -1;
      at += 2;
    } else {
      if (next[0] === "[") depth++;
      if (next[0] === "]") depth--;
      at = tokenEnd(text, at);
    }
    if (at > end) return null;
    if (depth <= 0) return text.slice(index, at);
  }
  return null;
}

/** Past the whole string that starts at `at`, or else past one character; endless for a string that never ends. */
function tokenEnd(text: string, at: number): number {
  if (text[at] === "(") return literalEnd(text, at);
  if (text[at] !== "<") return at + 1;
  const close = text.indexOf(">", at);
  return close < 0 ? Number.POSITIVE_INFINITY : close + 1;
}

function literalEnd(text: string, start: number): number {
  let depth = 0;
  for (let at = start; at < text.length; at++) {
    if (text[at] === "\\") at++;
    else if (text[at] === "(") depth++;
    else if (text[at] === ")" && --depth === 0) return at + 1;
  }
  return Number.POSITIVE_INFINITY;
}
