import { MARK_TO_MARK_ATTACH, MARK_TO_MARK_BASE } from "../arabic/tables/anchors.generated";
import type { Anchor, ByCode } from "../arabic/tables/letterForms";
import { MARK_PAIR_ADJUSTMENTS, STACKED_MARK_ANCHORS } from "../arabic/tables/markAdjustments";

/** What stands for the glyph of a shadda with a kasra, or with a kasratan, in a list of marks. */
export const STACKED_UNIT_CODES = { kasra: -1, kasratan: -2 } as const;

/** Where a mark goes from an earlier one of its list, in units of Noto Sans Arabic. */
export interface MarkToMarkMove {
  readonly from: number;
  readonly dx: number;
  readonly dy: number;
  /**
   * The shaper measures heights before it knows where the earlier mark ends up. When that one moved since, this is
   * how it stood then: from which mark and how high, or null for where its letter had put it.
   */
  readonly was?: { readonly from: number; readonly dy: number } | null;
}

function anchorsOf(code: number, kind: "attach" | "base"): readonly Anchor[] {
  if (code === STACKED_UNIT_CODES.kasra) return STACKED_MARK_ANCHORS.kasra[kind];
  if (code === STACKED_UNIT_CODES.kasratan) return STACKED_MARK_ANCHORS.kasratan[kind];
  const anchors: ByCode<readonly Anchor[]> = kind === "attach" ? MARK_TO_MARK_ATTACH : MARK_TO_MARK_BASE;
  return anchors[code] ?? [];
}

function ofClass(anchors: readonly Anchor[], anchorClass: number): Anchor | undefined {
  return anchors.find(([candidate]) => candidate === anchorClass);
}

/** How the marks of one letter attach to each other; they come in the order in which the shaper draws them. */
export function markToMarkMoves(codes: readonly number[]): (MarkToMarkMove | null)[] {
  const adjustments = codes.map((code, n) => MARK_PAIR_ADJUSTMENTS.get(`${codes[n - 1]},${code}`));
  return attachedMoves(codes).map((move, n) => {
    const adjustment = adjustments[n];
    if (adjustment) return { from: n - 1, dx: adjustment[0], dy: adjustment[1] };
    return move && adjustments[move.from] ? { from: move.from, dx: move.dx, dy: move.dy } : move;
  });
}

function attachedMoves(codes: readonly number[]): (MarkToMarkMove | null)[] {
  const marks = codes.map((code) => ({ attach: anchorsOf(code, "attach"), base: anchorsOf(code, "base") }));
  const classes = new Set(marks.flatMap(({ attach }) => attach.map(([anchorClass]) => anchorClass)));
  const moves: (MarkToMarkMove | null)[] = codes.map(() => null);
  /** The move that the earlier mark had when a mark attached to it. */
  const earlier: (MarkToMarkMove | null)[] = codes.map(() => null);

  for (const anchorClass of [...classes].sort((a, b) => a - b)) {
    /** The nearest mark before with an anchor of the class, and its base anchor of it. */
    let from = -1;
    let base: Anchor | undefined;
    marks.forEach((mark, i) => {
      const point = ofClass(mark.attach, anchorClass);
      if (point && base) {
        moves[i] = { from, dx: base[1] - point[1], dy: base[2] - point[2] };
        earlier[i] = moves[from] ?? null;
      }
      const ownBase = ofClass(mark.base, anchorClass);
      if (!point && !ownBase) return;
      from = i;
      base = ownBase;
    });
  }
  return moves.map((move, i) => {
    const was = earlier[i] ?? null;
    if (!move || was === moves[move.from]) return move;
    return { ...move, was: was && { from: was.from, dy: was.dy } };
  });
}
