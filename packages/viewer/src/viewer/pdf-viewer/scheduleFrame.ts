import { nextFrame } from "../../layers/page-overlays/moments";
import type { ViewerState } from "./viewerState";

/** Puts work off to the next frame. */
export function scheduleFrame({ options }: Pick<ViewerState, "options">, work: () => void): void {
  if (options.scheduleFrame) options.scheduleFrame(work);
  else nextFrame(work);
}
