import { chooseRibbonTab } from "@app/commands/tool-choice/chooseTool";
import { showLeftPanel } from "@app/state/sidePanels";
import { addEscapeStep } from "@app/widgets/popup/escape";
import type { HelpTarget, TopMenu } from "./topics";

const RING_MS = 4000;
const LONGEST_WAIT_MS = 1500;
/** Between the control and the ring. */
const RING_GAP = 3;
/** What the caption needs below the control. */
const CAPTION_ROOM = 36;
/** As near to the window's right edge the caption runs to the left. */
const EDGE = 120;

const FOCUSABLE = "button, input, select, textarea, a[href], [tabindex]";

/** The one ring there is. */
interface Ring {
  readonly element: HTMLElement;
  /** Whether a menu was opened for it. */
  readonly isInMenu: boolean;
  readonly end: () => void;
}

let ring: Ring | null = null;
/** Grows with each call: an earlier one that still waits gives way. */
let calls = 0;

/** Opens what holds a control and draws a ring round it. False when the control didn't turn up. */
export async function showMe({ selector, label, ribbon, left, menu }: HelpTarget): Promise<boolean> {
  const call = ++calls;
  clearHelpRing();
  askForMenu(menu ?? null);
  if (ribbon && !shownElement(selector)) chooseRibbonTab(ribbon);
  if (left) showLeftPanel(left);
  const control = await waitForElement(selector, LONGEST_WAIT_MS);
  if (call !== calls) return false;
  if (!control) {
    if (menu) askForMenu(null);
    return false;
  }
  control.scrollIntoView({ block: "nearest", inline: "nearest" });
  const focusable = control.matches(FOCUSABLE) ? control : control.querySelector<HTMLElement>(FOCUSABLE);
  if (focusable && !focusable.matches(":disabled")) focusable.focus({ preventScroll: true });
  ring = drawRing(control, label, menu !== undefined);
  return true;
}

/** Without `closesMenu` the menu that the ring is in stays open. */
function clearHelpRing(closesMenu = true): void {
  const old = ring;
  ring = null;
  old?.end();
  old?.element.remove();
  if (old?.isInMenu && closesMenu) askForMenu(null);
}

/** For when the guide is closed: whatever still waits for its control points at nothing any more. */
export function endShowMe(): void {
  calls++;
  clearHelpRing();
}

/** Asks the menu bar to open a menu, or to close them all. */
function askForMenu(menu: TopMenu | null): void {
  window.dispatchEvent(new CustomEvent("quorvel:help-menu", { detail: menu }));
}

function shownElement(selector: string): HTMLElement | null {
  const elements = [...document.querySelectorAll<HTMLElement>(selector)];
  return elements.find((element) => element.checkVisibility({ visibilityProperty: true })) ?? null;
}

/** The element as soon as it is on screen; null when that takes too long. */
async function waitForElement(selector: string, milliseconds: number): Promise<HTMLElement | null> {
  const end = performance.now() + milliseconds;
  let element = shownElement(selector);
  while (!element && performance.now() < end) {
    await new Promise(requestAnimationFrame);
    element = shownElement(selector);
  }
  return element;
}

function drawRing(control: HTMLElement, label: string, isInMenu: boolean): Ring {
  const element = document.createElement("div");
  element.className = "help-ring";
  element.ariaHidden = "true";
  element.popover = "manual"; // menus stand in the browser's top layer, too
  const caption = document.createElement("span");
  caption.textContent = label;
  element.append(caption);
  document.body.append(element);
  element.showPopover();

  let frame = 0;
  const follow = () => {
    placeRing(element, control.getBoundingClientRect());
    frame = requestAnimationFrame(follow);
  };
  follow();
  const leaveMenu = () => clearHelpRing(false);
  const timer = setTimeout(leaveMenu, RING_MS);
  const removeEscape = addEscapeStep(() => clearHelpRing());
  window.addEventListener("pointerdown", leaveMenu, true);
  return {
    element,
    isInMenu,
    end() {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
      removeEscape();
      window.removeEventListener("pointerdown", leaveMenu, true);
    },
  };
}

function placeRing(element: HTMLElement, { left, top, right, bottom, width, height }: DOMRect): void {
  element.style.left = `${left - RING_GAP}px`;
  element.style.top = `${top - RING_GAP}px`;
  element.style.width = `${width + 2 * RING_GAP}px`;
  element.style.height = `${height + 2 * RING_GAP}px`;
  element.toggleAttribute("data-above", bottom + CAPTION_ROOM > window.innerHeight);
  element.toggleAttribute("data-leftwards", (left + right) / 2 > window.innerWidth - EDGE);
}
