// Runs in the page: lets the browser's window behave as an application's window.
import type { NavigationRequest } from "../desktopHost";

/** Names the listeners that the host has for its own window. */
export interface WindowReports {
  /** The page wants to go, or to open a window, somewhere else. */
  leave(request: NavigationRequest): void;
  /** The window has or lost the keyboard, or was resized. */
  changed(focused: boolean): void;
}

/** Keys that edit text together with Ctrl; every other key with Ctrl belongs to the page alone. */
const EDITING_KEYS = new Set(["a", "c", "v", "x", "y", "z"]);
const RICH_TEXT_KEYS = new Set(["b", "i", "u"]);

/** A window is resized in many steps; the host hears of the last. */
const REPORT_AFTER_MS = 200;

export function keepWindowManners(reports: WindowReports): void {
  keepInside(reports);
  holdOnClose();
  preventUnlessTaken("keydown", isBrowserKey);
  window.addEventListener("keydown", preventWhenStopped, true);
  preventUnlessTaken("contextmenu", ({ target }) => !isEditable(target));
  preventUnlessTaken("dragover", refuseDrop);
  preventUnlessTaken("drop", () => true);

  let timer: ReturnType<typeof setTimeout>;
  const report = () => {
    clearTimeout(timer);
    timer = setTimeout(() => reports.changed(document.hasFocus()), REPORT_AFTER_MS);
  };
  for (const event of ["focus", "blur", "resize"]) window.addEventListener(event, report);
  report();
}

/** Set while the page goes to another of its documents, which closes no window. */
let isMovingOn = false;

/** Links out of the application are handed to the host, and no window is opened. */
function keepInside({ leave }: WindowReports): void {
  window.navigation.addEventListener("navigate", (event) => {
    if (event.downloadRequest !== null || event.destination.sameDocument) return;
    const { url } = event.destination;
    if (new URL(url).origin === location.origin && !url.startsWith("blob:")) {
      isMovingOn = true;
      return;
    }
    event.preventDefault();
    leave({ kind: "navigation", url });
  });
  window.open = (url = "") => {
    leave({ kind: "window", url: new URL(url, location.href).href });
    return null;
  };
  for (const type of ["click", "auxclick"] as const) {
    preventUnlessTaken(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href !== "");
      if (!(link instanceof HTMLAnchorElement) || link.download || !opensWindow(link, event)) return false;
      leave({ kind: "window", url: link.href });
      return true;
    });
  }
}

function opensWindow({ target }: HTMLAnchorElement, event: MouseEvent): boolean {
  if (event.button > 1) return false;
  const hasNewWindowKey = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
  return hasNewWindowKey || !["", "_self", "_parent", "_top"].includes(target);
}

/**
 * Makes the browser ask before it closes the window. The host answers in place of the page, whose own listeners hear of it
 * all the same: they store what was still being typed or drawn.
 */
function holdOnClose(): void {
  window.addEventListener("beforeunload", (event) => {
    if (!isMovingOn) event.preventDefault();
    isMovingOn = false;
  });
}

/** Keeps the browser from acting on an event that the page left alone. */
function preventUnlessTaken<Type extends keyof WindowEventMap>(
  type: Type,
  isUnwanted: (event: WindowEventMap[Type]) => boolean,
): void {
  const prevent = (event: WindowEventMap[Type]) => {
    if (!event.defaultPrevented && isUnwanted(event)) event.preventDefault();
  };
  const goLast = () => {
    window.removeEventListener(type, prevent);
    window.addEventListener(type, prevent);
  };
  window.addEventListener(type, goLast, true);
}

/** A field that keeps its keys to itself would leave them to the browser, whose Ctrl+W closes the window. */
function preventWhenStopped(event: KeyboardEvent): void {
  if (!isBrowserKey(event)) return;
  for (const stop of ["stopPropagation", "stopImmediatePropagation"] as const) {
    event[stop] = () => {
      event.preventDefault();
      Event.prototype[stop].call(event);
    };
  }
}

function isBrowserKey({ key, ctrlKey, metaKey, altKey, target }: KeyboardEvent): boolean {
  if (/^F\d+$/.test(key)) return true;
  if (altKey && !ctrlKey) return key === "ArrowLeft" || key === "ArrowRight"; // back and forward
  if (!(ctrlKey || metaKey) || key.length > 1) return false;
  const letter = key.toLowerCase();
  const isRichText = target instanceof HTMLElement && target.isContentEditable && RICH_TEXT_KEYS.has(letter);
  return !EDITING_KEYS.has(letter) && !isRichText;
}

function isEditable(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
}

function refuseDrop({ dataTransfer }: DragEvent): boolean {
  if (dataTransfer) dataTransfer.dropEffect = "none";
  return true;
}
