import { uniqueName } from "@app/model/uniqueName";
import type { MarkupLayer } from "@app/state/app-store/appState";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { DEFAULT_LAYER, MARKUP_LIMITS, readLayerName } from "@quorvel/annotations/model/reviewData";
import { layersOf } from "./layerStates";

export interface JoinedMarkups {
  readonly markups: readonly Annotation[];
  /** The layers that keep them out of sight. */
  readonly hidden: readonly MarkupLayer[];
}

/**
 * Markups that a layer hid in the file that they come from, and that joined another one, must not come to light there. Where
 * others are shown on a layer of that name, the hidden ones get a layer of their own.
 */
export function onHiddenLayers(
  markups: readonly Annotation[],
  hiddenByLayer: ReadonlySet<string>,
  { layers, drawn }: { readonly layers: readonly MarkupLayer[]; readonly drawn: readonly Annotation[] },
): JoinedMarkups {
  // Answers are hidden with what they answer, whatever layer they name.
  const heads = markups.filter(({ inReplyTo, replyType }) => inReplyTo === null || replyType === "group");
  const hidden = new Set(heads.filter(({ id }) => hiddenByLayer.has(id)));
  if (hidden.size === 0) return { markups, hidden: [] };
  const inUse = layersOf([...drawn, ...heads.filter((markup) => !hidden.has(markup))]).add(DEFAULT_LAYER);
  const taken = new Set([...layers.map(({ name }) => name), ...inUse].map((name) => name.toLowerCase()));
  const names = new Map<string, string>();
  for (const name of layersOf([...hidden])) {
    const isHidden = layers.some((layer) => layer.name === name && !layer.visible);
    names.set(name, isHidden || !inUse.has(name) ? name : uniqueName(nameOfHidden(name), taken));
  }
  const { layer } = MARKUP_DATA_KEYS;
  const settled = (markup: Annotation): Annotation => {
    const name = readLayerName(markup.data[layer]);
    const now = names.get(name);
    if (!hidden.has(markup) || now === undefined || now === name) return markup;
    return { ...markup, data: { ...markup.data, [layer]: now } };
  };
  const isLocked = (name: string) => layers.some((known) => known.name === name && known.locked);
  return {
    markups: markups.map(settled),
    hidden: Array.from(names.values(), (name) => ({ name, visible: false, locked: isLocked(name) })),
  };
}

const HIDDEN = " (hidden)";
/** For a number behind it. */
const SPARE = 6;

const nameOfHidden = (name: string) => name.slice(0, MARKUP_LIMITS.layer - HIDDEN.length - SPARE).trim() + HIDDEN;
