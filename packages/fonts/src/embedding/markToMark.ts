import {
  type Anchor,
  type ByCode,
  MARK_PAIR_ADJUSTMENTS,
  MARK_TO_MARK_ATTACH,
  MARK_TO_MARK_BASE,
  STACKED_MARK_ANCHORS,
} from "../arabic/tables";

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
  const attached = attachedMoves(codes);
  for (let n = 1; n < codes.length; n++) {
    const adjustment = MARK_PAIR_ADJUSTMENTS.get(`${codes[n - 1]},${codes[n]}`);
    if (!adjustment) continue;
    attached[n] = { from: n - 1, dx: adjustment[0], dy: adjustment[1] };
    attached.forEach((move, i) => {
      if (move?.from === n) attached[i] = { from: n, dx: move.dx, dy: move.dy };
    });
  }
  return attached;
}

function attachedMoves(codes: readonly number[]): (MarkToMarkMove | null)[] {
  const marks = codes.map((code) => ({ attach: anchorsOf(code, "attach"), base: anchorsOf(code, "base") }));
  const classes = new Set(marks.flatMap(({ attach }) => attach.map(([anchorClass]) => anchorClass)));
  const moves: (MarkToMarkMove | null)[] = codes.map(() => null);
  /** The move that the earlier mark had when a mark attached to it. */
  const earlier: (MarkToMarkMove | null)[] = codes.map(() => null);

  for (const anchorClass of [...classes].sort((a, b) => a - b)) {
    marks.forEach(({ attach }, i) => {
      const point = ofClass(attach, anchorClass);
      if (!point) return;
      const from = marks
        .slice(0, i)
        .findLastIndex((mark) => ofClass(mark.attach, anchorClass) || ofClass(mark.base, anchorClass));
      const base = marks[from] && ofClass(marks[from].base, anchorClass);
      if (!base) return;
      moves[i] = { from, dx: base[1] - point[1], dy: base[2] - point[2] };
      earlier[i] = moves[from] ?? null;
    });
  }
  return moves.map((move, i) => {
    const was = earlier[i] ?? null;
    if (!move || was === moves[move.from]) return move;
    return { ...move, was: was && { from: was.from, dy: was.dy } };
  });
}
