import { joinGlyphs } from "@app/commands/content/redaction-check/checkedGlyphs";
import { readGlyph } from "@app/commands/content/redaction-check/contentTexts";
import {
  isPackedFile,
  photoNotes,
  type StoredText,
  scriptsWithin,
  storedTextsOf,
  wideEncodingOf,
} from "@app/commands/content/redaction-check/storedTexts";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { withoutGlyphs } from "@quorvel/editing/content/redaction/page-redaction/textRewriting";
import { interpretContent } from "@quorvel/editing/content/stream/interpreter";
import {
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isStringOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { serializeContent } from "@quorvel/editing/content/stream/operations/serializeContent";
import { checkContentIsWhole, pageContentBytes, setPageContents } from "@quorvel/editing/content/stream/pageContents";
import { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import {
  type PagePart,
  pageParts,
  type StreamPart,
  streamParts,
} from "@quorvel/editing/pages/content/rewriting/contentParts";
import { withContent } from "@quorvel/editing/pages/content/rewriting/rewriteContent";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { removeStoredFile } from "@quorvel/editing/pages/files/attachments/documentAttachments";
import { collectGarbage } from "@quorvel/editing/pages/frame/collectGarbage";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFRef,
  PDFStream,
  PDFString,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { decodeTextString } from "@quorvel/pdf/objects/syntax/text";
import { blankWholeWords, removeWholeWords, termRanges } from "./wordRemoval";

/** Words to take out of one object of a file. */
export interface WordScrub {
  readonly obj: string;
  readonly terms: readonly string[];
}

export interface ScrubbedFile {
  readonly bytes: Uint8Array;
  /** How many of the objects lost such words alone. */
  readonly changed: number;
  /** How many scripts went because of them. */
  readonly scripts: number;
  /** The names of the attached files that went. */
  readonly files: readonly string[];
}

/**
 * Takes words out of single objects of a file. Of a page's content only its texts change, never its numbers and names.
 * What can't lose them alone goes as a whole: a script would no longer run, and a packed file no longer open.
 */
export async function blankWordsInObjects(bytes: Uint8Array, scrubs: readonly WordScrub[]): Promise<ScrubbedFile> {
  const document = await loadPdf(bytes);
  const words = new FileWords(document);
  const changed = scrubs.filter(({ obj, terms }) => words.blank(Number(obj), terms)).length;
  const files = words.removePacked();
  const { scripts } = words;
  if (changed + scripts + files.length === 0) return { bytes, changed, scripts, files };
  collectGarbage(document); // the content that was replaced
  return { bytes: await savePdf(document), changed, scripts, files };
}

class FileWords {
  scripts = 0;
  readonly #packed = new Set<PDFRef>();
  readonly #stored: ReadonlyMap<PDFObject, StoredText>;
  readonly #pages: ReadonlyMap<PDFRef, PagePart>;
  readonly #streams: ReadonlyMap<PDFObject, StreamPart>;

  constructor(private readonly document: PDFDocument) {
    const refs = document.getPages().map(({ ref }) => ref);
    this.#stored = storedTextsOf(document);
    this.#pages = new Map(pageParts(document).map((part) => [refs[part.index], part]));
    this.#streams = new Map(streamParts(document).map((part) => [part.ref, part]));
  }

  blank(number: number, terms: readonly string[]): boolean {
    const ref = PDFRef.of(number);
    const { context } = this.document;
    const object = context.lookup(ref);
    if (!object || this.#removeWhole(ref, object)) return false;
    for (const action of scriptsWithin(object, terms)) {
      action.set(PDFName.of("JS"), NO_SCRIPT); // what comes next still does
      this.scripts++;
    }
    const page = this.#pages.get(ref);
    if (page) return this.#blankPage(page, terms);
    const part = this.#streams.get(ref);
    if (part) {
      const isChanged = scrubPdfStrings(part.stream.dict, terms) !== null;
      return this.#blankStream(part, terms) || isChanged;
    }
    if (object instanceof PDFStream) return this.#blankText(ref, object, terms);
    const scrubbed = scrubPdfStrings(object, terms);
    if (!scrubbed) return false;
    if (scrubbed !== object) context.assign(ref, scrubbed);
    return true;
  }

  #removeWhole(ref: PDFRef, object: PDFObject): boolean {
    const stored = this.#stored.get(ref);
    if (stored?.kind === "script") {
      this.document.context.assign(ref, NO_SCRIPT);
      this.scripts++;
      return true;
    }
    if (!(object instanceof PDFStream && isPackedFile(object, readStreamBytes(object), stored))) return false;
    this.#packed.add(ref);
    return true;
  }

  /** Gives the names of these files. They go last: the lists of files are written anew then, in objects of other numbers. */
  removePacked(): string[] {
    return Array.from(this.#packed, (ref) => {
      removeStoredFile(this.document, ref);
      const stored = this.#stored.get(ref);
      return stored?.kind === "file" ? stored.name : "";
    });
  }

  /** With the forms that it draws. */
  #blankPage({ page, resources }: PagePart, terms: readonly string[]): boolean {
    checkContentIsWhole(page);
    const content = contentWithoutWords(this.document, pageContentBytes(page), resources, terms);
    if (content) setPageContents(page, content);
    let isChanged = scrubPdfStrings(page, terms) !== null || content !== null;
    const seen = new Set<PDFObject>();
    const pending = [resources];
    for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
      for (const drawn of (next && dictEntry(next, "XObject")?.values()) ?? []) {
        const part = this.#streams.get(drawn);
        if (!part || seen.has(drawn)) continue;
        seen.add(drawn);
        isChanged = this.#blankStream(part, terms) || isChanged;
        pending.push(part.resources);
      }
    }
    return isChanged;
  }

  #blankStream({ ref, stream, resources }: StreamPart, terms: readonly string[]): boolean {
    const bytes = readStreamBytes(stream);
    const content = bytes && contentWithoutWords(this.document, bytes, resources, terms);
    if (!content) return false;
    this.document.context.assign(ref, withContent(this.document, stream, content));
    return true;
  }

  /** XML, scripts and the like: every character keeps its place. */
  #blankText(ref: PDFRef, stream: PDFStream, terms: readonly string[]): boolean {
    const isChanged = scrubPdfStrings(stream.dict, terms) !== null;
    if (photoNotes(stream).length > 0) return this.#blankPhotoNotes(ref, stream, terms) || isChanged;
    const bytes = readStreamBytes(stream);
    const blanked = bytes && textWithoutWords(bytes, terms);
    if (!blanked) return isChanged;
    this.document.context.assign(ref, withContent(this.document, stream, blanked));
    return true;
  }

  #blankPhotoNotes(ref: PDFRef, stream: PDFStream, terms: readonly string[]): boolean {
    const copy = PDFRawStream.of(stream.dict, stream.getContents().slice());
    let isChanged = false;
    for (const note of photoNotes(copy)) {
      const { text, starts } = textAmongBytes(note);
      const blanked = blankWholeWords(text, terms);
      for (const [at, start] of starts.entries()) {
        if (blanked[at] !== text[at]) note.fill(blanked.charCodeAt(at), start, starts[at + 1]);
      }
      isChanged ||= blanked !== text;
    }
    if (isChanged) this.document.context.assign(ref, copy);
    return isChanged;
  }
}

const NO_LETTER = "\ufffd";

/** Reads bytes as UTF-8, and tells where each character begins. A byte that belongs to none is `NO_LETTER`. */
function textAmongBytes(bytes: Uint8Array): { readonly text: string; readonly starts: readonly number[] } {
  const decoder = new TextDecoder();
  const characters: string[] = [];
  const starts: number[] = [];
  for (let at = 0; at < bytes.length; ) {
    const byte = bytes[at];
    const length = byte < 0x80 ? 1 : byte < 0xe0 ? 2 : 3;
    const read = byte < 0x80 ? String.fromCharCode(byte) : decoder.decode(bytes.subarray(at, at + length));
    const isCharacter = read.length === 1 && read !== NO_LETTER;
    characters.push(isCharacter ? read : NO_LETTER);
    starts.push(at);
    at += isCharacter ? length : 1;
  }
  return { text: characters.join(""), starts };
}

function textWithoutWords(bytes: Uint8Array, terms: readonly string[]): Uint8Array | null {
  const wide = wideEncodingOf(bytes);
  if (wide) return wideTextWithoutWords(bytes, wide === "utf-16le", terms);
  try {
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
    const blanked = blankWholeWords(text, terms);
    return blanked === text ? null : new TextEncoder().encode(blanked);
  } catch {
    const text = Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");
    const blanked = blankWholeWords(text, terms);
    return blanked === text ? null : Uint8Array.from(blanked, (character) => character.charCodeAt(0));
  }
}

function wideTextWithoutWords(bytes: Uint8Array, isLittleEndian: boolean, terms: readonly string[]): Uint8Array | null {
  const view = new DataView(bytes.slice().buffer);
  const places = Array.from({ length: bytes.length >> 1 }, (_, index) => 2 * index);
  const text = places.map((place) => String.fromCharCode(view.getUint16(place, isLittleEndian))).join("");
  const blanked = blankWholeWords(text, terms);
  if (blanked === text) return null;
  for (const place of places) view.setUint16(place, blanked.charCodeAt(place / 2), isLittleEndian);
  return new Uint8Array(view.buffer);
}

/** The content without the glyphs of the words; null when it shows none of them. */
function contentWithoutWords(
  document: PDFDocument,
  bytes: Uint8Array,
  resources: PDFDict | null,
  terms: readonly string[],
): Uint8Array | null {
  const ops = parseContentStream(bytes);
  const texts = interpretContent(ops, new ResourceScope(document, resources ?? undefined)).filter(
    (item) => item.kind === "text",
  );
  const glyphs = texts.flatMap((item) => item.glyphs.map((glyph, place) => ({ item, glyph, place })));
  const { text, sources } = joinGlyphs(glyphs.map(({ glyph }) => readGlyph(glyph)));
  const removed = new Map<number, Set<number>>();
  for (const { start, end } of termRanges(text, terms)) {
    for (const source of sources.slice(start, end)) {
      if (source < 0) continue;
      const { item, place } = glyphs[source];
      removed.set(item.index, (removed.get(item.index) ?? new Set()).add(place));
    }
  }
  const textAt = new Map(texts.map((item) => [item.index, item]));
  let isChanged = removed.size > 0;
  const left = ops.flatMap((operation, index): readonly ContentOp[] => {
    const taken = removed.get(index);
    if (taken) return withoutGlyphs(operation, textAt.get(index)!, taken);
    if (operation.op !== "BDC" && operation.op !== "DP") {
      if (textAt.has(index) || !operation.args.some((value) => isStringOperand(value) && holdsTerm(value, terms)))
        return [operation];
      isChanged = true; // strings of operations that nothing knows
      return [];
    }
    const args = operation.args.map((value) => withoutTexts(value, terms));
    if (args.every((value, at) => value === operation.args[at])) return [operation];
    isChanged = true;
    return [{ ...operation, args }];
  });
  return isChanged ? serializeContent(left) : null;
}

/** Properties of marked content can repeat in words what it shows. */
function withoutTexts(value: Operand, terms: readonly string[]): Operand {
  if (!isDictOperand(value)) return value;
  const entries = [...value.entries].filter(([, entry]) => !holdsTerm(entry, terms));
  return entries.length === value.entries.size ? value : { kind: "dict", entries: new Map(entries) };
}

function holdsTerm(value: Operand, terms: readonly string[]): boolean {
  if (isArrayOperand(value)) return value.some((part) => holdsTerm(part, terms));
  if (isDictOperand(value)) return [...value.entries.values()].some((part) => holdsTerm(part, terms));
  return isStringOperand(value) && termRanges(decodeTextString(value.bytes), terms).length > 0;
}

const MAX_DEPTH = 8;
const NO_SCRIPT = textString("");

/**
 * Takes words out of every string inside a value. Gives what takes its place: the value itself when it was changed inside,
 * and null when there was nothing to change.
 */
function scrubPdfStrings(value: PDFObject, terms: readonly string[], depth = 0): PDFObject | null {
  if (depth > MAX_DEPTH) return null;
  if (value instanceof PDFString || value instanceof PDFHexString) {
    const text = decodeTextString(value.asBytes());
    const left = removeWholeWords(text, terms);
    return left === text ? null : textString(left);
  }
  let isChanged = false;
  if (value instanceof PDFDict) {
    for (const [key, entry] of value.entries()) {
      const scrubbed = scrubPdfStrings(entry, terms, depth + 1);
      if (!scrubbed) continue;
      isChanged = true;
      value.set(key, scrubbed);
    }
  } else if (value instanceof PDFArray) {
    for (const [index, entry] of value.asArray().entries()) {
      const scrubbed = scrubPdfStrings(entry, terms, depth + 1);
      if (!scrubbed) continue;
      isChanged = true;
      value.set(index, scrubbed);
    }
  }
  return isChanged ? value : null;
}
