import { refreshSaveTarget } from "@app/drawings/save-state/saveWatch";
import type { DrawingOrigin } from "@app/model/hub/accounts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { hubStore } from "@app/state/hubStore";

/** Where open drawings came from. A drawing that has closed takes its record along. */
const origins = new WeakMap<Drawing, DrawingOrigin>();

/** A drawing of the library that the person has saved as a file on the disk since is at home there, and has none. */
export function originOf(drawing: Drawing | null): DrawingOrigin | null {
  const origin = (drawing && origins.get(drawing)) ?? null;
  return origin?.kind === "library" && drawing?.token ? null : origin;
}

/** With null the drawing is the person's own, and can be saved to the library as a new file. */
export function recordOrigin(drawing: Drawing, origin: DrawingOrigin | null): void {
  if (origin) origins.set(drawing, origin);
  else origins.delete(drawing);
  if (frontDrawing() !== drawing) return;
  hubStore.set({ open: origin });
  refreshSaveTarget();
}

onFrontChange(({ drawing }) => {
  const open = originOf(drawing);
  if (hubStore.get().open !== open) hubStore.set({ open });
});
