import type { WholeLines } from "./lineGrid";

/** Lines further out than this, in hundredths of a page unit, are on no page. */
export const MAX_PLACE = 2 ** 25;

/** Where a line is cut: how far along it, and at what point. */
export interface Split {
  readonly along: number;
  readonly x: number;
  readonly y: number;
}

export type Bridge = readonly [x1: number, y1: number, x2: number, y2: number];

/** The lines of a drawing as they meet: nodes where they end or cross, and for each the nodes it is joined to. */
export class LineGraph {
  readonly xs: number[] = [];
  readonly ys: number[] = [];
  readonly neighbours: number[][] = [];
  readonly #nodes = new Map<number, number>();

  constructor(lines: WholeLines, splits: ReadonlyMap<number, readonly Split[]>, bridges: readonly Bridge[]) {
    const { count, ax, ay, bx, by } = lines;
    for (let line = 0; line < count; line++) {
      let from = this.#nodeAt(ax[line], ay[line]);
      for (const { x, y } of splits.get(line)?.toSorted((a, b) => a.along - b.along) ?? []) {
        const to = this.#nodeAt(x, y);
        this.#join(from, to);
        from = to;
      }
      this.#join(from, this.#nodeAt(bx[line], by[line]));
    }
    for (const [x1, y1, x2, y2] of bridges) this.#join(this.#nodeAt(x1, y1), this.#nodeAt(x2, y2));
  }

  #nodeAt(x: number, y: number): number {
    const key = (x + MAX_PLACE) * 2 * MAX_PLACE + y + MAX_PLACE;
    const known = this.#nodes.get(key);
    if (known !== undefined) return known;
    const node = this.xs.push(x) - 1;
    this.ys.push(y);
    this.neighbours.push([]);
    this.#nodes.set(key, node);
    return node;
  }

  #join(a: number, b: number): void {
    if (a === b || this.neighbours[a].includes(b)) return;
    this.neighbours[a].push(b);
    this.neighbours[b].push(a);
  }

  /** Nodes at which a line just ends. */
  looseEnds(): number[] {
    return this.neighbours.flatMap((joined, node) => (joined.length === 1 ? [node] : []));
  }

  /** Takes away all that bounds nothing, and puts each node's neighbours in the order of their directions. */
  keepOutlines(): void {
    const { neighbours, xs, ys } = this;
    const loose = this.looseEnds();
    for (let node = loose.pop(); node !== undefined; node = loose.pop()) {
      const [joined] = neighbours[node];
      if (joined === undefined) continue;
      neighbours[node] = [];
      neighbours[joined] = neighbours[joined].filter((other) => other !== node);
      if (neighbours[joined].length === 1) loose.push(joined);
    }
    for (const [node, joined] of neighbours.entries()) {
      if (joined.length === 0) continue;
      const directionOf = (other: number) => Math.atan2(ys[other] - ys[node], xs[other] - xs[node]);
      joined.sort((a, b) => directionOf(a) - directionOf(b));
    }
  }

  /** Follows the face on the left of an edge round; null when it doesn't come back within so many steps. */
  faceFrom(start: number, next: number, maxSteps: number, walked: (from: number, to: number) => void): number[] | null {
    const face: number[] = [];
    let [from, to] = [start, next];
    for (let step = 0; step <= maxSteps; step++) {
      walked(from, to);
      face.push(from);
      const joined = this.neighbours[to];
      const turn = joined[(joined.indexOf(from) + joined.length - 1) % joined.length];
      [from, to] = [to, turn];
      if (from === start && to === next) return face;
    }
    return null;
  }

  /** All nodes that can be reached from one. */
  connectedTo(node: number): Set<number> {
    const reached = new Set([node]);
    for (const place of reached) for (const joined of this.neighbours[place]) reached.add(joined);
    return reached;
  }
}
