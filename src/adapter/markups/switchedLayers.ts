import type { Drawing } from "@app/state/drawing/drawing";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/types";

/** Which layers of a drawing were on when a person last switched one: they are so again when it is shown the next time. */
const switched = new WeakMap<Drawing, ReadonlyMap<string, boolean>>();

export function noteSwitched(drawing: Drawing, config: OptionalContentConfig): void {
  switched.set(drawing, new Map(layersOf(config).map(({ key, isOn }) => [key, isOn])));
}

/** True when that changes anything. */
export function switchAsBefore(drawing: Drawing, config: OptionalContentConfig): boolean {
  const before = switched.get(drawing);
  const changed = before ? layersOf(config).filter(({ key, isOn }) => (before.get(key) ?? isOn) !== isOn) : [];
  for (const { id, isOn } of changed) config.setVisibility(id, !isOn, false);
  return changed.length > 0;
}

/** Edited pages come as a new file with other ids: layers are known by their names, and by their order within one name. */
function layersOf(config: OptionalContentConfig) {
  const counts = new Map<string | null, number>();
  return Array.from(config, ([id, { name, visible }]) => {
    const count = counts.get(name) ?? 0;
    counts.set(name, count + 1);
    return { id, key: `${count} ${name}`, isOn: visible };
  });
}
