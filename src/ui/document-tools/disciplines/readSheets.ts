import { sheetsFromPageLabels } from "@app/model/drawing-set/set-file/sheetGuesses";
import type { Sheet } from "@app/model/drawing-set/sheet-index/disciplines";
import { readTitleBlock } from "@app/model/drawing-set/sheet-index/readTitleBlock";
import { isSheetNumber, titleBlockCorner, withoutPunctuation } from "@app/model/sheets/sheetNumbers";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import type { PageNumber } from "@quorvel/core/pageCounting";

const MOST_PAGES = 5000;

/** The first word of a page label, if that is a sheet number; else nothing. */
function sheetNumberOfLabel(label: string): string {
  const word = withoutPunctuation(label.trim().toUpperCase().split(/\s+/)[0] ?? "");
  return isSheetNumber(word) ? word : "";
}

export interface ReadingWatch {
  readonly onProgress: (done: number, total: number) => void;
  readonly isWanted: () => boolean;
}

/** Finds out what the sheets of a drawing are called. Null when nobody wants to know any more. */
export async function readSheets(
  bytes: Uint8Array,
  session: Pick<MarkupAdapter, "pageBoxes" | "textInRect">,
  { onProgress, isWanted }: ReadingWatch,
): Promise<Sheet[] | null> {
  const { readDocumentFacts } = await import("@quorvel/editing/pages/files/document-facts/documentFacts");
  const { pages, labels, outline } = await readDocumentFacts(bytes);
  const total = Math.min(pages.length, MOST_PAGES);
  const guesses = new Map(sheetsFromPageLabels(total, labels, outline).map((sheet) => [sheet.page, sheet]));
  const sheets: Sheet[] = [];
  for (let page = 1; page <= total; page++) {
    if (!isWanted()) return null;
    onProgress(page - 1, total);
    const { number = "", name = "" } = guesses.get(page) ?? {};
    const guess = guessedSheet(number, name);
    const block = readTitleBlock(await cornerText(session, page), guess.number);
    const isOfBlock = !guess.number || guess.number === block?.number;
    sheets.push({
      page,
      number: guess.number || (block?.number ?? ""),
      title: guess.title || (isOfBlock ? (block?.title ?? "") : ""),
      revision: block?.revision ?? "",
    });
  }
  if (!isWanted()) return null;
  onProgress(total, total);
  return sheets;
}

function guessedSheet(label: string, name: string): Pick<Sheet, "number" | "title"> {
  const number = sheetNumberOfLabel(label);
  if (number) return { number, title: name };
  // The number may stand before the name: "A-101 - Ground floor".
  const [, first = "", rest = ""] = /^(\S+?)(?:\s+-\s+|:\s*|\s+)(\S.*)$/.exec(name) ?? [];
  const named = sheetNumberOfLabel(first);
  return named ? { number: named, title: rest } : { number: "", title: name };
}

async function cornerText(session: Pick<MarkupAdapter, "pageBoxes" | "textInRect">, page: PageNumber) {
  const boxes = session.pageBoxes(page);
  const corner = boxes && titleBlockCorner(boxes.crop, boxes.rotation);
  return corner ? session.textInRect(page, corner).catch(() => "") : "";
}
