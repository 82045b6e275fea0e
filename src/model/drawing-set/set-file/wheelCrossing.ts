/** Movement at a drawing's edge, in pixels, that leads into the next drawing. */
const CROSSING = 300;

export interface WheelState {
  /** Movement gathered at one edge: positive downwards. */
  readonly acc: number;
  /** 1 for the next file, -1 for the previous one, 0 for neither. */
  readonly cross: -1 | 0 | 1;
}

export interface WheelMovement {
  readonly deltaY: number;
  readonly atTop: boolean;
  readonly atBottom: boolean;
}

export function wheelCrossing(state: WheelState | null, { deltaY, atTop, atBottom }: WheelMovement): WheelState {
  const pushesEdge = (deltaY > 0 && atBottom) || (deltaY < 0 && atTop);
  if (!pushesEdge) return { acc: 0, cross: 0 };
  const gathered = state?.acc ?? 0;
  const acc = gathered * deltaY >= 0 ? gathered + deltaY : deltaY;
  return Math.abs(acc) < CROSSING ? { acc, cross: 0 } : { acc: 0, cross: acc > 0 ? 1 : -1 };
}
