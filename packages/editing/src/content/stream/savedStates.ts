import type { ContentOp } from "./operations/contentOp";

/**
 * Content with an end for each state that it saves, and none beyond: what follows would be drawn in the wrong place, and an
 * end too many, which readers pass over, would take away the state around it.
 */
export function withBalancedStates(ops: readonly ContentOp[]): ContentOp[] {
  let open = 0;
  const kept = ops.filter(({ op }) => {
    if (op === "Q" && open === 0) return false;
    if (op === "q") open++;
    if (op === "Q") open--;
    return true;
  });
  return [...kept, ...Array.from({ length: open }, (): ContentOp => ({ op: "Q", args: [] }))];
}
