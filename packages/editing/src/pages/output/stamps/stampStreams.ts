/**
 * The place of stamps on a page. Each is a stream of its own that says what it is, so that it can be found and removed. The
 * page's own streams stand between two guards while anything is stamped over them: what they leave of their state ends there.
 */
import {
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { STAMP_MARK } from "../../content/rewriting";
import { dictEntry, nameEntry } from "../../frame";
import { changeableContent, contentEntries } from "../pageDrawing";
import { STAMP_KINDS, type StampKind } from "./stampSpec";

const ABOVE = PDFName.of("QuorvelAbove");
const GUARD = "Wrap";
const CATEGORIES = ["Font", "ExtGState", "XObject"];

/** What the names of a stamp's resources begin with. */
export function resourcePrefix(kind: StampKind): string {
  return `QVSt${kind[0]}`;
}

export class StampStreams {
  #guards: readonly [PDFObject, PDFObject] | undefined;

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
    this.#guards ??= [this.#guard("q"), this.#guard("Q")];
    const [before, after] = this.#guards;
    return [...entries.slice(0, start), before, ...entries.slice(start, end), after, ...entries.slice(end)];
  }

  #guard(content: string): PDFObject {
    const { context } = this.document;
    return context.register(context.stream(content, { [STAMP_MARK.decodeText()]: GUARD }));
  }

  /** Takes the stamps of these kinds off a page. Answers whether there were any. */
  remove(page: PDFPageLeaf, kinds: readonly string[]): boolean {
    const entries = contentEntries(page);
    const kept = entries.filter((entry) => !kinds.includes(this.#markOf(entry) ?? ""));
    if (kept.length === entries.length) return false;
    const isGuarded = kept.some((entry) => this.#isAbove(entry));
    const contents = isGuarded ? kept : kept.filter((entry) => this.#markOf(entry) !== GUARD);
    page.set(PDFName.of("Contents"), this.document.context.obj(contents));
    removeResources(page, kinds);
    return true;
  }

  kindsOn(page: PDFPageLeaf): StampKind[] {
    const marks = new Set(contentEntries(page).map((entry) => this.#markOf(entry)));
    return STAMP_KINDS.filter((kind) => marks.has(kind));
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

function removeResources(page: PDFPageLeaf, kinds: readonly string[]): void {
  const resources = dictEntry(page, "Resources");
  const prefixes = kinds.map((kind) => resourcePrefix(kind as StampKind));
  for (const category of CATEGORIES) {
    const values = resources?.get(PDFName.of(category));
    if (!(values instanceof PDFDict)) continue;
    for (const key of values.keys()) {
      if (prefixes.some((prefix) => key.decodeText().startsWith(prefix))) values.delete(key);
    }
  }
}
