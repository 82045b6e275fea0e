import { hubStore, navigateHub } from "@app/adapter/models/hubStore";
import { showsDrawing } from "@app/model/hub/routes";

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
