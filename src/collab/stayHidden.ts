import { onHiddenLayers } from "@app/adapter/markups/exchange/joinedLayers";
import { putMarkupLayers } from "@app/commands/markup-and-view/layers";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";

/** Prepares the layers of the drawing in front for markups that join it, of which `hiddenIds` must not come to light there. */
export function stayHidden(
  { store }: Drawing,
  joining: readonly Annotation[],
  hiddenIds: ReadonlySet<string>,
): readonly Annotation[] {
  const { layers } = appStore.get();
  const { markups, hidden } = onHiddenLayers(joining, hiddenIds, { layers, drawn: store.all() });
  putMarkupLayers(hidden);
  return markups;
}
