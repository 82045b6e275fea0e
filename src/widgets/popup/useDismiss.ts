import { type RefObject, useEffect, useEffectEvent } from "react";
import { useEscape } from "./escape";

type ElementRef = RefObject<Element | null>;

/** Closes what is open by a press outside its elements, which it is given, or by Escape. */
export function useDismiss(
  open: boolean,
  elementRef: ElementRef | readonly ElementRef[],
  close: (press?: PointerEvent) => void,
): void {
  useEscape(open, () => close());
  const onPress = useEffectEvent((event: PointerEvent) => {
    const inside = [elementRef].flat().some(({ current }) => current?.contains(event.target as Node));
    if (!inside) close(event);
  });
  useEffect(() => {
    if (!open) return;
    const listener = (event: PointerEvent) => onPress(event);
    window.addEventListener("pointerdown", listener, true);
    return () => window.removeEventListener("pointerdown", listener, true);
  }, [open]);
}

/** Keeps a press that closes a menu from the drawing below: a marker set by it would go unnoticed into the totals. */
export function keepFromDrawing(press: PointerEvent): void {
  if (press.button !== 0 || !(press.target instanceof Element)) return;
  if (press.target.closest(".viewport")) press.stopPropagation();
}
