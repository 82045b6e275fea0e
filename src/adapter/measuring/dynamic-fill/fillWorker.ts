import type { FillRequest } from "./fillInWorker";
import { findFilling } from "./filling";
import type { WallSegment } from "./rings";

/** Nobody's page stands still meanwhile, and a new worker is slow at first. */
const BUDGET = { room: 5000, outline: 1000 };

let sheet: readonly WallSegment[] = [];

addEventListener("message", ({ data }: MessageEvent<FillRequest>) => {
  sheet = data.lines ?? sheet;
  postMessage(findFilling({ ...data, lines: sheet }, BUDGET));
});
