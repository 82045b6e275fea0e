import type { Shell } from "../../startup/shell";

/** Tells the page of updates, and restarts the application when the person wants one. */
export function answerUpdates({ page, window, updates }: Shell): void {
  page.events.on("ready", () => updates.refresh());
  window.events.on("unsaved-changed", () => updates.refresh());
  window.events.on("kept-open", () => updates.keepOpen());
  page.on("desktop:update-restart", () => {
    if (!updates.restart()) updates.refresh();
  });
  updates.start();
}
