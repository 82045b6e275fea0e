/** Calls back when the window comes to a screen of another density, or the browser zooms. The answer ends that. */
export function followPixelRatio(changed: () => void): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  function listen(): void {
    const present = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
    const follow = () => {
      listen();
      changed();
    };
    present.addEventListener("change", follow, { once: true, signal });
  }
  listen();
  return () => listening.abort();
}
