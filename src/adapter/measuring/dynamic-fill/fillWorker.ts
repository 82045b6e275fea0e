import { type FillSearch, findFilling } from "./filling";

/** Nobody's page stands still meanwhile, and a new worker is slow at first. */
const BUDGET = { room: 5000, outline: 1000 };

addEventListener("message", ({ data }: MessageEvent<FillSearch>) => postMessage(findFilling(data, BUDGET)));
