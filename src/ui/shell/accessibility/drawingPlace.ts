/** Where the drawing stands on the page, for those who reach it by keyboard. */
export interface DrawingPlace {
  readonly stage: HTMLElement;
  /** Takes the keys and the pointer of the drawing, and scrolls it. */
  readonly input: HTMLElement;
}

export function drawingPlace(): DrawingPlace | null {
  const stage = document.querySelector<HTMLElement>(".stage");
  if (!stage) return null;
  const viewport = stage.querySelector<HTMLElement>('[data-testid="viewport"]');
  return { stage, input: viewport?.querySelector<HTMLElement>(":scope > [tabindex='0']") ?? viewport ?? stage };
}

/** Whether a modal dialog or a menu is open: what lies behind it must stay as it is. Cards and prompts hold up nothing. */
export function isLayerOpen(): boolean {
  return document.querySelector('dialog[open], [role="dialog"][aria-modal="true"], [role="menu"]') !== null;
}
