import { dictsEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { cjkOrderingOf } from "@quorvel/editing/pages/content/font-metrics/cmaps";
import { isFontEmbedded } from "@quorvel/editing/pages/content/fonts/fontPrograms";
import { unicodeFileName } from "@quorvel/fonts/pdf-fonts/cmaps/cmapFileNames";
import { orderingUnicodeMap } from "@quorvel/fonts/pdf-fonts/cmaps/cmapFiles";
import { readCmapTable } from "@quorvel/fonts/pdf-fonts/cmaps/cmapTable";
import { type CMapFetcher, loadCMapFiles } from "@quorvel/fonts/pdf-fonts/cmaps/documentCMaps";
import {
  type CjkRegion,
  cjkRegionOfCMapName,
  cjkRegionOfOrdering,
} from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/cjkRegions";
import { CJK_FACE_FILES } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/fallbackFaces";
import {
  readVerticalForms,
  type VerticalForms,
  verticalGlyph,
} from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/verticalForms";
import { readOpenTypeCff } from "@quorvel/fonts/programs/cff/readCff";
import { readFontProgram } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { compositeFonts, ORDERINGS } from "./documentCMaps";

const MAX_FACE_BYTES = 16_777_216;
const MAX_GLYPHS = 65_535;
const CACHE = "quorvel-cjk-v1";

/** Draws the characters of a collection for fonts that aren't in the file. */
export interface CjkFace {
  characterOf(cid: number): number | null;
  /** 0 for a character that it lacks. */
  glyphFor(character: number, isVertical: boolean): number;
  /** PDF path operators in thousandths of the font size. */
  outline(glyph: number): string;
}

export type CjkFaces = ReadonlyMap<CjkRegion, CjkFace>;

/** Gives the bytes of a face by its file name, or null when it can't. */
export type FaceFetcher = (file: string) => Promise<Uint8Array | null>;

/** Reads from a folder of the application, and keeps what it read for when there is no network. */
export function cjkFaceFetcher(folder: string): FaceFetcher {
  return async (file) => {
    const address = folder + file;
    const cache = await globalThis.caches?.open(CACHE).catch(() => null);
    try {
      const kept = await cache?.match(address);
      const reply = kept ?? (await fetch(address));
      if (!reply.ok) return null;
      if (!kept) await cache?.put(address, reply.clone()).catch(() => {}); // it is fetched again the next time
      return new Uint8Array(await reply.arrayBuffer());
    } catch {
      return null; // without a network, say
    }
  };
}

/** The region whose letters a composite font has. */
export function regionOfFont(font: PDFDict): CjkRegion | null {
  const [descendant] = dictsEntry(font, "DescendantFonts");
  const ordering = descendant ? cjkOrderingOf(descendant) : null;
  return cjkRegionOfOrdering(ordering) ?? cjkRegionOfCMapName(nameEntry(font, "Encoding"));
}

/** Faces that were read since the page started. */
const faces = new Map<CjkRegion, CjkFace>();

/** Loads the faces that stand in for a document's fonts. One that can't be had is left out, and asked for again. */
export async function loadVectorCjkFaces(
  document: PDFDocument,
  fetchFace: FaceFetcher,
  fetchCMap: CMapFetcher,
): Promise<CjkFaces> {
  const missing = compositeFonts(document).filter((font) => !isFontEmbedded(font));
  const regions = [...new Set(missing.map(regionOfFont))].filter((region) => region !== null);
  const load = async (region: CjkRegion) => {
    await loadCMapFiles([unicodeFileName(ORDERINGS[region])!], fetchCMap);
    const bytes = faces.has(region) ? null : await fetchFace(CJK_FACE_FILES[region]);
    const face = bytes && readCjkFace(region, bytes);
    if (face) faces.set(region, face);
  };
  await Promise.all(regions.map(load));
  return faces;
}

/** Null for a file that can't be used. */
function readCjkFace(region: CjkRegion, bytes: Uint8Array): CjkFace | null {
  const font = readOpenTypeCff(bytes, readCmapTable);
  const characters = orderingUnicodeMap(ORDERINGS[region]);
  if (!font || !characters) return null;
  const { program } = readFontProgram(font.cff, { bytes: MAX_FACE_BYTES, glyphs: MAX_GLYPHS });
  let forms: VerticalForms | undefined;
  const upright = (character: number, glyph: number) => {
    forms ??= readVerticalForms(bytes);
    return verticalGlyph(character, glyph, forms);
  };
  return {
    characterOf: (cid) => characters.get(cid) ?? null,
    glyphFor(character, isVertical) {
      const glyph = font.glyphFor(character);
      // The program counts its glyphs from 1, the one for missing letters included.
      return glyph === 0 ? 0 : 1 + (isVertical ? upright(character, glyph) : glyph);
    },
    outline: (glyph) => program.outline(glyph),
  };
}
