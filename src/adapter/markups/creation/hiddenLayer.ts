/*
 * Compares the layers of the given markups with the hidden ones in the app store and, on a match,
 * shows a toast whose button opens the layers panel.
 */
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { showLeftPanel } from "@app/state/sidePanels";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readLayerName } from "@quorvel/annotations/model/reviewData";

/** New markups on a hidden layer would vanish without a word. True when the person was told. */
export function tellIfHidden(markups: readonly Annotation[]): boolean {
  const hidden = new Set(
    appStore
      .get()
      .layers.filter(({ visible }) => !visible)
      .map(({ name }) => name),
  );
  // The first match is enough: markups on two hidden layers still give one message, which names
  // the layer of the earlier markup.
  const name = markups
    .map(({ data }) => readLayerName(data[MARKUP_DATA_KEYS.layer]))
    .find((layer) => hidden.has(layer));
  if (name === undefined) return false;
  const action = { label: "Layers", run: () => showLeftPanel("layers") };
  showToast(`The layer "${name}" is hidden, and what you draw on it, too.`, "info", action);
  return true;
}
