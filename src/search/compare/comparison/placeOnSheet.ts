import type { Rect } from "@quorvel/core/geometry/geometry";
import { readerSpace, type ShownPage } from "@quorvel/core/geometry/readerSpace";
import { rectCentre, rectFromPoints, transformRect } from "@quorvel/core/geometry/rect";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { gapX, gapY } from "../lined-up-text/boxGrid";

const MAX_CHARS = 32;
/** A text further away, in parts of the sheet's longer side, says nothing about the place. */
const NEAR = 0.15;
/** They say more than figures, which may be dimensions, or the numbers of rooms. */
const WORDS = /\p{L}{2}/u;

const ROWS = ["Top", "Middle", "Bottom"] as const;
const COLUMNS = [" left", "", " right"] as const;

/** Tells changes that have no words of their own apart: 'Top left, near "BATHROOM"', as the sheet is seen. */
export function placesOn(page: ShownPage, { text, lines }: Pick<PageText, "text" | "lines">): (area: Rect) => string {
  const { fromPage, width, height } = readerSpace(page);
  const texts = lines.flatMap(({ start, end, quad }): PlacedText[] => {
    const said = text.slice(start, end).trim();
    return said ? [{ said, box: transformRect(fromPage, rectFromPoints(quad)) }] : [];
  });
  const words = texts.filter(({ said }) => WORDS.test(said));
  const reach = NEAR * Math.max(width, height);
  return (area) => {
    const seen = transformRect(fromPage, area);
    const { x, y } = rectCentre(seen);
    const third = (part: number) => Math.min(2, Math.max(0, Math.floor(part * 3)));
    const place = `${ROWS[third(1 - y / height)]}${COLUMNS[third(x / width)]}`;
    const nearest = nearestTo(seen, words, reach) || nearestTo(seen, texts, reach);
    const quoted = nearest.length > MAX_CHARS ? `${nearest.slice(0, MAX_CHARS - 1)}…` : nearest;
    return nearest ? `${place}, near "${quoted}"` : place;
  };
}

interface PlacedText {
  readonly said: string;
  readonly box: Rect;
}

/** Empty where none is within reach. */
function nearestTo(area: Rect, texts: readonly PlacedText[], reach: number): string {
  let nearest = "";
  let least = reach;
  for (const { said, box } of texts) {
    const distance = gapBetween(area, box);
    if (distance >= least) continue;
    least = distance;
    nearest = said;
  }
  return nearest;
}

function gapBetween(a: Rect, b: Rect): number {
  return Math.hypot(Math.max(0, gapX(a, b)), Math.max(0, gapY(a, b)));
}
