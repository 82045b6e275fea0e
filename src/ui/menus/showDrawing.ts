import { showsDrawing } from "@app/model/hub/routes";
import { hubStore, navigateHub } from "@app/state/hubStore";

/** Leaves the home area, which lies over the drawing and its tools. */
export function showDrawing(): void {
  if (!showsDrawing(hubStore.get().route)) navigateHub({ view: "viewer" });
}

/** For commands whose work is seen on the drawing. */
export function onDrawing(run: () => unknown): () => unknown {
  return () => {
    showDrawing();
    return run();
  };
}
