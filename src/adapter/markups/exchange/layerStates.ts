import { sameFields } from "@app/model/measuring/quantity-units/measureTools";
import type { MarkupLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readLayerName } from "@quorvel/annotations/model/reviewData";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";

const MAX_TOLD_LAYERS = 1000;

/** What a drawing keeps of its layers. All others are shown and free, and their markups name them. */
export function layersToKeep(layers: readonly MarkupLayer[]): MarkupLayer[] {
  return layers.filter(({ visible, locked, made }) => !visible || locked || made);
}

export function readLayerStates(text: string): MarkupLayer[] {
  const list = parseJson(text); // where it can't be read all are shown: nothing is lost but the choice
  const told = Array.isArray(list) ? list.slice(0, MAX_TOLD_LAYERS).filter(isPlainObject) : [];
  const layers = told.map(({ name, visible, locked, made }) => ({
    name: readLayerName(name),
    visible: visible !== false,
    locked: locked === true,
    ...(made === true && { made }),
  }));
  return [...new Map(layers.map((layer) => [layer.name, layer])).values()];
}

/** Hides, locks and adds layers as a drawing tells. With `replace` all others are shown and free, and no longer kept by it. */
export function switchLayers(
  adapter: Pick<Adapter, "state" | "setLayers">,
  told: readonly MarkupLayer[],
  { replace }: { readonly replace: boolean },
): void {
  const { layers } = adapter.state;
  const byName = new Map(told.map((layer) => [layer.name, layer]));
  const known = layers.map((layer) => {
    const { name } = layer;
    const next = byName.get(name) ?? (replace ? { name, visible: true, locked: false } : layer);
    const kept = layer.made && !replace ? { ...next, made: layer.made } : next;
    return sameFields(kept, layer) ? layer : kept;
  });
  const added = told.filter(({ name }) => !layers.some((layer) => layer.name === name));
  if (added.length === 0 && known.every((layer, index) => layer === layers[index])) return;
  const next = [...known, ...added];
  appStore.set({ layers: next });
  adapter.setLayers(next);
}

/** The names of the layers that markups are on. */
export function layersOf(markups: readonly Annotation[]): Set<string> {
  return new Set(markups.map(({ data }) => readLayerName(data[MARKUP_DATA_KEYS.layer])));
}

/** Lists have one row for a group, and who hides that means all of it. */
export function isHiddenByPerson({ hiddenMarkups, drawing }: OpenDrawing, markup: Annotation): boolean {
  const seen = new Set<Annotation>();
  let next: Annotation | undefined = markup;
  while (next && !seen.has(next)) {
    if (hiddenMarkups.has(next.id)) return true;
    seen.add(next);
    next = next.inReplyTo === null ? undefined : drawing.store.get(next.inReplyTo);
  }
  return false;
}

/** The ids of the markups in front that a layer or a filter keeps off the sheet. */
export function unseenMarkups({ doc, layers }: Pick<Adapter["state"], "doc" | "layers">): Set<string> {
  if (!doc) return new Set();
  const { drawing, hiddenMarkups, layerHidden = [] } = doc;
  const markups = drawing.store.all();
  const filteredOut = hiddenMarkups?.size ? markups.filter((markup) => isHiddenByPerson(doc, markup)) : [];
  return new Set([...idsOnHiddenLayers(layers, markups), ...filteredOut.map(({ id }) => id), ...layerHidden]);
}

/** The ids of the markups on hidden layers. Answers are where the markup is that they answer. */
export function idsOnHiddenLayers(layers: readonly MarkupLayer[], markups: readonly Annotation[]): Set<string> {
  const names = new Set(layers.filter(({ visible }) => !visible).map(({ name }) => name));
  if (names.size === 0) return new Set();
  const byId = new Map(markups.map((markup) => [markup.id, markup]));
  const subjectOf = (markup: Annotation) => {
    const seen = new Set([markup]);
    let subject = markup;
    for (;;) {
      const parent = subject.replyType === "group" ? undefined : byId.get(subject.inReplyTo ?? "");
      if (!parent || seen.has(parent)) return subject;
      seen.add(parent);
      subject = parent;
    }
  };
  const isHidden = (markup: Annotation) => names.has(readLayerName(subjectOf(markup).data[MARKUP_DATA_KEYS.layer]));
  return new Set(markups.filter(isHidden).map(({ id }) => id));
}
