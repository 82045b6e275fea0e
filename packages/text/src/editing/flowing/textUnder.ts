import type { Quad } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint, rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import type { PageState } from "@quorvel/editing/content/objects/page-objects/pageState";
import type { TextBlock } from "../text-blocks/textBlock";
import { endsInBlank, type LetterLine, paragraphLetters } from "./paragraphLetters";

/** Characters of a block's text. */
export interface BlockRange {
  readonly start: number;
  readonly end: number;
}

/** Tells which part of a block's text stands under some boxes; null for none. */
export type BlockPlaces = (boxes: readonly Quad[]) => BlockRange | null;

/** Null for a block whose letters can't be told one by one. */
export function placesInBlock(state: PageState, block: TextBlock): BlockPlaces | null {
  const read = paragraphLetters(state, block);
  if (!read) return null;
  const characters = placedCharacters(read.lines, block.text.length - block.text.trimStart().length);
  return (boxes) => {
    const areas = boxes.map(rectFromPoints).filter((area) => rectsIntersect(area, block.bounds));
    if (areas.length === 0) return null;
    const found = characters.filter(({ x, y }) => areas.some((area) => rectContainsPoint(area, { x, y })));
    return found.length > 0 ? { start: found[0].at, end: found[found.length - 1].at + 1 } : null;
  };
}

interface PlacedCharacter {
  readonly at: number;
  /** Its middle on the page. */
  readonly x: number;
  readonly y: number;
}

function placedCharacters(lines: readonly LetterLine[], start: number): PlacedCharacter[] {
  const placed: PlacedCharacter[] = [];
  let at = start;
  for (const line of lines) {
    for (const { text, glyph, source } of line.letters) {
      const [left, right, , top] = glyph === null ? [] : source.item.glyphs[glyph].quad;
      for (let unit = 0; unit < text.length; unit++, at++) {
        if (!left || !right || !top || text.trim() === "") continue;
        // A ligature has its letters side by side.
        const along = (unit + 0.5) / text.length;
        const x = left.x + (right.x - left.x) * along + (top.x - left.x) / 2;
        const y = left.y + (right.y - left.y) * along + (top.y - left.y) / 2;
        placed.push({ at, x, y });
      }
    }
    if (endsInBlank(line)) at++;
  }
  return placed;
}
