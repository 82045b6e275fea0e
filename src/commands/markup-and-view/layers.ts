import { appStore, type MarkupLayer, showToast } from "@app/state/app-store";
import { callEngine } from "@app/state/engine-access";

export function setMarkupLayers(layers: readonly MarkupLayer[]): void {
  appStore.set({ layers });
  callEngine("Changing layers", (adapter) => adapter.setLayers(layers));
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
