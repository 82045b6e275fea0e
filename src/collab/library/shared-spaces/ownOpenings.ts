import { keptSetting } from "@app/model/keptSetting";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { LibraryItem } from "../store/libraryItems";

/**
 * When files of shared projects were opened in this browser, by their ids. The server's records are everybody's: what a
 * colleague has opened isn't recent here, and whoever only looks at a file changes nothing there.
 */
const kept = keptSetting(
  "quorvel-hub.opened",
  (stored): Readonly<Record<string, unknown>> => (isPlainObject(stored) ? stored : {}),
);
/** The latest stands last. */
const openings = new Map<string, unknown>(Object.entries(kept.get()));
kept.onSetElsewhere((all) => {
  for (const [id, opened] of Object.entries(all)) openings.set(id, opened);
});

const MOST = 200;

export function noteOpening({ id, opened }: LibraryItem): void {
  if (opened === null || openings.get(id) === opened) return;
  openings.delete(id);
  openings.set(id, opened);
  kept.set(Object.fromEntries([...openings].slice(-MOST)));
}

export function withOwnOpening(item: LibraryItem): LibraryItem {
  const opened = openings.get(item.id);
  return { ...item, opened: typeof opened === "string" ? opened : null };
}
