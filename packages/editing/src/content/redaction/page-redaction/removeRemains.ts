/** Takes out of a document what repeats, elsewhere in its file, what a redaction took off its pages. */

import { dictEntry, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRef,
  type PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { glyphNamesOf } from "../../../pages/content/font-metrics/glyphNames";
import { FontCache, ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import type { ContentPart } from "../../../pages/content/rewriting/contentParts";
import { rewriteContent } from "../../../pages/content/rewriting/rewriteContent";
import { forEachDictionary } from "../../../pages/content/streams/dictionaryWalk";
import { contentBytes } from "../../../pages/content/streams/streamTokens";
import { collectGarbage, severReferences } from "../../../pages/frame/collectGarbage";
import { annotationsOf } from "../../../pages/frame/pageTree";
import { lookupEntry } from "../../../pages/frame/resolvedValues";
import { undrawnObjects } from "../../../pages/hidden-information/drawnObjects";
import { removeElementTexts } from "../../../pages/hidden-information/structureTexts";
import { interpretContent } from "../../stream/interpreter";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { pageResources } from "../../stream/pageContents";
import type { RedactionTraces } from "./redactionTraces";

/** Small pictures of a page, and what other programs keep of it for themselves. */
const PAGE_COPIES = ["Thumb", "PieceInfo", "Metadata"];
const MAX_STRUCTURE_DEPTH = 100;

export function removeRemains(document: PDFDocument, traces: RedactionTraces): void {
  for (const page of traces.pages) for (const key of PAGE_COPIES) page.delete(PDFName.of(key));
  document.catalog.delete(PDFName.of("PieceInfo"));
  removeFormData(document);
  removeStructureTexts(document, traces);
  const removed = [...traces.annotations].filter((entry) => entry instanceof PDFRef);
  severReferences(document, new Set([...removed, ...lostAnnotations(document)]));
  collectGarbage(document);
  removeReplacedObjects(document, traces);
  emptyUnusedFonts(document, traces.fonts);
  removeDrawnGlyphs(document, traces.drawnGlyphs);
  collectGarbage(document);
}

/** Annotations that no page has any more can still be kept by the tags of the document. */
function lostAnnotations(document: PDFDocument): PDFRef[] {
  const shown = new Set(document.getPages().flatMap(({ node }) => annotationsOf(node)));
  return document.context.enumerateIndirectObjects().flatMap(([ref, object]) => {
    // Their type may be left out.
    const isAnnotation = object instanceof PDFDict && ["Rect", "Subtype"].every((key) => object.has(PDFName.of(key)));
    const isPart = isAnnotation && ["Widget", "Popup"].includes(nameEntry(object, "Subtype") ?? "");
    return isAnnotation && !isPart && !shown.has(ref) ? [ref] : [];
  });
}

/** Forms can carry all their texts and values a second time, in a language of their own. */
function removeFormData(document: PDFDocument): void {
  const form = lookupEntry(document.catalog, "AcroForm");
  if (form instanceof PDFDict) form.delete(PDFName.of("XFA"));
  document.catalog.delete(PDFName.of("NeedsRendering"));
}

/**
 * Other pages may still draw what was replaced. Where only their resources name it, the name goes, as does what earlier edits
 * left behind among the resources of these pages.
 */
function removeReplacedObjects(document: PDFDocument, { replaced, pages }: RedactionTraces): void {
  const copies = new Map<PDFRef, PDFRef | null>();
  for (const page of pages) {
    const objects = lookupEntry(pageResources(page), "XObject");
    for (const ref of objects instanceof PDFDict ? objects.values() : [])
      if (ref instanceof PDFRef) copies.set(ref, null);
  }
  for (const [ref, object] of document.context.enumerateIndirectObjects()) {
    const copy = replaced.get(object);
    if (copy !== undefined) copies.set(ref, copy);
  }
  const undrawn = undrawnObjects(document, new Set(copies.keys()));
  if (undrawn.size === 0) return;
  forEachDictionary(document, (kid) => {
    for (const key of ["Stm", "Obj"]) {
      const stored = kid.get(PDFName.of(key));
      const copy = stored instanceof PDFRef && undrawn.has(stored) ? copies.get(stored) : null;
      if (copy) kid.set(PDFName.of(key), copy);
    }
  });
  severReferences(document, undrawn);
}

/** The tags of a document repeat in words what is drawn, for a whole chapter at times. */
function removeStructureTexts(document: PDFDocument, { marks, annotations, replaced }: RedactionTraces): void {
  if (marks.size === 0 && annotations.size === 0 && replaced.size === 0) return;
  const isTouched = (kid: PDFObject | undefined, element: PDFDict): boolean => {
    const mark = document.context.lookup(kid);
    if (mark instanceof PDFNumber) return isMarked(ownPage(element), mark.asNumber());
    if (!(mark instanceof PDFDict)) return false;
    const object = mark.get(PDFName.of("Obj"));
    if (object && (annotations.has(object) || replaced.has(document.context.lookup(object)!))) return true;
    const id = numberEntry(mark, "MCID");
    return id !== null && isMarked(lookupEntry(mark, "Stm") ?? lookupEntry(mark, "Pg") ?? ownPage(element), id);
  };
  // An element that doesn't tell its page may mean any of them.
  const isMarked = (owner: PDFObject | undefined, id: number) =>
    owner ? marks.get(owner as PDFStream)?.has(id) === true : [...marks.values()].some((ids) => ids.has(id));
  forEachDictionary(document, (element) => {
    const kids = element.has(PDFName.of("S")) ? element.get(PDFName.of("K")) : undefined;
    const value = document.context.lookup(kids);
    const list = value instanceof PDFArray ? value.asArray() : [kids];
    if (kids && list.some((kid) => isTouched(kid, element))) removeTextsUpwards(element);
  });
}

function ownPage(element: PDFDict): PDFObject | undefined {
  return structureParents(element)
    .map((parent) => lookupEntry(parent, "Pg"))
    .find((page) => page !== undefined);
}

function removeTextsUpwards(element: PDFDict): void {
  for (const parent of structureParents(element)) removeElementTexts(parent);
}

/** An element and those that it is part of. */
function structureParents(element: PDFDict): PDFDict[] {
  const parents: PDFDict[] = [];
  let next: PDFObject | undefined = element;
  while (next instanceof PDFDict && parents.length < MAX_STRUCTURE_DEPTH) {
    parents.push(next);
    next = lookupEntry(next, "P");
  }
  return parents;
}

/**
 * A font that only redacted text was set in still spells it: programs number the letters of such a font as the text has them.
 */
function emptyUnusedFonts(document: PDFDocument, removed: RedactionTraces["fonts"]): void {
  const unused = new Set(removed);
  const form = lookupEntry(document.catalog, "AcroForm");
  const shared = form instanceof PDFDict ? lookupEntry(form, "DR") : undefined;
  for (const font of fontsAmong(shared).values()) unused.delete(font);
  const fonts = new FontCache(document);
  const { unread } = rewriteContent(document, (text, part) => {
    if (part.kind !== "page" && showsBeforeFont(text)) unused.clear(); // it is set in a font of whatever draws it
    if (unused.size === 0 || !/(Tf|gs)\b/.test(text)) return null;
    const hasOwn =
      part.kind === "page" || (part.kind === "glyph" ? part.resources : dictEntry(part.stream.dict, "Resources"));
    if (!hasOwn) unused.clear(); // whatever draws it lends it fonts
    const named = chosenFonts(part.resources ?? undefined).filter(([, font]) => unused.has(font));
    if (!named.some(([key]) => text.includes(key.toString()) || key.toString().includes("#"))) return null;
    const scope = new ResourceScope(document, part.resources ?? undefined, fonts);
    for (const item of interpretContent(parseContentStream(contentBytes(text)), scope)) {
      const font = item.kind === "text" && item.glyphs.length > 0 ? item.state.fontDict : undefined;
      if (font) unused.delete(font);
    }
    return null;
  });
  if (unread.length > 0) return;
  for (const font of unused) {
    for (const key of font.keys()) font.delete(key);
    for (const [key, value] of PLAIN_FONT) font.set(PDFName.of(key), PDFName.of(value));
  }
}

function showsBeforeFont(text: string): boolean {
  const [show, font] = [/T[jJ]\b/, /Tf\b/].map((operator) => text.search(operator));
  return show >= 0 && (font < 0 || show < font);
}

const PLAIN_FONT = [
  ["Type", "Font"],
  ["Subtype", "Type1"],
  ["BaseFont", "Helvetica"],
] as const;

function fontsAmong(resources: PDFObject | undefined): Map<PDFName, PDFDict> {
  const entries = resources instanceof PDFDict ? lookupEntry(resources, "Font") : undefined;
  const fonts = entries instanceof PDFDict ? entries.keys().map((key) => [key, entries.lookup(key)] as const) : [];
  return new Map(fonts.filter((entry): entry is readonly [PDFName, PDFDict] => entry[1] instanceof PDFDict));
}

/** The fonts that content can choose, by the name that it does so with: their own, or that of a graphics state. */
function chosenFonts(resources: PDFDict | undefined): (readonly [PDFName, PDFDict])[] {
  const states = lookupEntry(resources, "ExtGState");
  const ofStates = (states instanceof PDFDict ? states.keys() : []).flatMap((key) => {
    const state = (states as PDFDict).lookup(key);
    const chosen = state instanceof PDFDict ? lookupEntry(state, "Font") : undefined;
    const font = chosen instanceof PDFArray ? chosen.lookup(0) : undefined;
    return font instanceof PDFDict ? [[key, font] as const] : [];
  });
  return [...fontsAmong(resources), ...ofStates];
}

/** A font's glyph can be a drawing: a signature, for instance. It goes when no text shows it any more. */
function removeDrawnGlyphs(document: PDFDocument, removed: RedactionTraces["drawnGlyphs"]): void {
  if (removed.size === 0) return;
  const glyphsOf = (font: PDFDict) => lookupEntry(font, "CharProcs");
  const drawings = new Set([...removed.keys()].map(glyphsOf));
  const shown = new Map<PDFObject, Set<string>>();
  const fonts = new FontCache(document);
  const { unread } = rewriteContent(document, (text, { resources }: ContentPart) => {
    const scope = new ResourceScope(document, resources ?? undefined, fonts);
    if (!chosenFonts(scope.dict).some(([, font]) => drawings.has(glyphsOf(font)))) return null;
    for (const item of interpretContent(parseContentStream(contentBytes(text)), scope)) {
      const font = item.kind === "text" ? item.state.fontDict : undefined;
      const glyphs = font && glyphsOf(font);
      if (item.kind !== "text" || !glyphs || !drawings.has(glyphs)) continue;
      const names = glyphNamesOf(document, font, null);
      const used = shown.get(glyphs) ?? new Set();
      for (const { code } of item.glyphs) used.add(names.get(code) ?? "");
      shown.set(glyphs, used);
    }
    return null;
  });
  if (unread.length > 0) return;
  for (const [font, codes] of removed) {
    const [glyphs, names] = [glyphsOf(font), glyphNamesOf(document, font, null)];
    if (!(glyphs instanceof PDFDict)) continue;
    for (const code of codes) {
      const name = names.get(code);
      if (name !== undefined && !shown.get(glyphs)?.has(name)) glyphs.delete(PDFName.of(name));
    }
  }
}
