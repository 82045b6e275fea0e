/*
 * Takes layer names from incoming markups and appends the unknown ones to the adapter's list, then
 * hands that same array to the app store.
 */
import type { MarkupLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Adapter } from "../../engine/adapter";

const MAX_NEW_LAYERS = 50;
/** Colleagues can send ever new ones. */
const MAX_LAYERS = 1000;

/** Lists the layers that markups from elsewhere are on, shown and unlocked. */
export function addMissingLayers({ state }: Pick<Adapter, "state">, markups: readonly Annotation[]): void {
  const known = new Set(state.layers.map(({ name }) => name));
  const names = new Set<string>();
  // With 980 known layers there is room for 20, not 50. From 1000 on it is zero or less, so the
  // loop stops at its first markup and nothing is added.
  const room = Math.min(MAX_NEW_LAYERS, MAX_LAYERS - known.size);
  for (const { data } of markups) {
    if (names.size >= room) break;
    const name = data[MARKUP_DATA_KEYS.layer];
    if (typeof name === "string" && name && !known.has(name)) names.add(name);
  }
  if (names.size === 0) return;
  const added = Array.from(names, (name): MarkupLayer => ({ name, visible: true, locked: false }));
  state.layers = [...state.layers, ...added];
  appStore.set({ layers: state.layers });
}
