/** Other texts of a sheet whose letters may be like those of an edited one. */

import type { Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { listTextBlocks } from "@quorvel/text/editing/text-blocks/listTextBlocks";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { planLetterBands } from "@quorvel/text/scan/letters/letterBands";
import { levelText } from "@quorvel/text/scan/word-edits/levelText";
import { isScanTextBlock, scanEditWords } from "@quorvel/text/scan/word-edits/scanWords";
import type { DrawArea, ScanArea } from "./scanArea";

/** A part of the sheet, and the texts in it. */
export interface LetterBandArea {
  readonly area: ScanArea;
  readonly blocks: readonly TextBlock[];
}

const SIMILAR_SIZE = 1.6;
const MOST_BLOCKS = 40;
const LEAST_SCALE = 0.5;

/** Texts with the same direction and letters of about the same size, the nearest first, as they are when level. */
export function nearbyLetterBlocks(document: PDFDocument, block: TextBlock): TextBlock[] {
  const size = Math.max(0.1, block.style.size);
  const centre = rectCentre(block.bounds);
  const distance = ({ bounds }: TextBlock) => pointDistance(rectCentre(bounds), centre);
  return listTextBlocks(document, block.page)
    .filter((object): object is TextBlock => object.kind === "text" && object.id !== block.id)
    .filter((other) => {
      const ratio = other.style.size / size;
      const hasWords = other.runs.some(({ text }) => /^[A-Za-z]{3,64}$/.test(scanEditWords(text)[0] ?? ""));
      const isLike = ratio <= SIMILAR_SIZE && ratio >= 1 / SIMILAR_SIZE;
      return other.angle === block.angle && isLike && hasWords && isScanTextBlock(other);
    })
    .sort((a, b) => distance(a) - distance(b))
    .slice(0, MOST_BLOCKS)
    .map(levelText);
}

/** Pictures of the texts. An edit does without those that can't be had. */
export async function drawLetterBands(
  draw: DrawArea,
  blocks: readonly TextBlock[],
  page: Rect,
  scale: number,
): Promise<LetterBandArea[]> {
  const bounds = blocks.map((block) => block.bounds);
  const plan = scale > LEAST_SCALE ? planLetterBands(bounds, page, scale) : null;
  const bands: LetterBandArea[] = [];
  if (!plan) return bands;
  try {
    for (const { rect, blocks: numbers } of plan.bands) {
      const area = await draw(rect, scale);
      bands.push({ area, blocks: numbers.map((number) => blocks[number]!) });
    }
  } catch {
    return bands;
  }
  return bands;
}
