import type { Point } from "@quorvel/core/geometry/geometry";
import { groupBy } from "@quorvel/core/groupBy";

/** Finds the items near one of them: all that are no further off than that, and some more. */
export function nearItems<Item>(
  items: readonly Item[],
  reach: number,
  placeOf: (item: Item) => Point,
): (item: Item) => Item[] {
  const squareOf = (item: Item) => {
    const { x, y } = placeOf(item);
    return [Math.floor(x / reach), Math.floor(y / reach)];
  };
  const squares = groupBy(items, (item) => squareOf(item).join(" "));
  return (item) => {
    const [column, row] = squareOf(item);
    const around = Array.from({ length: 9 }, (_, at) => `${column - 1 + (at % 3)} ${row - 1 + Math.floor(at / 3)}`);
    return around.flatMap((square) => squares.get(square) ?? []);
  };
}
