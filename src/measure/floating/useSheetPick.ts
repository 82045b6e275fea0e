/*
 * While active, catches primary presses inside the viewport at the window, in the capture phase,
 * before handlers further down see them. The sheet's ask lasts as long as the listener does, and
 * the effect's cleanup ends both.
 */
import { askOnSheet } from "@app/state/sheetAsk";
import { useEffect, useEffectEvent } from "react";

const CLICK_EVENTS = ["pointerup", "mousedown", "mouseup", "click"];
/** Not every press ends in a click. */
const CLICK_MS = 500;

/** Takes presses on the sheet, and the clicks that they make, away from the tools. */
export function useSheetPick(isActive: boolean, onPick: (event: PointerEvent) => void): void {
  // Calls the latest onPick without making the effect run again when the callback changes.
  const pick = useEffectEvent(onPick);
  useEffect(() => {
    if (!isActive) return;
    const onPress = (event: PointerEvent) => {
      if (event.button !== 0 || !(event.target as Element).closest(".viewport")) return;
      event.preventDefault();
      event.stopPropagation();
      const swallow = (later: Event) => later.stopPropagation();
      for (const name of CLICK_EVENTS) window.addEventListener(name, swallow, { capture: true, once: true });
      setTimeout(() => {
        // Removes whichever listeners haven't fired, so they can't swallow a later click; the
        // capture flag must match for that.
        for (const name of CLICK_EVENTS) window.removeEventListener(name, swallow, { capture: true });
      }, CLICK_MS);
      pick(event);
    };
    window.addEventListener("pointerdown", onPress, true);
    const endAsk = askOnSheet("point");
    return () => {
      window.removeEventListener("pointerdown", onPress, true);
      endAsk();
    };
  }, [isActive]);
}
