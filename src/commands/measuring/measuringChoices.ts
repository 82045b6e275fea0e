import { takeMarkupsAlong } from "@app/drawings/undo-timeline/takenAlong";
import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { precisionForScale, precisionForUnits } from "@app/model/measuring/rules/precisionChoices";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import { areLentUnits, changeLentUnits, keepUnits, lendUnits, measureAsDrawing, unitsOf } from "@app/state/labelUnits";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import { changePageScale } from "./pageScaleStep";

/** The units of new measurements, and of those on a page or with its scale. It is the one in view unless another is told. */
export function chooseUnits(units: LabelUnitChoice, page: PageNumber = appStore.get().page): void {
  const { measure, scales } = appStore.get();
  const scale = scales[page];
  const keeps = !scale && units === "both";
  const precision = keeps ? measure.precision : precisionFor(units, measure.precision, scale?.worldUnit ?? "m");
  const changed = precision === measure.precision ? undefined : precision;
  lendUnits(null); // a saved tool in hand follows
  choose("Change units", { units, precision, unitsChosen: true }, (engine) =>
    engine.relabelUnits(units, page, changed),
  );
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
  const drawing = frontDrawing();
  const { measure } = appStore.get();
  const isLent = drawing !== null && areLentUnits(measure);
  const own = isLent ? unitsOf(drawing) : measure;
  if (isLent) changeLentUnits({ precision });
  const chosen = { ...own, precision: isLent ? precisionForUnits(precision, own.units) : precision };
  choose("Change precision", chosen, (engine) => engine.relabelPrecision(precision, page));
}

/** Has the drawing measured so from now on, and labels what was measured before: one step to undo. */
function choose(what: string, chosen: MeasureChoice, relabel: (engine: DrawingEngine) => unknown): void {
  const drawing = frontDrawing();
  if (!drawing) {
    appStore.set({ measure: chosen });
    return;
  }
  const former = drawing.labelUnits;
  const relabelled = takeMarkupsAlong("precision", () => callEngine("Relabelling measurements", relabel, drawing));
  keepUnits(drawing, chosen);
  if (relabelled.count === 0) return;
  const step = (units: MeasureChoice | null, markups: () => void) => () => {
    keepUnits(drawing, units);
    markups();
  };
  recordCustomSteps([{ what, undo: step(former, relabelled.undo), redo: step(chosen, relabelled.redo) }], drawing);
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
  appStore.set({ calibration: null });
  callEngine("Setting the scale", () =>
    changePageScale(typeof pages === "number" ? [pages] : pages, scale, () => {
      alsoChange?.();
      fitPrecision(scale);
    }),
  );
}

function fitPrecision(scale: DrawingScale | null): void {
  const drawing = frontDrawing();
  const { measure } = appStore.get();
  const fitted = ({ precision, units }: MeasureChoice) => precisionForScale(precision, units, scale);
  if (areLentUnits(measure)) changeLentUnits({ precision: fitted(measure) });
  const own = drawing ? unitsOf(drawing) : measure;
  const precision = fitted(own);
  if (drawing && precision !== own.precision) keepUnits(drawing, { ...own, precision });
}

// A saved tool brings its own units along, wherever it is used.
onFrontChange(measureAsDrawing);
