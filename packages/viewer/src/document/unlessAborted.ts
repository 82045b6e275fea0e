/** Null when the signal aborts first. */
export function unlessAborted<Result>(step: Promise<Result>, signal: AbortSignal | undefined): Promise<Result | null> {
  if (!signal) return step;
  return new Promise((resolve, reject) => {
    const giveUp = () => resolve(null);
    signal.addEventListener("abort", giveUp, { once: true });
    // Once the returned promise has settled, a later result or failure of the step changes
    // nothing; the listener goes either way.
    step.then(resolve, reject).finally(() => signal.removeEventListener("abort", giveUp));
  });
}
