/** The element in which the sheets are shown. */
export function drawingView(): HTMLElement | null {
  return document.querySelector<HTMLElement>("#drawing .viewport");
}
