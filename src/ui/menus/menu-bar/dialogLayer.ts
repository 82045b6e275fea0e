/** The element at the end of the page that open menus and the bar's dialogs stand in. */
export function dialogLayer(): HTMLElement {
  const found = document.getElementById("dialog-layer");
  if (found) return found;
  const layer = document.createElement("div");
  layer.id = "dialog-layer";
  layer.className = "dialog-layer";
  layer.dataset.dialogLayer = "";
  document.body.append(layer);
  return layer;
}
