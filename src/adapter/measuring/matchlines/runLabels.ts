import type { MarkupRow } from "@app/model/markupRow";
import { collectRuns, runOfTotalText } from "@app/model/measuring/rules/measuredRuns";
import { newRunId, type RunRef, readRunRef } from "@app/model/measuring/rules/runRef";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { relabelled } from "../../markups/relabelled";
import { withLabel } from "../labels/relabel";

/** How the share of a run's part ends: " of 12.5 m". */
const SHARE_END = / of -?[\d.,]+ \S.*$/;

/** Names the run that a new length on a page is a part of: the last one, if that was left on another page. */
export function nextRunRef(open: OpenDrawing, page: PageIndex): RunRef {
  const { lastRun, drawing } = open;
  const orders = drawing.store.all().flatMap(({ data }) => {
    const ref = readRunRef(data[MARKUP_DATA_KEYS.run]);
    return ref && ref.id === lastRun?.id ? [ref.order] : [];
  });
  const goesOn = lastRun !== null && lastRun.page !== page && orders.length > 0;
  const ref = goesOn ? { id: lastRun.id, order: Math.max(...orders) + 1 } : { id: newRunId(), order: 1 };
  open.lastRun = { id: ref.id, page };
  return ref;
}

/** The parts of runs whose label doesn't tell their share, with one that does. */
export function shareLabelled(adapter: Adapter, open: OpenDrawing, rows: readonly MarkupRow[]) {
  const parts = rows.filter(({ run }) => run);
  const runs = parts.length > 0 ? collectRuns(parts) : new Map<string, never>();
  return parts.flatMap(({ id, run, measurement }) => {
    const before = open.drawing.store.get(id);
    if (!before?.measure || !run || !measurement) return [];
    const whole = Number.isFinite(measurement.value) ? runs.get(run.id) : undefined;
    const after = whole
      ? withLabel(before, runOfTotalText(measurement.value, whole.total, measurement.unit, whole.unit))
      : withoutShare(adapter, before);
    return after === before ? [] : [{ before, after }];
  });
}

/** The last part that is left of a run tells its own length again. */
function withoutShare(adapter: Adapter, markup: Annotation): Annotation {
  return SHARE_END.test(markup.measure?.label ?? "") ? relabelled(adapter, markup) : markup;
}
