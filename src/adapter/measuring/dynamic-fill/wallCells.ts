import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint, pointDistance } from "@quorvel/core/geometry/point";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { graphAmong } from "./closedOutline";
import { Groups } from "./groups";
import type { LineGraph } from "./lineGraph";
import { LineGrid, PLACES_PER_UNIT } from "./lineGrid";
import type { WallSegment } from "./rings";
import { boxRoundLines } from "./wallLines";

/** Metres. What is thinner is a door, or a line drawn twice. */
const THINNEST = 0.045;
const THICKEST = 0.45;
/** Smaller cells are pieces of a wall with a hatch. */
const SMALL = 1;
/** How far apart the outline of a cell is looked across, in metres, and how often on one edge at most. */
const LOOK_EVERY = 0.3;
const MOST_LOOKS = 8;
/** A wall is so thin along this part of its outline; its ends and junctions are further across. */
const THIN_SHARE = 0.6;
/** A side of a wall turns less than this from edge to edge, in radians: it may be round. */
const BEND = 0.2;
/** Between these turns two sides stand square to each other. */
const SQUARE = [1, 2.1] as const;
/** Ends of walls are so short against the whole outline; pillars have four equal sides. */
const END_SHARE = 1 / 5;

/** Two lines that close a wall over a doorway or window, one for each face. */
export type Closing = readonly [WallSegment, WallSegment];

/** A short side at which a wall ends, from corner to corner. */
interface WallEnd {
  readonly from: number;
  readonly to: number;
}

/**
 * The cells into which lines part a drawing. Those as thin as a wall are walls, whatever they are drawn with. Each edge is
 * there twice, once for the cell on either side: an edge bounds the cell on its left.
 */
export class WallCells {
  readonly #graph: LineGraph;
  readonly #from: number[] = [];
  readonly #to: number[] = [];
  readonly #twin: Int32Array;
  /** The outline that an edge belongs to. A cell with holes has several. */
  readonly #outlineOf: Int32Array;
  readonly #outlines: number[][] = [];
  readonly #lengths: number[] = [];
  readonly #thickness: number[] = [];
  readonly #isWall: boolean[];
  /** The outlines that are seen across each one's cell: they bound the same cell. */
  readonly #facing: ReadonlySet<number>[] = [];
  /** Each edge once. */
  readonly #lines: readonly number[];
  readonly #grid: LineGrid;
  readonly #metre: number;

  constructor(lines: readonly WallSegment[], metre: number, step: () => void) {
    this.#metre = metre * PLACES_PER_UNIT;
    this.#graph = graphAmong(lines, step);
    const { neighbours, xs, ys } = this.#graph;
    const edges = new Map<number, number>();
    const key = (from: number, to: number) => from * xs.length + to;
    for (const [from, joined] of neighbours.entries()) {
      for (const to of joined) {
        edges.set(key(from, to), this.#from.length);
        this.#from.push(from);
        this.#to.push(to);
      }
    }
    const count = this.#from.length;
    this.#twin = Int32Array.from(this.#from, (from, edge) => edges.get(key(this.#to[edge], from))!);
    this.#outlineOf = new Int32Array(count).fill(-1);
    for (let edge = 0; edge < count; edge++) {
      if (this.#outlineOf[edge] >= 0) continue;
      const outline: number[] = [];
      this.#graph.faceFrom(this.#from[edge], this.#to[edge], count, (from, to) => {
        const walked = edges.get(key(from, to))!;
        if (this.#outlineOf[walked] >= 0) return;
        this.#outlineOf[walked] = this.#outlines.length;
        outline.push(walked);
      });
      this.#outlines.push(outline);
    }
    this.#lines = this.#from.flatMap((from, edge) => (from < this.#to[edge] ? [edge] : []));
    const side = (nodes: readonly number[], places: readonly number[]) =>
      Float64Array.from(this.#lines, (edge) => places[nodes[edge]]);
    const [ax, ay] = [side(this.#from, xs), side(this.#from, ys)];
    this.#grid = new LineGrid(
      { count: this.#lines.length, ax, ay, bx: side(this.#to, xs), by: side(this.#to, ys) },
      step,
    );
    this.#isWall = this.#outlines.map((outline) => {
      step();
      return this.#isThin(outline);
    });
  }

  /** Looks across a cell from all along its outline. */
  #isThin(outline: readonly number[]): boolean {
    let [length, close, across, widest] = [0, 0, 0, 0];
    const facing = new Set<number>();
    for (const edge of outline) {
      const whole = this.#lengthOf(edge);
      const looks = Math.min(MOST_LOOKS, Math.ceil(whole / (LOOK_EVERY * this.#metre)));
      length += whole;
      for (let look = 0; look < looks; look++) {
        const met = this.#look(edge, (look + 0.5) / looks, 1, THICKEST * this.#metre);
        if (!met) continue;
        close += whole / looks;
        across += (met.distance * whole) / looks;
        widest = Math.max(widest, met.distance);
        facing.add(this.#outlineOf[met.edge]);
      }
    }
    this.#lengths.push(length);
    this.#thickness.push(across / close);
    this.#facing.push(facing);
    return close >= THIN_SHARE * length && (widest >= THINNEST * this.#metre || length < SMALL * this.#metre);
  }

  /**
   * The first edge that is met from a place along an edge, straight to its left (1) or right (-1), with the looked-through
   * cell on its own left.
   */
  #look(edge: number, along: number, turn: 1 | -1, far: number) {
    const { xs, ys } = this.#graph;
    const [from, to] = [this.#from[edge], this.#to[edge]];
    const length = this.#lengthOf(edge);
    const [ux, uy] = [(turn * (ys[from] - ys[to])) / length, (turn * (xs[to] - xs[from])) / length];
    return this.#meet(xs[from] + along * (xs[to] - xs[from]), ys[from] + along * (ys[to] - ys[from]), ux, uy, far);
  }

  #meet(x: number, y: number, ux: number, uy: number, far: number, counts: (edge: number) => boolean = () => true) {
    const { xs, ys } = this.#graph;
    let [nearest, distance] = [-1, far];
    const [endX, endY] = [x + far * ux, y + far * uy];
    const [left, bottom, right, top] = [Math.min(x, endX), Math.min(y, endY), Math.max(x, endX), Math.max(y, endY)];
    this.#grid.within(left, bottom, right, top, (line) => {
      const edge = this.#lines[line];
      const [a, b] = [this.#from[edge], this.#to[edge]];
      const [ax, ay, bx, by] = [xs[a] - x, ys[a] - y, xs[b] - x, ys[b] - y];
      const [offA, offB] = [ax * uy - ay * ux, bx * uy - by * ux];
      if (offA > 0 === offB > 0 || !counts(edge)) return;
      const [alongA, alongB] = [ax * ux + ay * uy, bx * ux + by * uy];
      const along = alongA + ((alongB - alongA) * offA) / (offA - offB);
      // Its own edge is met at once.
      if (along <= 1 || along > distance) return;
      distance = along;
      nearest = offB > offA ? this.#twin[edge] : edge;
    });
    return nearest < 0 ? null : { edge: nearest, distance };
  }

  #lengthOf(edge: number): number {
    const { xs, ys } = this.#graph;
    return Math.hypot(xs[this.#to[edge]] - xs[this.#from[edge]], ys[this.#to[edge]] - ys[this.#from[edge]]);
  }

  #pointOf(node: number): Point {
    return { x: this.#graph.xs[node] / PLACES_PER_UNIT, y: this.#graph.ys[node] / PLACES_PER_UNIT };
  }

  #isWallBeside(edge: number): boolean {
    return this.#isWall[this.#outlineOf[edge]];
  }

  /** The outlines of the walls, without the lines within them. */
  wallLines(): WallSegment[] {
    return this.#lines
      .filter((edge) => this.#isWallBeside(edge) !== this.#isWallBeside(this.#twin[edge]))
      .map((edge) => [this.#pointOf(this.#from[edge]), this.#pointOf(this.#to[edge])]);
  }

  /** Shelves, bathtubs and their like are as thin as walls, too; but they lean on one with a long side, and part nothing. */
  withoutFurniture(): this {
    const cells = this.#cells();
    /** What leans, and on what. */
    const leaning = new Map<number, number>();
    for (const [outline, edges] of this.#outlines.entries()) {
      if (!this.#isWall[outline] || this.#lengths[outline] < SMALL * this.#metre) continue;
      const contacts = new Map<number, number>();
      const rooms = new Set<number>();
      let free = 0;
      for (const edge of edges) {
        const other = this.#outlineOf[this.#twin[edge]];
        const wall = cells.rootOf(other);
        if (!this.#isWall[other]) {
          free += this.#lengthOf(edge);
          rooms.add(other);
        } else if (wall !== cells.rootOf(outline)) contacts.set(wall, (contacts.get(wall) ?? 0) + this.#lengthOf(edge));
      }
      const leans = [...contacts.values()].reduce((sum, length) => sum + length, 0);
      const isLong = leans > Math.max(this.#lengths[outline] / 3, 2.1 * this.#thickness[outline]);
      if (!isLong || rooms.size !== 1 || free <= 0.95 * leans) continue;
      const [[support]] = [...contacts].sort(([, one], [, other]) => other - one);
      leaning.set(cells.rootOf(outline), support);
    }
    for (const outline of this.#outlines.keys()) {
      const support = leaning.get(cells.rootOf(outline));
      // The layers of a wall lean on each other.
      if (support !== undefined && leaning.get(support) !== cells.rootOf(outline)) this.#isWall[outline] = false;
    }
    return this;
  }

  #cells(): Groups {
    const cells = new Groups(this.#outlines.length);
    for (const [outline, facing] of this.#facing.entries()) {
      for (const other of facing) if (this.#isWall[outline] && this.#isWall[other]) cells.join(outline, other);
    }
    return cells;
  }

  /** What would close the walls where they end before another one. */
  closings(widest: number): Closing[] {
    const ends = this.#outlines.flatMap((_, outline) => (this.#isWall[outline] ? this.#endsOf(outline) : []));
    const endOf = new Map(ends.flatMap((end) => end.edges.map((edge) => [edge, end])));
    const isFace = (edge: number) => this.#isWallBeside(edge) !== this.#isWallBeside(this.#twin[edge]);
    return ends.flatMap(({ from, to }): Closing[] => {
      const { xs, ys } = this.#graph;
      const [dx, dy] = [xs[to] - xs[from], ys[to] - ys[from]];
      const thickness = Math.hypot(dx, dy);
      const [ux, uy] = [dy / thickness, -dx / thickness];
      const ahead = (part: number) =>
        this.#meet(xs[from] + part * dx, ys[from] + part * dy, ux, uy, widest * this.#metre, isFace);
      const middle = ahead(0.5);
      const opposite = middle && endOf.get(this.#twin[middle.edge]);
      const [start, end] = [this.#pointOf(from), this.#pointOf(to)];
      if (opposite) {
        return [
          [
            [start, this.#pointOf(opposite.to)],
            [end, this.#pointOf(opposite.from)],
          ],
        ];
      }
      const [first, last] = [ahead(0.02), ahead(0.98)];
      if (!first || !last || Math.abs(first.distance - last.distance) > 2 * thickness) return [];
      // One place further, so that it surely meets.
      const beyond = ({ x, y }: Point, distance: number): Point => ({
        x: x + (ux * (distance + 1)) / PLACES_PER_UNIT,
        y: y + (uy * (distance + 1)) / PLACES_PER_UNIT,
      });
      return [
        [
          [start, beyond(start, first.distance)],
          [end, beyond(end, last.distance)],
        ],
      ];
    });
  }

  #endsOf(outline: number): (WallEnd & { readonly edges: readonly number[] })[] {
    const { xs, ys } = this.#graph;
    const edges = this.#outlines[outline];
    const angles = edges.map((edge) =>
      Math.atan2(ys[this.#to[edge]] - ys[this.#from[edge]], xs[this.#to[edge]] - xs[this.#from[edge]]),
    );
    /** How far the outline turns to the left before an edge. */
    const turns = angles.map((angle, index) => {
      const turn = angle - angles.at(index - 1)!;
      return turn - 2 * Math.PI * Math.round(turn / (2 * Math.PI));
    });
    const corners = turns.flatMap((turn, index) => (Math.abs(turn) > BEND ? [index] : []));
    const isSquare = (corner: number) => turns[corner] > SQUARE[0] && turns[corner] < SQUARE[1];
    return corners.flatMap((corner, index) => {
      const next = corners[(index + 1) % corners.length];
      if (!isSquare(corner) || !isSquare(next)) return [];
      const side = next > corner ? edges.slice(corner, next) : [...edges.slice(corner), ...edges.slice(0, next)];
      const length = side.reduce((sum, edge) => sum + this.#lengthOf(edge), 0);
      const isShort = length <= THICKEST * this.#metre && length <= END_SHARE * this.#lengths[outline];
      if (!isShort || length < THINNEST * this.#metre) return [];
      if (side.some((edge) => this.#isWallBeside(this.#twin[edge]))) return [];
      return [{ from: this.#from[side[0]], to: this.#to[side.at(-1)!], edges: side }];
    });
  }

  /** Of closings that are among the lines, those that part two places. Walls of several layers have one for each. */
  partingOf(closings: readonly Closing[]): Closing[] {
    const closed = closings.map((closing) => {
      const [one, other] = closing.map((line) => this.#besideLine(line));
      const wall = one.find((outline) => other.includes(outline) && this.#isWall[outline]);
      return { closing, wall, beside: [...one, ...other].filter((outline) => outline !== wall) };
    });
    const walls = new Set(closed.map(({ wall }) => wall));
    return closed.flatMap(({ closing, wall, beside }) => {
      if (wall === undefined) return [closing];
      const isAlongWall = beside.some((outline) => this.#isWall[outline] && !walls.has(outline));
      return beside.length === 2 && beside[0] !== beside[1] && !isAlongWall ? [closing] : [];
    });
  }

  /** The outlines on both sides of a line, at its middle. */
  #besideLine([from, to]: WallSegment): number[] {
    const length = pointDistance(from, to);
    const [ux, uy] = [(from.y - to.y) / length, (to.x - from.x) / length];
    const { x, y } = midpoint(from, to);
    const met = this.#meet(x * PLACES_PER_UNIT - 4 * ux, y * PLACES_PER_UNIT - 4 * uy, ux, uy, 8);
    return met ? [this.#outlineOf[met.edge], this.#outlineOf[this.#twin[met.edge]]] : [];
  }

  /** The lines of walls that hang together over more than a piece of furniture, both ways. */
  networkLines(smallest: number): WallSegment[] {
    const networks = this.#cells();
    for (const edge of this.#lines) {
      const [one, other] = [this.#outlineOf[edge], this.#outlineOf[this.#twin[edge]]];
      if (this.#isWall[one] && this.#isWall[other]) networks.join(one, other);
    }
    const edges = groupBy(this.#lines, (edge) => {
      const outline = [edge, this.#twin[edge]].map((side) => this.#outlineOf[side]).find((side) => this.#isWall[side]);
      return outline === undefined ? null : networks.rootOf(outline);
    });
    const lineOf = (edge: number): WallSegment => [this.#pointOf(this.#from[edge]), this.#pointOf(this.#to[edge])];
    return [...edges.values()]
      .map((network) => network.map(lineOf))
      .filter((network) => {
        const box = boxRoundLines(network);
        return Math.min(rectWidth(box), rectHeight(box)) * PLACES_PER_UNIT > smallest * this.#metre;
      })
      .flat();
  }
}
