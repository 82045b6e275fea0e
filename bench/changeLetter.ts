/** Changes one letter in a paragraph of a file, as somebody would who corrects a word. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectUnionAll, transformRect } from "@quorvel/core/geometry/rect";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { pageInfoAt } from "@quorvel/editing/pages/sequence/pageGeometry";
import { editTextBlock } from "@quorvel/text/editing/blockEdits/blockEdits";
import { textEditRefusal } from "@quorvel/text/editing/blockEdits/refusal";
import { checkTextBlockFit } from "@quorvel/text/editing/text-blocks/blockFit";
import { listTextBlocks } from "@quorvel/text/editing/text-blocks/listTextBlocks";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";

const MOST_PAGES = 5;
const LEAST_LETTERS = 15;
/** Letters that look alike in width, so that the line hardly grows. */
const OTHERS: Readonly<Record<string, string>> = {
  a: "e",
  e: "a",
  o: "n",
  n: "o",
  s: "c",
  c: "s",
  u: "n",
  d: "b",
  A: "E",
  E: "A",
  O: "N",
  N: "O",
};
const UPRIGHT = 0.01;

export interface ChangedLetter {
  readonly before: string;
  readonly after: string;
  /** Counted from 1. */
  readonly page: number;
  /** The changed line, as shares of the upright page, y downwards. */
  readonly line: Rect;
  /** Null when it was refused. */
  readonly bytes: Uint8Array | null;
  readonly refusal: string | null;
}

/** Null for a file without running text. */
export async function changeLetter(file: Uint8Array): Promise<ChangedLetter | null> {
  const document = await loadPdf(file);
  for (let page = 0; page < Math.min(MOST_PAGES, document.getPageCount()); page++) {
    const blocks = listTextBlocks(document, page).filter((object): object is TextBlock => "runs" in object);
    const paragraphs = blocks
      .filter(isParagraph)
      .sort((a, b) => b.lines.length - a.lines.length || b.text.length - a.text.length);
    for (const block of paragraphs) {
      const place = letterToChange(block);
      if (place < 0) continue;
      const text = block.text.slice(0, place) + OTHERS[block.text[place]] + block.text.slice(place + 1);
      const refusal =
        textEditRefusal(document, block, { text }) ??
        (checkTextBlockFit(document, block, { text }).fits ? null : "no room");
      const line = lineAt(block, place);
      const sheet = readerSpace(pageInfoAt(document.getPage(page).node, page));
      const { x1, y1, x2, y2 } = transformRect(sheet.fromPage, line);
      const [width, height] = [sheet.width, sheet.height];
      if (refusal === null) editTextBlock(document, block, { text });
      const around = [Math.max(0, place - 20), place + 20] as const;
      return {
        before: block.text.slice(...around),
        after: text.slice(...around),
        page: page + 1,
        line: { x1: x1 / width, y1: 1 - y2 / height, x2: x2 / width, y2: 1 - y1 / height },
        bytes: refusal === null ? await savePdf(document) : null,
        refusal,
      };
    }
  }
  return null;
}

function isParagraph({ angle, runs, text }: TextBlock): boolean {
  const isSeen = runs.every(({ invisible, vertical }) => !invisible && !vertical);
  return text.length >= LEAST_LETTERS && /\p{L} \p{L}/u.test(text) && Math.abs(angle) < UPRIGHT && isSeen;
}

/** A letter within a word, about the middle of the text. */
function letterToChange({ text }: TextBlock): number {
  const middle = Math.floor(text.length / 3);
  for (let place = middle; place < text.length - 2; place++) {
    const around = text.slice(place - 1, place + 2);
    if (/^\p{L}{3}$/u.test(around) && OTHERS[text[place]] && text.includes(OTHERS[text[place]])) return place;
  }
  return -1;
}

function lineAt({ lines, runs, style: { size } }: TextBlock, place: number): Rect {
  let [line, left] = [0, place];
  while (left >= lines[line].length) left -= lines[line++].length + (lines[line - 1].endsWith("-") ? 0 : 1);
  const rows: (typeof runs)[number][][] = [];
  for (const run of [...runs].sort((a, b) => b.origin.y - a.origin.y)) {
    const row = rows.at(-1);
    if (row && row[0].origin.y - run.origin.y < size / 2) row.push(run);
    else rows.push([run]);
  }
  const { x1, x2 } = rectUnionAll(rows[line].map(({ bounds }) => bounds));
  const { y } = rows[line][0].origin;
  return { x1: x1 - size, x2: x2 + 2 * size, y1: y - 0.35 * size, y2: y + size };
}
