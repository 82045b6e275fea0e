/*
 * Turns one page into a PostScript program, or gives the reason why that can't be done. The page
 * is checked first, then a PageProgram gets the frame, the clip and the parsed content in that
 * order, all between gsave and grestore. A VectorRefusal from any depth drops the half-written
 * program and becomes the result.
 */
import { nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, PageRotation, Rect, Size } from "@quorvel/core/geometry/geometry";
import { rotatedSize } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { pageResources, readPageBytes } from "@quorvel/editing/content/stream/pageContents";
import { ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import { arrayEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import { PDFDict, type PDFDocument, type PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import type { VectorFaces } from "../fonts/vectorFaces";
import { PageProgram, psMatrix, psNumber } from "../pageProgram";
import { VectorRefusal } from "../vectorLimits";
import { ContentWriter } from "./contentWriter";
import { VectorResources } from "./resources";

/** A page as a PostScript program, or why it has to be a picture. The size is that of the page as it is shown. */
export type VectorPage =
  ({ readonly ok: true; readonly program: string } & Size) | { readonly ok: false; readonly reason: string };

/** Annotations that draw nothing. */
const UNDRAWN = ["Link", "Popup"];

/** Markups and fields must be part of the page's content already. */
export function writeVectorPage(document: PDFDocument, index: PageIndex, faces: VectorFaces): VectorPage {
  try {
    return { ok: true, ...writtenPage(document, index, faces) };
  } catch (error) {
    // Only refusals mean that the page needs a picture. Other errors are passed on, so that they
    // don't pass for a property of the page.
    if (error instanceof VectorRefusal) return { ok: false, reason: error.message };
    throw error;
  }
}

function writtenPage(document: PDFDocument, index: PageIndex, faces: VectorFaces) {
  const page = document.getPages()[index]?.node;
  if (!page) throw new VectorRefusal("no such page");
  if (hasDrawnAnnotations(page)) throw new VectorRefusal("annotations not flattened");
  const { bytes, isWhole } = readPageBytes(page);
  if (!isWhole) throw new VectorRefusal("a content stream that cannot be read");

  const { cropBox, rotation } = pageInfoOf(document)[index];
  const unit = numberEntry(page, "UserUnit") ?? 1;
  const program = new PageProgram();
  program.write("gsave");
  // FIRST_STATE starts with gray black as the current colour, and GlyphDrawing writes a fill
  // colour only where it differs, so PostScript has to start from the same black.
  program.write("0 setgray");
  if (unit !== 1) program.write(`${psNumber(unit)} dup scale`);
  // Comes after the scaling, so points go through the frame first and are scaled last. The frame
  // can therefore stay in unscaled page units.
  program.write(`${psMatrix(frameOf(cropBox, rotation))} concat`);
  const writer = new ContentWriter(program);
  writer.clipTo(cropBox);
  const scope = new ResourceScope(document, pageResources(page));
  writer.write(parseContentStream(bytes), new VectorResources(scope, faces));
  program.write("grestore");
  // Sides follow the turned page and then the unit: a box of 200 by 100, turned by 90 with a unit
  // of 2, gives 200 by 400.
  const { width, height } = rotatedSize({ width: rectWidth(cropBox), height: rectHeight(cropBox) }, rotation);
  return { program: program.text, width: width * unit, height: height * unit };
}

function hasDrawnAnnotations(page: PDFPageLeaf): boolean {
  const annotations = arrayEntry(page, "Annots");
  return (annotations?.asArray() ?? []).some((_, place) => {
    // The array may hold references, which lookup resolves. An annotation without a subtype counts
    // as drawn, an entry that is no dictionary doesn't.
    const annotation = annotations!.lookup(place);
    return annotation instanceof PDFDict && !UNDRAWN.includes(nameEntry(annotation, "Subtype") ?? "");
  });
}

/** From the page's own space to the paper as it is shown. */
function frameOf({ x1, y1, x2, y2 }: Rect, rotation: PageRotation): Matrix {
  // Each turn also moves the crop box back to the origin. With a box from 0, 0 to 200, 100, the
  // corner 0, 0 lands on 0, 200, the upper left of a page now 100 wide and 200 high.
  if (rotation === 90) return [0, -1, 1, 0, -y1, x2];
  if (rotation === 180) return [-1, 0, 0, -1, x2, y2];
  if (rotation === 270) return [0, 1, -1, 0, y2, -x1];
  return [1, 0, 0, 1, -x1, -y1];
}
