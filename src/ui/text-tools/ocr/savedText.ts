/** Checks the spelling of the text that a drawing carries, and corrects it where OCR here has written it. */
import { changeOcrText, DRAWING_CHANGED, isReadDrawingInFront, readChosenPages } from "@app/commands/ocr/ocrRun";
import { NOTHING_LISTED, ocrStore } from "@app/commands/ocr/ocrStore";
import type { OcrReviewItem } from "@app/commands/ocr/reviewList";
import { countText } from "@app/model/wording";
import { checkSpelling } from "@app/spell/checker/checker";
import { distinctSpellWords, findSpellWords, isSpellCheckable } from "@app/spell/checker/spellWords";
import { showToast } from "@app/state/app-store/toasts";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { CorrectedPage, LayerCorrection } from "@quorvel/text/ocr/textLayer";

/**
 * Listing stops at this many words. The review list and its spelling check cut off at the same
 * number, so no word is judged without being shown.
 */
export const OCR_REVIEW_LIMIT = 3000;
/**
 * Chosen pages after these are not read, and the toast names the number that was.
 */
const MOST_PAGES = 200;

interface SavedText {
  readonly page: PageIndex;
  readonly text: string;
}

/**
 * Ends in one of three ways: a list of unknown words in the store, a toast that all words are
 * known, or a toast that there was no text. The signal is looked at after each wait, so a
 * cancelled check leaves neither list nor toast.
 */
export function checkSavedTextSpelling(): Promise<void> {
  return readChosenPages("The check failed", async ({ signal, bytes, pages }) => {
    const read = pages.slice(0, MOST_PAGES);
    const texts = await savedTexts(bytes, read, signal);
    if (signal.aborted) return;
    const words = distinctSpellWords(texts.map(({ text }) => text));
    const unknown = await checkSpelling(words);
    if (signal.aborted) return;
    const listed = unknownWords(texts, unknown);
    if (listed.length > 0) {
      // Ids start at 0 in every list, so edits kept from an earlier one would land on other words.
      // The saved flag makes saving go through saveSavedTextCorrections.
      ocrStore.set({ listed, edits: new Map(), saved: true });
      return;
    }
    const where = countText(read.length, "page");
    showToast(
      words.length > 0
        ? `No words the dictionary does not know in the saved text of ${where}.`
        : "There is no saved text to check on these pages.",
    );
  });
}

/**
 * Once cancelled it returns what it has so far, which the caller throws away. The document is
 * closed on failure too.
 */
async function savedTexts(bytes: Uint8Array, pages: readonly PageNumber[], signal: AbortSignal): Promise<SavedText[]> {
  const { openPlainDocument } = await import("@quorvel/viewer/document/opening/plainDocument");
  const { document, close } = await openPlainDocument(bytes);
  const texts: SavedText[] = [];
  try {
    for (const number of pages) {
      if (signal.aborted) break;
      const page = await document.getPage(number);
      const { items } = await page.getTextContent();
      for (const item of items) {
        // Page numbers count from 1 and indexes from 0: page 3 is kept as 2. Items without a
        // string or with blanks alone are passed over.
        if ("str" in item && item.str.trim() !== "") texts.push({ page: number - 1, text: item.str });
      }
      page.cleanup();
    }
  } finally {
    await close();
  }
  return texts;
}

/** In reading order. */
export function unknownWords(texts: readonly SavedText[], unknown: ReadonlySet<string>): OcrReviewItem[] {
  const items: OcrReviewItem[] = [];
  // How often each piece has come up on its page so far. In "teh, and teh," the piece "teh," gets
  // place 0 and then 1, which tells the two apart when one is corrected.
  const places = new Map<string, number>();
  for (const { page, text } of texts) {
    const words = findSpellWords(text).filter(({ word }) => isSpellCheckable(word) && unknown.has(word));
    for (const { 0: piece, index } of text.matchAll(/\S+/g)) {
      const key = `${page} ${piece}`;
      const place = places.get(key) ?? 0;
      // Counted even if the piece holds no unknown word, and across all text items of the page.
      places.set(key, place + 1);
      for (const { word, start } of words) {
        // A word belongs to the piece in which it starts. In "(wrod-teh)" the two words start at 1
        // and 6.
        if (start < index || start >= index + piece.length) continue;
        const at = start - index;
        items.push({
          id: items.length,
          page,
          text: word,
          confidence: 100,
          word: null,
          piece: { text: piece, at, place },
        });
        if (items.length >= OCR_REVIEW_LIMIT) return items;
      }
    }
  }
  return items;
}

/** What the edits make of the saved text, page by page. */
export function savedTextCorrections(
  items: readonly OcrReviewItem[],
  edits: ReadonlyMap<number, string>,
): Map<PageIndex, LayerCorrection[]> {
  // One correction for each piece, however many of its words were edited.
  const pages = new Map<PageIndex, Map<string, LayerCorrection>>();
  // From the last word of a piece to its first, so that the places of the others stay right.
  for (const { id, page, text, piece } of items.toSorted((a, b) => b.id - a.id)) {
    const typed = (edits.get(id) ?? text).replace(/\s+/g, " ").trim();
    // An emptied word is left as it was, not deleted.
    if (!piece || typed === "" || typed === text) continue;
    const onPage = pages.get(page) ?? new Map<string, LayerCorrection>();
    pages.set(page, onPage);
    const key = `${piece.place} ${piece.text}`;
    // A further edit in the same piece builds on the one before: "(wrod-teh)" becomes "(wrod-the)"
    // and then "(word-the)". The correction still names the original piece as its source.
    const before = onPage.get(key)?.to ?? piece.text;
    const to = before.slice(0, piece.at) + typed + before.slice(piece.at + text.length);
    onPage.set(key, { from: piece.text, to, place: piece.place });
  }
  return new Map([...pages].map(([page, onPage]) => [page, [...onPage.values()]]));
}

const NOT_OURS = "This text was not written by OCR here, so it was left as it is.";

export async function saveSavedTextCorrections(): Promise<void> {
  // The list belongs to the drawing that was read, so it is dropped when another state is in
  // front.
  if (!isReadDrawingInFront()) return ocrStore.set({ ...NOTHING_LISTED, error: DRAWING_CHANGED });
  const { listed, edits } = ocrStore.get();
  const corrections = savedTextCorrections(listed ?? [], edits);
  if (corrections.size === 0) return ocrStore.set({ error: "Change a word first, or use a suggestion." });
  const { correctOcrLayers, ocrLayerFont } = await import("@quorvel/text/ocr/textLayer");
  // Filled by the last function given to changeOcrText and used by the one before it and by the
  // toast, so the corrections have to be worked out before they are applied.
  let pages: CorrectedPage[] = [];
  const sum = (key: "changed" | "missed") => pages.reduce((total, page) => total + page[key], 0);
  const isDone = await changeOcrText(
    "Correct saved text",
    () => {
      for (const page of pages) page.apply();
    },
    (document) => {
      const font = ocrLayerFont(document);
      pages = [...corrections].map(([page, onPage]) => correctOcrLayers(document, page, onPage, font));
      return sum("changed") > 0 ? null : NOT_OURS;
    },
  );
  if (!isDone) return;
  const missed = sum("missed");
  const others =
    missed > 0 ? ` ${countText(missed, "other")} not written by OCR here ${missed === 1 ? "was" : "were"} left.` : "";
  showToast(`Corrected ${countText(sum("changed"), "word")} in the saved text.${others}`);
}
