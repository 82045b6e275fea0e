/** Text is measured in a frame that is turned with it, so that every baseline is level there. */

import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { radToDeg, roundTo } from "@quorvel/core/geometry/numbers";
import { dotProduct, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import { transformRect } from "@quorvel/core/geometry/rect";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { PlacedGlyph, PlacedText } from "@quorvel/editing/content/stream/interpreter";
import type { Ink } from "./inks";

export interface Frame {
  /** In radians. */
  readonly angle: number;
  readonly toFrame: Matrix;
  readonly toPage: Matrix;
  /** Whether boxes stay boxes when they are turned into the frame. */
  readonly isStraight: boolean;
}

/** A text object in its frame, with the Arabic marks that were drawn apart from it. */
export interface FramedRun {
  /** The marks first. */
  readonly objects: readonly TextObject[];
  readonly run: TextObject;
  readonly text: string;
  readonly left: number;
  /** With the blanks at its end, and without them. */
  readonly right: number;
  readonly inkRight: number;
  readonly baseline: number;
  readonly size: number;
  readonly isMark: boolean;
  /** A small figure over the line, as in m². Its size and baseline are told as those of the text before it. */
  readonly isRaised?: true;
  readonly glyphs: readonly PlacedGlyph[];
  readonly ink: Ink;
}

/** What stands for one run before it is placed. */
export interface MarkedRun {
  readonly marks: readonly TextObject[];
  readonly run: TextObject;
  readonly glyphs: PlacedText["glyphs"];
  readonly ink: Ink;
}

const LEVEL = 0.01;
const SCAN_LEVEL = 0.05;
const SAME_ANGLE = 0.02;
const QUARTER = Math.PI / 2;
const ONLY_MARKS =
  /^[\u0610-\u061a\u064b-\u065f\u0670\u06d6-\u06dc\u06df-\u06e4\u06e7\u06e8\u06ea-\u06ed\u08d3-\u08e1\u08e3-\u08ff]+$/;

export const isOnlyMarks = (text: string) => ONLY_MARKS.test(text.trim());

/** In radians. */
export function angleOf({ quad: [start, end], vertical }: TextObject): number {
  return vertical ? 0 : Math.atan2(end.y - start.y, end.x - start.x);
}

function angleBetween(a: number, b: number): number {
  const turn = Math.abs(a - b) % (2 * Math.PI);
  return Math.min(turn, 2 * Math.PI - turn);
}

function frameAt(angle: number): Frame {
  const quarters = Math.round(angle / QUARTER);
  const isStraight = Math.abs(angle - quarters * QUARTER) <= LEVEL;
  const [cos, sin] = isStraight
    ? (
        [
          [1, 0],
          [0, 1],
          [-1, 0],
          [0, -1],
        ] as const
      )[(quarters + 4) % 4]
    : [Math.cos(angle), Math.sin(angle)];
  return {
    angle: isStraight ? quarters * QUARTER : angle,
    toFrame: [cos, -sin, sin, cos, 0, 0],
    toPage: [cos, sin, -sin, cos, 0, 0],
    isStraight,
  };
}

export interface FramedRuns {
  readonly frame: Frame;
  readonly runs: readonly FramedRun[];
}

/** Runs by the way they are turned. */
export function framedRuns(runs: readonly MarkedRun[]): FramedRuns[] {
  const groups: { angle: number; frame: Frame; runs: FramedRun[] }[] = [];
  for (const marked of runs) {
    const { run } = marked;
    const measured = angleOf(run);
    const angle = angleBetween(measured, 0) <= (run.invisible ? SCAN_LEVEL : LEVEL) ? 0 : measured;
    let group = groups.find(
      (known) => (angle === 0) === (known.angle === 0) && angleBetween(known.angle, angle) <= SAME_ANGLE,
    );
    if (!group) {
      group = { angle, frame: frameAt(angle), runs: [] };
      groups.push(group);
    }
    group.runs.push(placedRun(marked, group.frame));
  }
  return groups;
}

/** As a share of the size: letters further apart than their neighbours by more have a blank between them. */
const WORD_GAP = 0.15;

/** Many programs write no blanks but leave room between the words. */
function textWithGaps({ text, vertical, pageSize }: TextObject, glyphs: readonly PlacedGlyph[]): string {
  if (vertical || glyphs.length < 2) return text;
  const gaps = glyphs.slice(1).map(({ quad: [start] }, index) => {
    const [from, end] = glyphs[index].quad;
    const length = pointDistance(from, end);
    const along = length > 0 ? dotProduct(subtractPoints(start, end), subtractPoints(end, from)) / length : 0;
    return along / pageSize;
  });
  const usual = [...gaps].sort((a, b) => a - b)[Math.floor((gaps.length - 1) / 2)];
  const isApart = (index: number) => gaps[index - 1] > WORD_GAP + Math.max(0, usual);
  return glyphs.reduce((shown, { unicode }, index) => {
    const next = unicode ?? "";
    const isGap = index > 0 && isApart(index) && !/\s$/.test(shown) && !/^\s/.test(next);
    return isGap ? `${shown} ${next}` : shown + next;
  }, "");
}

function placedRun({ marks, run, glyphs, ink }: MarkedRun, { toFrame }: Frame): FramedRun {
  const xs = run.quad.map((corner) => transformPoint(toFrame, corner).x);
  const last = glyphs.findLast(({ unicode }) => unicode !== null && unicode.trim() !== "");
  const right = Math.max(...xs);
  return {
    objects: [...marks, run],
    run,
    text: marks.map(({ text }) => text).join("") + textWithGaps(run, glyphs),
    left: Math.min(...xs),
    right,
    inkRight: last && !run.vertical ? Math.min(right, transformPoint(toFrame, last.quad[1]).x) : right,
    baseline: transformPoint(toFrame, run.origin).y,
    size: run.pageSize,
    isMark: isOnlyMarks(run.text),
    glyphs,
    ink,
  };
}

export function rectInFrame({ toFrame }: Frame, rect: Rect): Rect {
  return transformRect(toFrame, rect);
}

/** To a thousandth. */
export function frameDegrees({ angle }: Frame): number {
  return roundTo(radToDeg(angle), 3);
}
