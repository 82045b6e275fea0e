import { cutCurve } from "@quorvel/annotations/geometry/paths/dashes";
import { type Cubic, cubicAt } from "@quorvel/annotations/geometry/paths/path";
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, transformPoint } from "@quorvel/core/geometry/matrix";
import { pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import { rectContainsRect, rectCorners, rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import type { PathReceiver } from "@quorvel/tools/snapping/geometryCollector";
import { replayPaths } from "@quorvel/tools/snapping/pathRecording";
import { PATH_STEP } from "@quorvel/viewer/document/renderer/operations";

type Edge = readonly [Point, Point];
/** A line or curve of a path, in page space. */
type Piece = Edge | Cubic;

/** What a path clips to, in page space. */
interface Clip {
  readonly edges: readonly Edge[];
  readonly box: Rect;
  /** Upright rectangles are most clips, and hold whatever their box holds. */
  readonly isBox: boolean;
  readonly isEvenOdd: boolean;
}

/** Content that clips again and again without restoring its state keeps the last of them. */
const MOST_CLIPS = 8;
/** The page stands still while a path is cut. Where more lines are compared with edges, only the box of these clips. */
const MOST_LOOKS = 2_000_000;
/** In page units: a line that runs along the edge of a clip is seen, as half of its width lies within. */
const ON_EDGE = 0.1;
/** How often a curve is looked at to find where it leaves a clip, and how often that place is made more exact. */
const LOOKS = 16;
const HALVINGS = 16;

const NOWHERE: Rect = { x1: Infinity, y1: Infinity, x2: -Infinity, y2: -Infinity };
/** How many places follow each step of a path. */
const PLACES: Readonly<Record<number, number>> = {
  [PATH_STEP.move]: 1,
  [PATH_STEP.line]: 1,
  [PATH_STEP.quadratic]: 2,
  [PATH_STEP.curve]: 3,
};

/** The part of a page in which its content is seen. */
export class VisibleArea {
  static readonly whole = new VisibleArea([]);

  private constructor(private readonly clips: readonly Clip[]) {}

  /** What is left of it within a path, whose steps are those of `PATH_STEP`. */
  within(path: ArrayLike<number>, matrix: Matrix, isEvenOdd: boolean): VisibleArea {
    const clip = clipOf(piecesOf(path, matrix, true), isEvenOdd);
    const changesNothing = clip.isBox && this.clips.some(({ box }) => rectContainsRect(clip.box, box));
    return changesNothing ? this : new VisibleArea([...this.clips, clip].slice(-MOST_CLIPS));
  }

  /** Gives a builder what is seen of a path. `begin` is told the matrix of what follows. */
  draw(path: ArrayLike<number>, matrix: Matrix, builder: PathReceiver, begin: (matrix: Matrix) => void): void {
    const box = this.clips.length === 0 ? NOWHERE : boxOf(path, matrix);
    const cutting = this.clips.filter((clip) => !clip.isBox || !rectContainsRect(clip.box, box));
    if (cutting.length === 0) {
      begin(matrix);
      replayPaths(path, builder);
      builder.endPath();
      return;
    }
    if (!cutting.every((clip) => rectsIntersect(clip.box, box))) return;
    const pieces = piecesOf(path, matrix);
    const looks = cutting.reduce((sum, { edges }) => sum + edges.length, 0) * pieces.length;
    const clips = looks > MOST_LOOKS ? cutting.map(({ box }) => boxClip(box)) : cutting;
    begin(IDENTITY_MATRIX);
    let last: Point | null = null;
    for (const part of pieces.flatMap((piece) => partsWithin(piece, clips))) {
      const [start] = part;
      if (last?.x !== start.x || last.y !== start.y) builder.moveTo(start.x, start.y);
      if (part.length === 2) builder.lineTo(part[1].x, part[1].y);
      else builder.curveTo(part[1].x, part[1].y, part[2].x, part[2].y, part[3].x, part[3].y);
      last = part.at(-1)!;
    }
    builder.endPath();
  }
}

/** The box round all places that a path names. */
function boxOf(path: ArrayLike<number>, [a, b, c, d, e, f]: Matrix): Rect {
  let { x1, y1, x2, y2 } = NOWHERE;
  for (let at = 0; at < path.length; at++) {
    for (let left = PLACES[path[at]] ?? 0; left > 0; left--) {
      const [givenX, givenY] = [path[++at], path[++at]];
      const [x, y] = [a * givenX + c * givenY + e, b * givenX + d * givenY + f];
      if (x < x1) x1 = x;
      if (x > x2) x2 = x;
      if (y < y1) y1 = y;
      if (y > y2) y2 = y;
    }
  }
  return { x1, y1, x2, y2 };
}

/** The lines and curves of a path. What clips is closed, whether it says so or not. */
function piecesOf(path: ArrayLike<number>, matrix: Matrix, isClosed = false): Piece[] {
  const pieces: Piece[] = [];
  let [start, current]: (Point | null)[] = [null, null];
  const at = (x: number, y: number) => transformPoint(matrix, { x, y });
  const lineTo = (to: Point | null) => {
    if (current && to) pieces.push([current, to]);
    current = to;
  };
  const curveTo = (first: Point, second: Point, to: Point) => {
    if (current) pieces.push([current, first, second, to]);
    current = to;
  };
  replayPaths(path, {
    beginPath: () => {},
    endPath: () => {},
    moveTo: (x, y) => {
      if (isClosed) lineTo(start);
      start = current = at(x, y);
    },
    lineTo: (x, y) => lineTo(at(x, y)),
    curveTo: (x1, y1, x2, y2, x, y) => curveTo(at(x1, y1), at(x2, y2), at(x, y)),
    quadTo: (x1, y1, x, y) => {
      const [control, to] = [at(x1, y1), at(x, y)];
      if (current) curveTo(pointBetween(current, control, 2 / 3), pointBetween(to, control, 2 / 3), to);
    },
    closePath: () => lineTo(start),
  });
  if (isClosed) lineTo(start);
  return pieces;
}

function clipOf(pieces: readonly Piece[], isEvenOdd: boolean): Clip {
  const edges = pieces.flatMap(edgesOf).filter(([a, b]) => a.x !== b.x || a.y !== b.y);
  const box = edges.length > 0 ? rectFromPoints(edges.flat()) : NOWHERE;
  const isBox = edges.length === 4 && edges.every(([a, b]) => a.x === b.x || a.y === b.y);
  return { edges, box, isBox, isEvenOdd };
}

function edgesOf(piece: Piece): readonly Edge[] {
  if (piece.length === 2) return [piece];
  const places = Array.from({ length: LOOKS + 1 }, (_, look) => cubicAt(piece, look / LOOKS));
  return places.slice(1).map((place, index) => [places[index], place]);
}

function boxClip(box: Rect): Clip {
  const corners = rectCorners(box);
  const edges = corners.map((corner, index): Edge => [corners.at(index - 1)!, corner]);
  return { edges, box, isBox: true, isEvenOdd: false };
}

/** What is seen of a line or curve, from its start on. */
function partsWithin(piece: Piece, clips: readonly Clip[]): Piece[] {
  const isSeen = (part: number) => {
    const place = placeOn(piece, part);
    return clips.every((clip) => isWithin(place, clip));
  };
  const cuts = piece.length === 2 ? crossings(piece, clips) : changes(isSeen);
  const parts: Piece[] = [];
  let from: number | null = null;
  for (const [index, cut] of cuts.entries()) {
    const isNextSeen = index + 1 < cuts.length && isSeen((cut + cuts[index + 1]) / 2);
    if (isNextSeen) from ??= cut;
    else if (from !== null) {
      parts.push(partOf(piece, from, cut));
      from = null;
    }
  }
  return parts;
}

const placeOn = (piece: Piece, part: number): Point =>
  piece.length === 2 ? pointBetween(piece[0], piece[1], part) : cubicAt(piece, part);

/** Where a line may enter or leave a clip, as parts of its length, with both ends. */
function crossings([from, to]: Edge, clips: readonly Clip[]): number[] {
  const length = pointDistance(from, to);
  if (length === 0) return [];
  const [ux, uy] = [(to.x - from.x) / length, (to.y - from.y) / length];
  const cuts = [0, 1];
  for (const { edges } of clips) {
    for (const [a, b] of edges) {
      const [offA, offB] = [(a.x - from.x) * uy - (a.y - from.y) * ux, (b.x - from.x) * uy - (b.y - from.y) * ux];
      if (Math.min(offA, offB) > ON_EDGE || Math.max(offA, offB) < -ON_EDGE || offA === offB) continue;
      const [alongA, alongB] = [(a.x - from.x) * ux + (a.y - from.y) * uy, (b.x - from.x) * ux + (b.y - from.y) * uy];
      const cut = (alongA + ((alongB - alongA) * offA) / (offA - offB)) / length;
      if (cut > 0 && cut < 1) cuts.push(cut);
    }
  }
  return cuts.sort((a, b) => a - b);
}

/** Where a curve enters or leaves what is seen, with both ends. */
function changes(isSeen: (part: number) => boolean): number[] {
  const cuts = [0];
  for (let look = 1; look <= LOOKS; look++) {
    let [before, after] = [(look - 1) / LOOKS, look / LOOKS];
    const wasSeen = isSeen(before);
    if (wasSeen === isSeen(after)) continue;
    for (let halving = 0; halving < HALVINGS; halving++) {
      const middle = (before + after) / 2;
      if (isSeen(middle) === wasSeen) before = middle;
      else after = middle;
    }
    cuts.push(after);
  }
  return [...cuts, 1];
}

function isWithin(place: Point, { edges, box, isEvenOdd }: Clip): boolean {
  const { x, y } = place;
  if (x < box.x1 - ON_EDGE || x > box.x2 + ON_EDGE || y < box.y1 - ON_EDGE || y > box.y2 + ON_EDGE) return false;
  let winding = 0;
  for (const [a, b] of edges) {
    if (a.y > y === b.y > y || x >= a.x + ((b.x - a.x) * (y - a.y)) / (b.y - a.y)) continue;
    winding += b.y > a.y ? 1 : -1;
  }
  if (isEvenOdd ? winding % 2 !== 0 : winding !== 0) return true;
  return edges.some(([a, b]) => distanceToSegment(place, a, b) <= ON_EDGE);
}

function partOf(piece: Piece, from: number, to: number): Piece {
  if (from === 0 && to === 1) return piece;
  if (piece.length === 2) return [placeOn(piece, from), placeOn(piece, to)];
  return cutCurve(piece, from, to);
}
