/** Settles when nothing else is going on, or after this time all the same. Outside a window there is only a short rest. */
export function idleMoment(mostMs?: number): Promise<void> {
  return new Promise((resolve) => {
    if (typeof requestIdleCallback === "function") requestIdleCallback(() => resolve(), { timeout: mostMs });
    else setTimeout(resolve, 16);
  });
}
