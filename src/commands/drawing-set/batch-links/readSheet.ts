/*
 * Reads a page of a drawing into its sheet number, its title and the words that may name other
 * sheets. A page label that names a sheet is taken first; otherwise the title block is looked for
 * in the page's text. The reader counts the words kept for titles across all pages it reads, so
 * one instance belongs to one run.
 */
import { sheetText, titleBlockInText } from "@app/adapter/documents/readers/sheetTitleBlock";
import {
  type SheetOfPage,
  sheetFromPageLabel,
  TITLE_BLOCK_LIMITS,
} from "@app/model/sheets/title-blocks/sheetReferences";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { type ReaderSpace, readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { isReferenceWord, type ReferenceWord } from "./referencesInText";

const MAX_WORD = 40;
/** Words that are kept for their titles, in one run. */
const MAX_TITLE_WORDS = 400_000;

/** What a run has read of a sheet. */
export interface SheetText extends SheetOfPage {
  /**
   * The page's label as it was given, even when it names no sheet.
   */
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
    const geometry = handles.backend.geometry(page);
    const { number, title } = named ?? titleBlockInText(text, geometry);
    const sheet = readerSpace(geometry);
    return { number, title, label, words: this.#wordsOf(text), sheet };
  }

  #wordsOf({ text, words }: PageText): ReferenceWord[] {
    const kept: ReferenceWord[] = [];
    for (const { start, end, quad, line } of words) {
      // Counts the words kept, not those passed over.
      if (kept.length === TITLE_BLOCK_LIMITS.wordsOfPage) break;
      const word = text.slice(start, end);
      if (word.length > MAX_WORD) continue;
      // Once the run has kept 400,000 words this way, only those that look like references are
      // kept, so later titles may be missed while sheet numbers still get through.
      const mayBeTitle = this.withTitles && this.#titleWords < MAX_TITLE_WORDS;
      if (!mayBeTitle && !isReferenceWord(word)) continue;
      if (mayBeTitle) this.#titleWords++;
      kept.push({ text: word, rect: rectFromPoints(quad), line });
    }
    return kept;
  }
}
