import type { Drawing } from "@app/state/drawing/drawing";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/rendererLibrary";

/** Which layers are on. */
type LayerStates = ReadonlyMap<string, boolean>;

/** How the layers of a drawing were when a person last switched one: they are so again when it is shown the next time. */
const switched = new WeakMap<Drawing, { readonly left: LayerStates; readonly inFile: LayerStates }>();

/** What the file itself says, before anybody switches a layer. */
const inFiles = new WeakMap<OptionalContentConfig, LayerStates>();

export function noteSwitched(drawing: Drawing, config: OptionalContentConfig): void {
  const left = statesOf(config);
  switched.set(drawing, { left, inFile: inFiles.get(config) ?? left });
}

export function forgetSwitched(drawing: Drawing): void {
  switched.delete(drawing);
}

/** True when that changes anything. Where the file says otherwise than it did, as after an undo, it is right. */
export function switchAsBefore(drawing: Drawing, config: OptionalContentConfig): boolean {
  inFiles.set(config, statesOf(config));
  const before = switched.get(drawing);
  const changed = layersOf(config).filter(
    ({ key, isOn }) => before?.inFile.get(key) === isOn && before.left.get(key) === !isOn,
  );
  for (const { id, isOn } of changed) config.setVisibility(id, !isOn, false);
  return changed.length > 0;
}

function statesOf(config: OptionalContentConfig): LayerStates {
  return new Map(layersOf(config).map(({ key, isOn }) => [key, isOn]));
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
