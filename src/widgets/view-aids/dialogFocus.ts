const MODAL = '[role="dialog"][aria-modal="true"], [role="alertdialog"], dialog[open]';
/** The dialog's work may have brought another drawing to the front. */
const LEFT_TAB = '[role="tab"][aria-selected="false"]';
const MAX_REMEMBERED = 8;

export function isModalOpen(): boolean {
  return document.querySelector(MODAL) !== null;
}

/** Whether the focus has come by a key, and nobody has pressed the pointer since. */
export function isFocusByKey(): boolean {
  return document.documentElement.hasAttribute("data-by-key");
}

/** Only who works by keyboard gets a ring around it. */
export function focusAgain(
  element: HTMLElement | null | undefined,
  { isByKey = isFocusByKey(), preventScroll = true } = {},
): void {
  const options: FocusOptions & { focusVisible: boolean } = { preventScroll, focusVisible: isByKey };
  element?.focus(options);
}

/**
 * When the last modal dialog closes and nothing has the focus, gives it to what had it before, or to what had it before
 * that if it has gone. Returns the function that ends this.
 */
export function installDialogFocusReturn(): () => void {
  let recent: HTMLElement[] = [];
  /** Those of the time when the first dialog opened. */
  let before: HTMLElement[] | null = null;
  let isByKey = false;

  const onFocus = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || target === document.body) return;
    if (target.closest(MODAL) || target === recent.at(-1)) return;
    recent = [...recent, target].slice(-MAX_REMEMBERED);
  };
  const onKey = () => {
    isByKey = true;
  };
  const onPress = () => {
    isByKey = false;
  };
  const onTreeChange = () => {
    if (isModalOpen()) {
      before ??= recent;
      return;
    }
    const candidates = before;
    before = null;
    const { activeElement } = document;
    if (!candidates || (activeElement && activeElement !== document.body)) return;
    focusAgain(candidates.findLast(canTakeFocus), { isByKey });
  };

  const changes = new MutationObserver(onTreeChange);
  changes.observe(document.body, { childList: true, subtree: true });
  document.addEventListener("focusin", onFocus);
  window.addEventListener("keydown", onKey, true);
  window.addEventListener("pointerdown", onPress, true);
  return () => {
    changes.disconnect();
    document.removeEventListener("focusin", onFocus);
    window.removeEventListener("keydown", onKey, true);
    window.removeEventListener("pointerdown", onPress, true);
  };
}

function canTakeFocus(element: HTMLElement): boolean {
  return (
    element.isConnected &&
    element.checkVisibility({ visibilityProperty: true }) &&
    !element.matches(":disabled") &&
    !element.matches(LEFT_TAB) &&
    !element.closest(MODAL)
  );
}

const MAX_LABEL = 80;

/** What a form control is called; "" for none. */
export function accessibleFieldLabel(element: Element | null): string {
  if (!element) return "";
  const { labels, placeholder } = element as Partial<HTMLInputElement>;
  const labelledBy = element.getAttribute("aria-labelledby");
  const names = [
    () => element.getAttribute("aria-label"),
    () => labelledBy && document.getElementById(labelledBy.trim().split(/\s+/)[0]!)?.textContent,
    () => labels?.[0]?.textContent,
    () => element.closest("label")?.querySelector("span")?.textContent,
    () => placeholder,
    () => element.getAttribute("title"),
    () => (element as Partial<HTMLElement>).isContentEditable && "Text box",
  ];
  for (const name of names) {
    const text = (name() || "").replace(/\s+/g, " ").trim();
    if (text) return text.slice(0, MAX_LABEL);
  }
  return "";
}
