const FRAME_MS = 16;

export function nextFrame(work: () => void): void {
  if (typeof requestAnimationFrame === "function") requestAnimationFrame(() => work());
  else setTimeout(work, FRAME_MS);
}

/** A covered window may count as visible, and get no frames all the same. */
const LONGEST_FRAME_MS = 250;

/** Settles once what was just done is on the screen; at once where the page is out of sight. */
export function afterPaint(): Promise<void> {
  return whileInSight((done) => {
    nextFrame(() => setTimeout(done));
    setTimeout(done, LONGEST_FRAME_MS);
  });
}

/** Waits until `done` is called, but no longer than the page is in sight: one that closes has no later. */
export function whileInSight(wait: (done: () => void) => void): Promise<void> {
  return new Promise((resolve) => {
    const { document } = globalThis;
    if (document?.visibilityState !== "visible") {
      resolve();
      return;
    }
    const done = () => {
      document.removeEventListener("visibilitychange", done);
      resolve();
    };
    document.addEventListener("visibilitychange", done);
    wait(done);
  });
}
