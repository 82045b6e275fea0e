import { loadStandardFonts, standardFaceKey, standardFontProgram } from "@app/toolchest/raster/fonts/standardFonts";
import { drawPageAsPicture, pageSizeOf } from "@quorvel/convert/pictures/drawnPages";
import { clampDpi, parsePictureRange, pixelSize } from "@quorvel/convert/pictures/pictureOptions";
import { canvasRows, withoutAlpha } from "@quorvel/convert/pictures/pixelRows";
import { POSTSCRIPT_LIMITS, type PostScriptPage } from "@quorvel/convert/pictures/rasterPostScript";
import { cjkFaceFetcher, loadVectorCjkFaces } from "@quorvel/convert/postscript/cjk/cjkFaces";
import { loadVectorCMaps } from "@quorvel/convert/postscript/cjk/documentCMaps";
import type { VectorFaces } from "@quorvel/convert/postscript/fonts/vectorFaces";
import { needsNewerLevel } from "@quorvel/convert/postscript/images";
import { writeVectorPage } from "@quorvel/convert/postscript/vector-page/vectorPage";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { flattenLayers } from "@quorvel/editing/pages/layers/layerEdits";
import { cjkFaceFolder } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/fallbackFaces";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { cMapLoader, cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { ExportRun } from "./exportDrawing";

export interface PostScriptChoice {
  /** Of the language: printers know it or don't. */
  readonly level: 2 | 3;
  readonly dpi: number;
  /** Pages as they were typed. */
  readonly range: string;
  /** Whether pages are drawn as lines and letters where that shows the same. */
  readonly vector: boolean;
}

/** The file that pages are written from as lines and letters, with what stands in for fonts that it lacks. */
export interface VectorSource {
  readonly document: PDFDocument;
  readonly faces: VectorFaces;
}

/** Null for a file that can't be read. Its markups are part of its pages; `hiddenLayers` is null where no layers are known. */
export async function openVectorSource(
  bytes: Uint8Array,
  hiddenLayers: ReadonlySet<string> | null,
): Promise<VectorSource | null> {
  try {
    // Pages whose layers can't be taken out become pictures.
    const plain = hiddenLayers ? await flattenLayers(bytes, hiddenLayers).catch(() => null) : null;
    const document = await loadPdf(plain?.bytes ?? bytes);
    return { document, faces: await loadFaces(document) };
  } catch {
    return null;
  }
}

const STYLES = (["sans", "serif", "mono"] as const).flatMap((family) =>
  [false, true].flatMap((bold) => [false, true].map((italic) => standardFaceKey(family, bold, italic))),
);

async function loadFaces(document: PDFDocument): Promise<VectorFaces> {
  const folder = cmapBaseUrl() ?? "";
  const fetchCMap = cMapLoader(folder);
  await Promise.all([loadStandardFonts(STYLES, fetch), loadVectorCMaps(document, fetchCMap)]);
  return {
    standIn: ({ family, bold, italic }) => standardFontProgram(standardFaceKey(family, bold, italic)),
    cjk: await loadVectorCjkFaces(document, cjkFaceFetcher(cjkFaceFolder(folder) ?? ""), fetchCMap),
  };
}

/** `source` is null where it could not be opened, and undefined where all pages are to be pictures. */
export async function postScriptPages(
  document: PdfDocument,
  source: VectorSource | null | undefined,
  { level, dpi, range }: PostScriptChoice,
  { signal, onProgress }: ExportRun,
): Promise<PostScriptPage[]> {
  const chosen = parsePictureRange(range, document.pageCount);
  if (!chosen?.length) throw new Error("The page range is not valid for this drawing");
  const resolution = Math.min(clampDpi(dpi), POSTSCRIPT_LIMITS.maxDpi);
  const pages: PostScriptPage[] = [];
  let pixels = 0;
  for (const [place, number] of chosen.entries()) {
    onProgress(place, chosen.length);
    await yieldToLoop();
    signal.throwIfAborted();
    const drawn = source === undefined ? undefined : vectorPage(source, number - 1, level);
    if (typeof drawn === "object") {
      pages.push(drawn);
      continue;
    }
    const { width, height } = await pageSizeOf(document, number - 1);
    const size = pixelSize(width, height, resolution);
    pixels += size.width * size.height;
    if (pixels > POSTSCRIPT_LIMITS.totalPixels) {
      throw new Error("Too many pixels for one PostScript file: choose fewer pages or a lower resolution");
    }
    const canvas = await drawPageAsPicture(document, number - 1, { scale: size.scale, markups: true, signal });
    pages.push({ width, height, ...pixelsOf(canvas), ...(drawn && { pictureWhy: drawn }) });
  }
  onProgress(chosen.length, chosen.length);
  return pages;
}

/** The page, or why it has to be a picture. */
function vectorPage(source: VectorSource | null, index: PageIndex, level: 2 | 3): PostScriptPage | string {
  if (!source) return "the file could not be flattened";
  const page = writeVectorPage(source.document, index, source.faces);
  if (!page.ok) return page.reason;
  const { width, height, program } = page;
  if (level === 2 && needsNewerLevel(program)) return "an image of a kind that level 2 does not have";
  return { width, height, px: 0, py: 0, rgb: new Uint8Array(), vector: program };
}

const BAND = 256;

/** Takes the canvas apart: its memory is needed for the next page. */
function pixelsOf(canvas: HTMLCanvasElement): Pick<PostScriptPage, "px" | "py" | "rgb"> {
  const { width, height } = canvas;
  const rgb = new Uint8Array(width * height * 3);
  const rows = canvasRows(canvas);
  for (let top = 0; top < height; top += BAND) {
    rgb.set(withoutAlpha(rows(top, Math.min(BAND, height - top))), top * width * 3);
  }
  canvas.width = 0;
  canvas.height = 0;
  return { px: width, py: height, rgb };
}
