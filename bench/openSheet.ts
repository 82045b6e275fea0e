/*
 * Reads one page of a PDF into the line segments and texts that the dynamic fill works with. Texts
 * and page geometry come through pdf.js. Lines are first read straight from the file's own
 * objects, and pdf.js's operator list is the second way when that gives null. Both ways fill a
 * GeometryCollector, which linesOf turns into segments. Callers count pages from 1, while the text
 * functions and the page list inside count from 0.
 */
import "./damaged/newerNode";
import type { WallSegment } from "@app/adapter/measuring/dynamic-fill/rings";
import { type SheetText, sheetTexts } from "@app/adapter/measuring/dynamic-fill/writtenAreas";
import { ContentPaths } from "@app/adapter/page-paths/contentPaths";
import { walkOperatorList } from "@app/adapter/page-paths/pagePaths";
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import type { ShownPage } from "@quorvel/core/geometry/readerSpace";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfRef, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { buildPageText } from "@quorvel/text/page-text/building/buildPageText";
import { GeometryCollector } from "@quorvel/tools/snapping/geometryCollector";
import { PageGeometryIndex } from "@quorvel/tools/snapping/pageGeometryIndex";
import { walkContent } from "@quorvel/viewer/document/page-render/contentWalk";
import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { TextFontMemory } from "@quorvel/viewer/document/text-runs/textFontMemory";
import { textRuns } from "@quorvel/viewer/document/textRuns";

export interface OpenSheet {
  readonly geometry: ShownPage;
  readonly lines: readonly WallSegment[];
  readonly texts: readonly SheetText[];
}

/** What the dynamic fill gets of a page in the application; pages count from 1. */
export async function openSheet(bytes: Uint8Array, page: number): Promise<OpenSheet> {
  const { getDocument } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  // pdf.js may take over the buffer it is given, and the same bytes are needed again for the
  // lines, so it gets a copy.
  const opening = getDocument({ data: bytes.slice(), verbosity: 0 });
  const drawing = await opening.promise;
  const shown = await drawing.getPage(page);
  const [x1, y1, x2, y2] = shown.view;
  const geometry = { cropBox: { x1, y1, x2, y2 }, rotation: shown.rotate as PageRotation, userUnit: shown.userUnit };
  const source = {
    glyphAdvances: false,
    textState: new TextFontMemory(),
    // Answers with the one loaded page whatever number is asked for, which holds because textRuns
    // below is asked for that page alone.
    readPage: async () => shown as unknown as RendererPage,
  };
  const texts = sheetTexts(buildPageText(page - 1, await textRuns(source, page - 1)));
  // Closed only after the texts are read, as they come from the page of this document. The
  // geometry is already copied into plain values.
  await opening.destroy();
  return { geometry, texts, lines: await sheetLines(bytes, page) };
}

/** The lines of a page, counted from 1, as the dynamic fill gets them in the application. */
export async function sheetLines(bytes: Uint8Array, page: number): Promise<WallSegment[]> {
  // Only null leads to the renderer. An empty list is an answer: a page without lines.
  return (await linesFromFile(bytes, page)) ?? (await linesFromRenderer(bytes, page));
}

/** Null where the file can't be read without the renderer, as in the application. */
async function linesFromFile(bytes: Uint8Array, page: number): Promise<WallSegment[] | null> {
  const objects = PdfObjects.open(bytes);
  // A page number past the end gives undefined, so the check has to come before ref is used as a
  // reference.
  const ref = pageRefs(objects)[page - 1];
  if (!objects.dict(ref)) return null;
  const collector = new GeometryCollector();
  const paths = new ContentPaths(collector);
  // When the walk gives up, what was collected so far is dropped with its collector. The
  // renderer's way starts with an empty one, so no line comes in twice.
  if (!(await walkContent(objects, { ref: ref! }, paths.context, null))) return null;
  paths.finish();
  return linesOf(collector);
}

async function linesFromRenderer(bytes: Uint8Array, page: number): Promise<WallSegment[]> {
  const { getDocument } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const opening = getDocument({ data: bytes.slice(), verbosity: 0 });
  const drawing = await opening.promise;
  const collector = new GeometryCollector();
  await walkOperatorList(await (await drawing.getPage(page)).getOperatorList(), collector);
  await opening.destroy();
  return linesOf(collector);
}

function linesOf(collector: GeometryCollector): WallSegment[] {
  const index = PageGeometryIndex.fromBuilder(collector);
  // Segment ids run from 0 without gaps, so the index in the array serves as the id.
  return Array.from({ length: index.stats.segments }, (_, id): WallSegment => {
    const { ax, ay, bx, by, ink, dashed } = index.segment(id);
    return [{ x: ax, y: ay }, { x: bx, y: by }, ink, dashed];
  });
}

function pageRefs(objects: PdfObjects): PdfRef[] {
  // A node with Kids is gone through in order, and one without counts as a page. If the root holds
  // a node with pages A and B and then page C, the list is A, B, C, so page 3 is found at index 2.
  // A missing root gives a list with one undefined entry, which is why the caller checks what it
  // takes out.
  const below = (value: PdfValue | undefined): PdfRef[] => {
    const kids = objects.array(objects.dict(value)?.entries.get("Kids"));
    return kids ? kids.flatMap(below) : [value as PdfRef];
  };
  return below(objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Pages"));
}
