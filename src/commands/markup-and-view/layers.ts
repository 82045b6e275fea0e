import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import type { MarkupLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteUndoable } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { DEFAULT_LAYER } from "@quorvel/annotations/model/reviewData";

export function setMarkupLayers(layers: readonly MarkupLayer[]): void {
  appStore.set({ layers });
  callEngine("Changing layers", (adapter) => adapter.setLayers(layers));
}

/** Adds layers, and gives those of the same name this state. */
export function putMarkupLayers(changed: readonly MarkupLayer[]): void {
  if (changed.length === 0) return;
  const all = [...appStore.get().layers, ...changed];
  setMarkupLayers([...new Map(all.map((layer) => [layer.name, layer])).values()]);
}

/** Changes what the drawing's file tells of its layers. */
function changeLayers(change: (layers: readonly MarkupLayer[]) => readonly MarkupLayer[]): void {
  setMarkupLayers(change(appStore.get().layers));
  const front = frontDrawing();
  if (front) noteUndoable(front);
}

/** Shows, hides, locks or unlocks a layer. Undo takes it back: else it would change markups that nobody sees. */
export function switchMarkupLayer({ name, visible, locked }: MarkupLayer, to: Partial<MarkupLayer>): void {
  const put = (state: Partial<MarkupLayer>) =>
    changeLayers((layers) => layers.map((layer) => (layer.name === name ? { ...layer, ...state } : layer)));
  put(to);
  recordCustomSteps([{ what: `Switch layer ${name}`, undo: () => put({ visible, locked }), redo: () => put(to) }]);
}

/** Undo takes it back: the drawing keeps it from now on, and nothing else removes one. */
export function addLayer(typed: string): void {
  const name = typed.trim();
  if (!name) return;
  const { layers } = appStore.get();
  if (layers.some((layer) => layer.name.toLowerCase() === name.toLowerCase())) {
    showToast(`A layer called "${name}" already exists.`, "error");
    return;
  }
  const others = (all: readonly MarkupLayer[]) => all.filter((layer) => layer.name !== name);
  const add = () => changeLayers((all) => [...others(all), { name, visible: true, locked: false, made: true }]);
  const remove = () => {
    const { markups, layer } = appStore.get();
    if (markups.some((markup) => markup.layer === name)) return; // a colleague's may have come onto it
    if (layer === name) appStore.set({ layer: DEFAULT_LAYER });
    changeLayers(others);
  };
  add();
  recordCustomSteps([{ what: `Add layer ${name}`, undo: remove, redo: add }]);
}

/** Shows or hides a layer of the PDF; a locked one stays as it is. */
export function setPdfLayerVisibility(id: string, visible: boolean): void {
  const { pdfLayers } = appStore.get();
  const layer = pdfLayers.find((candidate) => candidate.id === id);
  if (!layer || layer.locked) return;
  appStore.set({ pdfLayers: pdfLayers.with(pdfLayers.indexOf(layer), { ...layer, visible }) });
  callEngine("Changing layers", (adapter) => adapter.setPdfLayerVisible(id, visible));
}
