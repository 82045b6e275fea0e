import { editsText } from "@app/model/shortcuts/shortcutKeys";

/**
 * People look something up in another window and type on. The browser tells a field then that it was left, and entered again,
 * though it has the focus all the time: what is half typed would count, and the rest would take its place.
 */
export function keepFieldsWhileAway(): () => void {
  let typedIn: EventTarget | null = null;
  const onLeave = (event: FocusEvent) => {
    const isAway = document.activeElement === event.target && isField(event.target);
    typedIn = isAway ? event.target : null;
    if (isAway) event.stopImmediatePropagation();
  };
  const onReturn = (event: FocusEvent) => {
    const field = typedIn;
    typedIn = null;
    if (event.target === field) event.stopImmediatePropagation();
    // A dialog took the focus meanwhile, which no browser tells a field of.
    else field?.dispatchEvent(new FocusEvent("focusout", { bubbles: true, relatedTarget: event.target }));
  };
  window.addEventListener("focusout", onLeave, true);
  window.addEventListener("focusin", onReturn, true);
  return () => {
    window.removeEventListener("focusout", onLeave, true);
    window.removeEventListener("focusin", onReturn, true);
  };
}

/** Texts of several styles see to it themselves. */
function isField(target: EventTarget | null): boolean {
  return editsText(target) && !(target as HTMLElement).isContentEditable;
}
