import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import type { Drawing } from "@app/state/drawing/drawing";

/** What was chosen for each drawing while it was in front. Units that a saved tool brings along are none of these. */
const choices = new WeakMap<Drawing, MeasureChoice>();

let lent: MeasureChoice | null = null;

export function keepUnitsOf(drawing: Drawing | null, measure: MeasureChoice): void {
  if (drawing && measure !== lent) choices.set(drawing, measure);
}

/** Notes the units that a saved tool brings along. They stay its own when the tool is changed and is none of the saved ones. */
export function lendUnits(measure: MeasureChoice): void {
  lent = measure;
}

/**
 * `last` is what was chosen last, for whichever drawing. One that is new follows the units of its own scales: sixteenths of
 * an inch are no precision for metres.
 */
export function unitsOf(drawing: Drawing, last: MeasureChoice): MeasureChoice {
  return choices.get(drawing) ?? (last.unitsChosen ? { units: "metric", precision: 2, unitsChosen: false } : last);
}
