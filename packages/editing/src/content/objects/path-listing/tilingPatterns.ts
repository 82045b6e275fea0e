/*
 * Finds the tiling patterns that a page selects, interprets the content of one pattern cell, and
 * works out which boxes of the page each pattern may paint. The areas come from replaying the
 * page's operations in order while following the fill and stroke colours through "q" and "Q".
 * Where the extent of some painting isn't known, the pattern is left out of the result instead of
 * getting a box that may be too small. Forms are opened to see which patterns they select, within
 * a budget of their own.
 */
import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { matrixScale } from "@quorvel/core/geometry/matrix";
import { inflateRect } from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFPageLeaf, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { matrixEntry } from "../../../pages/content/pictures/appearancePlacement";
import { streamBytesOrEmpty } from "../../../pages/content/streams/streamBytes";
import { lookupEntry, resolvedNumbers, resourceKey } from "../../../pages/frame/resolvedValues";
import { interpretContent, type PlacedForm } from "../../stream/interpreter";
import { type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { pageResources } from "../../stream/pageContents";
import type { TileInfo } from "../page-objects/pageObject";
import { type ContentLayer, itemAt } from "../page-objects/pageState";
import { MAX_STREAM_BYTES, openFormLayer } from "./formLayers";
import { WalkBudget } from "./walkBudget";

export interface TilingPattern {
  /** Its place among the patterns of the page's resources. */
  readonly index: number;
  /**
   * As the page's content writes it, not the key of the resource entry. The map of areas uses the
   * same name.
   */
  readonly name: string;
  readonly stream: PDFStream;
  readonly matrix: Matrix;
}

const TILING = 1;
const MAX_AREAS = 1000;
const MAX_SAVED = 64;

const FILL_COLOURS: readonly string[] = ["cs", "sc", "scn", "g", "rg", "k"];
const STROKE_COLOURS: readonly string[] = ["CS", "SC", "SCN", "G", "RG", "K"];
/**
 * Operators that end the search for a form's first colours. "sh" is among them, but adds no area,
 * because a shading brings its own colours.
 */
const PAINTING: ReadonlySet<string> = new Set("S s f F f* B B* b b* Tj TJ ' \" Do sh BI".split(" "));
const SHOWING: readonly string[] = ["Tj", "TJ", "'", '"'];
const FILLING: ReadonlySet<string> = new Set("f F f* B B* b b*".split(" "));
const STROKING: ReadonlySet<string> = new Set("S s B B* b b*".split(" "));

/** The tiling patterns that the page's own content selects. */
export function usedTilingPatterns(page: PDFPageLeaf, ops: readonly ContentOp[]): TilingPattern[] {
  // The index is taken before anything is filtered out, so an entry that is skipped still uses up
  // a place: with /Unused before /P, P has index 1.
  const patterns = lookupEntry(pageResources(page), "Pattern");
  if (!(patterns instanceof PDFDict)) return [];
  const names = new Map([...selectedPatterns(ops)].map((name) => [resourceKey(name), name]));
  return patterns.entries().flatMap(([key], index) => {
    const [stream, name] = [patterns.lookup(key), names.get(key)];
    if (!(stream instanceof PDFStream) || name === undefined) return [];
    if (numberEntry(stream.dict, "PatternType") !== TILING) return [];
    return [{ index, name, stream, matrix: matrixEntry(stream.dict) }];
  });
}

function selectedPatterns(ops: readonly ContentOp[]): Set<string> {
  const selecting = ops.filter(({ op }) => op === "scn" || op === "SCN");
  return new Set(selecting.flatMap((operation) => lastName(operation) ?? []));
}

function lastName({ args }: ContentOp): string | null {
  // An uncoloured pattern has its colour components before the name, as in "0.5 /P scn", so only
  // the last operand counts. A plain "0.5 scn" gives null.
  const last = args.at(-1);
  return isNameOperand(last) ? last.name : null;
}

export interface PatternCell {
  readonly layer: ContentLayer;
  readonly tile: TileInfo;
}

/** What one copy of a pattern draws. Null for one that is empty or beyond the budget. */
export function openPatternCell(page: ContentLayer, pattern: TilingPattern, budget: WalkBudget): PatternCell | null {
  const { stream, matrix } = pattern;
  const bytes = streamBytesOrEmpty(stream);
  if (bytes.length === 0 || bytes.length > MAX_STREAM_BYTES) return null;
  const ops = parseContentStream(bytes);
  // Taken from the caller's budget, so cells and forms share one limit. A refused count leaves the
  // budget as it was.
  if (!budget.takeOps(ops.length)) return null;
  const scope = page.scope.child(stream);
  // Starting from the pattern's matrix puts the items where the first copy lies on the page,
  // whatever matrix was in force when the pattern was selected.
  const items = interpretContent(ops, scope, { ctm: matrix, deadline: budget.limits.deadline });
  const [x0 = 0, y0 = 0] = resolvedNumbers(page.scope.document, lookupEntry(stream.dict, "BBox"));
  // A step that is missing comes out as 0.
  const [xstep, ystep] = ["XStep", "YStep"].map((key) => numberEntry(stream.dict, key) ?? 0);
  return { layer: { ops, items, scope }, tile: { matrix, x0, y0, xstep, ystep } };
}

/** The boxes that are painted with each pattern, by its name. What may be painted anywhere is missing. */
export function patternAreas(
  page: ContentLayer,
  patterns: readonly TilingPattern[],
): ReadonlyMap<string, readonly Rect[]> {
  const { ops, items } = page;
  // Apart from the caller's budget: it has the usual limit of forms and no deadline, and looking
  // for areas uses up nothing of the walk itself.
  const budget = new WalkBudget(ops.length);
  const areas = new PatternAreas();
  // Names of the patterns in force; null stands for any other colour. The object is replaced and
  // never changed, because `saved` holds on to earlier ones.
  let current: { fill: string | null; stroke: string | null } = { fill: null, stroke: null };
  const saved: (typeof current)[] = [];
  for (const [index, operation] of ops.entries()) {
    const { op } = operation;
    if (op === "q") {
      // With 64 states saved, one more "q" gives up on all areas. An empty map claims no bounds
      // for any pattern.
      if (saved.length === MAX_SAVED) return new Map();
      saved.push(current);
    } else if (op === "Q") current = saved.pop() ?? current;
    else if (FILL_COLOURS.includes(op)) current = { ...current, fill: op === "scn" ? lastName(operation) : null };
    else if (STROKE_COLOURS.includes(op)) current = { ...current, stroke: op === "SCN" ? lastName(operation) : null };
    else if (!PAINTING.has(op)) continue;
    const form = op === "Do" ? itemAt(items, "form", index) : null;
    // Text, inline images and whatever "Do" draws that isn't a placed form have no box here, so
    // both current patterns count as painted anywhere.
    if (SHOWING.includes(op) || op === "BI" || (op === "Do" && !form)) {
      areas.addAnywhere(current.fill);
      areas.addAnywhere(current.stroke);
    }
    // What a form paints isn't traced path by path. Each pattern that it may use gets the bounds
    // of the whole form.
    if (form) for (const name of patternsInForm(page, form, current, patterns, budget)) areas.add(name, form.bounds);
    const path = itemAt(items, "path", index);
    if (path && FILLING.has(path.paint)) areas.add(current.fill, path.bounds);
    if (path && STROKING.has(path.paint)) {
      // Half the width lies on either side of the path: a width of 2 at a scale of 3 adds 3 all
      // round. A result that is no number counts as 0.
      const halfWidth = (path.lineWidth * matrixScale(path.ctm)) / 2;
      areas.add(current.stroke, inflateRect(path.bounds, halfWidth || 0));
    }
  }
  return areas.known;
}

/**
 * Collects boxes by pattern name. A name is either in `known` or in `#anywhere`, and once it is in
 * the latter, later boxes can't bring it back.
 */
class PatternAreas {
  readonly known = new Map<string, readonly Rect[]>();
  readonly #anywhere = new Set<string>();

  add(name: string | null, bounds: Rect): void {
    if (name === null || this.#anywhere.has(name)) return;
    const areas = this.known.get(name) ?? [];
    // A 1001st box, or one with an endless or undefined side, makes the pattern count as painted
    // anywhere. Dropping just that box would leave an area that is too small.
    const isKnown = areas.length < MAX_AREAS && Object.values(bounds).every(Number.isFinite);
    if (isKnown) this.known.set(name, [...areas, bounds]);
    else this.addAnywhere(name);
  }

  addAnywhere(name: string | null): void {
    if (name === null) return;
    this.#anywhere.add(name);
    this.known.delete(name);
  }
}

/** The patterns that a form may paint with: its own, and those that are set where it is drawn. */
function patternsInForm(
  page: ContentLayer,
  form: PlacedForm,
  outer: { readonly fill: string | null; readonly stroke: string | null },
  patterns: readonly TilingPattern[],
  budget: WalkBudget,
): Set<string> {
  // Streams, not names: a form's resources may give the same pattern another name, or the same
  // name to another pattern.
  const used = new Set<PDFStream>();
  const first = { fill: false, stroke: false };
  const isPartial = formPatternUse(page, form, [], budget, used, first);
  // If some form stayed closed, it may use any pattern, so all of the page's patterns are taken.
  const own = patterns.filter(({ stream }) => isPartial || used.has(stream)).map(({ name }) => name);
  // An outer pattern is ruled out only if everything was read and the form sets that colour itself
  // before it first paints.
  const inherited = [isPartial || !first.fill ? outer.fill : null, isPartial || !first.stroke ? outer.stroke : null];
  return new Set([...own, ...inherited.filter((name) => name !== null)]);
}

/**
 * Adds the patterns that a form and those inside it select to `used`, and notes in `first` which colours the form sets before
 * it paints. Gives whether some form stayed closed.
 */
function formPatternUse(
  layer: ContentLayer,
  form: PlacedForm,
  stack: readonly PDFStream[],
  budget: WalkBudget,
  used: Set<PDFStream>,
  first?: { fill: boolean; stroke: boolean },
): boolean {
  const opened = openFormLayer(layer, form, stack, budget);
  if (!opened) return true;
  // Nested calls pass no `first`. A "Do" counts as painting, so a colour that is set only in an
  // inner form doesn't replace the outer one.
  if (first) Object.assign(first, firstColours(opened.ops));
  for (const name of selectedPatterns(opened.ops)) {
    // Looked up in the form's own scope, where /P may be another stream than the page's /P.
    const pattern = opened.scope.pattern(name);
    if (pattern) used.add(pattern);
  }
  let isPartial = false;
  for (const item of opened.items) {
    if (item.kind !== "form") continue;
    // The loop goes on after a closed form, so that the patterns of the others are still added.
    // The stack gains this form for those inside it.
    if (formPatternUse(opened, item, [...stack, form.stream], budget, used)) isPartial = true;
  }
  return isPartial;
}

function firstColours(ops: readonly ContentOp[]): { fill: boolean; stroke: boolean } {
  const set = { fill: false, stroke: false };
  for (const { op } of ops) {
    if (FILL_COLOURS.includes(op)) set.fill = true;
    if (STROKE_COLOURS.includes(op)) set.stroke = true;
    // In "0 g f 0 G S" the search ends at "f": fill is set and stroke is not, so the form may
    // still stroke with the outer pattern.
    if (PAINTING.has(op) || (set.fill && set.stroke)) break;
  }
  return set;
}
