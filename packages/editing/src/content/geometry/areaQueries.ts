/** Which objects in forms and annotations lie in an area: for taking away what nobody can see. */

import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectFromPoints } from "@quorvel/core/geometry/rect";
import { PDFDict, PDFName, type PDFPageLeaf, PDFRef, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import { streamBytesOrEmpty } from "../../pages/content/streams/streamBytes";
import { arrayEntry } from "../../pages/frame/dictionaryEntries";
import type { ContentLayer } from "../objects/page-objects/pageState";
import { annotationAppearances, appearanceLayer } from "../objects/path-listing/annotationAppearances";
import { MAX_STREAM_BYTES, openFormLayer } from "../objects/path-listing/formLayers";
import { MANY_FORMS, MAX_WALKED_OPS, WalkBudget } from "../objects/path-listing/walkBudget";
import { type ContentItem, FIRST_CLIPPING_MODE, type PlacedForm, type PlacedPath } from "../stream/interpreter";
import type { ContentOp } from "../stream/operations/contentOp";
import { parseContentStream } from "../stream/operations/parseContentStream";
import { invertIfRegular } from "./pathCutting";

/** Tells whether a box counts as lying in the area. */
export type AreaTest = (bounds: Rect) => boolean;

/** Ids as `deletePageObjects` takes them. */
export interface ObjectsInArea {
  /**
   * Ids spell out the way through the forms: "p7.4.12" is the path at index 12 in the form at
   * index 4, which lies in the form at index 7 of the page. Only paths inside forms appear here.
   */
  readonly paths: readonly string[];
  readonly images: readonly string[];
  /**
   * A form listed here stands for its whole content, so nothing inside it is listed in the other
   * arrays under that placement.
   */
  readonly forms: readonly string[];
  readonly texts: readonly string[];
  /** How much couldn't be judged. */
  readonly unread: number;
}

export interface AppearancesInArea {
  /**
   * Written as "pa", the index of the appearance, a dot and the index of the path, such as
   * "pa2.5".
   */
  readonly paths: readonly string[];
  readonly unread: number;
  /** The appearances that are no longer shown once these paths are deleted. */
  readonly old: readonly PDFRef[];
}

const MAX_FORM_BYTES = 64 * 1024 * 1024;
const MAX_IDS = 500_000;
const MARGIN = 0.5;

/** The page's own texts, pictures and paths are left to the caller. */
export function objectIdsInArea(page: ContentLayer, isInArea: AreaTest, deadline?: number): ObjectsInArea {
  // A page over the limit isn't walked at all. Its empty lists come with `unread` 1, so that they
  // can't be mistaken for an area without objects.
  if (page.ops.length > MAX_WALKED_OPS) return { paths: [], images: [], forms: [], texts: [], unread: 1 };
  const limits = { deadline, formBytes: MAX_FORM_BYTES, keepForms: true, maxForms: MANY_FORMS };
  const search = new AreaSearch(new WalkBudget(page.ops.length, limits), isInArea);
  // The empty stack marks the page level, where `walk` looks at forms alone.
  search.walk(page, "", []);
  return search.result();
}

/**
 * Walks a layer and the forms on it depth first. `walk` and `#judgeForm` call each other, and the
 * ids, their count and the stop flag are shared by all levels, so `result` has to be called after
 * the outermost walk has returned.
 */
class AreaSearch {
  readonly #ids = { f: [] as string[], p: [] as string[], q: [] as string[], x: [] as string[] };
  #count = 0;
  /**
   * Stays set once it is set, so that every outer level also ends at its next item after an inner
   * one has stopped.
   */
  #isStopped = false;

  constructor(
    private readonly budget: WalkBudget,
    private readonly isInArea: AreaTest,
  ) {}

  result(): ObjectsInArea {
    const { f: forms, p: paths, q: images, x: texts } = this.#ids;
    const isPartial = this.#isStopped || this.budget.isLate;
    // Each unopened form counts once, while a walk that was cut short adds a single 1, however
    // much was left.
    return { forms, paths, images, texts, unread: this.budget.formsUnopened + (isPartial ? 1 : 0) };
  }

  walk(layer: ContentLayer, prefix: string, stack: readonly PDFStream[]): void {
    for (const item of layer.items) {
      // Checked before each item rather than once for each layer, since a single layer may hold
      // enough items to use up the limits.
      this.#isStopped ||= this.budget.isSpent || this.#count >= MAX_IDS;
      if (this.#isStopped) return;
      if (item.kind === "form") this.#judgeForm(layer, item, prefix, stack);
      else if (stack.length > 0) this.#judge(item, prefix);
    }
  }

  /**
   * Takes a form whole if its box passes the test, and otherwise opens it and has its contents
   * judged one by one.
   */
  #judgeForm(layer: ContentLayer, form: PlacedForm, prefix: string, stack: readonly PDFStream[]): void {
    const { dict } = form.stream;
    const hasBox = dict.has(PDFName.of("BBox"));
    // A form with a malformed entry or a matrix that can't be inverted is passed over with all its
    // contents, because its place isn't certain.
    if (!isNumberList(dict, "Matrix", 6) || !isNumberList(dict, "BBox", 4) || !invertIfRegular(form.ctm)) return;
    // Without a BBox there is no box to judge the form by, so its contents decide. The margin
    // turns a box from 10 to 20 into one from 9.5 to 20.5 before the test sees it.
    if (hasBox && this.#accepts(inflateRect(form.bounds, MARGIN))) {
      this.#add("f", prefix, form);
      return;
    }
    const inner = openFormLayer(layer, form, stack, this.budget);
    // The prefix grows by one index for each level: in form 4 of form 7 it is "7.4.". The stack is
    // copied, not changed, so that forms beside this one don't find its stream in theirs.
    if (inner) this.walk(inner, `${prefix}${form.index}.`, [...stack, form.stream]);
  }

  #judge(item: Exclude<ContentItem, PlacedForm>, prefix: string): void {
    if (item.kind === "text") {
      const { glyphs, state } = item;
      // A text without glyphs has no box, and taking away one that also clips would uncover what
      // it cuts off later.
      if (glyphs.length === 0 || state.render >= FIRST_CLIPPING_MODE) return;
      // One box goes around the corners of all glyphs, so a text is taken as a whole or not at
      // all.
      if (this.#accepts(rectFromPoints(glyphs.flatMap(({ quad }) => quad)))) this.#add("x", prefix, item);
    }
    if (item.kind === "image" && this.#accepts(item.bounds)) this.#add("q", prefix, item);
    if (item.kind === "path" && isOnlyPainted(item) && this.#accepts(paintedBounds(item))) this.#add("p", prefix, item);
  }

  #accepts(bounds: Rect): boolean {
    // Sizes that overflowed or became NaN never reach the test, whose comparisons could give a
    // misleading answer for them.
    return isFiniteRect(bounds) && this.isInArea(bounds);
  }

  #add(kind: "f" | "p" | "q" | "x", prefix: string, { index }: ContentItem): void {
    this.#ids[kind].push(`${kind}${prefix}${index}`);
    this.#count++;
  }
}

const isFiniteRect = (rect: Rect) => Object.values(rect).every(Number.isFinite);

/** Readers judge differently where a form that is broken in this way stands. */
function isNumberList(dict: PDFDict, key: string, length: number): boolean {
  // A missing entry passes. For BBox the caller checks separately whether there is one.
  if (!dict.has(PDFName.of(key))) return true;
  const numbers = arrayEntry(dict, key);
  return numbers !== null && numbers.size() === length;
}

/** What clips must stay, or more than before would show. */
export function isOnlyPainted({ clip, paint }: PlacedPath): boolean {
  // The operator "n" ends a path without painting it, so there is nothing visible to take away.
  return clip === null && paint !== "n";
}

/** Around a path with the widest line that it may have, in whatever direction. */
export function paintedBounds({ bounds, paint, lineWidth, ctm }: PlacedPath): Rect {
  // Matches the operators that stroke, with or without a fill: S, s, B, b and the starred forms of
  // the last two. Plain fills keep their bounds as they are.
  const isStroked = /^[SsBb]/.test(paint);
  // Widths below 1 count as 1, since very thin lines are still drawn visibly. With a matrix that
  // doubles, a width of 4 adds 4 * 2 / 2 + 0.5 = 4.5 on each side, and a width of 0 adds 1.5.
  return isStroked ? inflateRect(bounds, (Math.max(lineWidth, 1) * longestUnit(ctm)) / 2 + MARGIN) : bounds;
}

function longestUnit([a, b, c, d]: Matrix): number {
  // Compares how long a unit step along x and one along y become: [2, 0, 0, 3, 0, 0] gives 3.
  return Math.max(Math.hypot(a, b), Math.hypot(c, d));
}

/** The paths that other programs' annotations draw in an area. Forms inside an appearance are not entered. */
export function appearancePathIdsInArea(
  page: PDFPageLeaf,
  scope: ResourceScope,
  isInArea: AreaTest,
): AppearancesInArea {
  const { appearances, unread: unplaced } = annotationAppearances(page);
  // One reader serves all appearances of the page, so its limits hold for them together and not
  // for each.
  const reader = new AppearanceReader();
  const paths: string[] = [];
  const old = new Set<PDFRef>();
  let unread = unplaced;
  for (const appearance of appearances) {
    const ops = reader.read(appearance.stream);
    // An appearance that is too large counts once as unread, and the others are still searched.
    if (!ops) unread++;
    if (!ops) continue;
    const before = paths.length;
    for (const item of appearanceLayer(scope, appearance, ops).items) {
      if (item.kind !== "path" || !isOnlyPainted(item)) continue;
      if (paths.length >= MAX_IDS) return { paths, unread: unread + 1, old: [...old] };
      const bounds = paintedBounds(item);
      if (isFiniteRect(bounds) && isInArea(bounds)) paths.push(`pa${appearance.index}.${item.index}`);
    }
    // The references count as old only if this appearance gave at least one path, which the length
    // before the loop reveals.
    if (paths.length > before) for (const ref of lookReferences(appearance.dict)) old.add(ref);
  }
  return { paths, unread, old: [...old] };
}

/** Reads each appearance once, however many annotations share it. */
class AppearanceReader {
  #bytesLeft = MAX_FORM_BYTES;
  #opsLeft = MAX_WALKED_OPS;
  readonly #known = new Map<PDFStream, readonly ContentOp[]>();

  /** Null for one that is too large for what is left. */
  read(stream: PDFStream): readonly ContentOp[] | null {
    // A shared stream costs its bytes once but its operations at each read, because the caller
    // interprets them anew for each annotation.
    const ops = this.#known.get(stream) ?? this.#parse(stream);
    if (!ops || ops.length > this.#opsLeft) return null;
    this.#opsLeft -= ops.length;
    return ops;
  }

  #parse(stream: PDFStream): readonly ContentOp[] | null {
    const bytes = streamBytesOrEmpty(stream);
    // A refused stream uses up nothing, so a smaller one after it may still fit.
    if (bytes.length > Math.min(MAX_STREAM_BYTES, this.#bytesLeft)) return null;
    this.#bytesLeft -= bytes.length;
    const ops = parseContentStream(bytes);
    this.#known.set(stream, ops);
    return ops;
  }
}

/** Everything that an annotation may show. */
function lookReferences(annotation: PDFDict): PDFRef[] {
  const looks = dictEntry(annotation, "AP");
  const values = ["N", "D", "R"].flatMap((key) => {
    const name = PDFName.of(key);
    const states = key === "N" ? undefined : looks?.lookup(name);
    return [looks?.get(name), ...(states instanceof PDFDict ? states.values() : [])];
  });
  // Direct objects and entries that don't exist drop out here; duplicates are left for the
  // caller's set to merge.
  return values.filter((value) => value instanceof PDFRef);
}
