import { foldPosition } from "@app/model/sheets/title-blocks/regions";
import {
  type SheetOfPage,
  sheetFromPageLabel,
  TITLE_BLOCK_LIMITS,
} from "@app/model/sheets/title-blocks/sheetReferences";
import { findTitleBlock, type SheetRead } from "@app/model/sheets/title-blocks/titleBlock";
import type { PageLine } from "@app/model/sheets/title-blocks/titleFields";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { inPieces } from "@quorvel/core/atOnce";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { quadCentre } from "@quorvel/core/geometry/quad";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pageTextSteps } from "@quorvel/text/page-text/building/buildPageText";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { isReferenceWord, type ReferenceWord } from "./referencesInText";

const MAX_WORD = 40;
/** The page answers while the text of a busy sheet is put together. */
const BUILDING_MS = 10;
/** Words that are kept for their titles, in one run. */
const MAX_TITLE_WORDS = 400_000;

/** What a run has read of a sheet. */
export interface SheetText extends SheetOfPage {
  readonly label: string | null;
  readonly words: readonly ReferenceWord[];
  readonly sheet: ReaderSpace;
}

/** Reads sheets for their numbers, their titles and the sheets that they name. */
export class SheetReader {
  #titleWords = 0;

  constructor(private readonly withTitles: boolean) {}

  /** Null for a page that can't be read. */
  async read(handles: EngineHandles, page: PageIndex, label: string | null): Promise<SheetText | null> {
    const text = handles.text && (await sheetText(handles.backend, page));
    if (!text) return null;
    const named = label === null ? null : sheetFromPageLabel(label);
    const { number, title } = named ?? findTitleBlock(linesOf(text, handles, page));
    const sheet = readerSpace(handles.backend.geometry(page));
    return { number, title, label, words: this.#wordsOf(text), sheet };
  }

  #wordsOf({ text, words }: PageText): ReferenceWord[] {
    const kept: ReferenceWord[] = [];
    for (const { start, end, quad, line } of words) {
      if (kept.length === TITLE_BLOCK_LIMITS.wordsOfPage) break;
      const word = text.slice(start, end);
      if (word.length > MAX_WORD) continue;
      const mayBeTitle = this.withTitles && this.#titleWords < MAX_TITLE_WORDS;
      if (!mayBeTitle && !isReferenceWord(word)) continue;
      if (mayBeTitle) this.#titleWords++;
      kept.push({ text: word, rect: rectFromPoints(quad), line });
    }
    return kept;
  }
}

/** Null where a page's text can't be read. */
export async function readPlacedBlock(handles: EngineHandles | null, page: PageIndex): Promise<SheetRead | null> {
  const text = handles?.text && (await sheetText(handles.backend, page));
  return text ? findTitleBlock(linesOf(text, handles, page)) : null;
}

/** The text that a sheet had before it was stamped; null where it can't be read. */
export async function sheetText(backend: EngineHandles["backend"], page: PageIndex): Promise<PageText | null> {
  const runs = await backend.textRuns(page, { withoutStamps: true }).catch(() => null);
  return runs && inPieces(pageTextSteps(page, runs), pauseEvery(BUILDING_MS));
}

/** The lines of a page's text with their places, for finding its title block. */
export function linesOf(
  { text, lines }: PageText,
  { backend }: Pick<EngineHandles, "backend">,
  page: PageIndex,
): PageLine[] {
  const { cropBox, rotation } = backend.geometry(page);
  const [width, height] = [rectWidth(cropBox) || 1, rectHeight(cropBox) || 1];
  const isSideways = normaliseDegrees(rotation) % 180 === 90;
  return lines.slice(0, TITLE_BLOCK_LIMITS.linesOfPage).map(({ start, end, quad }) => {
    const { x, y } = quadCentre(quad);
    const place = { x: (x - cropBox.x1) / width, y: (y - cropBox.y1) / height };
    const box = rectFromPoints(quad);
    const size = [rectWidth(box) / width, rectHeight(box) / height];
    if (isSideways) size.reverse();
    return { text: text.slice(start, end), ...foldPosition(place, rotation), width: size[0], height: size[1] };
  });
}
