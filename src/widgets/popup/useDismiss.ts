import { type RefObject, useEffect, useEffectEvent } from "react";
import { useEscape } from "./escape";

type ElementRef = RefObject<Element | null>;

/**
 * Closes what is open by Escape, or when the person goes on outside its elements: by a press, or with Tab, whose focus it would
 * cover. It is given that event.
 */
export function useDismiss(
  open: boolean,
  elementRef: ElementRef | readonly ElementRef[],
  close: (leaving?: PointerEvent | KeyboardEvent) => void,
): void {
  useEscape(open, () => close());
  const onLeave = useEffectEvent((event: PointerEvent | KeyboardEvent) => {
    const inside = [elementRef].flat().some(({ current }) => current?.contains(event.target as Node));
    if (!inside) close(event);
  });
  useEffect(() => {
    if (!open) return;
    const onPress = (event: PointerEvent) => onLeave(event);
    // The key goes up where the focus has come to.
    const onKeyUp = (event: KeyboardEvent) => event.key === "Tab" && onLeave(event);
    window.addEventListener("pointerdown", onPress, true);
    window.addEventListener("keyup", onKeyUp, true);
    return () => {
      window.removeEventListener("pointerdown", onPress, true);
      window.removeEventListener("keyup", onKeyUp, true);
    };
  }, [open]);
}

/**
 * For a press that closes the view before the browser takes the focus from its field: a field keeps what was typed only when it
 * is left.
 */
export function leaveFieldOf(view: Element | null): void {
  const { activeElement } = document;
  if (view?.contains(activeElement)) (activeElement as HTMLElement).blur();
}

/** Keeps a press that closes a menu from the drawing below: a marker set by it would go unnoticed into the totals. */
export function keepFromDrawing(press: PointerEvent): void {
  if (press.button !== 0 || !(press.target instanceof Element)) return;
  if (press.target.closest(".viewport")) press.stopPropagation();
}
