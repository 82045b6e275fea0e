/*
 * Looks up the takeoff anew at each call, and gives null when there is none.
 */
import type { TakeoffOperations } from "@app/state/engine-access/operations/takeoff";
import type { Adapter } from "../../engine/adapter";

export function takeoffOperations({ state }: Pick<Adapter, "state">): TakeoffOperations {
  return { currentTakeoff: () => state.doc?.mk?.takeoff ?? null };
}
