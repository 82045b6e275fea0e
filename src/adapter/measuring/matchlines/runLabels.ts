import type { MarkupRow } from "@app/model/markupRow";
import { collectRuns, runOfTotalText } from "@app/model/measuring/rules/measuredRuns";
import { newRunId, type RunRef, readRunRef } from "@app/model/measuring/rules/runRef";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { relabelled } from "../../markups/relabelled";
import { withLabel } from "../labels/relabel";

/** How the share of a run's part ends: " of 12.5 m". */
const SHARE_END = / of -?[\d.,]+ \S.*$/;

/** Names the run that a new length is a part of: the last one, where `goesOn` says so of its last part. */
export function nextRunRef(open: OpenDrawing, goesOn: (last: Annotation) => boolean): RunRef {
  const { lastRun, drawing } = open;
  const parts = drawing.store.all().flatMap((markup) => {
    const ref = readRunRef(markup.data[MARKUP_DATA_KEYS.run]);
    return ref && ref.id === lastRun ? [{ ref, markup }] : [];
  });
  const last = parts.sort((a, b) => a.ref.order - b.ref.order).at(-1);
  const ref = last && goesOn(last.markup) ? { ...last.ref, order: last.ref.order + 1 } : { id: newRunId(), order: 1 };
  open.lastRun = ref.id;
  return ref;
}

const TOOL_NAMES: ReadonlySet<string> = new Set([MARKUP_TYPE_NAMES.length, MARKUP_TYPE_NAMES.polylength]);

/** Whether people gave both a name, and not the same one. */
export function areTwoThings(...markups: readonly Annotation[]): boolean {
  const names = markups.flatMap(({ subject }) => (subject && !TOOL_NAMES.has(subject) ? [subject] : []));
  return new Set(names).size > 1;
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
