/*
 * Swaps words of a scanned text for newly set ones: a plan is made in level coordinates, the old
 * text objects are deleted, and paper and letters are drawn over the picture. `planScanWords`
 * gathers what else is on the page and adds the check against the crop box; `replaceScanWords`
 * makes the same plan again and carries it out. The new content is built as one string in level
 * coordinates and turned to the block's angle only at the end. Its order matters, since later
 * content covers earlier: flat paper, then the refilled cut of the scan, then the letters.
 */
import { BLACK, WHITE } from "@quorvel/core/geometry/colour";
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectContainsRect, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { colourOperator, standardFaceResource } from "@quorvel/editing/content/fonts/standardFaces";
import { deletePageObjects } from "@quorvel/editing/content/objects/object-edits/changeObjects";
import { listPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import { appendPageDrawing } from "@quorvel/editing/content/pictures/pagePictures";
import { stringOperand } from "@quorvel/editing/content/stream/operations/contentOp";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { formatPdfNumber, formatPdfString } from "@quorvel/editing/content/stream/operations/serializeContent";
import { editablePageResources, pageByIndex } from "@quorvel/editing/content/stream/pageContents";
import { contentBytes } from "@quorvel/editing/pages/content/streams/streamTokens";
import { pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { TextBlock } from "../../editing/text-blocks/textBlock";
import { refillPatches } from "../paper/paperRefill";
import { cutPicture } from "../paper/patches";
import { clipBox, type ScanPicture } from "../scanPixels";
import { isScanPicture, pixelsOf } from "./inkReach";
import { levelRect, levelText, turnedContent } from "./levelText";
import { addPagePicture, PAPER_PICTURE } from "./scanPictures";
import {
  lettersOf,
  planTypedEdit,
  type ScanEditOptions,
  type ScanEditResult,
  type ScanEditStyle,
  type TypedEditPlan,
} from "./typedEditPlan";

/**
 * A wider outline is drawn at this width.
 */
const WIDEST_OUTLINE = 5;

/** What `replaceScanWords` would do; nothing changes. Its places are those of the level text, as those in the options are. */
export function planScanWords(
  document: PDFDocument,
  block: TextBlock,
  text: string,
  options: ScanEditOptions = {},
  style: ScanEditStyle = {},
): TypedEditPlan {
  // The block's own runs are no obstacles to its new words; only other texts on the page are.
  const own = new Set(block.runs.map(({ id }) => id));
  const others = listPageObjects(document, block.page)
    .filter(({ kind, id }) => kind === "text" && !own.has(id))
    .map(({ bounds }) => levelRect(bounds, block.angle));
  // `others` and `paper` come after the spread, so they win over what the options hold under these
  // names.
  const facts = { ...options, others, paper: plainColour(options.paper ?? WHITE) };
  const { mediaBox, cropBox } = pageInfoOf(document)[block.page]!;
  // For a turned block, the levelled media box is the box round the turned sheet and so larger
  // than it: a square of 100 at 45 degrees becomes about 141 wide. The check against the crop box
  // below is therefore made on the page, with the lines turned back.
  const plan = planTypedEdit(levelText(block), levelRect(mediaBox, block.angle), text, facts, style);
  // Words on a part that was cropped away would be gone for whoever reads the sheet.
  const isOffPage = plan.result.lines.some(
    (line) => !rectContainsRect(cropBox, levelRect(lettersOf(line), -block.angle)),
  );
  return { ...plan, isBlocked: plan.isBlocked || isOffPage };
}

/**
 * Keeps colours fit for writing into content: a channel of 300 becomes 255, NaN becomes 0, and the
 * alpha is set to 1.
 */
function plainColour({ r, g, b }: Colour): Colour {
  const [red, green, blue] = [r, g, b].map((channel) => (Number.isFinite(channel) ? clamp(channel, 0, 255) : 0));
  return { r: red!, g: green!, b: blue!, a: 1 };
}

/** Sets words of a scanned text anew in a standard font, on paper like that of the scan. */
export function replaceScanWords(
  document: PDFDocument,
  block: TextBlock,
  text: string,
  options: ScanEditOptions = {},
  style: ScanEditStyle = {},
): ScanEditResult {
  const plan = planScanWords(document, block, text, options, style);
  const { result, erased, lines, patches } = plan;
  // A plan that neither erases nor draws ends here, before the checks, so it can't throw for
  // missing letters or lack of room.
  if (erased.length === 0 && lines.length === 0) return result;
  // This check and the next stand before the first change, so that a refusal leaves the document
  // as it was.
  if (plan.missing.length > 0) {
    throw new Error(`The font has no letters for "${plan.missing.join("")}", so the text was left as it was.`);
  }
  if (plan.isBlocked) throw new Error("There is not enough room for this text on the scan.");
  if (erased.length > 0) deletePageObjects(document, block.page, erased); // refuses before anything changes
  const page = pageByIndex(document, block.page);
  const resources = editablePageResources(page);
  const paper = plainColour(options.paper ?? WHITE);
  const ink = plainColour(style.colour ?? options.ink ?? BLACK);
  const paths = patches.map(pathOf).join("");
  // The flat colour goes under the patches first and stays visible wherever no cut of the scan is
  // laid over it.
  let content = `q ${colourOperator(paper)}\n${patches.map((patch) => `${pathOf(patch)}f\n`).join("")}Q\n`;
  const { scan } = options;
  // The cut is one rectangle round all patches. Clipping to their paths keeps it from covering
  // what lies between them.
  if (isScanPicture(scan)) {
    const cut = refilledCut(scan, patches, paper);
    if (cut) content += `q\n${paths}W n\n${addPagePicture(document, resources, PAPER_PICTURE, cut)}Q\n`;
  }
  const { outline } = options;
  // The outline counts only while no face was chosen in the style; NaN, infinity, zero and
  // negative widths give filled letters.
  const isHollow = outline !== undefined && outline > 0 && Number.isFinite(outline) && style.face === undefined;
  // Mode 1 strokes the letters, so the ink has to be set as the stroking colour; mode 0 fills them
  // and needs the other one. `1 J 1 j` rounds ends and corners.
  const look = isHollow
    ? `1 Tr ${formatPdfNumber(Math.min(outline, WIDEST_OUTLINE))} w 1 J 1 j ${colourOperator(ink, true)}`
    : `0 Tr ${colourOperator(ink)}`;
  const font = standardFaceResource(document, resources, result.face);
  // `Tm` sets the position outright, so no line depends on the one before. `Tz` stays in force
  // until it is set again, so each line writes its own.
  const shown = lines.map(({ bytes, at, size, tz }) => {
    const matrix = [1, 0, 0, 1, at.x, at.y].map(formatPdfNumber).join(" ");
    const words = formatPdfString(stringOperand(bytes, true));
    return `${formatPdfNumber(tz)} Tz /${font} ${formatPdfNumber(size)} Tf ${matrix} Tm ${words} Tj\n`;
  });
  // When words only go, there are no lines, and no text object is written.
  if (shown.length > 0) content += `q BT ${look}\n${shown.join("")}ET Q\n`;
  appendPageDrawing(document, page, parseContentStream(contentBytes(turnedContent(content, block.angle))));
  return result;
}

/**
 * Builds a closed path without painting it: the caller adds `f` to fill or `W n` to clip. Corners
 * at (0, 0), (4, 0) and (4, 2) give `0 0 m 4 0 l 4 2 l h`.
 */
function pathOf(corners: readonly Point[]): string {
  const steps = corners.map(
    ({ x, y }, index) => `${formatPdfNumber(x)} ${formatPdfNumber(y)} ${index === 0 ? "m" : "l"}`,
  );
  return `${steps.join(" ")} h\n`;
}

/** The part of the scan under the patches, as it is without the old ink. */
function refilledCut(scan: ScanPicture, patches: readonly (readonly Point[])[], paper: Colour) {
  const { rgb, filled } = refillPatches(scan, patches, paper);
  // With nothing refilled, the caller leaves the flat paper colour as it is.
  if (filled === 0) return null;
  const { rect, width, height } = scan;
  const [across, down] = [width / rectWidth(rect), height / rectHeight(rect)];
  const box = clipBox(pixelsOf(scan, rectFromPoints(patches.flat())), scan);
  // Taken from the clipped box and not from the patches, so that the cut lies on the pixels it
  // came from. At 2 pixels a unit and a top edge of 800, a lower pixel edge of 100 lies at 750.
  const place = {
    x1: rect.x1 + box.x1 / across,
    y1: rect.y2 - box.y2 / down,
    x2: rect.x1 + box.x2 / across,
    y2: rect.y2 - box.y1 / down,
  };
  return { ...cutPicture({ width, height, rgb }, box), rect: place };
}
