/*
 * Gathers the tool controller's exports and looks up the open drawing's takeoff afresh on each
 * call, null while there is none.
 */
import type { TakeoffOperations } from "@app/state/engine-access/operations/takeoff";
import type { Adapter } from "../../engine/adapter";

export { holdsMeasurements } from "./pageLabels";
export type { TakeoffHost } from "./takeoffHost";
export { ToolController } from "./toolController";

export function takeoffOperations({ state }: Pick<Adapter, "state">): TakeoffOperations {
  return { currentTakeoff: () => state.doc?.mk?.takeoff ?? null };
}
