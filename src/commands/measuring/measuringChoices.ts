import { precisionForScale, precisionForUnits } from "@app/model/measuring/rules/precisionChoices";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { onFrontChange } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { changePageScale } from "./pageScaleStep";

/** The units of new measurements, and of those that share the scale of the page in view. */
export function chooseUnits(units: LabelUnitChoice): void {
  const { measure, scales, page, doc } = appStore.get();
  const scale = scales[page];
  const keeps = !scale && units === "both";
  const precision = keeps ? measure.precision : precisionForUnits(measure.precision, units, scale?.worldUnit ?? "m");
  setMeasure({ units, precision, unitsChosen: true });
  if (doc.phase !== "ready") return;
  const changed = precision === measure.precision ? undefined : precision;
  callEngine("Relabelling measurements", (adapter) => adapter.relabelUnits(units, page, changed));
}

export function choosePrecision(precision: number): void {
  const { page, doc } = appStore.get();
  setMeasure({ precision });
  if (doc.phase === "ready") {
    callEngine("Relabelling measurements", (adapter) => adapter.relabelPrecision(precision, page));
  }
}

/**
 * Null takes the pages' scale away. One undo brings back the former one, and what was measured by it. `alsoChange` may
 * measure more markups anew, which belong to the same step.
 */
export function choosePageScale(
  pages: PageNumber | readonly PageNumber[],
  scale: DrawingScale | null,
  alsoChange?: () => void,
): void {
  const { measure } = appStore.get();
  const precision = precisionForScale(measure.precision, measure.units, scale);
  appStore.set({ calibration: null });
  callEngine("Setting the scale", () =>
    changePageScale(typeof pages === "number" ? [pages] : pages, scale, alsoChange),
  );
  if (precision !== measure.precision) setMeasure({ precision });
}

/** What was chosen for each drawing while it was in front. */
const choices = new WeakMap<Drawing, MeasureChoice>();

// A saved tool brings its own units along, wherever it is used.
onFrontChange(({ drawing, before }) => {
  const { measure, activeSavedTool } = appStore.get();
  if (activeSavedTool !== null) return;
  if (before) choices.set(before, measure);
  const own = drawing && (choices.get(drawing) ?? withoutChoice(measure));
  if (own && own !== measure) setMeasure(own);
});

/** A drawing that is new follows the units of its own scales. */
function withoutChoice(measure: MeasureChoice): MeasureChoice {
  if (!measure.unitsChosen) return measure;
  return { units: "metric", precision: precisionForUnits(measure.precision, "metric"), unitsChosen: false };
}

function setMeasure(change: Partial<MeasureChoice>): void {
  appStore.set(({ measure }) => ({ measure: { ...measure, ...change } }));
  applyToolToEngine();
}
