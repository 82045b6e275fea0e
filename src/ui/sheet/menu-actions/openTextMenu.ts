import { viewerStore } from "@app/state/viewer-store";

/** Opens the menu of the selected text under it. False when there is nothing to open, or the person wants no such menus. */
export function openTextMenu(): boolean {
  const { textSelection, menu, settings } = viewerStore.get();
  if (!textSelection || menu || !settings.contextMenu) return false;
  const { page, box } = textSelection;
  const at = { x: box.x, y: box.y + box.height };
  viewerStore.set({ menu: { at, target: { kind: "text" }, page, pdf: null, linkId: null } });
  return true;
}
