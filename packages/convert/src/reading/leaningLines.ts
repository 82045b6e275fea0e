import type { TextShow } from "./textLines";

/** Shares of a text's size: how far behind its end the next one of its line may begin, how much higher or lower, and how
 * much larger or smaller it may be. Raised figures are smaller. */
const MOST = { gap: 3, drop: 0.4, sizeChange: 0.3 } as const;
/** Fewer neighbours tell nothing of a page. */
const LEAST_NEIGHBOURS = 8;
/** Lines that lean less stay within their height over the whole page. */
const LEAST_LEAN = 0.002;

/**
 * How much lower the lines run with each unit to the right, as on a scan that lay askew; 0 where they are level. The texts
 * come in the order in which the page shows them, `top` grows downwards.
 */
export function leanOfLines(texts: readonly Pick<TextShow, "x" | "w" | "top" | "size">[]): number {
  const steps = texts.slice(1).flatMap((next, index) => {
    const { x, w, top, size } = texts[index]!;
    const [across, down] = [next.x - x, next.top - top];
    const isNeighbour =
      across > 0 &&
      Math.abs(across - w) <= MOST.gap * size &&
      Math.abs(down) <= MOST.drop * size &&
      Math.abs(next.size - size) <= MOST.sizeChange * size;
    return isNeighbour ? [{ across, down }] : [];
  });
  if (steps.length < LEAST_NEIGHBOURS) return 0;
  // Single words are read too high or too low. Those between must all lean the same way.
  const usual = steps
    .sort((a, b) => a.down / a.across - b.down / b.across)
    .slice(Math.floor(steps.length / 4), Math.ceil((3 * steps.length) / 4));
  if (usual[0]!.down * usual.at(-1)!.down <= 0) return 0;
  const total = (way: "across" | "down") => usual.reduce((sum, step) => sum + step[way], 0);
  const lean = total("down") / total("across");
  return Math.abs(lean) < LEAST_LEAN ? 0 : lean;
}
