import type { PdfLayer } from "@app/state/app-store/appState";

const MAX_PARENTS = 64;
const MAX_ITEMS = 10_000;

/** A layer or a group of layers as the panel shows it. */
export interface ShownLayer {
  readonly layer: PdfLayer;
  readonly isVisible: boolean;
  readonly isLocked: boolean;
  /** A layer above it is hidden. */
  readonly isHiddenAbove: boolean;
  /** What its eye shows or hides. */
  readonly switched: readonly string[];
  readonly isFirst: boolean;
  readonly isLast: boolean;
}

export function shownLayers(layers: readonly PdfLayer[]): ShownLayer[] {
  const byId = new Map(layers.map((layer) => [layer.id, layer]));
  const leaves = leavesOf(layers, byId);
  const siblings = new Map<string | undefined, PdfLayer[]>();
  for (const layer of layers) siblings.set(layer.parent, [...(siblings.get(layer.parent) ?? []), layer]);

  const isHiddenAbove = ({ parent }: PdfLayer): boolean => {
    let above = parent === undefined ? undefined : byId.get(parent);
    for (let steps = 0; above && steps < MAX_PARENTS; steps++) {
      // A group hides nothing by itself: each of its layers can be shown again alone, the last one that was hidden too.
      if (!above.group && !above.visible) return true;
      above = above.parent === undefined ? undefined : byId.get(above.parent);
    }
    return false;
  };
  return layers.map((layer) => {
    const below = leaves.get(layer.id) ?? [];
    const beside = siblings.get(layer.parent)!;
    return {
      layer,
      isVisible: layer.group ? below.length > 0 && below.every(({ visible }) => visible) : layer.visible,
      isLocked: layer.locked === true || (!!layer.group && below.length > 0 && below.every(({ locked }) => locked)),
      isHiddenAbove: isHiddenAbove(layer),
      switched: [...(layer.group ? [] : [layer.id]), ...below.map(({ id }) => id)],
      isFirst: beside[0] === layer,
      isLast: beside.at(-1) === layer,
    };
  });
}

/** For each item the layers below it that are no groups. */
function leavesOf(layers: readonly PdfLayer[], byId: ReadonlyMap<string, PdfLayer>): Map<string, PdfLayer[]> {
  const leaves = new Map<string, PdfLayer[]>();
  for (const layer of layers.slice(0, MAX_ITEMS)) {
    if (layer.group) continue;
    let { parent } = layer;
    for (let steps = 0; parent !== undefined && steps < MAX_PARENTS; steps++) {
      const below = leaves.get(parent);
      if (below) below.push(layer);
      else leaves.set(parent, [layer]);
      parent = byId.get(parent)?.parent;
    }
  }
  return leaves;
}
