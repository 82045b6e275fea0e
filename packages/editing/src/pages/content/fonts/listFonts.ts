/*
 * Collects the fonts reachable from the resources of each page and from the normal appearances of
 * its annotations, and gives them as one list sorted by name. The walk goes from resources to
 * their form XObjects and on to the resources of those, while one set of streams, shared by all
 * pages, keeps it from entering a form twice. Limits on depth, visits and annotations keep the
 * work bounded in huge or deeply nested documents.
 */
import { dictEntry, dictsEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { inheritedEntry } from "../../frame/dictionaryEntries";
import { isFontEmbedded } from "./fontPrograms";

/** A font of a document, for people. */
export interface FontListEntry {
  /** Without the tag of a subset. */
  readonly name: string;
  readonly type: string;
  readonly embedded: boolean;
  readonly subset: boolean;
}

export interface FontList {
  /** By name. */
  readonly fonts: readonly FontListEntry[];
  /** Whether there are more than are listed. */
  readonly truncated: boolean;
}

const MAX_FONTS = 200;
const MAX_VISITS = 5000;
const MAX_DEPTH = 12;
const MAX_ANNOTATIONS = 2000;
const SUBSET_TAG = /^[A-Z]{6}\+/;

/** The fonts that the pages and the appearances of their annotations refer to. */
export function listFonts(document: PDFDocument): FontList {
  const fonts = new Map<string, FontListEntry>();
  const seenForms = new Set<PDFStream>();
  let truncated = false;
  let visits = 0;

  const visit = (resources: unknown, depth: number): void => {
    if (!(resources instanceof PDFDict) || depth > MAX_DEPTH || visits >= MAX_VISITS) return;
    visits++;
    for (const font of valuesOf(dictEntry(resources, "Font"))) {
      if (!(font instanceof PDFDict)) continue;
      const entry = fontEntry(font);
      // The name has lost its tag by now, so ABCDEF+Foo and GHIJKL+Foo share an entry when type
      // and embedding agree, and the first one found decides its `subset`.
      const key = JSON.stringify([entry.name, entry.type, entry.embedded]);
      // Known fonts are passed over before the limit is looked at, so a repeat of a listed font
      // doesn't set `truncated`.
      if (fonts.has(key)) continue;
      if (fonts.size < MAX_FONTS) fonts.set(key, entry);
      else truncated = true;
    }
    for (const form of valuesOf(dictEntry(resources, "XObject"))) visitForm(form, depth + 1);
  };
  const visitForm = (form: unknown, depth: number): void => {
    if (!(form instanceof PDFStream) || seenForms.has(form)) return;
    // Noted before its resources are visited, so that a form that refers to itself, directly or
    // through others, ends the walk there.
    seenForms.add(form);
    visit(entryOf(form.dict, "Resources"), depth);
  };
  for (const { node } of document.getPages()) {
    visit(inheritedEntry(node, "Resources"), 0);
    let annotations = 0;
    for (const annotation of dictsEntry(node, "Annots")) {
      if (++annotations > MAX_ANNOTATIONS) break;
      for (const form of appearancesOf(annotation)) visitForm(form, 1);
    }
  }
  return { fonts: [...fonts.values()].sort((a, b) => a.name.localeCompare(b.name)), truncated };
}

function valuesOf(dict: PDFDict | null) {
  return dict ? dict.keys().map((key) => dict.lookup(key)) : [];
}

/** The normal appearance, or those of all its states. */
function appearancesOf(annotation: PDFDict) {
  const appearances = dictEntry(annotation, "AP");
  const normal = appearances && entryOf(appearances, "N");
  // Without an appearance the list holds a lone null or undefined, which `visitForm` passes over.
  return normal instanceof PDFDict ? valuesOf(normal) : [normal];
}

function fontEntry(font: PDFDict): FontListEntry {
  const type = nameEntry(font, "Subtype") ?? "Font";
  const name = nameEntry(font, "BaseFont") ?? nameEntry(font, "Name") ?? "(unnamed)";
  return {
    name: name.replace(SUBSET_TAG, ""),
    type,
    embedded: isFontEmbedded(font),
    subset: SUBSET_TAG.test(name),
  };
}
