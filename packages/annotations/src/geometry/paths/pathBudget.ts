import type { PathOp } from "./pathOp";

/**
 * The steps and dashes that one markup may take: as many as a finely dashed cloud round a sheet of A0 has. A few bytes can
 * ask for millions. What goes beyond is drawn with longer steps or solid; what is stored stays.
 */
export const MOST_PATH_STEPS = 10_000;

/** In points, with its gap. Finer dashes run together on every screen and on paper. */
const FINEST_DASH = 0.25;

/** The dashes as they are drawn along the path; null for a solid line, where they are too fine to be seen or too many. */
export function drawnDashes(path: readonly PathOp[], dashes: readonly number[] | null): readonly number[] | null {
  if (!dashes || dashes.length === 0) return null;
  const dashAndGap = (2 * dashes.reduce((sum, length) => sum + length, 0)) / dashes.length;
  return dashAndGap >= FINEST_DASH && lengthOf(path) / dashAndGap <= MOST_PATH_STEPS ? dashes : null;
}

/** No curve is longer than the way along its control points. */
function lengthOf(path: readonly PathOp[]): number {
  let length = 0;
  let start = { x: 0, y: 0 };
  let from = start;
  for (const step of path) {
    const to = step.op === "Z" ? start : step;
    if (step.op === "M") start = step;
    else if (step.op === "C") {
      length += Math.hypot(step.x1 - from.x, step.y1 - from.y) + Math.hypot(step.x2 - step.x1, step.y2 - step.y1);
      length += Math.hypot(step.x - step.x2, step.y - step.y2);
    } else length += Math.hypot(to.x - from.x, to.y - from.y);
    from = to;
  }
  return length;
}
