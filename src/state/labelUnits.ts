import { sameFields } from "@app/model/measuring/quantity-units/measureTools";
import type { MeasureChoice } from "@app/model/saved-tools/savedTool";
import { appStore } from "./app-store/appStore";
import { noteUndoable } from "./drawing/changes";
import type { Drawing } from "./drawing/drawing";
import { frontDrawing } from "./drawing/front";
import { applyToolToEngine } from "./engine-access/engineCommands";

/** Until somebody has chosen units for a drawing, its measurements are labelled as its scales are. */
const AS_SCALED: MeasureChoice = { units: "metric", precision: 2, unitsChosen: false };

/** The units in which a saved tool measures. They go with it: none of them is the drawing's, whatever is changed about them. */
let lent: MeasureChoice | null = null;

export function lendUnits(choice: MeasureChoice | null): void {
  lent = choice;
}

export function areLentUnits(choice: MeasureChoice): boolean {
  return choice === lent;
}

export function unitsOf(drawing: Drawing): MeasureChoice {
  return drawing.labelUnits ?? AS_SCALED;
}

/** Null for a drawing for which nothing was chosen. */
export function keepUnits(drawing: Drawing, choice: MeasureChoice | null): void {
  const isNews = !sameFields(choice ?? AS_SCALED, unitsOf(drawing));
  drawing.labelUnits = choice;
  if (isNews) noteUndoable(drawing);
  measureAsDrawing();
}

/** The tool in use measures as the drawing in front does, unless it is a saved one with units of its own. */
export function measureAsDrawing(): void {
  const { measure } = appStore.get();
  const drawing = frontDrawing();
  if (!drawing || areLentUnits(measure) || measure === unitsOf(drawing)) return;
  appStore.set({ measure: unitsOf(drawing) });
  applyToolToEngine();
}

export function changeLentUnits(change: Partial<MeasureChoice>): void {
  const { measure } = appStore.get();
  lent = { ...measure, ...change };
  appStore.set({ measure: lent });
  applyToolToEngine();
}

/** For the tool in use: what was measured before stays as it is. */
export function chooseToolUnits(change: Partial<MeasureChoice>): void {
  const { measure } = appStore.get();
  const drawing = frontDrawing();
  appStore.set({ activeSavedTool: null });
  if (areLentUnits(measure)) changeLentUnits(change);
  else if (drawing) keepUnits(drawing, { ...measure, ...change });
  else appStore.set({ measure: { ...measure, ...change } });
}
