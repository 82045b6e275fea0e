/*
 * Works out how two sheets that share a line lie against each other, as a turn and a shift. A
 * draft goes through `checkMatchline`, which ends in a refusal or in a map, and `framePoint`
 * applies that map to any point of the first sheet. Stored joins come in through
 * `parseMatchlines`, which keeps the lines but no map, so the map has to be worked out from them
 * again.
 */
import type { PageRotation, Point } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { nearestQuarter, turnPoint } from "@quorvel/core/geometry/page";
import { pointDistance } from "@quorvel/core/geometry/point";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { type Refusal, refuse } from "../../refusal";

/** Two sheets that meet at a line drawn on both. */
export interface MatchlineJoin {
  readonly id: string;
  readonly from: PageNumber;
  readonly to: PageNumber;
  readonly fromLine: Matchline;
  readonly toLine: Matchline;
}

/**
 * The order of the points matters: it gives the line its direction, and the first points are the
 * ones laid on each other.
 */
export type Matchline = readonly [Point, Point];

/** Takes points of the first sheet to where they lie in the frame of the second. */
export interface MatchlineMap {
  readonly rotation: PageRotation;
  readonly offset: Point;
}

export type MatchlineCheck = { readonly ok: true; readonly map: MatchlineMap } | Refusal;

/** A join as it is being made: points may still be missing. */
export interface MatchlineDraft {
  readonly from: PageNumber;
  readonly to: PageNumber;
  readonly fromLine: readonly (Point | null | undefined)[];
  readonly toLine: readonly (Point | null | undefined)[];
}

const MIN_LENGTH = 1e-6;

/** `scaleTexts` are those of the two sheets; the rotation is read from the lines unless it is given. */
export function checkMatchline(
  { from, to, fromLine, toLine }: MatchlineDraft,
  scaleTexts: readonly [from: string, to: string],
  rotation?: PageRotation | null,
): MatchlineCheck {
  if (!isSheet(from) || !isSheet(to)) return refuse("Pick two sheets.");
  if (from === to) return refuse("A sheet cannot join itself.");
  if (scaleTexts.some((text) => !text)) return refuse("Set a scale on both sheets first.");
  // `isLine` also narrows both drafts to full lines, which the distances and directions below rely
  // on.
  if (!isLine(fromLine) || !isLine(toLine)) return refuse("Pick the matchline on both sheets.");
  if (pointDistance(...fromLine) < MIN_LENGTH || pointDistance(...toLine) < MIN_LENGTH) {
    return refuse("Pick two different points on each matchline.");
  }
  // A given rotation of 0 counts as given. Otherwise a first line at 0 degrees and a second at 90
  // differ by 90; swapping the ends of one line would change that by 180.
  const turn = rotation ?? nearestQuarter(directionOf(toLine) - directionOf(fromLine));
  const turned = turnPoint(fromLine[0], turn);
  // Brings the first points together: turned to (10, 20) with its partner at (110, 25), the shift
  // is (100, 5). The second points only meet if lengths and angles agree.
  const offset = { x: toLine[0].x - turned.x, y: toLine[0].y - turned.y };
  return { ok: true, map: { rotation: turn, offset } };
}

function isSheet(page: unknown): boolean {
  return Number.isInteger(page) && (page as number) >= 1;
}

/**
 * Looks at the first two entries only; a null or empty list fails, since its points are undefined.
 */
function isLine(points: readonly (Point | null | undefined)[] | null | undefined): points is Matchline {
  const [first, second] = points ?? [];
  return [first, second].every((point) => Number.isFinite(point?.x) && Number.isFinite(point?.y));
}

/** Degrees. */
function directionOf([start, end]: Matchline): number {
  return radToDeg(Math.atan2(end.y - start.y, end.x - start.x));
}

/**
 * Turns before it shifts, because the offset was measured from the turned point.
 */
export function framePoint({ rotation, offset }: MatchlineMap, point: Point): Point {
  const { x, y } = turnPoint(point, rotation);
  return { x: x + offset.x, y: y + offset.y };
}

export const MATCHLINE_LIMITS = { joins: 64, text: 100_000, coordinate: 1e7 } as const;

/** Reads the joins that a file keeps, as text or parsed; what doesn't fit the drawing is left out. */
export function parseMatchlines(stored: unknown, pageCount: number): MatchlineJoin[] {
  const items = typeof stored === "string" ? parseList(stored) : stored;
  if (!Array.isArray(items)) return [];
  const joins: MatchlineJoin[] = [];
  // Cut before the checks, so unusable items take up places as well.
  for (const item of items.slice(0, MATCHLINE_LIMITS.joins) as unknown[]) {
    if (!isPlainObject(item)) continue;
    const { from, to } = item;
    const fromLine = readLine(item.fromLine);
    const toLine = readLine(item.toLine);
    // The filter keeps the order: when both pages pass, the first is `from` and the second `to`.
    const sheets = [from, to].filter((page): page is number => isSheet(page) && (page as number) <= pageCount);
    if (sheets.length < 2 || from === to || !fromLine || !toLine) continue;
    joins.push({ id: freeId(item.id, joins), from: sheets[0], to: sheets[1], fromLine, toLine });
  }
  return joins;
}

function parseList(text: string): unknown {
  return text.length > MATCHLINE_LIMITS.text ? null : parseJson(text);
}

function readLine(value: unknown): Matchline | null {
  if (!Array.isArray(value) || value.length !== 2) return null;
  const [first, second] = value.map(readPoint);
  return first && second ? [first, second] : null;
}

function readPoint(value: unknown): Point | null {
  if (!isPlainObject(value)) return null;
  const { x, y } = value;
  return isCoordinate(x) && isCoordinate(y) ? { x, y } : null;
}

function isCoordinate(value: unknown): value is number {
  // NaN and the infinities fail this comparison too.
  return typeof value === "number" && Math.abs(value) <= MATCHLINE_LIMITS.coordinate;
}

function freeId(stored: unknown, joins: readonly MatchlineJoin[]): string {
  const position = joins.length + 1;
  let id = typeof stored === "string" && /^[A-Za-z0-9-]{1,32}$/.test(stored) ? stored : `j${position}`;
  // Repeats until the id is free: a third join stored as "a" beside another "a" becomes "a-3". One
  // without a usable id starts as "j3".
  while (joins.some((join) => join.id === id)) id += `-${position}`;
  return id;
}
