import { type FillSearch, findFilling } from "./filling";

/** Nobody's page stands still meanwhile, and a new worker is slow at first. */
const BUDGET = { room: 2000, outline: 600 };

addEventListener("message", ({ data }: MessageEvent<FillSearch>) => postMessage(findFilling(data, BUDGET)));
