import { useEffect, useEffectEvent } from "react";

/** What Escape would close, the topmost last. */
const open: (() => void)[] = [];

function onKeyDown(event: KeyboardEvent): void {
  const closeTopmost = open.at(-1);
  if (event.key !== "Escape" || event.isComposing || !closeTopmost) return;
  // Neither the drawing's tools nor the browser's own dialog may act on the same key.
  event.preventDefault();
  event.stopImmediatePropagation();
  closeTopmost();
}

/** Puts something on top of all that Escape closes; returns the function that takes it away again. */
export function addEscapeStep(close: () => void): () => void {
  const step = () => close();
  if (open.length === 0) window.addEventListener("keydown", onKeyDown, true);
  open.push(step);
  return () => {
    const at = open.indexOf(step);
    if (at >= 0) open.splice(at, 1);
    if (open.length === 0) window.removeEventListener("keydown", onKeyDown, true);
  };
}

/** While `active`, Escape runs `onEscape` and reaches nothing that was opened before. */
export function useEscape(active: boolean, onEscape: () => void): void {
  const run = useEffectEvent(onEscape);
  useEffect(() => (active ? addEscapeStep(() => run()) : undefined), [active]);
}
