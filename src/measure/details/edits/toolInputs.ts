import { appStore } from "@app/state/app-store/appStore";
import { browserStorage } from "@app/state/browserStorage";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { saveCountUnits } from "@app/state/panel-stores/countUnits";
import { type MeasureState, measureStore } from "@app/state/panel-stores/measureStore";
import type { CountStyle } from "@quorvel/annotations/model/data-records/countStyle";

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

/** The tool in hand draws with them from now on. */
export function setToolInputs(inputs: Partial<ToolInputs>): void {
  measureStore.set(inputs);
  renewTool();
}

/** The units are those that the person starts with next time. */
export function setCountStyle(change: Partial<CountStyle>): void {
  measureStore.set(({ countStyle }) => ({ countStyle: { ...countStyle, ...change } }));
  const { lengthUnit, areaUnit } = change;
  if (lengthUnit || areaUnit) {
    saveCountUnits(browserStorage(), { ...(lengthUnit && { lengthUnit }), ...(areaUnit && { areaUnit }) });
  }
  renewTool();
}

function renewTool(): void {
  if (appStore.get().doc.phase !== "ready") return;
  callEngine("Choosing a tool", (adapter) => adapter.refreshActiveMeasureTool());
}
