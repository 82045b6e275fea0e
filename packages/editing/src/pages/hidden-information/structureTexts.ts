import { entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { type ContentPart, resourceOf } from "../content/rewriting/contentParts";
import { MAX_REWRITTEN_BYTES, rewritePage } from "../content/rewriting/rewriteContent";
import { contentOps } from "../content/streams/contentOps";
import { forEachDictionary } from "../content/streams/dictionaryWalk";
import { decodedStreamBytes } from "../content/streams/storedStreams";
import { contentText } from "../content/streams/streamTokens";
import { collectGarbage } from "../frame/collectGarbage";
import { undrawnObjects } from "./drawnObjects";

const TEXTS = ["ActualText", "Alt", "E", "T"].map((key) => PDFName.of(key));
const [PAGE, FORM, OBJECT, ATTRIBUTES] = ["Pg", "Stm", "Obj", "A"].map((key) => PDFName.of(key));
const MAX_DEPTH = 64;

/** What an element of the structure stands for: marked content of a page, or an object such as an annotation. */
interface TaggedContent {
  readonly page: PDFObject | undefined;
  /** The form on that page whose marked content it is. */
  readonly form?: PDFObject;
  readonly id: number | null;
  readonly object: PDFObject | undefined;
}

/**
 * The structure of a document repeats in words what pages show. Removes these words where all that they stand for was cut
 * out of the parts given.
 */
export function removeStructureTexts(document: PDFDocument, cutParts: readonly ContentPart[]): void {
  const { context } = document;
  const marks = new Map<PDFObject | undefined, ReadonlySet<number>>(
    cutParts.map((part) => [part.kind === "page" ? part.page : context.lookup(part.ref), marksIn(document, part)]),
  );
  if (marks.size === 0) return;
  removeTexts(
    document,
    ({ page, form, id }) => id !== null && marks.get(context.lookup(form ?? page))?.has(id) === false,
  );
}

/** As `removeStructureTexts`, for what stands for pages and annotations that are about to go. */
export function removeTextsOf(document: PDFDocument, dead: ReadonlySet<PDFObject | undefined>): void {
  if (dead.size === 0 || !document.catalog.has(PDFName.of("StructTreeRoot"))) return;
  removeTexts(document, ({ page, form, object }) => [page, form, object].some((part) => part && dead.has(part)));
}

/**
 * The structure can name a form, or marked content in it. Where an edited copy is drawn in its place it names that from now on.
 * Forms that nothing draws any more are added to `dead`: the structure would keep them in the file.
 */
export function followEditedForms(document: PDFDocument, dead: Set<PDFRef>): void {
  const { context } = document;
  const tags: { readonly tag: PDFDict; readonly key: PDFName; readonly form: PDFRef }[] = [];
  forEachDictionary(document, (tag) => {
    for (const key of [FORM, OBJECT]) {
      const form = tag.get(key);
      if (form instanceof PDFRef && context.lookup(form) instanceof PDFStream) tags.push({ tag, key, form });
    }
  });
  if (tags.length === 0) return;
  collectGarbage(document); // else what earlier edits left behind would still count as drawing them
  const undrawn = undrawnObjects(document, new Set(tags.map(({ form }) => form)));
  if (undrawn.size === 0) return;
  const heirs = new Map<string, PDFRef>();
  for (const [ref, object] of context.enumerateIndirectObjects()) {
    if (object instanceof PDFStream && !undrawn.has(ref)) heirs.set(placeInStructure(object), ref);
  }
  for (const { tag, key, form } of tags) {
    if (!undrawn.has(form)) continue;
    const place = placeInStructure(context.lookup(form, PDFStream));
    const heir = place ? heirs.get(place) : undefined;
    if (heir) tag.set(key, heir);
    else dead.add(form);
  }
}

/** A copy keeps the numbers under which the structure knows the old form. */
function placeInStructure({ dict }: PDFStream): string {
  return ["StructParents", "StructParent"]
    .map((key) => dict.get(PDFName.of(key)) ?? "")
    .join(" ")
    .trim();
}

function removeTexts(document: PDFDocument, isGone: (content: TaggedContent) => boolean): void {
  const known = new Map<PDFDict, boolean>();
  const isLeft = (element: PDFDict, depth: number): boolean => {
    const kids = entryOf(element, "K");
    const list = kids instanceof PDFArray ? kids.asArray() : [kids];
    const left =
      known.get(element) ??
      (depth > MAX_DEPTH || list.length === 0 || !list.every((kid) => isKidGone(element, kid, depth)));
    known.set(element, left);
    return left;
  };
  const isKidGone = (element: PDFDict, kid: PDFObject | undefined, depth: number): boolean => {
    const content = document.context.lookup(kid);
    const page = element.get(PAGE);
    if (content instanceof PDFNumber) return isGone({ page, id: content.asNumber(), object: undefined });
    if (!(content instanceof PDFDict)) return false;
    if (content.has(PDFName.of("S"))) return !isLeft(content, depth + 1);
    const [form, object] = [content.get(FORM), content.get(OBJECT)];
    return isGone({ page: content.get(PAGE) ?? page, form, id: numberEntry(content, "MCID"), object });
  };
  forEachDictionary(document, (element) => {
    if (!element.has(PDFName.of("S")) || ![...TEXTS, ATTRIBUTES].some((key) => element.has(key))) return;
    if (!isLeft(element, 0)) removeElementTexts(element);
  });
}

/** What an element of the structure says in words of what it stands for, with the data that a drawn object carries. */
export function removeElementTexts(element: PDFDict): void {
  for (const key of TEXTS) element.delete(key);
  const { context } = element;
  const stored = element.get(ATTRIBUTES);
  const list = context.lookup(stored);
  const attributes = list instanceof PDFArray ? list.asArray() : stored ? [stored] : [];
  const isData = (entry: PDFObject | undefined) => {
    const attribute = context.lookup(entry);
    return attribute instanceof PDFDict && nameEntry(attribute, "O") === "UserProperties";
  };
  // A number behind an attribute tells its revision.
  const isOfData = (entry: PDFObject, at: number) =>
    isData(context.lookup(entry) instanceof PDFNumber ? attributes[at - 1] : entry);
  const kept = attributes.filter((entry, at) => !isOfData(entry, at));
  if (kept.length === 0) element.delete(ATTRIBUTES);
  else if (kept.length < attributes.length) element.set(ATTRIBUTES, context.obj(kept));
}

/** The numbers of the marked content that a part still has. */
function marksIn(document: PDFDocument, part: ContentPart): Set<number> {
  const marks = new Set<number>();
  const note = (text: string) => {
    for (const { op, operands } of contentOps(text)) {
      if (op !== "BDC" && op !== "DP") continue;
      const [, written] = /\/MCID\s+(\d+)/.exec(operands[1] ?? "") ?? [];
      const named = document.context.lookup(resourceOf(part.resources, "Properties", operands[1]));
      const id = written !== undefined ? Number(written) : named instanceof PDFDict ? numberEntry(named, "MCID") : null;
      if (id !== null) marks.add(id);
    }
    return null;
  };
  if (part.kind === "page") rewritePage(document, part, note);
  else {
    const bytes = decodedStreamBytes(document.context.lookup(part.ref, PDFStream), MAX_REWRITTEN_BYTES);
    if (bytes) note(contentText(bytes));
  }
  return marks;
}
