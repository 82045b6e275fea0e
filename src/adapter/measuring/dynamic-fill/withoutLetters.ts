import type { Rect } from "@quorvel/core/geometry/geometry";
import { crossProduct, pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { nearItems } from "./nearItems";
import type { WallSegment } from "./rings";
import { boxRoundLines, countEnds, shapesOf } from "./wallLines";

/** Page units. */
const LARGEST = 40;
const SIZES = [LARGEST / 16, LARGEST / 8, LARGEST / 4, LARGEST / 2, LARGEST];
/** The sides of round letters, on average. */
const TINY_SIDE = 0.8;
const FEWEST_SIDES = 6;
/** How far apart the letters of a word stand from middle to middle, and how their sizes differ, as parts of their size. */
const APART = 1.6;
const LARGER = 1.3;

interface Sign {
  readonly shape: readonly WallSegment[];
  readonly box: Rect;
  readonly size: number;
  isLetter: boolean;
}

/**
 * Leaves out the letters of texts that are drawn as lines: there may be more of them than of all else, and people press on
 * the name of a room to fill it.
 */
export function withoutLetters(lines: readonly WallSegment[], thinnestWall: number): WallSegment[] {
  const signs = shapesOf(lines).map((shape): Sign => {
    const box = boxRoundLines(shape);
    const size = Math.max(rectWidth(box), rectHeight(box));
    return { shape, box, size, isLetter: size <= LARGEST && isLetter(shape, size, thinnestWall) };
  });
  addWholeWords(signs.filter(({ size }) => size <= LARGEST));
  return signs.flatMap(({ shape, isLetter }) => (isLetter ? [] : shape));
}

/** Whether a shape is a single stroke, thinner than any wall, that is drawn as a body with corners. */
function isLetter(shape: readonly WallSegment[], size: number, thinnestWall: number): boolean {
  if (shape.length < FEWEST_SIDES) return false;
  let [length, doubleArea] = [0, 0];
  for (const [from, to] of shape) {
    length += pointDistance(from, to);
    doubleArea += crossProduct(from, to);
  }
  if (length <= TINY_SIDE * shape.length) return true;
  const thickness = Math.abs(doubleArea) / length;
  if (thickness > thinnestWall || thickness > size / 4 || thickness === 0) return false;
  return [...countEnds(shape).values()].every((count) => count === 2);
}

/** Letters such as O and I are known by those beside them. */
function addWholeWords(signs: readonly Sign[]): void {
  // A floor may hold thousands of small signs: small letters look no further than they must.
  const finders = SIZES.map((size) => {
    const small = signs.filter((sign) => sign.size <= LARGER * size);
    return { size, signsNear: nearItems(small, APART * size, ({ box }) => rectCentre(box)) };
  });
  const letters = signs.filter((sign) => sign.isLetter);
  for (const letter of letters) {
    const { x, y } = rectCentre(letter.box);
    const { signsNear } = finders.find(({ size }) => letter.size <= size)!;
    for (const sign of signsNear(letter)) {
      if (sign.isLetter || sign.size > LARGER * letter.size) continue;
      const centre = rectCentre(sign.box);
      if (Math.hypot(centre.x - x, centre.y - y) > APART * letter.size) continue;
      sign.isLetter = true;
      letters.push(sign);
    }
  }
}
