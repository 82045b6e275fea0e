import { foldPosition } from "@app/model/sheets/title-blocks/regions";
import { TITLE_BLOCK_LIMITS } from "@app/model/sheets/title-blocks/sheetReferences";
import { findTitleBlock, type SheetRead } from "@app/model/sheets/title-blocks/titleBlock";
import type { PageLine } from "@app/model/sheets/title-blocks/titleFields";
import { inPieces } from "@quorvel/core/atOnce";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { nearestQuarter } from "@quorvel/core/geometry/page";
import { quadCentre, rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pageTextSteps } from "@quorvel/text/page-text/building/buildPageText";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { RendererPage } from "@quorvel/viewer/document/renderer/rendererLibrary";
import type { TextRunOptions } from "@quorvel/viewer/document/textRun";

/** The page answers while the text of a busy sheet is put together. */
const BUILDING_MS = 10;

/** A busy sheet takes a moment to read, and saving its markups asks each time. Another turn or crop makes another geometry. */
const readBlocks = new WeakMap<RendererPage, { readonly geometry: PageGeometry; readonly block: SheetRead }>();

/** What a sheet's title block says; null where its text can't be read. */
export async function readSheetTitleBlock(document: PdfDocument, page: PageIndex): Promise<SheetRead | null> {
  const rendererPage = await document.readPage(page).catch(() => null);
  const geometry = document.geometry(page);
  const before = rendererPage && readBlocks.get(rendererPage);
  if (before?.geometry === geometry) return before.block;
  const text = await sheetText(document, page, { withoutAdvances: true });
  const block = text && titleBlockInText(text, geometry);
  if (rendererPage && block) readBlocks.set(rendererPage, { geometry, block });
  return block;
}

/** The text that a sheet had before it was stamped; null where it can't be read. */
export async function sheetText(
  document: PdfDocument,
  page: PageIndex,
  read: Pick<TextRunOptions, "withoutAdvances"> = {},
): Promise<PageText | null> {
  const runs = await document.textRuns(page, { ...read, withoutStamps: true }).catch(() => null);
  return runs && inPieces(pageTextSteps(page, runs), pauseEvery(BUILDING_MS));
}

/** How much of a sheet's text reads the same way at least, for the sheet to be read that way. */
const MOST_TEXT = 0.8;

/** The turn by which a sheet is upright, also when it is shown on its side; null where its text reads several ways. */
export function readingTurn(lines: PageText["lines"]): number | null {
  const letters = lettersByTurn(lines);
  const most = Math.max(...letters);
  return most > MOST_TEXT * letters.reduce((sum, count) => sum + count) ? 90 * letters.indexOf(most) : null;
}

/** How many letters of a page run in each of the four ways, counter-clockwise from those that run along it. */
export function lettersByTurn(lines: PageText["lines"]): readonly number[] {
  const letters = [0, 0, 0, 0];
  for (const { start, end, angle } of lines) letters[nearestQuarter(angle) / 90]! += end - start;
  return letters;
}

export function titleBlockInText({ text, lines }: PageText, { cropBox, ...shown }: PageGeometry): SheetRead {
  const rotation = readingTurn(lines) ?? shown.rotation;
  const [width, height] = [rectWidth(cropBox) || 1, rectHeight(cropBox) || 1];
  const isSideways = normaliseDegrees(rotation) % 180 === 90;
  const placed = lines.slice(0, TITLE_BLOCK_LIMITS.linesOfPage).map(({ start, end, quad }): PageLine => {
    const { x, y } = quadCentre(quad);
    const place = { x: (x - cropBox.x1) / width, y: (y - cropBox.y1) / height };
    const box = rectFromQuad(quad);
    const size = [rectWidth(box) / width, rectHeight(box) / height];
    if (isSideways) size.reverse();
    return { text: text.slice(start, end), ...foldPosition(place, rotation), width: size[0], height: size[1] };
  });
  return findTitleBlock(placed);
}
