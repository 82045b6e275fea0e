import { viewerStore } from "@app/state/viewer-store/viewerStore";

const IDLE_MS = 3000;
let fading: ReturnType<typeof setTimeout> | undefined;

/** Shows the page bar, and lets it fade after a while if the person wants that. */
export function wakePageBar(): void {
  const { classList } = document.documentElement;
  const { fadePageBar } = viewerStore.get().settings;
  clearTimeout(fading);
  classList.toggle("fade-page-bar", fadePageBar);
  classList.remove("idle");
  if (fadePageBar) fading = setTimeout(() => classList.add("idle"), IDLE_MS);
}

/** Tints form fields that can be filled in, unless the person doesn't want that. */
export function applyFieldHighlight(): void {
  const { fieldHighlight } = viewerStore.get().settings;
  document.documentElement.classList.toggle("no-field-highlight", !fieldHighlight);
}
