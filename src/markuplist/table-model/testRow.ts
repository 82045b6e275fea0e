/*
 * Builds a whole `MarkupRow` from an id alone, so that a test names just the fields it is about.
 */
import type { MarkupRow } from "@app/model/markupRow";

/** A rectangle's row for tests. */
export function testRow(id: string, more: Partial<MarkupRow> = {}): MarkupRow {
  // `more` comes last and wins. The spread is shallow: a `style` given there replaces all of the
  // default one.
  return {
    ...{ id, kind: "rectangle", subject: "", page: 1, author: "Ana", status: "open", statusHistory: [] },
    ...{ created: "2026-01-01T00:00:00.000Z", modified: "2026-01-01T00:00:00.000Z", layer: "Markups" },
    ...{ color: "#ff0000", contents: "", replies: [], locked: false, place: { top: 0, left: 0 } },
    style: {
      ...{ width: 1, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter" },
      ...{ dashed: false, startArrow: false, endArrow: false },
    },
    ...more,
  };
}
