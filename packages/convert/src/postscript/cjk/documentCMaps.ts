import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { unicodeFileName } from "@quorvel/fonts/pdf-fonts/cmaps/cmapFileNames";
import { type CMapFetcher, loadCMapFiles } from "@quorvel/fonts/pdf-fonts/cmaps/documentCMaps";
import { type CMapUnicodeTable, cidCMapUnicode } from "@quorvel/fonts/pdf-fonts/cmaps/unicodeTable";
import { type CjkRegion, cjkRegionOfCMapName } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import { PDFDict, type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";

const MAX_EXAMINED_OBJECTS = 200_000;
const MAX_CMAP_BYTES = 1_048_576;
const MAX_HEAD_BYTES = 65_536;

/** The character collection of each region. */
export const ORDERINGS: Readonly<Record<CjkRegion, string>> = { jp: "Japan1", sc: "GB1", tc: "CNS1", kr: "Korea1" };

/** The CIDs of a predefined character map; "missing" while its file isn't there, or can't be followed. */
export function predefinedCids(name: string): CMapUnicodeTable | "missing" | "unknown" {
  const region = cjkRegionOfCMapName(name);
  return region ? (cidCMapUnicode(name, ORDERINGS[region]) ?? "missing") : "unknown";
}

/** Fetches the predefined character maps that a document's fonts name. Fonts that lack theirs are refused later. */
export async function loadVectorCMaps(document: PDFDocument, fetchFile: CMapFetcher): Promise<void> {
  for (const name of new Set(compositeFonts(document).flatMap(cmapNames))) {
    const region = cjkRegionOfCMapName(name);
    if (region) await loadCMapFiles([name, unicodeFileName(ORDERINGS[region])!], fetchFile);
  }
}

export function compositeFonts(document: PDFDocument): PDFDict[] {
  const fonts: PDFDict[] = [];
  let examined = 0;
  for (const [, object] of document.context.enumerateIndirectObjects()) {
    if (++examined > MAX_EXAMINED_OBJECTS) break;
    if (object instanceof PDFDict && nameEntry(object, "Subtype") === "Type0") fonts.push(object);
  }
  return fonts;
}

/** What a font's strings are read with, and what its own map goes on from. */
function cmapNames(font: PDFDict): string[] {
  const encoding = entryOf(font, "Encoding");
  if (!(encoding instanceof PDFStream)) return [nameEntry(font, "Encoding") ?? []].flat();
  const program = readStreamBytes(encoding, MAX_CMAP_BYTES) ?? new Uint8Array();
  const used = /\/([\w-]+)\s+usecmap/.exec(latin1Text(program.subarray(0, MAX_HEAD_BYTES)))?.[1];
  return [nameEntry(encoding.dict, "UseCMap") ?? [], used ?? []].flat();
}
