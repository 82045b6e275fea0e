import { useEffect, useRef } from "react";
import { useAppStore } from "./app-store/useAppStore";
import { frontDrawing } from "./drawing/front";

/**
 * What a bar tells of the drawing in front. While one drawing makes room for the next it stays as it was, so that nothing
 * flickers. Undefined without a drawing.
 */
export function useOfDrawing<Fact>(fact: Fact): Fact | undefined {
  const phase = useAppStore(({ doc }) => doc.phase);
  const last = useRef<Fact>(undefined);
  // A drawing that is being left has lost its scales and markups already.
  const isCurrent = phase === "ready" && (frontDrawing() !== null || last.current === undefined);
  useEffect(() => {
    if (isCurrent) last.current = fact;
    if (phase === "empty") last.current = undefined;
  }, [isCurrent, phase, fact]);
  if (phase === "empty") return undefined;
  return isCurrent ? fact : last.current;
}

/** What a view tells by itself, but for the time in which a drawing opens: until then it stays as it was. */
export function useUntilReady<Fact>(fact: Fact): Fact {
  const isWaiting = useAppStore(({ doc }) => doc.phase === "loading");
  const last = useOfDrawing(fact);
  return isWaiting && last !== undefined ? last : fact;
}
