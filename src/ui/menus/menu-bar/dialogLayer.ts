/** The element at the end of the page that open menus and the bar's dialogs stand in. */
export function dialogLayer(): HTMLElement {
  const found = document.getElementById("dialog-layer");
  if (found) return found;
  const layer = document.createElement("section");
  layer.id = "dialog-layer";
  layer.ariaLabel = "Menus and dialogs";
  layer.className = "dialog-layer";
  layer.dataset.dialogLayer = "";
  document.body.append(layer);
  return layer;
}
