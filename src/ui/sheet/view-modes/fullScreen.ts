/** Gives the page the whole screen, or its window back. */
export function toggleFullScreen(): void {
  const { documentElement, fullscreenElement } = document;
  const change = fullscreenElement ? document.exitFullscreen() : documentElement.requestFullscreen?.();
  // A browser that refuses leaves everything as it is.
  change?.catch(() => {});
}
