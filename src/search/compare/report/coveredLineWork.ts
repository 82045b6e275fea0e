/*
 * Filters a list of changes, dropping drawn areas that lie mostly under widened text areas of the
 * same sheet.
 */
import type { CompareChange } from "@app/state/viewer-store/compareState";
import { inflateRect, rectArea, rectOverlapArea } from "@quorvel/core/geometry/rect";

const MARGIN = 3;
const COVERED_SHARE = 0.75;

/** Leaves out line work that changed only because the words on it did. */
export function dropCoveredLineWork(changes: readonly CompareChange[]): readonly CompareChange[] {
  const texts = changes.flatMap(({ kind, area, sheet }) =>
    area && kind !== "drawing" && kind !== "sheet" ? [{ sheet, area: inflateRect(area, MARGIN) }] : [],
  );
  if (texts.length === 0) return changes;
  return changes.filter(({ kind, area, sheet }) => {
    // Without a measurable area nothing can be covered, so the change stays.
    if (kind !== "drawing" || !area || !(rectArea(area) > 0)) return true;
    let covered = 0;
    for (const text of texts) {
      if (text.sheet === sheet) covered += rectOverlapArea(text.area, area);
    }
    // With 130 of 500 covered it stays, as 375 would be needed.
    return covered < COVERED_SHARE * rectArea(area);
  });
}
