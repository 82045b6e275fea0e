import { nameOrText } from "@quorvel/editing/pages/frame/dictionaryEntries";
import {
  PDFArray,
  PDFBool,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFStream,
  PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import type { InspectedEntry } from "./inspectedObjects";

const MAX_TEXT = 500;
const MAX_DICT_ENTRIES = 256;
const MAX_ITEMS = 16;
const MAX_ARRAY_DEPTH = 2;
/** An entry of a dictionary, and one of a dictionary in it. */
const ENTRY_LEVELS = 2;

export function shortText(text: string): string {
  return text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}...` : text;
}

/** Any value in words, as far as people can read it. */
export function entryValueText(value: PDFObject | undefined, depth = 0): string {
  if (value instanceof PDFNumber) return Number.isFinite(value.asNumber()) ? String(value.asNumber()) : "";
  if (value instanceof PDFBool) return String(value.asBoolean());
  if (value instanceof PDFName || value instanceof PDFString || value instanceof PDFHexString) {
    return shortText(nameOrText(value) ?? "");
  }
  if (value instanceof PDFStream) return `binary, ${value.getContentsSize()} bytes`;
  if (value instanceof PDFDict) return `(${value.keys().length} entries)`;
  if (!(value instanceof PDFArray)) return "";
  if (depth >= MAX_ARRAY_DEPTH) return `(${value.size()} items)`;
  const shown: string[] = [];
  for (let index = 0, length = 0; index < Math.min(value.size(), MAX_ITEMS) && length <= MAX_TEXT; index++) {
    shown.push(entryValueText(value.lookup(index), depth + 1));
    length += shown[index].length + 2;
  }
  return shortText(shown.join(", ") + (value.size() > MAX_ITEMS ? ", ..." : ""));
}

/** How much may still be told of one file. Once something doesn't fit, nothing more does. */
export class EntryBudget {
  #entries = 200_000;
  #characters = 8_000_000;
  isSpent = false;

  /** Adds an entry to a list while there is room. */
  add(list: InspectedEntry[], name: string, value: string): void {
    const characters = name.length + value.length;
    this.isSpent ||= this.#entries <= 0 || characters > this.#characters;
    if (this.isSpent) return;
    this.#entries--;
    this.#characters -= characters;
    list.push({ name: shortText(name), value });
  }

  /** The entries of a dictionary; those of a dictionary in it as "key.sub". */
  flatten(dict: PDFDict, leaves: ReadonlySet<string> = new Set()): InspectedEntry[] {
    const list: InspectedEntry[] = [];
    const walk = (holder: PDFDict, prefix: string, level: number) => {
      for (const key of holder.keys().slice(0, MAX_DICT_ENTRIES)) {
        if (this.isSpent) return;
        const name = key.decodeText();
        if (level === 1 && leaves.has(name)) continue;
        const value = holder.lookup(key);
        if (value instanceof PDFDict && level < ENTRY_LEVELS) walk(value, `${prefix}${name}.`, level + 1);
        else this.add(list, `${prefix}${name}`, entryValueText(value));
      }
    };
    walk(dict, "", 1);
    return list;
  }
}
