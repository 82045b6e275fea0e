/*
 * Finds the fonts that pages draw with, reads family and style from their names, and opens them
 * for writing. Listing gives `UsedFont` records; opening resolves a record's reference into a
 * `FontInfo` whose `encode` answers null as soon as one character has no glyph to show. `canWrite`
 * and `lacksBlank` rest on that `encode`, so they should be given fonts opened here. Caches and
 * opened fonts are held weakly, by document and by font dictionary.
 */
import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { pageResources } from "@quorvel/editing/content/stream/pageContents";
import type { FontInfo } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import { FontCache } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import { embeddedLetters } from "@quorvel/editing/pages/content/fonts/embeddedLetters";
import { isFontEmbedded } from "@quorvel/editing/pages/content/fonts/fontPrograms";
import { cidsOf } from "@quorvel/editing/pages/content/rewriting/fontAdvances";
import { lookupEntry, resolveDict } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFDict, type PDFDocument, type PDFPageLeaf, PDFRef } from "@quorvel/pdf/library/pdfLibrary";

export interface FontNameParts {
  readonly name: string;
  readonly family: string;
  readonly bold: boolean;
  readonly italic: boolean;
}

/** A font that the document's pages draw with. */
export interface UsedFont extends FontNameParts {
  readonly ref: PDFRef;
  readonly embedded: boolean;
  /** Whether the file holds only the glyphs that its texts needed. */
  readonly subset: boolean;
}

const SUBSET_PREFIX = /^[A-Z]{6}\+/;

export function parseFontName(baseFont: string): FontNameParts {
  const name = baseFont.replace(SUBSET_PREFIX, "");
  // ABCDEF+TimesNewRomanPS-BoldItalicMT has lost its prefix by now; it loses all from the hyphen
  // on, then PS, which leaves TimesNewRoman. The cut comes first because the later patterns match
  // only at the end.
  const family = name
    .replace(/[-,].*$/s, "")
    .replace(/(?:PSMT|PS|MT)$/, "")
    .replace(/(?:Bold|Italic|Oblique|Regular|Semibold|Black|Light)+$/i, "");
  // A name of style words alone, such as Bold, leaves no family, so the whole name takes its
  // place.
  const spaced = (family || name).replace(/([a-z])([A-Z])/g, "$1 $2").trim();
  return {
    name,
    family: spaced || name,
    bold: /bold|black|heavy|semibold|demi/i.test(name),
    italic: /italic|oblique|slanted/i.test(name),
  };
}

/** The fonts of all pages and of the forms that they name, by family, the plain ones first. */
export function listDocumentFonts(document: PDFDocument): UsedFont[] {
  return fontsOfPages(
    document,
    document.getPages().map(({ node }) => node),
  );
}

/** As `listDocumentFonts`, of some pages. */
export function fontsOfPages(document: PDFDocument, pages: readonly PDFPageLeaf[]): UsedFont[] {
  const fonts = new Map<PDFRef, UsedFont>();
  // Holds Font and XObject dictionaries alike, so resources that pages share are walked once.
  const seen = new Set<PDFDict>();
  const addFrom = (resources: PDFDict | undefined) => {
    const entries = lookupEntry(resources, "Font");
    if (!(entries instanceof PDFDict) || seen.has(entries)) return;
    seen.add(entries);
    for (const [, ref] of entries.entries()) {
      // A font needs a reference to be listed; one written straight into the resources is passed
      // over.
      const font = ref instanceof PDFRef && !fonts.has(ref) ? documentFont(document, ref) : null;
      if (font) fonts.set(font.ref, font);
    }
  };
  for (const page of pages) {
    const resources = pageResources(page);
    addFrom(resources);
    const forms = lookupEntry(resources, "XObject");
    if (!(forms instanceof PDFDict) || seen.has(forms)) continue;
    seen.add(forms);
    for (const [, form] of forms.entries()) {
      const dict = resolveDict(document, form);
      if (dict && nameEntry(dict, "Subtype") === "Form") addFrom(dictEntry(dict, "Resources") ?? undefined);
    }
  }
  return [...fonts.values()].sort(
    (a, b) =>
      a.family.localeCompare(b.family) || Number(a.bold) - Number(b.bold) || Number(a.italic) - Number(b.italic),
  );
}

function documentFont(document: PDFDocument, ref: PDFRef): UsedFont | null {
  const dict = document.context.lookup(ref);
  if (!(dict instanceof PDFDict) || nameEntry(dict, "Subtype") === "Type3") return null;
  const baseFont = nameEntry(dict, "BaseFont");
  if (!baseFont) return null;
  // The prefix is looked for in `baseFont`, since `parseFontName` has cut it from `name`.
  return { ref, ...parseFontName(baseFont), embedded: isFontEmbedded(dict), subset: SUBSET_PREFIX.test(baseFont) };
}

const fontCaches = new WeakMap<PDFDocument, FontCache>();
const writableFonts = new WeakMap<PDFDict, FontInfo>();

/** What is needed for writing with a font of the document. */
export function openDocumentFont(document: PDFDocument, { ref }: UsedFont): FontInfo {
  return writableFontOf(document, resolveDict(document, ref));
}

/** As `openDocumentFont`, of a font that a page names. */
export function writableFontOf(document: PDFDocument, dict: PDFDict | undefined): FontInfo {
  const cache = fontCaches.get(document) ?? new FontCache(document);
  fontCaches.set(document, cache);
  // A WeakMap takes no undefined key, so a missing dictionary gets the cache's own answer,
  // unwrapped.
  if (!dict) return cache.get(dict);
  const font = writableFonts.get(dict) ?? writableFont(cache.get(dict), dict);
  writableFonts.set(dict, font);
  return font;
}

/** The font without the letters that its program lacks: files may state widths for them all the same. */
function writableFont(font: FontInfo, dict: PDFDict): FontInfo {
  // Undefined stands for a simple font, whose bytes are its codes. Null stands for a Type0 font
  // whose codes can't be read: glyphs are then not looked up, and `encode` alone decides.
  const cids = nameEntry(dict, "Subtype") === "Type0" ? cidsOf(dict) : undefined;
  const letters = cids === null ? null : embeddedLetters(dict);
  const drawn = new Map<string, boolean>();
  const draws = (character: string) => {
    const bytes = font.encode(character);
    if (!bytes) return false;
    // A blank has no outline to look for, so its width decides: with a width of 0 it counts as
    // lacking.
    if (character === " ") return font.codes(bytes).every(({ code }) => font.width(code) > 0);
    if (!letters || character.trim() === "") return true;
    return Array.from(cids?.read(bytes) ?? bytes).every((code) => {
      const [glyph] = letters.glyphsOf(code);
      return glyph !== undefined && !letters.isBlank(glyph);
    });
  };
  const isDrawn = (character: string) => {
    // A stored false is kept too, as `??` passes over only null and undefined.
    const known = drawn.get(character) ?? draws(character);
    drawn.set(character, known);
    return known;
  };
  // One character that isn't drawn refuses the whole text, so callers never get part of it.
  return { ...font, encode: (text) => (Array.from(text).every(isDrawn) ? font.encode(text) : null) };
}

/** Fonts of columns can't write lines. A font without a blank can: the words are set apart. */
export function canWrite(font: FontInfo, text: string): boolean {
  return !font.vertical && font.encode(lacksBlank(font) ? text.replaceAll(" ", "") : text) !== null;
}

export function lacksBlank(font: FontInfo): boolean {
  return font.encode(" ") === null;
}
