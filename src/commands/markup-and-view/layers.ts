import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import type { MarkupLayer } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteUndoable } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";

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

/** Shows, hides, locks or unlocks a layer. Undo takes it back: else it would change markups that nobody sees. */
export function switchMarkupLayer({ name, visible, locked }: MarkupLayer, to: Partial<MarkupLayer>): void {
  const put = (state: Partial<MarkupLayer>) => {
    setMarkupLayers(appStore.get().layers.map((layer) => (layer.name === name ? { ...layer, ...state } : layer)));
    const front = frontDrawing();
    if (front) noteUndoable(front); // its file tells which layers are hidden
  };
  put(to);
  recordCustomSteps([{ what: `Switch layer ${name}`, undo: () => put({ visible, locked }), redo: () => put(to) }]);
}

export function addLayer(typed: string): void {
  const name = typed.trim();
  if (!name) return;
  const { layers } = appStore.get();
  if (layers.some((layer) => layer.name.toLowerCase() === name.toLowerCase())) {
    showToast(`A layer called "${name}" already exists.`, "error");
    return;
  }
  setMarkupLayers([...layers, { name, visible: true, locked: false }]);
}

/** Shows or hides a layer of the PDF; a locked one stays as it is. */
export function setPdfLayerVisibility(id: string, visible: boolean): void {
  const { pdfLayers } = appStore.get();
  const layer = pdfLayers.find((candidate) => candidate.id === id);
  if (!layer || layer.locked) return;
  appStore.set({ pdfLayers: pdfLayers.with(pdfLayers.indexOf(layer), { ...layer, visible }) });
  callEngine("Changing layers", (adapter) => adapter.setPdfLayerVisible(id, visible));
}
