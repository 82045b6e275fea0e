import { appStore } from "@app/state/app-store/appStore";
import { callEngine, engineInFront } from "@app/state/engine-access/adapterAccess";
import { saveCountUnits } from "@app/state/panel-stores/countUnits";
import { type MeasureState, measureStore } from "@app/state/panel-stores/measureStore";
import { type SizeUnit, typedUnits } from "@app/state/panel-stores/typedSizes";
import type { CountStyle } from "@quorvel/annotations/model/data-records/countStyle";
import { isImperialUnit } from "@quorvel/measure/units/units";

/** What people set for the measuring tools before they draw. */
export type ToolInputs = Pick<
  MeasureState,
  | "depth"
  | "height"
  | "openings"
  | "fillGap"
  | "slopeRise"
  | "slopeAs"
  | "rise"
  | "lengthWidth"
  | "lengthDepth"
  | "labelVolume"
  | "joinRun"
  | "arcNext"
>;

/** The unit of lengths that are typed: that of the scale which the tool has on the page in view. */
export function inputUnit(): SizeUnit {
  return isImperialUnit(engineInFront().settingsForPage(appStore.get().page - 1).scale.world.unit) ? "ft" : "m";
}

/** The tool in hand draws with them from now on. */
export function setToolInputs(inputs: Partial<ToolInputs>): void {
  measureStore.set(({ typedIn }) => ({ ...inputs, typedIn: { ...typedIn, ...typedUnits(inputs, inputUnit()) } }));
  renewTool();
}

/** A unit that the person picks is the one to start with next time. With a number comes that of the page. */
export function setCountStyle(change: Partial<CountStyle>): void {
  measureStore.set(({ countStyle }) => ({ countStyle: { ...countStyle, ...change } }));
  const { lengthUnit, areaUnit } = change;
  const isPicked = !("lengthEach" in change || "areaEach" in change);
  if (isPicked && (lengthUnit || areaUnit)) {
    saveCountUnits({ ...(lengthUnit && { lengthUnit }), ...(areaUnit && { areaUnit }) });
  }
  renewTool();
}

function renewTool(): void {
  if (appStore.get().doc.phase !== "ready") return;
  callEngine("Choosing a tool", (adapter) => adapter.refreshActiveMeasureTool());
}
