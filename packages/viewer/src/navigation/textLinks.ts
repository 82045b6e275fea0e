import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectCentre, rectHeight, rectUnion, rectWidth } from "@quorvel/core/geometry/rect";

/** How much larger boxes are than the characters, on each side. */
const PAD = 0.5;

/** One box for each line of selected text, a little larger than its characters. */
export function mergeLineBoxes(quads: readonly Quad[]): Rect[] {
  const lines: Rect[] = [];
  for (const box of quads.map(rectFromQuad)) {
    if (rectWidth(box) === 0 || rectHeight(box) === 0) continue;
    const last = lines.at(-1);
    if (last && continuesLine(last, box, 4 * PAD)) lines[lines.length - 1] = rectUnion(last, box);
    else lines.push(box);
  }
  return lines.map((line) => inflateRect(line, PAD));
}

function continuesLine(line: Rect, box: Rect, gap: number): boolean {
  const offset = Math.abs(rectCentre(line).y - rectCentre(box).y);
  const isLevel = offset < Math.min(rectHeight(line), rectHeight(box)) / 2;
  return isLevel && box.x1 <= line.x2 + gap && box.x2 >= line.x1 - gap;
}

const DOMAINS = "com|org|net|io|co|uk|gov|edu|info|biz|cloud|dev";
/** The limits keep a long text of dots and hyphens from taking seconds. */
const DOMAIN_PARTS = "(?:[a-z\\d-]{1,63}\\.){1,10}";
const PATH_CHARACTER = `[^\\s<>"']`;
const WEB_ADDRESS = new RegExp(
  `\\b(?:https?://|www\\.)${PATH_CHARACTER}+|\\b${DOMAIN_PARTS}(?:${DOMAINS})\\b(?:/${PATH_CHARACTER}*)?`,
  "i",
);

/** The first web address in a text, or the empty text. */
export function findWebAddress(text: string): string {
  return (WEB_ADDRESS.exec(text)?.[0] ?? "").replace(/[.,;:)\]]+$/, "");
}
