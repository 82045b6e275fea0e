/** Changes one letter in texts of a file, as somebody would who corrects a word. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rotationAboutPoint, transformPoint } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectContainsRect, rectUnionAll, transformRect } from "@quorvel/core/geometry/rect";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { pageInfoAt } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { editTextBlock } from "@quorvel/text/editing/blockEdits/blockEdits";
import { textEditRefusal } from "@quorvel/text/editing/blockEdits/refusal";
import { logicalBlockText } from "@quorvel/text/editing/right-to-left/logicalText";
import { checkTextBlockFit } from "@quorvel/text/editing/text-blocks/blockFit";
import { joinedLines } from "@quorvel/text/editing/text-blocks/compounds";
import { listTextBlocks } from "@quorvel/text/editing/text-blocks/listTextBlocks";
import { isTilted, type TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { unlocked } from "./unlocked";

/**
 * Only the first pages are searched, which bounds the work on long files.
 */
const MOST_PAGES = 5;
const LEAST_LETTERS = 10;
/** Letters of about the same width, so that the line hardly grows. */
const ALIKE = "ae no sc un db li tr hn pb gp kv AE NO TF RB SP CD HN".split(" ");

export interface ChangedLetter {
  /**
   * An excerpt, not the whole text: up to 20 characters before the changed one and 19 after it.
   */
  readonly before: string;
  readonly after: string;
  /** Counted from 1. */
  readonly page: number;
  /** The changed line, as shares of the upright page, y downwards. */
  readonly line: Rect;
  /** Null when it was refused. */
  readonly bytes: Uint8Array | null;
  /**
   * Null when the change was made, so exactly one of this and the bytes is null.
   */
  readonly refusal: string | null;
}

interface LetterChange {
  readonly block: TextBlock;
  /** As it is read, which is how people edit it. */
  readonly text: string;
  /**
   * An index into the text as it is read, not into the text of the block.
   */
  readonly place: number;
  readonly letter: string;
}

/** A change for each of some texts of a file, the longest first and the others spread over the rest. None without running text. */
export async function changeLetters(file: Uint8Array, most: number): Promise<ChangedLetter[]> {
  const bytes = unlocked(file);
  // The blocks are found in one copy of the document, but each change is made in a copy loaded
  // anew from the same bytes. Otherwise a later result would contain the earlier changes, too.
  const changes = possibleChanges(await loadPdf(bytes));
  // With 10 changes and 4 wanted the step is 2, which takes those at 0, 2, 4 and 6. With 3 changes
  // it stays 1 and takes them all.
  const step = Math.max(1, Math.floor(changes.length / most));
  const changed: ChangedLetter[] = [];
  for (const change of changes.filter((_, index) => index % step === 0).slice(0, most)) {
    changed.push(await changeLetter(await loadPdf(bytes), change));
  }
  return changed;
}

function possibleChanges(document: PDFDocument): LetterChange[] {
  const pages = Array.from({ length: Math.min(MOST_PAGES, document.getPageCount()) }, (_, page) => page);
  return pages
    .flatMap((page) => {
      const { cropBox } = pageInfoAt(document.getPage(page).node, page);
      // Text that sticks out of the crop box is left out, as a picture of the page wouldn't show
      // all of it.
      return listTextBlocks(document, page).filter(({ bounds }) => rectContainsRect(cropBox, bounds));
    })
    .filter((object): object is TextBlock => "runs" in object && isRunningText(object))
    .flatMap((block) => letterToChange(block) ?? [])
    .sort((a, b) => b.block.lines.length - a.block.lines.length || b.block.text.length - a.block.text.length);
}

function isRunningText({ angle, runs, text }: TextBlock): boolean {
  const isSeen = runs.every(({ invisible, vertical }) => !invisible && !vertical);
  return text.length >= LEAST_LETTERS && !isTilted(angle) && isSeen;
}

/** A letter within a word, past the beginning of the text, and one of the same text to put there. */
function letterToChange(block: TextBlock): LetterChange | null {
  const text = logicalBlockText(block);
  const letters = [...new Set(text.match(/\p{L}/gu))];
  // Begins a third into the text: with 12 characters it tries the places 4 to 9. The end leaves
  // room for a neighbour behind the letter.
  for (let place = Math.floor(text.length / 3); place < text.length - 2; place++) {
    // The letter and both of its neighbours have to be letters, so the change never touches a
    // space, a digit or the edge of a word.
    if (!/^\p{L}{3}$/u.test(text.slice(place - 1, place + 2))) continue;
    const isLower = (letter: string) => letter !== letter.toUpperCase();
    // Capitals are replaced by capitals only. Letters of a script without case equal their upper
    // case, so they count with the capitals.
    const others = letters.filter((letter) => letter !== text[place] && isLower(letter) === isLower(text[place]));
    const isAlike = (other: string) => ALIKE.some((pair) => pair.includes(other) && pair.includes(text[place]));
    // Without a letter of similar width any other of the same case will do. If there is none, the
    // search goes on at the next place.
    const letter = others.find(isAlike) ?? others[0];
    if (letter) return { block, text, place, letter };
  }
  return null;
}

async function changeLetter(document: PDFDocument, change: LetterChange): Promise<ChangedLetter> {
  const { block, place, text: before } = change;
  const { page } = block;
  const text = before.slice(0, place) + change.letter + before.slice(place + 1);
  // The first reason wins: whether the text fits is asked only when the edit itself isn't refused.
  const refusal =
    textEditRefusal(document, block, { text }) ??
    (checkTextBlockFit(document, block, { text }).fits ? null : "no room");
  // The line is measured before the edit, while the block still describes what stands on the page.
  const sheet = readerSpace(pageInfoAt(document.getPage(page).node, page));
  const { x1, y1, x2, y2 } = transformRect(sheet.fromPage, lineAt(block, place));
  // Dividing by these gives shares, and y is turned over: on a sheet 800 high, a line from 690 to
  // 700 becomes 0.125 to 0.1375.
  const [width, height] = [sheet.width, sheet.height];
  if (refusal === null) editTextBlock(document, block, { text });
  const around = [Math.max(0, place - 20), place + 20] as const;
  return {
    before: before.slice(...around),
    after: text.slice(...around),
    page: page + 1,
    line: { x1: x1 / width, y1: 1 - y2 / height, x2: x2 / width, y2: 1 - y1 / height },
    bytes: refusal === null ? await savePdf(document) : null,
    refusal,
  };
}

/**
 * Finds the line in which a place of the text stands, and a box around it on the page. The runs
 * are turned level to be sorted into rows, and the finished box is turned back by the same angle.
 */
function lineAt({ angle, lines, origin, runs, style: { size } }: TextBlock, place: number): Rect {
  // The length of all text up to the end of this line, less the line itself, so that whatever
  // joining does between lines is counted.
  const startOf = (line: number) => joinedLines(lines.slice(0, line + 1)).length - lines[line].length;
  const line = lines.findLastIndex((_, index) => startOf(index) <= place);
  const level = rotationAboutPoint(-degToRad(angle), origin);
  const levelRuns = runs.map((run) => ({
    baseline: transformPoint(level, run.origin).y,
    box: transformRect(level, rectFromQuad(run.quad)),
  }));
  // Rows go from top to bottom, measured from the first run of each. At size 12 with a first
  // baseline of 700, a run at 695 joins the row and one at 694 begins the next.
  const rows: (typeof levelRuns)[] = [];
  for (const run of levelRuns.sort((a, b) => b.baseline - a.baseline)) {
    const row = rows.at(-1);
    if (row && row[0].baseline - run.baseline < size / 2) row.push(run);
    else rows.push([run]);
  }
  // Rows and lines are matched by their index, so this needs one row for each line, in the same
  // order.
  const { x1, x2 } = rectUnionAll(rows[line].map(({ box }) => box));
  const { baseline } = rows[line][0];
  // Wider to the right, where the rest of the line moves if the new letter is wider. At size 10
  // and baseline 700 it reaches from 696.5 to 710.
  const box = { x1: x1 - size, x2: x2 + 2 * size, y1: baseline - 0.35 * size, y2: baseline + size };
  return transformRect(rotationAboutPoint(degToRad(angle), origin), box);
}
