import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isMovableMarkup } from "@quorvel/tools/selection/movableMarkup";

/** With more markups nothing is turned together. */
export const MAX_TURNED = 50_000;

/** Whether a selection is turned as a whole: several markups of one page, not all of them counted or foreign. */
export function isMixedSelection(markups: readonly Annotation[]): boolean {
  if (markups.length < 2 || markups.length > MAX_TURNED) return false;
  const [{ page }] = markups;
  if (markups.some((markup) => markup.flags.locked || markup.page !== page)) return false;
  return markups.some((markup) => !isCountMarker(markup) && markup.type !== "unknown" && isMovableMarkup(markup));
}
