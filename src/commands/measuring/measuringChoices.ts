import { labelPrecisionOf, labelUnitsOf } from "@app/model/measuring/measurementLabels";
import { precisionForScale, precisionForUnits } from "@app/model/measuring/rules/precisionChoices";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { applyToolToEngine } from "@app/state/engine-access/engineCommands";
import { MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { isLabelUnitChoice, type LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import { keepUnitsOf, unitsOf } from "./drawingUnits";
import { changePageScale } from "./pageScaleStep";

/** The units of new measurements, and of those on a page or with its scale. It is the one in view unless another is told. */
export function chooseUnits(units: LabelUnitChoice, page: PageNumber = appStore.get().page): void {
  const { measure, scales, doc } = appStore.get();
  const scale = scales[page];
  const keeps = !scale && units === "both";
  const precision = keeps ? measure.precision : precisionFor(units, measure.precision, scale?.worldUnit ?? "m");
  setMeasure({ units, precision, unitsChosen: true });
  if (doc.phase !== "ready") return;
  const changed = precision === measure.precision ? undefined : precision;
  callEngine("Relabelling measurements", (adapter) => adapter.relabelUnits(units, page, changed));
}

/** The precision that the last change of a drawing's units did away with, and what it became. */
const replaced = new WeakMap<Drawing, { readonly precision: number; readonly became: number }>();

/** Who goes back from fractions to metres finds the decimals of before. */
function precisionFor(units: LabelUnitChoice, precision: number, worldUnit: LengthUnit): number {
  const drawing = frontDrawing();
  const last = drawing && replaced.get(drawing);
  const fits = last?.became === precision && precisionForUnits(last.precision, units, worldUnit) === last.precision;
  const next = fits ? last.precision : precisionForUnits(precision, units, worldUnit);
  if (drawing && next !== precision) replaced.set(drawing, { precision, became: next });
  return next;
}

/** As `chooseUnits`. */
export function choosePrecision(precision: number, page: PageNumber = appStore.get().page): void {
  const { doc } = appStore.get();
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

// A saved tool brings its own units along, wherever it is used.
onFrontChange(({ drawing, before }) => {
  const { measure, activeSavedTool } = appStore.get();
  if (activeSavedTool !== null) return;
  keepUnitsOf(before, measure);
  const own = drawing && unitsOf(drawing, measure);
  if (own && own !== measure) setMeasure({ unitsChosen: false, ...own });
});

/** Drawings whose measurements were asked for their units. */
const asked = new WeakSet<Drawing>();

// A drawing that was measured in feet the day before is measured on in feet.
appStore.subscribe(() => {
  const { areMarkupsAwaited, measure, activeSavedTool } = appStore.get();
  const drawing = frontDrawing();
  if (areMarkupsAwaited || !drawing || activeSavedTool !== null || asked.has(drawing)) return;
  asked.add(drawing);
  const [latest] = drawing.store
    .all()
    .filter(({ measure, data }) => measure && isLabelUnitChoice(data[MEASURING_KEYS.labelUnits]))
    .sort((a, b) => (b.createdAt ?? 0) - (a.createdAt ?? 0));
  const own = latest && !measure.unitsChosen ? choiceOf(latest) : null;
  if (!own?.unitsChosen) return;
  replaced.set(drawing, { precision: measure.precision, became: own.precision });
  setMeasure(own);
});

let stopFollowing = () => {};

// Undo takes the units of labels back, and what is measured next has the same.
onFrontChange(({ drawing }) => {
  stopFollowing();
  const off = drawing?.store.events.on("change", ({ origin, modified }) => {
    if (origin !== "undo" && origin !== "redo") return;
    const keys = [MEASURING_KEYS.labelUnits, MEASURING_KEYS.precision];
    const relabelled = modified.find(
      ({ before, after }) => after.measure && keys.some((key) => before.data[key] !== after.data[key]),
    );
    if (relabelled) setMeasure(choiceOf(relabelled.after));
  });
  stopFollowing = off ?? (() => {});
});

/** The choice that a measurement is labelled by. */
function choiceOf({ data, measure }: Annotation): MeasureChoice {
  const units = labelUnitsOf(data[MEASURING_KEYS.labelUnits], measure?.settings);
  const precision = labelPrecisionOf(data[MEASURING_KEYS.precision], measure?.settings, units);
  return { units, precision, unitsChosen: data[MEASURING_KEYS.labelUnitsAuto] !== true };
}

function setMeasure(change: Partial<MeasureChoice>): void {
  appStore.set(({ measure }) => ({ measure: { ...measure, ...change } }));
  applyToolToEngine();
}
