import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import {
  type Crossing,
  crossablePixels,
  likenessAt,
  type PageLevel,
  type PreparedTemplate,
  prepared,
  scoreAt,
  withSums,
} from "./correlation";
import { blurred, halved, type InkPlane, inkPlaneOf, mirrored, movedPlane, scaledPlane, turned } from "./inkPlane";
import { findSwingArcs } from "./swingArcs";
import {
  type GreyImage,
  MatchCancelled,
  type MatchOptions,
  type MatchWatch,
  requirePixels,
  type SymbolMatch,
} from "./symbolMatch";

const MAX_REDUCTIONS = 4;
const MAX_LEVELS = 4;
/** Wiring, labels and grid lines cross symbols. Where only the symbol's colour is seen, they merely hide parts of it. */
const CROSSINGS = { grey: { pixels: 0.08, ink: 0.4 }, coloured: { pixels: 0.05, ink: 0.25 } };
/** How much lower a copy may score before what crosses it is left out, and by how much more in each smaller picture. */
const CROSSED = { least: 0.5, perLevel: 0.05 };
/** Thin lines of a copy lie between the pixels in another way than those of the symbol, which is tried moved by these parts. */
const BETWEEN_PIXELS = [0, -1 / 3, 1 / 3];
/** Moved by a part of a pixel, a symbol is more like a copy by no more than that. */
const MOST_GAINED = 0.3;
/** Whatever the threshold, a copy in the page's own picture scores more. */
const LEAST_SCORE = 0.4;
/** A symbol with a shorter side isn't made smaller. */
const LEAST_HALVED_SIDE = 12;
const MAX_CANDIDATES = 20_000;
/** Copies that don't overlap have fewer: this only bounds how long the wrong ones are looked at. */
const MAX_PIXELS_COMPARED = 1e9;
/** In each direction, since a pixel of the smaller picture was two by two. */
const TRIED = [-1, 0, 1, 2];
const MAX_SCALES = 6;
/** Between two questions whether to go on. */
const ROWS_AT_ONCE = 32;

/** The page and the symbol, as they are compared. */
interface Layer {
  readonly page: GreyImage;
  readonly template: GreyImage;
  readonly crossing: Crossing;
}

/** One way in which a copy may be drawn. */
interface Variant {
  readonly scale: number;
  readonly rotation: number;
  readonly isMirrored: boolean;
}

interface Candidate {
  readonly x: number;
  readonly y: number;
  readonly score: number;
}

/** Finds the copies of a symbol on a page, the best first. */
export function matchSymbol(
  page: GreyImage,
  template: GreyImage,
  options: MatchOptions & MatchWatch = {},
): SymbolMatch[] {
  requirePixels(page);
  requirePixels(template);
  const threshold = clamp(options.threshold ?? 0.85, 0.3, 0.99);
  const maxMatches = clamp(options.maxMatches ?? 2000, 1, 20_000);
  const isTooSmall = template.width < 3 || template.height < 3;
  if (isTooSmall || template.width > page.width || template.height > page.height) return [];

  const { maxMillis = 6000, onProgress } = options;
  const deadline = performance.now() + maxMillis;
  const found = layersOf(page, template).flatMap((layer, index, { length }) => {
    const report = (fraction: number) => onProgress?.((index + fraction) / length);
    return matchTemplate(layer, threshold, deadline, { ...options, onProgress: report });
  });
  if (options.swingArc === false) return withoutRepeats(found, maxMatches);
  const { shouldCancel } = options;
  const arcs = findSwingArcs(page, template, { threshold, maxMatches, shouldCancel });
  const others = arcs ? found.filter((match) => !arcs.some((arc) => isOverArc(match, arc))) : found;
  return withoutRepeats([...(arcs ?? []), ...others], maxMatches);
}

/** Copies are told best by their colour alone. Those that are drawn in another one are found in grey. */
function layersOf(page: GreyImage, template: GreyImage): readonly Layer[] {
  const grey = { page, template, crossing: CROSSINGS.grey };
  if (!page.coloured || !template.coloured) return [grey];
  const coloured = { page: { ...page, data: page.coloured }, template: { ...template, data: template.coloured } };
  return [{ ...coloured, crossing: CROSSINGS.coloured }, grey];
}

function matchTemplate(
  { page, template, crossing }: Layer,
  threshold: number,
  deadline: number,
  options: MatchOptions & MatchWatch,
): SymbolMatch[] {
  const { onProgress } = options;
  const symbol = blurred(inkPlaneOf(template));
  const levels = pyramid(blurred(inkPlaneOf(page)), symbol, Math.max(64, options.maxTemplatePixels ?? 16_384));
  const variants = variantsOf(options);
  const matches: SymbolMatch[] = [];
  variants.forEach((variant, index) => {
    const { scale, rotation, isMirrored } = variant;
    if (scale !== 1 && performance.now() > deadline) return;
    const drawn = turned(scaledPlane(isMirrored ? mirrored(symbol) : symbol, scale), rotation);
    const templates = templateLevels(drawn, levels.length);
    const watch = {
      ...options,
      onProgress: (fraction: number) => onProgress?.((index + fraction) / variants.length),
    };
    const found = templates ? search(levels, templates, threshold, watch) : [];
    const crossable = crossablePixels(drawn, crossing);
    const placed = BETWEEN_PIXELS.flatMap((dx) => BETWEEN_PIXELS.map((dy) => movedPlane(drawn, dx, dy)));
    for (const { x, y } of found) {
      const score = bestLikeness(levels[0]!, placed, crossable, { x, y }, threshold);
      if (score < threshold) continue;
      matches.push({
        ...{ x, y, w: drawn.w, h: drawn.h, score, rotation },
        ...(isMirrored && { mirrored: true }),
        ...(scale !== 1 && { scale }),
      });
    }
    onProgress?.((index + 1) / variants.length);
  });
  return matches;
}

function bestLikeness(
  page: PageLevel,
  symbols: readonly InkPlane[],
  crossable: number,
  { x, y }: Point,
  threshold: number,
): number {
  let best = 0;
  for (const symbol of symbols) {
    best = Math.max(best, likenessAt(page, symbol, crossable, x, y));
    if (best < threshold - MOST_GAINED) break;
  }
  return best;
}

/** The page at its full size and at ever smaller ones. A large symbol is looked for in smaller ones than others. */
function pyramid(page: InkPlane, template: InkPlane, maxTemplatePixels: number): PageLevel[] {
  const levels = [withSums(page)];
  let [sheet, symbol, most] = [page, template, MAX_LEVELS];
  while (levels.length < most) {
    const isLarge = symbol.ink.length > maxTemplatePixels && most < MAX_LEVELS + MAX_REDUCTIONS;
    if (isLarge) most++;
    else if (Math.min(symbol.w, symbol.h) < LEAST_HALVED_SIDE) break;
    [sheet, symbol] = [halved(sheet), halved(symbol)];
    levels.push(withSums(sheet));
  }
  return levels;
}

/** What a copy scores at least at a level, whatever crosses it. */
function leastScore(threshold: number, level: number): number {
  const least = threshold - CROSSED.least - CROSSED.perLevel * Math.min(level, MAX_LEVELS - 1);
  return level === 0 ? Math.max(LEAST_SCORE, least) : least;
}

function variantsOf({ scales = [], rotations = [], mirror = false }: MatchOptions): Variant[] {
  const others = scales.filter((scale) => scale !== 1 && scale >= 0.5 && scale <= 2).slice(0, MAX_SCALES);
  const angles = rotations.length > 0 ? rotations : [0];
  const hands = mirror ? [false, true] : [false];
  return [1, ...others].flatMap((scale) =>
    angles.flatMap((rotation) => hands.map((isMirrored) => ({ scale, rotation, isMirrored }))),
  );
}

/** Null when the symbol has no shape left at one of them. */
function templateLevels(drawn: InkPlane, count: number): PreparedTemplate[] | null {
  const templates: PreparedTemplate[] = [];
  for (let plane = drawn; templates.length < count; plane = halved(plane)) {
    const template = prepared(plane);
    if (!template) return null;
    templates.push(template);
  }
  return templates;
}

/** Looks over the whole smallest page, and then at what was found there in ever larger ones. */
function search(
  levels: readonly PageLevel[],
  templates: readonly PreparedTemplate[],
  threshold: number,
  watch: MatchWatch,
): readonly Candidate[] {
  const top = levels.length - 1;
  let candidates = coarseSearch(levels[top]!, templates[top]!, leastScore(threshold, top), watch);
  for (let level = top - 1; level >= 0; level--) {
    if (watch.shouldCancel?.()) throw new MatchCancelled();
    const template = templates[level]!;
    const most = Math.ceil(MAX_PIXELS_COMPARED / (TRIED.length ** 2 * template.w * template.h));
    candidates = bestOf(candidates, most)
      .map((candidate) => refined(levels[level]!, template, candidate))
      .filter(({ score }) => score >= leastScore(threshold, level));
  }
  return candidates;
}

function coarseSearch(
  page: PageLevel,
  template: PreparedTemplate,
  least: number,
  { shouldCancel, onProgress }: MatchWatch,
): readonly Candidate[] {
  const columns = page.w - template.w + 1;
  const rows = page.h - template.h + 1;
  if (columns < 1 || rows < 1) return [];
  const scores = new Float64Array(columns * rows);
  for (let y = 0; y < rows; y++) {
    if (y % ROWS_AT_ONCE === 0) {
      if (shouldCancel?.()) throw new MatchCancelled();
      onProgress?.((0.8 * y) / rows);
    }
    for (let x = 0; x < columns; x++) scores[columns * y + x] = scoreAt(page, template, x, y);
  }
  const peaks: Candidate[] = [];
  for (let y = 0; y < rows; y++) {
    for (let x = 0; x < columns; x++) {
      const score = scores[columns * y + x]!;
      if (score >= least && isPeak(scores, columns, rows, x, y)) peaks.push({ x, y, score });
    }
  }
  return bestOf(peaks, MAX_CANDIDATES);
}

function bestOf(candidates: readonly Candidate[], most: number): readonly Candidate[] {
  return candidates.length > most ? [...candidates].sort(byScore).slice(0, most) : candidates;
}

/** Whether no neighbour is better. Of equal ones the first in reading order counts. */
function isPeak(scores: Float64Array, columns: number, rows: number, x: number, y: number): boolean {
  const score = scores[columns * y + x]!;
  for (let dy = -1; dy <= 1; dy++) {
    if (y + dy < 0 || y + dy >= rows) continue;
    for (let dx = -1; dx <= 1; dx++) {
      if ((dx === 0 && dy === 0) || x + dx < 0 || x + dx >= columns) continue;
      const other = scores[columns * (y + dy) + x + dx]!;
      const isEarlier = dy < 0 || (dy === 0 && dx < 0);
      if (other > score || (other === score && isEarlier)) return false;
    }
  }
  return true;
}

/** The best place in the page of twice the size. */
function refined(page: PageLevel, template: PreparedTemplate, { x, y }: Candidate): Candidate {
  let best: Candidate = { x: 0, y: 0, score: Number.NEGATIVE_INFINITY };
  for (const b of TRIED) {
    for (const a of TRIED) {
      const score = scoreAt(page, template, 2 * x + a, 2 * y + b);
      if (score > best.score) best = { x: 2 * x + a, y: 2 * y + b, score };
    }
  }
  return best;
}

function byScore(a: { readonly score: number }, b: { readonly score: number }): number {
  return b.score - a.score;
}

/** Whether the middle of a match lies in a door swing or close beside it. */
function isOverArc(match: SymbolMatch, arc: SymbolMatch): boolean {
  const [x, y] = [match.x + match.w / 2, match.y + match.h / 2];
  const isAcross = x >= arc.x - arc.w / 4 && x <= arc.x + arc.w * 1.25;
  return isAcross && y >= arc.y - arc.h / 4 && y <= arc.y + arc.h * 1.25;
}

/** The best match of each place. */
function withoutRepeats(matches: readonly SymbolMatch[], maxMatches: number): SymbolMatch[] {
  const kept: SymbolMatch[] = [];
  for (const match of [...matches].sort(byScore)) {
    if (kept.length >= maxMatches) break;
    if (!kept.some((other) => isSamePlace(match, other))) kept.push(match);
  }
  return kept;
}

function isSamePlace(a: SymbolMatch, b: SymbolMatch): boolean {
  const reach = Math.min(a.w, a.h, b.w, b.h) / 2;
  const across = Math.abs(a.x + a.w / 2 - b.x - b.w / 2);
  return across < reach && Math.abs(a.y + a.h / 2 - b.y - b.h / 2) < reach;
}
