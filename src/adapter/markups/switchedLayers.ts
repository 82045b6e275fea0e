import type { Drawing } from "@app/state/drawing/drawing";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/rendererLibrary";

/** Which layers are on. */
type LayerStates = ReadonlyMap<string, boolean>;

interface SwitchedLayers {
  readonly left: LayerStates;
  readonly inFile: LayerStates;
  /** The ids of those that are off. */
  readonly hidden: ReadonlySet<string>;
  readonly layers: readonly KnownLayer[];
}

/** How the layers of a drawing were when a person last switched one: they are so again when it is shown the next time. */
const switched = new WeakMap<Drawing, SwitchedLayers>();

/** How the layers of a drawing were when it was shown last, whoever made them so. */
const shown = new WeakMap<Drawing, LayerStates>();

/** What the file itself says, before anybody switches a layer. */
const inFiles = new WeakMap<OptionalContentConfig, LayerStates>();

export function noteSwitched(drawing: Drawing, config: OptionalContentConfig): void {
  const left = statesOf(config);
  const layers = layersOf(config);
  switched.set(drawing, { left, inFile: inFiles.get(config) ?? left, hidden: hiddenIn(config), layers });
  shown.set(drawing, left);
}

export function forgetSwitched(drawing: Drawing): void {
  switched.delete(drawing);
  shown.delete(drawing);
}

function hiddenIn(config: OptionalContentConfig): ReadonlySet<string> {
  return new Set(layersOf(config).flatMap(({ id, isOn }) => (isOn ? [] : [id])));
}

/** The ids of the layers that are hidden where a person shows others than the file does; null where both say the same. */
export function layersHiddenInstead(drawing: Drawing): ReadonlySet<string> | null {
  const { left, inFile, hidden = null } = switched.get(drawing) ?? {};
  const isAsInFile = [...(left ?? [])].every(([key, isOn]) => inFile?.get(key) === isOn);
  return isAsInFile ? null : hidden;
}

/** Whether a person switched on layers that the file itself hides. */
export function areHiddenOnesOn(drawing: Drawing): boolean {
  const { left, inFile } = switched.get(drawing) ?? {};
  return [...(left ?? [])].some(([key, isOn]) => isOn && inFile?.get(key) === false);
}

/**
 * True when that changes anything. Where the file says otherwise than it did, as after an undo, it is right. A layer that
 * came with the revision of a sheet is hidden when the drawing has others of its name, and all of them were.
 */
export function switchAsBefore(drawing: Drawing, config: OptionalContentConfig): boolean {
  inFiles.set(config, statesOf(config));
  const before = switched.get(drawing);
  const known = shown.get(drawing);
  const layers = layersOf(config);
  const formerKeys = formerKeysOf(layers, before?.layers ?? []);
  const switchedBefore = layers.filter(({ isOn }, index) => {
    const key = formerKeys[index]!;
    return before?.inFile.get(key) === isOn && before.left.get(key) === !isOn;
  });
  const hiddenByName = layers.filter(
    ({ key, name, isOn }) => isOn && known?.has(key) === false && isHidden(known, name),
  );
  for (const { id, isOn } of [...switchedBefore, ...hiddenByName]) config.setVisibility(id, !isOn, false);
  if (hiddenByName.length > 0) noteSwitched(drawing, config);
  shown.set(drawing, statesOf(config));
  const now = switched.get(drawing);
  if (now) switched.set(drawing, { ...now, hidden: hiddenIn(config) });
  return switchedBefore.length + hiddenByName.length > 0;
}

function isHidden(states: LayerStates, name: string | null): boolean {
  const alike = [...states].filter(([key]) => key.slice(key.indexOf(" ") + 1) === String(name));
  return alike.length > 0 && alike.every(([, isOn]) => !isOn);
}

function statesOf(config: OptionalContentConfig): LayerStates {
  return new Map(layersOf(config).map(({ key, isOn }) => [key, isOn]));
}

interface KnownLayer {
  readonly id: string;
  readonly name: string | null;
  readonly key: string;
  readonly isOn: boolean;
}

/** Where some layers of a name are gone, the ids tell which are left. */
function formerKeysOf(layers: readonly KnownLayer[], before: readonly KnownLayer[]): readonly string[] {
  const known = new Map(before.map((layer) => [layer.id, layer]));
  const renumbered = new Set(layers.filter(({ id, name }) => known.get(id)?.name !== name).map(({ name }) => name));
  return layers.map(({ id, name, key }) => (renumbered.has(name) ? key : known.get(id)!.key));
}

/** Edited pages come as a new file with other ids: layers are known by their names, and by their order within one name. */
function layersOf(config: OptionalContentConfig): KnownLayer[] {
  const counts = new Map<string | null, number>();
  return Array.from(config, ([id, { name, visible }]) => {
    const count = counts.get(name) ?? 0;
    counts.set(name, count + 1);
    return { id, name, key: `${count} ${name}`, isOn: visible };
  });
}
