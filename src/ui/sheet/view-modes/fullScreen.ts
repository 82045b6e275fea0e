import { showToast } from "@app/state/app-store/toasts";

/** Gives the page the whole screen, or its window back. */
export function toggleFullScreen(): void {
  setFullScreen(!document.fullscreenElement, () => showToast("The browser would not give its whole screen."));
}

/** A presentation goes on in the window where the browser refuses. */
export function setFullScreen(on: boolean, onRefusal = () => {}): void {
  const { documentElement, fullscreenElement } = document;
  if (on === Boolean(fullscreenElement)) return;
  const change = on ? documentElement.requestFullscreen?.() : document.exitFullscreen();
  if (change) change.catch(onRefusal);
  else onRefusal();
}
