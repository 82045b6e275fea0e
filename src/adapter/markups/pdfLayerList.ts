/*
 * Flattens the nested order of a PDF into one list in which depth and parent keep the tree. The
 * order is walked first; then each known group is offered at the top level, where those already
 * placed are refused. The output, the placed ids and the counters are shared by the whole walk.
 */
import type { PdfLayer } from "@app/state/app-store/appState";
import { isPlainObject } from "@quorvel/core/plainObject";

const MAX_DEPTH = 32;
const MAX_ITEMS = 4096;
const MAX_NAME = 120;

export interface LayerGroup {
  readonly name?: string | null;
  readonly visible?: boolean;
}

/** The layers of a PDF as the layers panel lists them, by the order that the file gives; the others come last. */
export function pdfLayerList(groups: ReadonlyMap<string, LayerGroup>, order: readonly unknown[] | null): PdfLayer[] {
  const tree = new LayerTree(groups);
  tree.addAll(order ?? [], 0);
  for (const id of groups.keys()) tree.addGroup(id, 0);
  return tree.layers;
}

class LayerTree {
  readonly layers: PdfLayer[] = [];
  readonly #placed = new Set<string>();
  #items = 0;
  #labels = 0;

  constructor(private readonly groups: ReadonlyMap<string, LayerGroup>) {}

  /** A list within a list belongs to the layer before it. */
  addAll(items: readonly unknown[], depth: number, parent?: string): void {
    if (depth > MAX_DEPTH) return;
    let last: string | undefined;
    for (const item of items) {
      // Counted over all levels together, with unknown and repeated items included, so nesting
      // can't get round the limit.
      if (++this.#items > MAX_ITEMS) return;
      if (typeof item === "string") {
        if (this.addGroup(item, depth, parent)) last = item;
      } else if (Array.isArray(item)) {
        // In ["a", ["b"]], b gets depth 1 and parent a. With no layer before it, the list keeps
        // the outer parent.
        this.addAll(item, depth + 1, last ?? parent);
      } else if (isPlainObject(item)) {
        this.#addLabel(item, depth, parent);
        // A list after a label doesn't belong to the layer before that label.
        last = undefined;
      }
    }
  }

  /** False for one that isn't known, or has its place. */
  addGroup(id: string, depth: number, parent?: string): boolean {
    const group = this.groups.get(id);
    if (!group || this.#placed.has(id)) return false;
    this.#placed.add(id);
    this.layers.push({
      id,
      name: group.name?.trim() || "Layer",
      visible: group.visible !== false,
      ...placeOf(depth, parent),
    });
    return true;
  }

  #addLabel({ name, order }: Record<string, unknown>, depth: number, parent?: string): void {
    const id = `label:${++this.#labels}`;
    const text = (typeof name === "string" && name.trim()) || "Group";
    this.layers.push({ id, name: text.slice(0, MAX_NAME), visible: true, group: true, ...placeOf(depth, parent) });
    if (Array.isArray(order)) this.addAll(order, depth + 1, id);
  }
}

function placeOf(depth: number, parent?: string): Pick<PdfLayer, "depth" | "parent"> {
  // Spreading false adds nothing, so top-level layers have neither key.
  return { ...(depth > 0 && { depth }), ...(parent !== undefined && { parent }) };
}
