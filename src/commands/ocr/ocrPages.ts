/** Which pages text recognition reads, and which need it. */

import { countText } from "@app/model/wording";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { parsePageChoice } from "@app/widgets/view-aids/pageChoices";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type OcrPages, ocrStore } from "./ocrStore";

interface PagesInput {
  /** The current page, or that of the area. */
  readonly page: PageNumber;
  readonly pageCount: number;
  readonly typed: string;
}

/** The pages of a choice, or the sentence that says what is wrong. */
export function ocrPageList(
  choice: OcrPages,
  { page, pageCount, typed }: PagesInput,
): ReturnType<typeof parsePageChoice> {
  if (choice === "all") return parsePageChoice("pages", { currentPage: page, pageCount, typed: "1-" });
  return parsePageChoice(choice === "pages" ? "pages" : "current", { currentPage: page, pageCount, typed });
}

/** Of a longer drawing only the first pages are looked at. */
const MOST_SEARCHED_PAGES = 200;

let search: Promise<void> | null = null;

/**
 * The pages of the drawing in front that have no text. Null while nobody has looked since it was opened or changed, and for
 * a drawing that is too big to be looked through.
 */
export function knownPagesWithoutText(): readonly PageNumber[] | null {
  const { noText, scannedFor } = ocrStore.get();
  return scannedFor && engineInFront().documentBytes() === scannedFor ? noText : null;
}

export function noTextSentence(pageCount: number): string {
  return `${countText(pageCount, "page")} ${pageCount === 1 ? "has" : "have"} no text.`;
}

/** Brings the store's list of pages without text up to date for the drawing in front. Never fails. */
export function findPagesWithoutText(): Promise<void> {
  search ??= searchPages()
    .catch((error) => console.warn("Pages without text could not be looked for:", error))
    .finally(() => {
      search = null;
    });
  return search;
}

async function searchPages(): Promise<void> {
  for (;;) {
    await engineInFront()
      .settleBackgroundWork()
      .catch(() => {}); // it has told the person itself
    const bytes = engineInFront().documentBytes();
    if (!bytes || ocrStore.get().scannedFor === bytes) return;
    const noText = await pagesWithoutText(bytes).catch(() => []);
    ocrStore.set({ noText, scannedFor: bytes });
  }
}

async function pagesWithoutText(bytes: Uint8Array): Promise<PageNumber[]> {
  const [{ openPlainDocument }, { pageHasText }] = await Promise.all([
    import("@quorvel/viewer/document/opening/plainDocument"),
    import("@quorvel/text/ocr/engine/pageHasText"),
  ]);
  const { document, close } = await openPlainDocument(bytes);
  const found: PageNumber[] = [];
  try {
    for (let number = 1; number <= Math.min(document.numPages, MOST_SEARCHED_PAGES); number++) {
      const page = await document.getPage(number);
      if (!(await pageHasText(page))) found.push(number);
      page.cleanup();
    }
  } finally {
    await close();
  }
  return found;
}

/** Null when there is nothing to say. */
export function noTextHint(noText: readonly PageNumber[], pageCount: number): string | null {
  const [first] = noText;
  if (first === undefined) return null;
  const searched = Math.min(pageCount, MOST_SEARCHED_PAGES);
  const pages = () => {
    if (noText.length > 1) return `on ${noText.length} of ${searched}${searched < pageCount ? " scanned" : ""} pages`;
    return pageCount === 1 ? "on this page" : `on page ${first}`;
  };
  return `No text ${pages()}: OCR can add it`;
}
