import { type RefObject, useEffect, useEffectEvent } from "react";
import { useEscape } from "./escape";

type ElementRef = RefObject<Element | null>;

/** Closes what is open by a press outside its elements or by Escape. */
export function useDismiss(open: boolean, elementRef: ElementRef | readonly ElementRef[], close: () => void): void {
  useEscape(open, close);
  const onPress = useEffectEvent((event: PointerEvent) => {
    const inside = [elementRef].flat().some(({ current }) => current?.contains(event.target as Node));
    if (!inside) close();
  });
  useEffect(() => {
    if (!open) return;
    const listener = (event: PointerEvent) => onPress(event);
    window.addEventListener("pointerdown", listener, true);
    return () => window.removeEventListener("pointerdown", listener, true);
  }, [open]);
}
