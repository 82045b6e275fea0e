/** Where a change of scanned words is set in a standard font: which words go, and where the new lines stand. */

import type { Colour, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { addPoints, pointDistance, scalePoint, subtractPoints, unitVector } from "@quorvel/core/geometry/point";
import { quadFromRect, rectFromQuad } from "@quorvel/core/geometry/quad";
import {
  clampPointToRect,
  inflateRect,
  rectFromPoints,
  rectHeight,
  rectIntersection,
  rectsIntersect,
} from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { encodeForStandardFace, standardFaceTextWidth } from "@quorvel/editing/content/fonts/standardFaces";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextBlock } from "../../editing/text-blocks/textBlock";
import type { ScanPicture } from "../scanPixels";
import { inkFreeRoom, inkReach, inkShare, isScanPicture } from "./inkReach";
import { guessScanFace, runAdvance } from "./scanFace";
import {
  diffScanWords,
  requireScanText,
  type ScanWordChange,
  scanEditWords,
  scanWordsInLines,
  type WordInLine,
} from "./scanWords";

/** What was measured on the scan. */
export interface ScanEditOptions {
  /** White and black without them. */
  readonly paper?: Colour;
  readonly ink?: Colour;
  /** A standard font; the one that fits the words best without it. */
  readonly face?: string;
  /** Whether ink is looked for beside the recognised boxes. */
  readonly fragments?: boolean;
  /** The area round the text. */
  readonly scan?: ScanPicture;
  /** Where the ink of each run really lies. */
  readonly inkBoxes?: readonly { readonly id: string; readonly rect: Rect }[];
  /** The width of the strokes of hollow letters. */
  readonly outline?: number;
  /** Of a text that is all capitals. */
  readonly capHeight?: number;
}

/** What a plan is made from. */
interface PlanFacts extends ScanEditOptions {
  readonly paper: Colour;
  /** The boxes of the page's other texts, which stay as they are. */
  readonly others: readonly Rect[];
}

/** What a person chose. */
export interface ScanEditStyle {
  readonly face?: string;
  readonly size?: number;
  readonly colour?: Colour;
}

export interface ScanEditResult {
  /** Round all that is drawn. */
  readonly bounds: Rect;
  /** Old words that were replaced, and new ones that were drawn. */
  readonly removed: number;
  readonly drawn: number;
  readonly patches: readonly Rect[];
  readonly lines: readonly Rect[];
  readonly face: string;
  /** How much the narrowest line was narrowed, in percent. */
  readonly tz: number;
}

export interface PlannedLine {
  readonly bytes: Uint8Array;
  readonly at: Point;
  readonly size: number;
  readonly tz: number;
}

export interface TypedEditPlan {
  readonly result: ScanEditResult;
  /** The ids of the texts that go. */
  readonly erased: readonly string[];
  readonly patches: readonly (readonly Point[])[];
  readonly lines: readonly PlannedLine[];
  /** Whether new words would lie over what stays. */
  readonly isBlocked: boolean;
  /** Letters that the face lacks. */
  readonly missing: readonly string[];
}

const CAP_HEIGHTS = { Helvetica: 0.718, Times: 0.662, Courier: 0.571 } as const;
/** A word may be so much wider than the one whose place it takes. */
const WIDER = 1.12;
const PADDING = 0.15;
/** Of scanned ink, in heights of the word. */
const SOFT_EDGE = 0.1;
const MOST_INK_BOXES = 2000;
const MOST_PATCHES = 20_000;
const MOST_LINES = 500;
const BLANK = 0.278;
const NARROWEST = 50;
const DESCENT = 0.24;
/** Specks are no ink that counts. */
const MOST_INK = 0.005;
/** Between a line and what follows it, in font sizes. */
const LINE_GAP = 0.3;

export function planTypedEdit(
  block: TextBlock,
  pageBox: Rect,
  text: string,
  facts: PlanFacts,
  style: ScanEditStyle,
): TypedEditPlan {
  requireScanText(block);
  const planner = new TypedEditPlanner(block, pageBox, facts, style);
  const before = planner.words.map((word) => word.text);
  const after = scanEditWords(text);
  const isRestyled = style.face !== undefined || style.size !== undefined || style.colour !== undefined;
  const changes = isRestyled ? [{ from: 0, to: before.length, words: after }] : diffScanWords(before, after);
  return planner.plan(changes, after, isRestyled);
}

/** Boxes of text are a little higher than its letters. */
export function lettersOf(line: Rect): Rect {
  return inflateRect(line, 0, -0.15 * rectHeight(line));
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / Math.max(1, values.length);
}

class TypedEditPlanner {
  readonly words: readonly WordInLine[];
  readonly #face: string;
  readonly #meanSize: number;
  /** Of each old line: its place across the text, and its size. */
  readonly #baselines: readonly number[];
  readonly #sizes: readonly number[];
  readonly #lineStep: number;
  readonly #inkBoxes: ReadonlyMap<string, Rect>;
  readonly #patches: (readonly Point[])[] = [];
  readonly #lineBoxes: (readonly Point[])[] = [];
  readonly #lines: PlannedLine[] = [];
  #drawn = 0;
  #tz = 100;

  constructor(
    private readonly block: TextBlock,
    private readonly pageBox: Rect,
    private readonly facts: PlanFacts,
    private readonly style: ScanEditStyle,
  ) {
    this.words = scanWordsInLines(block);
    this.#face = style.face ?? facts.face ?? guessScanFace(block);
    this.#meanSize = mean(block.runs.map(({ pageSize }) => pageSize));
    const lines = Array.from({ length: (this.words.at(-1)?.line ?? -1) + 1 }, (_, line) => {
      return this.words.filter((word) => word.line === line);
    });
    this.#baselines = lines.map(([first]) => first!.run.origin.y);
    this.#sizes = lines.map((line) => mean(line.map(({ run }) => run.pageSize)));
    const height = this.#baselines.length > 1 ? this.#baselines[0]! - this.#baselines.at(-1)! : 0;
    this.#lineStep =
      lines.length > 1
        ? Math.max(0.8 * this.#meanSize, height / (lines.length - 1))
        : Math.max(1, block.style.lineSpacing) * this.#meanSize;
    this.#inkBoxes = this.#usableInkBoxes();
  }

  plan(changes: readonly ScanWordChange[], after: readonly string[], isRestyled: boolean): TypedEditPlan {
    const { block } = this;
    const [inPlace, tail] = this.#withTail(changes, after, isRestyled);
    const erased = [...inPlace, ...(tail ? [tail] : [])].flatMap(({ from, to }) => this.words.slice(from, to));
    const runs = [...new Set(erased.map(({ run }) => run))];
    for (const run of runs) this.#erase(run);
    for (const change of inPlace) this.#setInPlace(change);
    if (tail) this.#setRunning(tail, isRestyled);
    const corners = [...this.#lineBoxes, ...this.#patches].flat();
    return {
      result: {
        bounds: corners.length > 0 ? rectFromPoints(corners) : block.bounds,
        removed: erased.length,
        drawn: this.#drawn,
        patches: this.#patches.map(rectFromPoints),
        lines: this.#lineBoxes.map(rectFromPoints),
        face: this.#face,
        tz: this.#tz,
      },
      erased: runs.map(({ id }) => id),
      patches: this.#patches,
      lines: this.#lines,
      missing: encodeForStandardFace(this.#face, after.join(" ")).missing,
      isBlocked: this.#lineBoxes.some((line) => this.#isTaken(rectFromPoints(line))),
    };
  }

  /** From the first change that doesn't fit its place on, the text is set anew to its end. */
  #withTail(
    changes: readonly ScanWordChange[],
    after: readonly string[],
    isRestyled: boolean,
  ): [readonly ScanWordChange[], ScanWordChange | null] {
    let growth = 0;
    for (const [index, change] of changes.entries()) {
      const { from, to, words } = change;
      if (isRestyled || from === to || this.#isTooWide(change)) {
        return [changes.slice(0, index), { from, to: this.words.length, words: after.slice(from + growth) }];
      }
      growth += words.length - (to - from);
    }
    return [changes, null];
  }

  #isTooWide({ from, to, words }: ScanWordChange): boolean {
    const room = this.#linesOf(from, to).reduce((sum, line) => sum + this.#spanOf(line), 0);
    return standardFaceTextWidth(this.#face, words.join(" "), this.#meanSize) > WIDER * room;
  }

  /** Old words, line by line. */
  #linesOf(from: number, to: number): WordInLine[][] {
    return [...groupBy(this.words.slice(from, to), ({ line }) => line).values()];
  }

  #endOf(run: TextObject): number {
    return run.quad[0].x + runAdvance(run);
  }

  #spanOf(line: readonly WordInLine[]): number {
    return this.#endOf(line.at(-1)!.run) - line[0]!.run.quad[0].x;
  }

  /** Where the ink lies, as far as that is in the word's place. */
  #usableInkBoxes(): Map<string, Rect> {
    const found = new Map<string, Rect>();
    const runs = new Map(this.block.runs.map((run) => [run.id, run]));
    for (const { id, rect } of this.facts.inkBoxes?.slice(0, MOST_INK_BOXES) ?? []) {
      const run = runs.get(id);
      const box = run && rectIntersection(rect, rectFromPoints(paddedQuad(run.quad)));
      if (box && box.x2 > box.x1 && box.y2 > box.y1) found.set(id, box);
    }
    return found;
  }

  #addPatch(corners: readonly Point[]): void {
    if (this.#patches.length < MOST_PATCHES) {
      this.#patches.push(corners.map((corner) => clampPointToRect(corner, this.pageBox)));
    }
  }

  #erase(run: TextObject): void {
    const ink = this.#inkBoxes.get(run.id);
    this.#addPatch(ink ? quadFromRect(inflateRect(ink, SOFT_EDGE * rectHeight(ink))) : paddedQuad(run.quad));
    const { scan, fragments, paper } = this.facts;
    if (!fragments || !isScanPicture(scan)) return;
    const box = ink ?? rectFromQuad(run.quad);
    const others = [
      ...this.block.runs.filter((other) => other !== run).map(({ bounds }) => bounds),
      ...this.facts.others,
    ];
    const { left, right } = inkReach(scan, paper, box, run.pageSize, others);
    const { y1, y2 } = inflateRect(box, 0, PADDING * rectHeight(box));
    if (left > 0) this.#addPatch(quadFromRect({ x1: box.x1 - left, y1, x2: box.x1, y2 }));
    if (right > 0) this.#addPatch(quadFromRect({ x1: box.x2, y1, x2: box.x2 + right, y2 }));
  }

  /** The new words are spread over the lines of the old ones. */
  #setInPlace({ from, to, words }: ScanWordChange): void {
    const lines = this.#linesOf(from, to);
    let next = 0;
    for (const [index, line] of lines.entries()) {
      const isLast = index === lines.length - 1;
      const count = Math.round((words.length * line.length) / (to - from));
      const taken = words.slice(next, isLast ? undefined : next + count);
      next += taken.length;
      const [{ run }] = line as [WordInLine];
      const start = { x: run.quad[0].x, y: run.origin.y };
      const size = mean(line.map((word) => word.run.pageSize));
      this.#drawLine(taken, start, size, Math.max(1, WIDER * this.#spanOf(line)));
    }
  }

  #setRunning({ from, to, words }: ScanWordChange, isRestyled: boolean): void {
    const { block, style } = this;
    const replaced = this.words[from];
    const previous = this.words[from - 1];
    const left = Math.min(...block.runs.map((run) => run.quad[0].x));
    const right = Math.max(...block.runs.map((run) => this.#endOf(run))) + this.#roomBeside();
    const firstLine = (replaced ?? previous)?.line ?? 0;
    const start = this.#tailStart(replaced, previous, left);
    const isInserted = from === to && !isRestyled;
    const erasedSize = mean(this.words.slice(from, to).map(({ run }) => run.pageSize)) || this.#meanSize;
    let { x, y } = start;
    let next = 0;
    for (let line = 0; next < words.length && line < MOST_LINES; line++) {
      const old = Math.min(firstLine + line, this.#sizes.length - 1);
      const size = style.size ?? (isInserted ? this.#meanSize : (this.#sizes[old] ?? erasedSize));
      const taken = [words[next++]!];
      while (next < words.length && this.#widthOf([...taken, words[next]!], size) <= right - x + 1e-6) {
        taken.push(words[next++]!);
      }
      this.#drawLine(taken, { x, y }, size, Number.POSITIVE_INFINITY);
      if (y - DESCENT * size < this.pageBox.y1) return;
      y -= this.#stepBelow(firstLine + line);
      x = left;
    }
  }

  /** A single line may grow as far as the paper is free. */
  #roomBeside(): number {
    const { scan, paper, others } = this.facts;
    if (this.#baselines.length !== 1 || !isScanPicture(scan)) return 0;
    const { bounds } = this.block;
    const beside = others.filter(({ x1, y1, y2 }) => x1 >= bounds.x2 && y1 < bounds.y2 && y2 > bounds.y1);
    const room = Math.min(...beside.map(({ x1 }) => x1 - bounds.x2), inkFreeRoom(scan, paper, bounds));
    return Math.max(0, room - LINE_GAP * this.#meanSize);
  }

  #tailStart(replaced: WordInLine | undefined, previous: WordInLine | undefined, left: number): Point {
    if (replaced) return { x: replaced.run.quad[0].x, y: replaced.run.origin.y };
    if (!previous) return { x: left, y: this.#baselines[0] ?? this.block.origin.y };
    const blank = BLANK * (this.style.size ?? this.#meanSize);
    return { x: this.#endOf(previous.run) + blank, y: previous.run.origin.y };
  }

  #stepBelow(line: number): number {
    if (this.style.size !== undefined) return (this.#lineStep * this.style.size) / this.#meanSize;
    const gap = (this.#baselines[line] ?? Number.NaN) - (this.#baselines[line + 1] ?? Number.NaN);
    return gap > 0 ? gap : this.#lineStep;
  }

  /** A text that is all capitals is as high as they were measured. */
  #drawnSize(size: number): number {
    const { capHeight } = this.facts;
    if (this.style.size !== undefined || !capHeight || !Number.isFinite(capHeight)) return size;
    const family = /^(Times|Courier)/.exec(this.#face)?.[1] as keyof typeof CAP_HEIGHTS | undefined;
    return clamp(capHeight / CAP_HEIGHTS[family ?? "Helvetica"], 0.5 * size, 1.6 * size);
  }

  #widthOf(words: readonly string[], size: number): number {
    return standardFaceTextWidth(this.#face, words.join(" "), this.#drawnSize(size));
  }

  #drawLine(words: readonly string[], start: Point, wantedSize: number, most: number): void {
    const size = this.#drawnSize(wantedSize);
    if (words.length === 0 || size <= 0.1) return;
    const natural = this.#widthOf(words, wantedSize);
    const tz = natural > most ? Math.max(NARROWEST, (100 * most) / natural) : 100;
    const width = (natural * tz) / 100;
    const { x, y } = start;
    const box = (x1: number, x2: number, below: number, above: number) =>
      quadFromRect({ x1, y1: y - below * size, x2, y2: y + above * size });
    const { bytes } = encodeForStandardFace(this.#face, words.join(" "));
    this.#lines.push({ bytes, at: start, size, tz });
    this.#lineBoxes.push(box(x, x + width, 0.21, 0.72));
    this.#tz = Math.min(this.#tz, tz);
    this.#drawn += words.length;
  }

  /** Whether other text is there, or ink that stays. */
  #isTaken(line: Rect): boolean {
    const core = lettersOf(line);
    const { scan, paper, others } = this.facts;
    if (others.some((other) => rectsIntersect(other, core))) return true;
    if (!isScanPicture(scan)) return false;
    const erased = this.#patches.map(rectFromPoints);
    return inkShare(scan, paper, core, erased) > MOST_INK;
  }
}

/** A little larger on all sides, along the text and across it. */
function paddedQuad(quad: Quad): Point[] {
  const [start, end, , top] = quad;
  const room = PADDING * pointDistance(start, top);
  const along = scalePoint(unitVector(subtractPoints(end, start)), room);
  const up = scalePoint(unitVector(subtractPoints(top, start)), room);
  return quad.map((corner, index) => {
    const sideways = index === 0 || index === 3 ? scalePoint(along, -1) : along;
    const upwards = index < 2 ? scalePoint(up, -1) : up;
    return addPoints(corner, addPoints(sideways, upwards));
  });
}
