import { pauseEvery } from "@quorvel/core/events/yieldToLoop";

/** To be awaited again and again while markups are read or written: a page that doesn't answer for longer feels stuck. */
export const pause = pauseEvery(12);
