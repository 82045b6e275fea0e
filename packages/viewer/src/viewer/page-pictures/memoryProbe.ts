/*
 * Adds a `parts` function to a global probe object if one exists when `fillMemoryProbe` runs;
 * otherwise nothing happens. Each call of `parts` reads the cache, the pool and the built pages
 * afresh.
 */
import type { PdfViewerState } from "../pdf-viewer/pdfViewerState";

/** Lets whoever measures the page's memory ask what the pictures take, when a probe stands ready for it. */
export function fillMemoryProbe(state: PdfViewerState): void {
  const probe = (globalThis as { __peakProbe?: unknown }).__peakProbe;
  if (typeof probe === "object" && probe !== null) Object.assign(probe, { parts: () => pictureMemory(state) });
}

function pictureMemory({ renderer, pool, built }: PdfViewerState): object {
  const { held, heldBytes } = pool.stats;
  const cache = renderer?.cache;
  const entries = cache?.entries() ?? [];
  // Keyed by pixels, so that a picture that is both cached and shown counts once; `shownAlone`
  // adds those on a page that the cache no longer lists.
  const stored = new Map(entries.map((entry) => [entry.pixels, entry]));
  const shownAlone = [...built.values()]
    .flatMap(({ main, backdrop }) => [main.borrowed, backdrop.borrowed])
    .filter((picture) => picture !== null && !stored.has(picture.pixels));
  const backing = [...stored.values(), ...shownAlone];
  const farMargin = cache?.farMargin ?? Number.POSITIVE_INFINITY;
  return {
    cacheEntries: entries.length,
    cacheBytes: cache?.bytes ?? 0,
    cacheMaxBytes: cache?.maxBytes ?? 0,
    shown: cache?.shownCount ?? 0,
    shownBytes: cache?.shownBytes ?? 0,
    poolHeld: held,
    poolBytes: heldBytes,
    backingCanvases: backing.length + held,
    backingBytes: backing.reduce((sum, picture) => sum + picture!.width * picture!.height * 4, heldBytes),
    farMargin: Number.isFinite(farMargin) ? farMargin : null,
    cachePages: [...new Set(entries.map(({ request }) => request.page))].sort((a, b) => a - b),
  };
}
