import { readingTurn, sheetText, titleBlockInText } from "@app/adapter/documents/readers/sheetTitleBlock";
import { sheetsFromPageLabels } from "@app/model/drawing-set/set-file/sheetGuesses";
import type { Sheet } from "@app/model/drawing-set/sheet-index/disciplines";
import { readTitleBlock } from "@app/model/drawing-set/sheet-index/readTitleBlock";
import { isSheetNumber, titleBlockCorner, withoutPunctuation } from "@app/model/sheets/sheetNumbers";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { wordsInRect } from "@quorvel/text/page-text/text-selection/wordsInRect";

const MOST_READ_PAGES = 5000;

/** A2.R1, A-101-P02: people label a page with its revision, too. Elsewhere such a word is hardly a sheet number. */
const NUMBER_AND_REVISION = /^[A-Z]{1,3}-?\d{1,4}(?:[.-]\d{1,3})?[A-Z]?[.-][A-Z]{1,2}\d{0,3}$/;

/** The first word of a page label, if that is a sheet number; else nothing. */
function sheetNumberOfLabel(label: string): string {
  const word = firstWord(label);
  return isSheetNumber(word) || NUMBER_AND_REVISION.test(word) ? word : "";
}

function firstWord(text: string): string {
  return withoutPunctuation(text.trim().toUpperCase().split(/\s+/)[0] ?? "");
}

export interface ReadingWatch {
  readonly onProgress: (done: number, total: number) => void;
  readonly isWanted: () => boolean;
}

type SheetSession = Pick<MarkupAdapter, "pageBoxes" | "textInRect"> & Partial<Pick<MarkupAdapter, "engineHandles">>;

/** Finds out what the sheets of a drawing are called. Null when nobody wants to know any more. */
export async function readSheets(
  bytes: Uint8Array,
  session: SheetSession,
  { onProgress, isWanted }: ReadingWatch,
): Promise<Sheet[] | null> {
  const { readDocumentFacts } = await import("@quorvel/editing/pages/files/document-facts/documentFacts");
  const { pages, labels, outline } = await readDocumentFacts(bytes);
  const total = Math.min(pages.length, MOST_READ_PAGES);
  const guesses = new Map(sheetsFromPageLabels(total, labels, outline).map((sheet) => [sheet.page, sheet]));
  const sheets: Sheet[] = [];
  for (let page = 1; page <= total; page++) {
    if (!isWanted()) return null;
    onProgress(page - 1, total);
    const { number = "", name = "" } = guesses.get(page) ?? {};
    const guess = guessedSheet(number, name);
    const isKnown = guess.number !== "" && guess.title !== "";
    const document = session.engineHandles?.()?.backend;
    const text = document ? await sheetText(document, page - 1, { withoutAdvances: true }) : null;
    const placed = document && text && !isKnown ? titleBlockInText(text, document.geometry(page - 1)) : null;
    const written = readTitleBlock(await cornerText(session, page, text), guess.number || (placed?.number ?? ""));
    // Where the lines stand says more than their words alone.
    const block = placed ?? written;
    const isOfBlock = !guess.number || guess.number === block?.number;
    const blockTitle = isOfBlock ? (block?.title ?? "") : "";
    sheets.push({
      page,
      number: guess.number || (block?.number ?? ""),
      // A bookmark without a number may be a chapter, or the name of a file that was joined.
      title: guess.number ? guess.title || blockTitle : blockTitle || guess.title,
      revision: written?.revision ?? "",
    });
  }
  if (!isWanted()) return null;
  onProgress(total, total);
  // All pages go into one of the files, also those that would take too long to read.
  for (let page = total + 1; page <= pages.length; page++) sheets.push({ page, number: "", title: "", revision: "" });
  return sheets;
}

function guessedSheet(label: string, name: string): Pick<Sheet, "number" | "title"> {
  const number = sheetNumberOfLabel(label);
  if (number) return { number, title: name };
  // The number may stand before the name: "A-101 - Ground floor".
  const [, first = "", rest = ""] = /^(\S+?)(?:\s+-\s+|:\s*|\s+)(\S.*)$/.exec(name) ?? [];
  const named = firstWord(first);
  return isSheetNumber(named) ? { number: named, title: rest } : { number: "", title: name };
}

async function cornerText(session: SheetSession, page: PageNumber, text: PageText | null): Promise<string> {
  const boxes = session.pageBoxes(page);
  const corner = boxes && titleBlockCorner(boxes.crop, readingTurn(text?.lines ?? []) ?? boxes.rotation);
  if (!corner) return "";
  return text ? wordsInRect(text, corner) : session.textInRect(page, corner).catch(() => "");
}
