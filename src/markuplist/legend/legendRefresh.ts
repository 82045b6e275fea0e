import { appStore } from "@app/state/app-store/appStore";
import { frontDrawing } from "@app/state/drawing/front";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { isSetKnownFor, legendEntries, refreshLegend } from "./legendMarkups";

/** A burst of changes, a drag say, writes each legend once. */
const QUIET_MS = 200;

/**
 * Brings the legends of the drawing in front up to date, and gives how many were written. One that lists a whole set stays
 * as it is while fewer drawings of the set are known than when it was written: it would lose their rows. In a live session an
 * older one of text stays, too: everybody's window would put a new legend in its place.
 */
export function refreshAllLegends(): number {
  const listed = new Set(appStore.get().markups.map(({ id }) => id));
  const drawing = frontDrawing();
  const isShared = drawing !== null && Boolean(liveSessionHooks.savingOf?.(drawing));
  // While a drawing is still being read the list may be that of the one before, and a legend must not show it.
  const followed = legendEntries().filter(({ markup, settings }) => {
    if (isShared && markup.type === "freetext") return false;
    return listed.has(markup.id) && (settings.scope !== "set" || isSetKnownFor(markup.id));
  });
  const ids = followed.map(({ markup }) => markup.id);
  return ids.filter((id) => refreshLegend(id)).length;
}

let isWatching = false;

/** Keeps the legends up to date until the function that it gives is called. There is one watch at a time. */
export function watchLegends(): () => void {
  if (isWatching) return () => {};
  isWatching = true;
  let { markups, layers } = appStore.get();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const off = appStore.subscribe(() => {
    const now = appStore.get();
    if (now.markups === markups && now.layers === layers) return;
    ({ markups, layers } = now);
    clearTimeout(timer);
    timer = setTimeout(refreshQuietly, QUIET_MS);
  });
  return () => {
    off();
    clearTimeout(timer);
    isWatching = false;
  };
}

function refreshQuietly(): void {
  try {
    refreshAllLegends();
  } catch (error) {
    // Nobody asked for it just now, and the next change tries again.
    console.error("The legends could not be brought up to date:", error);
  }
}
