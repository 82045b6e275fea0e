/** Gives the page the whole screen, or its window back. */
export function toggleFullScreen(): void {
  setFullScreen(!document.fullscreenElement);
}

export function setFullScreen(on: boolean): void {
  const { documentElement, fullscreenElement } = document;
  if (on === Boolean(fullscreenElement)) return;
  const change = on ? documentElement.requestFullscreen?.() : document.exitFullscreen();
  // A browser that refuses leaves everything as it is.
  change?.catch(() => {});
}
