import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { dropDocumentFonts } from "../document-fonts/fontCache";
import { unicodeFileName } from "./cmapFileNames";
import { addCMapFile, CMAP_FILE_LIMITS, isMissingCMapFile } from "./cmapFiles";
import { parsePackedCMap } from "./packedCMap";

const MAX_FORM_FONTS = 256;

/** Gives the bytes of a packed CMap file, named without its extension; it may fail. */
export type CMapFetcher = (name: string) => Promise<Uint8Array | null>;

/** The CMap files that the fonts of a document's form need and that aren't registered yet. */
function formFontCMapNames(objects: PdfObjects): string[] {
  const inner = (dict: PdfDict | null | undefined, key: string) => objects.dict(dict?.entries.get(key));
  const form = inner(inner(objects.trailer, "Root"), "AcroForm");
  const fonts = [...(inner(inner(form, "DR"), "Font")?.entries.values() ?? [])].slice(0, MAX_FORM_FONTS);
  const names = fonts.flatMap((font) => fontCMapNames(objects, objects.dict(font)));
  return [...new Set(names)].filter(isMissingCMapFile);
}

function fontCMapNames(objects: PdfObjects, font: PdfDict | undefined): string[] {
  if (!font || objects.name(font.entries.get("Subtype")) !== "Type0") return [];
  const encoding = font.entries.get("Encoding");
  const encodingName = objects.name(encoding) ?? objects.name(objects.dict(encoding)?.entries.get("UseCMap"));
  const unicodeName = font.entries.has("ToUnicode") ? null : cidUnicodeName(objects, font);
  return [encodingName, unicodeName].filter((name) => typeof name === "string");
}

/** The codes of an embedded CFF program lead to characters only through its collection. */
function cidUnicodeName(objects: PdfObjects, font: PdfDict): string | null {
  const descendant = objects.dict(objects.array(font.entries.get("DescendantFonts"))?.[0]);
  if (objects.name(descendant?.entries.get("Subtype")) !== "CIDFontType0") return null;
  const system = objects.dict(descendant?.entries.get("CIDSystemInfo"));
  return unicodeFileName(objects.text(system?.entries.get("Ordering")));
}

/** Fetches and registers the CMap files that a document's form needs, with those that they use; gives their names. */
export async function loadDocumentCMaps(objects: PdfObjects, fetchFile: CMapFetcher): Promise<string[]> {
  const loaded = await loadCMapFiles(formFontCMapNames(objects), fetchFile);
  if (loaded.length > 0) dropDocumentFonts(objects);
  return loaded;
}

/** Fetches and registers CMap files, with those that they use; gives the names of those that weren't there before. */
export async function loadCMapFiles(names: readonly string[], fetchFile: CMapFetcher): Promise<string[]> {
  const queue = [...names];
  const loaded: string[] = [];
  let fetches = 0;
  while (queue.length > 0 && fetches < CMAP_FILE_LIMITS.fetches) {
    const name = queue.shift()!;
    if (!isMissingCMapFile(name)) continue;
    fetches++;
    const bytes = await fetched(fetchFile, name);
    if (!bytes || !addCMapFile(name, bytes)) continue;
    loaded.push(name);
    parsePackedCMap(bytes, (used) => {
      queue.push(used);
      return null;
    });
  }
  return loaded;
}

async function fetched(fetchFile: CMapFetcher, name: string): Promise<Uint8Array | null> {
  try {
    return await fetchFile(name);
  } catch {
    return null; // fonts that need the file stay unread, and a later call asks again
  }
}
