/** Lets people push what scrolls with the left button. The function that it gives ends that. */
export function dragToPan(element: HTMLElement, isOff: () => boolean = () => false): () => void {
  let last: PointerEvent | null = null;
  const onDown = (event: PointerEvent) => {
    if (event.button !== 0 || event.pointerType === "touch" || isOff()) return;
    last = event;
    // With the pointer captured, its moves and its release still come here when it leaves the
    // element, so the drag ends properly.
    element.setPointerCapture(event.pointerId);
  };
  const onMove = (event: PointerEvent) => {
    if (!last) return;
    // The content follows the hand: going from clientX 100 to 90 scrolls by +10. Each move counts
    // from the one before, so last must be replaced afterwards.
    element.scrollBy(last.clientX - event.clientX, last.clientY - event.clientY);
    last = event;
  };
  const onEnd = () => {
    last = null;
  };
  const listeners = { pointerdown: onDown, pointermove: onMove, pointerup: onEnd, pointercancel: onEnd } as const;
  const all = Object.entries(listeners) as [string, EventListener][];
  for (const [name, listener] of all) element.addEventListener(name, listener);
  return () => {
    for (const [name, listener] of all) element.removeEventListener(name, listener);
  };
}
