const FRAME_MS = 16;
/** How long a busy page may put idle work off. */
const IDLE_PATIENCE_MS = 250;
const IDLE_MS = 50;

export function nextFrame(work: () => void): void {
  if (typeof requestAnimationFrame === "function") requestAnimationFrame(() => work());
  else setTimeout(work, FRAME_MS);
}

export function idleMoment(work: () => void): void {
  if (typeof requestIdleCallback === "function") requestIdleCallback(() => work(), { timeout: IDLE_PATIENCE_MS });
  else setTimeout(work, IDLE_MS);
}
