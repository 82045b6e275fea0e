import { isTextEntryTarget } from "@app/model/shortcuts/shortcutKeys";
import { appStore } from "@app/state/app-store/appStore";
import { accessibleFieldLabel, focusAgain } from "@app/widgets/view-aids/dialogFocus";
import { drawingPlace } from "@app/widgets/view-aids/drawingPlace";
import { oncePerFrame } from "@app/widgets/view-aids/frameUpdates";
import { controlNear, type ListRow, rowOf } from "@app/widgets/view-aids/rowFocus";

const MAX_REMEMBERED = 16;
const PRESS_ENDS = ["pointerup", "pointercancel"] as const;

/** The person goes on in the same one while it is there. */
const REGIONS = ".panel, .stage";
/** Its name, or the chosen one of its tabs. */
const PANEL_HEAD = "h2[tabindex], [role='tab'][aria-selected='true']";
const HOME_BUTTON = ".appbar .home";

/** What had the focus. Where it stood can't be told any more once it has gone. */
interface FocusedPlace {
  readonly element: HTMLElement;
  readonly region: Element | null;
  readonly row: ListRow | null;
}

/** A control that was switched off while it had the focus, if only for a moment. The panel's head stands in for it. */
interface SwitchedOff {
  readonly control: HTMLElement;
  readonly label: string;
  readonly panel: Element;
  readonly head: HTMLElement;
}

/**
 * When what has the focus goes or hides, the focus goes to its row in the same panel, to what had it before there, or to
 * that panel's head. Else it goes to what had it before, or to the drawing. Texts never get it this way, as the next key
 * may be meant for a tool. After a press on what takes no focus the drawing has it. A control of a panel that is switched
 * off for its own work has the focus again afterwards, and the panel's head meanwhile. The page bears `data-by-key` while the
 * focus has come by a key and nobody has pressed the pointer since. Gives the function that ends it.
 */
export function installFocusKeeper(): () => void {
  let recent: FocusedPlace[] = [];
  let isByKey = false;
  let isPressed = false;
  let isTabbing = false;
  /** By the home area. */
  let isDrawingHidden = false;
  let switchedOff: SwitchedOff | null = null;
  const updates = oncePerFrame(() => {
    if (isPressed) return; // who presses may be about to select text
    const last = recent.at(-1)?.element;
    const { activeElement } = document;
    if (switchedOff) {
      const { control, head } = switchedOff;
      const isWaiting = isShown(head) && [document.body, head, control].includes(activeElement as HTMLElement);
      const back = isWaiting ? usableAgain(switchedOff) : null;
      if (back || !isWaiting) switchedOff = null;
      if (isWaiting) return (back ?? head).focus({ preventScroll: true });
    }
    const drawing = shownDrawing();
    const isBack = drawing !== null && isDrawingHidden;
    isDrawingHidden = drawing === null;
    // Its button would lead there again.
    const leadsAway = isBack && activeElement?.matches(HOME_BUTTON);
    if (activeElement && activeElement !== document.body && isShown(activeElement) && !leadsAway) return;
    if (isBack && !document.querySelector("dialog[open]")) return focusAgain(mainPlace(), { isByKey });
    if (!last) {
      // The first drawing was asked for by a key.
      if (isByKey) shownDrawing()?.focus({ preventScroll: true });
      return;
    }
    const dialog = [...document.querySelectorAll<HTMLElement>("dialog[open]")].at(-1);
    if (isShown(last)) {
      // Past the last control: the next one is the browser's, or the first. One that was switched off has lost the keys.
      if (isTabbing && !last.matches(":disabled")) return;
      const isReadingText = getSelection()?.isCollapsed === false;
      // In the home area the keys go on to scroll what was pressed.
      if (!dialog && !isReadingText) focusAgain(shownDrawing(), { isByKey });
      return;
    }
    // A dialog that has closed was no place to go back to.
    const place = recent.findLast(({ element, region }) => isShown(element) || (region && isShown(region)));
    const here = place?.region && isShown(place.region) ? place.region : null;
    const isInStage = !dialog && here?.matches(".stage") === true;
    if (isInStage && appStore.get().doc.phase === "loading") return; // the drawing has it once it is there
    const canTake = (element: HTMLElement) =>
      isShown(element) &&
      !element.matches(`:disabled, ${HOME_BUTTON}`) &&
      !isTextEntryTarget(element) &&
      (dialog?.contains(element) ?? true);
    const others = recent.map(({ element }) => element).filter(canTake);
    const inRow = here && place?.row ? controlNear(place.row) : null;
    const next =
      (isInStage ? mainPlace() : null) ??
      (inRow && canTake(inRow) ? inRow : null) ??
      others.findLast((element) => here?.contains(element)) ??
      here?.querySelector<HTMLElement>(PANEL_HEAD) ??
      others.at(-1) ??
      (dialog ? dialog.querySelector("button") : mainPlace());
    focusAgain(next, { isByKey });
  });
  const onFocus = ({ target }: FocusEvent) => {
    document.documentElement.toggleAttribute("data-by-key", isByKey);
    if (!(target instanceof HTMLElement) || target === recent.at(-1)?.element) return;
    const place = { element: target, region: target.closest(REGIONS), row: rowOf(target) };
    recent = [...recent, place].slice(-MAX_REMEMBERED);
  };
  const onKey = ({ key }: KeyboardEvent) => {
    isByKey = true;
    switchedOff = null; // the person goes on from where the focus is
    isTabbing = key === "Tab";
    // At the start nothing has the keys. The arrows scroll the drawing with the first press; Tab begins at the first control.
    if (!isTabbing && recent.length === 0 && document.activeElement === document.body) {
      shownDrawing()?.focus({ preventScroll: true });
    }
  };
  const onPress = ({ isTrusted }: PointerEvent) => {
    if (!isTrusted) return; // drawing by keyboard sends presses, too
    isByKey = false;
    switchedOff = null;
    isTabbing = false;
    isPressed = true;
    document.documentElement.removeAttribute("data-by-key");
  };
  const onPressEnd = () => {
    isPressed = false;
    updates.ask();
  };
  const changes = new MutationObserver((records) => {
    updates.ask();
    const control = recent.at(-1)?.element;
    if (!isByKey || !control) return;
    if (!records.some(({ type, target }) => type === "attributes" && target.contains(control))) return;
    const panel = control.closest(".panel");
    const head = panel?.querySelector<HTMLElement>(PANEL_HEAD);
    if (panel && head) switchedOff = { control, label: accessibleFieldLabel(control), panel, head };
  });
  changes.observe(document.body, { childList: true, subtree: true, attributeFilter: ["disabled"] });
  document.addEventListener("focusin", onFocus);
  document.addEventListener("focusout", updates.ask);
  window.addEventListener("keydown", onKey, true);
  window.addEventListener("pointerdown", onPress, true);
  for (const end of PRESS_ENDS) window.addEventListener(end, onPressEnd, true);
  return () => {
    updates.stop();
    changes.disconnect();
    document.removeEventListener("focusin", onFocus);
    document.removeEventListener("focusout", updates.ask);
    window.removeEventListener("keydown", onKey, true);
    window.removeEventListener("pointerdown", onPress, true);
    for (const end of PRESS_ENDS) window.removeEventListener(end, onPressEnd, true);
  };
}

/** The drawing, or what opens one, or the chosen section of the home area that hides it. */
function mainPlace(): HTMLElement | null {
  const drawing = shownDrawing();
  const isPlaceAlone = drawing !== null && drawing.tabIndex < 0;
  if (isPlaceAlone) return drawing.closest(".stage")!.querySelector<HTMLElement>("button:not(:disabled)");
  return drawing ?? document.querySelector<HTMLElement>("nav [aria-current='page']");
}

function shownDrawing(): HTMLElement | null {
  const input = drawingPlace()?.input;
  return input && isShown(input) ? input : null;
}

/** The control, or the one of its name that the work has put in its place. */
function usableAgain({ control, label, panel }: SwitchedOff): HTMLElement | null {
  const isSame = (other: HTMLElement) => accessibleFieldLabel(other) === label;
  const now = isShown(control) ? control : [...panel.querySelectorAll<HTMLElement>(control.localName)].find(isSame);
  return now && !now.matches(":disabled") ? now : null;
}

function isShown(element: Element): boolean {
  return element.isConnected && element.checkVisibility({ visibilityProperty: true });
}
