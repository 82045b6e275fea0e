/** Runs an update at most once a frame, however often it is asked for. */
export function oncePerFrame(update: () => void): { readonly ask: () => void; readonly stop: () => void } {
  let frame: number | null = null;
  const run = () => {
    frame = null;
    update();
  };
  return {
    ask() {
      frame ??= requestAnimationFrame(run);
    },
    stop() {
      if (frame !== null) cancelAnimationFrame(frame);
      frame = null;
    },
  };
}
