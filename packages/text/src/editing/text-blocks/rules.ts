/** Thin lines on a page: those that part paragraphs, and those under and through texts. */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { firstIndexInSorted } from "@quorvel/core/sortedList";
import type { ContentItem, PlacedPath } from "@quorvel/editing/content/stream/interpreter";
import { type Frame, rectInFrame } from "./textFrames";
import type { TextBlockLine } from "./textLines";

const THICKEST = 2;
const SHORTEST = 8;
const MAX_RULES = 400;
const STROKED: readonly string[] = ["S", "s", "B", "B*", "b", "b*"];
const OVERHANG = 1.25;

const UNDERLINE_ROOM = 0.35;

export function paintedPaths(items: readonly ContentItem[]): PlacedPath[] {
  return items.filter((item) => item.kind === "path" && item.paint !== "n" && item.clip === null) as PlacedPath[];
}

/** Lines between texts. A page with very many is a drawing, where they say nothing about its texts. */
export function pageRules(paths: readonly PlacedPath[]): Rect[] {
  const rules: Rect[] = [];
  for (const { bounds, paint } of paths) {
    const [width, height] = [bounds.x2 - bounds.x1, bounds.y2 - bounds.y1];
    // The direction isn't asked here, so upright lines are kept as well; the overlap tests further
    // on compare them with the width of the texts.
    if (Math.min(width, height) <= THICKEST && Math.max(width, height) >= SHORTEST) {
      rules.push(bounds);
    } else if (STROKED.includes(paint) && width >= SHORTEST && height > THICKEST) {
      // A larger stroked shape counts as two rules without height, the top and the bottom edge of
      // its bounds.
      rules.push({ ...bounds, y1: bounds.y2 }, { ...bounds, y2: bounds.y1 });
    }
    // Exactly 400 rules are still kept; one more empties the whole result, not just the surplus.
    if (rules.length > MAX_RULES) return [];
  }
  return rules;
}

const middleOf = ({ y1, y2 }: Rect) => (y1 + y2) / 2;

/**
 * Negative where the two lie apart, so comparing it with a share of a width fails without a
 * separate test.
 */
function overlap(a: Rect, left: number, right: number): number {
  return Math.min(a.x2, right) - Math.max(a.x1, left);
}

function isUnderline(rule: Rect, { left, right, baseline, size }: TextBlockLine): boolean {
  const below = baseline - middleOf(rule);
  // For a text 40 wide at size 10, a rule up to 60 wide and 3.5 below the baseline counts as its
  // underline. A longer or lower one can part paragraphs.
  return rule.x2 - rule.x1 <= OVERHANG * (right - left) + size && below <= UNDERLINE_ROOM * size;
}

export function isPartedByRule(upper: TextBlockLine, lower: TextBlockLine, rules: readonly Rect[]): boolean {
  const narrower = Math.min(upper.right - upper.left, lower.right - lower.left);
  return rules.some((rule) => {
    const middle = middleOf(rule);
    // The rule has to lie clear of both texts. With baselines 50 and 34 at size 10, its middle
    // must be above 37 and below 48.
    if (middle >= upper.baseline - 0.2 * upper.size || middle <= lower.baseline + 0.3 * lower.size) return false;
    const covers = [upper, lower].every(({ left, right }) => overlap(rule, left, right) >= narrower / 2);
    return covers && !isUnderline(rule, upper);
  });
}

/** Whether a line is drawn across a group of texts. */
export function isRuled(lines: readonly TextBlockLine[], rules: readonly Rect[]): boolean {
  // Needs at least one line, with the highest first and the lowest last, as these two bound the
  // heights that are searched.
  const [first, last] = [lines[0], lines[lines.length - 1]];
  const left = Math.min(...lines.map((line) => line.left));
  const right = Math.max(...lines.map((line) => line.right));
  const room = 1.6 * first.size;
  return rules.some((rule) => {
    const middle = middleOf(rule);
    const isInside = middle < first.baseline + room && middle > last.baseline - room;
    return isInside && !isUnderlineOfAny(rule, lines) && overlap(rule, left, right) >= (right - left) / 2;
  });
}

function isUnderlineOfAny(rule: Rect, lines: readonly TextBlockLine[]): boolean {
  return lines.some((line) => decorationOf(rule, line) !== null);
}

const THICKEST_DECORATION = 0.15;

function decorationOf(rule: Rect, { left, inkRight, baseline, size }: TextBlockLine): "underline" | "strike" | null {
  // Measured to the end of the ink, so that blanks at the end of a line needn't be underlined.
  const width = inkRight - left;
  if (rule.y2 - rule.y1 > THICKEST_DECORATION * size || rule.x2 - rule.x1 > OVERHANG * width + size) return null;
  if (overlap(rule, left, inkRight) < 0.8 * width) return null;
  // As a share of the size, negative below the baseline. With baseline 50 and size 10, a middle at
  // 48 gives -0.2, an underline; 53 gives 0.3, a strike; 51 gives 0.1, which is neither.
  const above = (middleOf(rule) - baseline) / size;
  if (above >= -UNDERLINE_ROOM && above <= 0.06) return "underline";
  return above >= 0.15 && above <= 0.5 ? "strike" : null;
}

export interface LineDecorations {
  readonly underline: boolean;
  readonly strike: boolean;
  /** On the page. */
  readonly rects: readonly Rect[];
}

interface Decoration {
  /** On the page, and in the frame of the text. */
  readonly bounds: Rect;
  readonly rule: Rect;
  readonly middle: number;
}

/** Finds the lines under and through texts that are turned alike. */
export class DecorationFinder {
  /** From the lowest up. */
  readonly #decorations: readonly Decoration[];

  /**
   * The largest size only sorts out what is too thick for any line, and decorationOf then tests
   * against the size of each. It must not be less than that of a line asked about later.
   */
  constructor(paths: readonly PlacedPath[], frame: Frame, largestSize: number) {
    // In a frame at a slant, the box round a thin line would become thick, so nothing is looked
    // for there.
    const candidates = frame.isStraight ? paths : [];
    this.#decorations = candidates
      .map(({ bounds }) => {
        const rule = rectInFrame(frame, bounds);
        return { bounds, rule, middle: middleOf(rule) };
      })
      .filter(({ rule }) => rule.y2 - rule.y1 <= THICKEST_DECORATION * largestSize && rule.x2 > rule.x1)
      .sort((a, b) => a.middle - b.middle);
  }

  /** Text is underlined when all of its lines are. */
  of(lines: readonly TextBlockLine[]): LineDecorations {
    // A set, because one drawn line may be found for several lines of text and is to be listed
    // once.
    const rects = new Set<Rect>();
    const kinds = lines.map((line) => {
      const found = new Set<string>();
      for (const { bounds, rule } of this.#near(line)) {
        const kind = decorationOf(rule, line);
        if (!kind) continue;
        found.add(kind);
        rects.add(bounds);
      }
      return found;
    });
    // One line without an underline makes the answer false, though the rects found for the others
    // are still returned. Without lines, both kinds come out true.
    const all = (kind: string) => kinds.every((found) => found.has(kind));
    return { underline: all("underline"), strike: all("strike"), rects: [...rects] };
  }

  #near({ baseline, size }: TextBlockLine): readonly Decoration[] {
    // These are the outermost heights that decorationOf accepts. If its limits widen, this band
    // must widen too, or matches are cut off before they are tested.
    const [lowest, highest] = [baseline - UNDERLINE_ROOM * size, baseline + 0.5 * size];
    return this.#decorations.slice(
      firstIndexInSorted(this.#decorations, ({ middle }) => middle >= lowest),
      firstIndexInSorted(this.#decorations, ({ middle }) => middle > highest),
    );
  }
}
