/**
 * The place of stamps on a page. Each is a stream of its own that says what it is, so that it can be found and removed. The
 * page's own streams stand between two guards while anything is stamped over them: what they leave of their state ends there.
 */

import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { applyCuts, type Cut } from "../../content/rewriting/cuts";
import { MAX_REWRITTEN_BYTES, STAMP_MARK, withContent } from "../../content/rewriting/rewriteContent";
import { contentOps } from "../../content/streams/contentOps";
import { decodedStreamBytes } from "../../content/streams/storedStreams";
import { contentBytes, contentText } from "../../content/streams/streamTokens";
import { changeableContent, contentEntries } from "../pageDrawing";
import { stateGuards } from "../stateGuards";
import { STAMP_KINDS, type StampKind } from "./stampSpec";

const ABOVE = PDFName.of("QuorvelAbove");
const GUARD = "Wrap";
const CATEGORIES = ["Font", "ExtGState", "XObject"];

/** What the names of a stamp's resources begin with. */
export function resourcePrefix(kind: StampKind): string {
  return `QVSt${kind[0]}`;
}

export class StampStreams {
  readonly #guards = new Map<string, PDFObject>();

  constructor(private readonly document: PDFDocument) {}

  add(page: PDFPageLeaf, kind: StampKind, content: string, isBehind: boolean): void {
    const { context } = this.document;
    const marks = { [STAMP_MARK.decodeText()]: kind, ...(!isBehind && { [ABOVE.decodeText()]: 1 }) };
    const stamp = context.register(context.flateStream(content, marks));
    const entries = changeableContent(page);
    const contents = isBehind ? [stamp, ...entries] : [...this.#guarded(entries), stamp];
    page.set(PDFName.of("Contents"), context.obj(contents));
  }

  #guarded(entries: readonly PDFObject[]): readonly PDFObject[] {
    const marks = entries.map((entry) => this.#markOf(entry));
    if (marks.includes(GUARD)) return entries;
    const isAbove = (entry: PDFObject) => this.#isAbove(entry);
    const first = entries.findIndex((entry, index) => marks[index] === null || isAbove(entry));
    const start = first < 0 ? entries.length : first;
    const above = entries.findIndex((entry, index) => index >= start && isAbove(entry));
    const end = above < 0 ? entries.length : above;
    const own = entries.slice(start, end);
    const { before, after } = stateGuards(this.document, own);
    return [...entries.slice(0, start), this.#guard(before), ...own, this.#guard(after), ...entries.slice(end)];
  }

  /** One for all pages that need the same. */
  #guard(content: string): PDFObject {
    const { context } = this.document;
    const known = this.#guards.get(content);
    const guard = known ?? context.register(context.stream(content, { [STAMP_MARK.decodeText()]: GUARD }));
    this.#guards.set(content, guard);
    return guard;
  }

  /** Takes the stamps of these kinds off a page. Answers whether there were any. */
  remove(page: PDFPageLeaf, kinds: readonly StampKind[]): boolean {
    const entries = contentEntries(page);
    const merged = mergedKinds(page, kinds);
    const kept = entries.flatMap((entry) => {
      const mark = this.#markOf(entry);
      if (mark !== null) return kinds.includes(mark as StampKind) ? [] : [entry];
      return [this.#withoutMerged(entry, merged) ?? entry];
    });
    if (kept.length === entries.length && kept.every((entry, index) => entry === entries[index])) return false;
    const isGuarded = kept.some((entry) => this.#isAbove(entry));
    const contents = isGuarded ? kept : kept.filter((entry) => this.#markOf(entry) !== GUARD);
    page.set(PDFName.of("Contents"), this.document.context.obj(contents));
    removeResources(page, kinds);
    return true;
  }

  kindsOn(page: PDFPageLeaf): StampKind[] {
    const marks = new Set(contentEntries(page).map((entry) => this.#markOf(entry)));
    const merged = mergedKinds(page, STAMP_KINDS);
    return STAMP_KINDS.filter((kind) => marks.has(kind) || merged.includes(kind));
  }

  /** The content that draws a page's stamp of a kind; null where there is none, or it can't be read. */
  contentOn(page: PDFPageLeaf, kind: StampKind): { readonly content: string; readonly isBehind: boolean } | null {
    const isMerged = mergedKinds(page, [kind]).length > 0;
    for (const entry of contentEntries(page)) {
      const mark = this.#markOf(entry);
      const stream = this.document.context.lookup(entry);
      if (!(stream instanceof PDFStream) || (mark ?? (isMerged && kind)) !== kind) continue;
      const text = contentText(decodedStreamBytes(stream, MAX_REWRITTEN_BYTES) ?? new Uint8Array());
      const state = text.indexOf(stateOf(kind));
      const stamp = state < 0 ? null : stampAround(text, state);
      const isBehind = mark !== null && !this.#isAbove(entry);
      if (stamp) return { content: text.slice(stamp.start, stamp.end), isBehind };
    }
    return null;
  }

  /** Null where nothing of these kinds is in the page's own content. */
  #withoutMerged(entry: PDFObject, kinds: readonly StampKind[]): PDFObject | null {
    const { context } = this.document;
    const stream = context.lookup(entry);
    if (kinds.length === 0 || !(stream instanceof PDFStream)) return null;
    const bytes = decodedStreamBytes(stream, MAX_REWRITTEN_BYTES);
    const text = bytes && withoutStamps(contentText(bytes), kinds);
    return text ? context.register(withContent(this.document, stream, contentBytes(text))) : null;
  }

  #markOf(entry: PDFObject): string | null {
    const stream = this.document.context.lookup(entry);
    return stream instanceof PDFStream ? nameEntry(stream.dict, STAMP_MARK.decodeText()) : null;
  }

  #isAbove(entry: PDFObject): boolean {
    const stream = this.document.context.lookup(entry);
    return stream instanceof PDFStream && stream.dict.has(ABOVE);
  }
}

/** Edits of a page write its content as one stream. The stamps in it are known by the state that they are drawn with. */
function mergedKinds(page: PDFPageLeaf, kinds: readonly StampKind[]): StampKind[] {
  const resources = dictEntry(page, "Resources");
  const states = (resources && dictEntry(resources, "ExtGState"))?.keys().map((key) => key.asString()) ?? [];
  return kinds.filter((kind) => states.some((name) => name.startsWith(stateOf(kind))));
}

/** What the names of the state begin with that a stamp is drawn with. */
const stateOf = (kind: StampKind) => `/${resourcePrefix(kind)}G`;

/** Null where there are none of these kinds. */
function withoutStamps(text: string, kinds: readonly StampKind[]): string | null {
  const cuts: Cut[] = [];
  for (const state of kinds.map(stateOf)) {
    for (let at = text.indexOf(state); at >= 0; at = text.indexOf(state, at + 1)) {
      const stamp = stampAround(text, at);
      if (stamp) cuts.push(stamp);
    }
  }
  return applyCuts(
    text,
    cuts.sort((one, other) => one.start - other.start),
  );
}

/** The marked content that a place lies in. Only that is read: pages hold millions of characters. */
function stampAround(text: string, place: number): Cut | null {
  const start = text.lastIndexOf("/Artifact", place);
  if (start < 0) return null;
  let depth = 0;
  for (const { op, end } of contentOps(text.slice(start))) {
    if (op === "BDC" || op === "BMC") depth++;
    else if (op === "EMC") depth--;
    if (depth === 0) return start + end > place ? { start, end: start + end, text: "" } : null;
  }
  return null;
}

function removeResources(page: PDFPageLeaf, kinds: readonly StampKind[]): void {
  const resources = dictEntry(page, "Resources");
  const prefixes = kinds.map(resourcePrefix);
  for (const category of CATEGORIES) {
    const values = resources?.get(PDFName.of(category));
    if (!(values instanceof PDFDict)) continue;
    for (const key of values.keys()) {
      if (prefixes.some((prefix) => key.decodeText().startsWith(prefix))) values.delete(key);
    }
  }
}
