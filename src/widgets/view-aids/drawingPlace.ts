import { isFocusByKey } from "./dialogFocus";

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

/** Gives the drawing the focus, and tells whether it has it: what takes its keys, or its place while there is nothing yet. */
export function focusDrawing(): boolean {
  const place = drawingPlace();
  if (!place) return false;
  const { stage, input } = place;
  if (!stage.hasAttribute("tabindex")) stage.tabIndex = -1;
  if (!stage.ariaLabel) stage.ariaLabel = "Drawing";
  stage.focus({ preventScroll: true });
  input.focus({ preventScroll: true });
  return stage.contains(document.activeElement);
}

/** Whether a modal dialog or a menu is open: what lies behind it must stay as it is. Cards and prompts hold up nothing. */
export function isLayerOpen(): boolean {
  return document.querySelector('dialog[open], [role="dialog"][aria-modal="true"], [role="menu"]') !== null;
}

const BARS = '[role="toolbar"], .tools-row, .appbar, .header, .toast';

export function isOnBar(target: EventTarget | null): boolean {
  const control = target instanceof Element ? target.closest('button, [role="tab"]') : null;
  return Boolean(control?.closest(BARS));
}

/**
 * Whether Escape leads from a bar to the drawing, and leaves its selection and tool as they are. Whoever has pressed a
 * button with the pointer is at the drawing already, and means these.
 */
export function leavesBar({ key, target }: KeyboardEvent): boolean {
  return key === "Escape" && isFocusByKey() && isOnBar(target);
}
