import { type RefObject, useLayoutEffect } from "react";

/** Gives the focus back to what had it before, when the element goes while it holds the focus. */
export function useFocusReturn(elementRef: RefObject<Element | null>): void {
  useLayoutEffect(() => {
    const before = document.activeElement;
    const element = elementRef.current;
    return () => {
      const { activeElement } = document;
      const isLost = !activeElement || activeElement === document.body || element?.contains(activeElement);
      if (isLost && before instanceof HTMLElement && before !== document.body && before.isConnected) {
        before.focus({ preventScroll: true });
      }
    };
  }, [elementRef]);
}
