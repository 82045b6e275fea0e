import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { drawingPlace, isLayerOpen } from "@app/widgets/view-aids/drawingPlace";
import { clamp } from "@quorvel/core/geometry/numbers";
import { openSelectionMenu } from "./openMenus";
import { selectionClientBox } from "./runMenuAction";

/** Opens the menu of the selected text or markups, or else that of the sheet. False when the key belongs to others. */
export function openMenuByKey(): boolean {
  const { settings, compare } = viewerStore.get();
  const place = drawingPlace();
  if (!place || !settings.contextMenu || compare || isLayerOpen()) return false;
  return openTextMenu() || openMenuAtSelection(place.input) || openMenuInMiddle(place.input);
}

/** Under the selected text. */
export function openTextMenu(): boolean {
  const { textSelection, menu, settings } = viewerStore.get();
  if (!textSelection || menu || !settings.contextMenu) return false;
  const { page, box } = textSelection;
  const at = { x: box.x, y: box.y + box.height };
  viewerStore.set({ menu: { at, target: { kind: "text" }, page, pdf: null, linkId: null } });
  return true;
}

/** Markups may be larger than what is seen of the sheet, or lie outside. */
function openMenuAtSelection(sheet: HTMLElement): boolean {
  const { left, top, right, bottom } = sheet.getBoundingClientRect();
  const box = selectionClientBox();
  const at = box ? { x: box.x, y: box.y + box.height } : { x: left, y: top };
  return openSelectionMenu({ x: clamp(at.x, left, right), y: clamp(at.y, top, bottom) });
}

/** A right click there, so that a tool that is drawing gets it as it gets that of the mouse. */
function openMenuInMiddle(sheet: HTMLElement): boolean {
  const { left, top, width, height } = sheet.getBoundingClientRect();
  const at = { clientX: left + width / 2, clientY: top + height / 2 };
  return !sheet.dispatchEvent(new MouseEvent("contextmenu", { ...at, bubbles: true, cancelable: true }));
}
