/** The words of a scanned text: invisible texts over the picture, one for each word. */
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextBlock } from "../../editing/text-blocks/textBlock";

const LONGEST_TEXT = 20_000;

export function scanEditWords(text: string): string[] {
  return text.slice(0, LONGEST_TEXT).split(/\s+/).filter(Boolean);
}

export function isScanTextBlock({ runs }: TextBlock): boolean {
  return runs.length > 0 && runs.every(({ invisible, text }) => invisible && scanEditWords(text).length <= 1);
}

export function requireScanText(block: TextBlock): void {
  if (!isScanTextBlock(block)) throw new Error("A scan edit needs OCR runs of one word each.");
}

export interface WordInLine {
  readonly run: TextObject;
  readonly text: string;
  /** Counted from the top line, which is 0. */
  readonly line: number;
}

const SAME_LINE = 0.5;
const OVERLAP = 0.3;

/**
 * Of a level block, in the order in which they are read. A block has its texts line by line; on a scan that lies askew the end of a line may be as
 * high as the start of another, so that heights alone don't tell them apart.
 */
export function scanWordsInLines(block: TextBlock): WordInLine[] {
  let line = 0;
  return block.runs.flatMap((run, index) => {
    const before = block.runs[index - 1];
    if (before && isNextLine(before, run)) line++;
    return scanEditWords(run.text).map((text) => ({ run, text, line }));
  });
}

function isNextLine(before: TextObject, run: TextObject): boolean {
  const isBack = run.origin.x < before.quad[1].x - OVERLAP * before.pageSize;
  return isBack || Math.abs(before.origin.y - run.origin.y) > SAME_LINE * Math.max(before.pageSize, run.pageSize);
}

/** The old words from `from` up to `to` make way for the new ones. */
export interface ScanWordChange {
  readonly from: number;
  readonly to: number;
  readonly words: readonly string[];
}

const MOST_COMPARED = 2000;

export function diffScanWords(before: readonly string[], after: readonly string[]): ScanWordChange[] {
  const [n, m] = [before.length, after.length];
  if (Math.max(n, m) > MOST_COMPARED) {
    const isSame = n === m && before.every((word, index) => word === after[index]);
    return isSame ? [] : [{ from: 0, to: n, words: [...after] }];
  }
  // How many words the rests of both lists have in common, in the same order.
  const common = new Uint16Array((n + 1) * (m + 1));
  const at = (i: number, j: number) => i * (m + 1) + j;
  for (let i = n - 1; i >= 0; i--) {
    for (let j = m - 1; j >= 0; j--) {
      common[at(i, j)] =
        before[i] === after[j] ? common[at(i + 1, j + 1)]! + 1 : Math.max(common[at(i + 1, j)]!, common[at(i, j + 1)]!);
    }
  }
  const changes: ScanWordChange[] = [];
  let open: { from: number; to: number; words: string[] } | null = null;
  let [i, j] = [0, 0];
  while (i < n || j < m) {
    if (i < n && j < m && before[i] === after[j]) {
      open = null;
      i++;
      j++;
      continue;
    }
    if (!open) {
      open = { from: i, to: i, words: [] };
      changes.push(open);
    }
    if (j < m && (i === n || common[at(i, j + 1)]! >= common[at(i + 1, j)]!)) open.words.push(after[j++]!);
    else open.to = ++i;
  }
  return changes;
}
