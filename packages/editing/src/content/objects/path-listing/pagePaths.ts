/*
 * Collects the paths of a page as records, looking into forms, pattern cells and annotation
 * appearances. One walker serves the whole page: its list and its budget are shared by the three
 * walks, so what the page's own content uses up is missing for patterns, and then for annotations.
 * Each layer is interpreted first; then its items are taken in their order, and forms are opened
 * at the place where they stand. Running into a limit leaves paths out rather than throwing.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { matrixScale } from "@quorvel/core/geometry/matrix";
import { inflateRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument, PDFPageLeaf, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { streamBytesOrEmpty } from "../../../pages/content/streams/streamBytes";
import { interpretContent, type PlacedPath } from "../../stream/interpreter";
import { parseContentStream } from "../../stream/operations/parseContentStream";
import { pageByIndex, pageContentBytes, pageResources } from "../../stream/pageContents";
import { pathObjectRecord } from "../page-objects/objectRecords";
import type { PathObject, TileInfo } from "../page-objects/pageObject";
import type { ContentLayer } from "../page-objects/pageState";
import { annotationAppearances, appearanceLayer } from "./annotationAppearances";
import { MAX_STREAM_BYTES, openFormLayer } from "./formLayers";
import { openPatternCell, patternAreas, usedTilingPatterns } from "./tilingPatterns";
import { MAX_WALKED_OPS, WalkBudget } from "./walkBudget";

const USUAL_MILLISECONDS = 2500;
const MAX_PATHS = 20_000;
/** How far beyond its line a path may reach. */
const MARGIN = 1;

export interface PathList {
  readonly paths: readonly PathObject[];
  /** The page has more than could be read in the time, or than is read of any page. */
  readonly partial: boolean;
}

export interface PathWalk extends PathList {
  /** Paths that were looked at. */
  readonly made: number;
  readonly opened: number;
  /** Forms that a limit kept closed. */
  readonly unopened: number;
  /** What stands behind the parts that were read of very large forms. */
  readonly left: number;
}

export interface PathWalkOptions {
  readonly deadline?: number;
  /** Only paths that touch it. Those of patterns come all the same. */
  readonly region?: Rect;
  readonly patterns?: boolean;
  readonly annotations?: boolean;
}

/** The paths of a page: its own with those of forms, then those of patterns, then those of other programs' annotations. */
export function listPagePaths(
  document: PDFDocument,
  index: PageIndex,
  { milliseconds = USUAL_MILLISECONDS, region }: { readonly milliseconds?: number; readonly region?: Rect } = {},
): PathList {
  // Set before parsing, so that reading the page counts against the time as well.
  const deadline = Date.now() + milliseconds;
  const page = pageByIndex(document, index);
  const ops = parseContentStream(pageContentBytes(page));
  // Checked before the operations are interpreted, so that an oversized page costs no more than
  // its parsing.
  if (ops.length > MAX_WALKED_OPS) return { paths: [], partial: true };
  const scope = new ResourceScope(document, pageResources(page));
  const layer = { ops, scope, items: interpretContent(ops, scope, { deadline }) };
  const { paths, partial } = walkPagePaths(page, index, layer, { deadline, region });
  return { paths, partial };
}

/** As `listPagePaths`, of a page that was read already. */
export function walkPagePaths(
  page: PDFPageLeaf,
  index: PageIndex,
  layer: ContentLayer,
  options: PathWalkOptions = {},
): PathWalk {
  // Without a deadline from the caller the time runs from here, and what the earlier reading took
  // isn't counted.
  const { deadline = Date.now() + USUAL_MILLISECONDS, region, patterns = true, annotations = true } = options;
  if (layer.ops.length > MAX_WALKED_OPS) return { paths: [], partial: true, made: 0, opened: 0, unopened: 0, left: 0 };
  const budget = new WalkBudget(layer.ops.length, { deadline, region, cutLargeForms: true });
  const walker = new PathWalker(index, budget);
  walker.walk(layer, { prefix: "p", source: "page" });
  if (patterns) walkPatterns(page, layer, walker);
  if (annotations) walkAppearances(page, layer, walker);
  return {
    paths: walker.paths,
    partial: budget.isCut || budget.isLate,
    made: budget.pathsMade,
    opened: budget.formsOpened,
    unopened: budget.formsUnopened,
    left: budget.itemsLeft,
  };
}

function walkPatterns(page: PDFPageLeaf, layer: ContentLayer, walker: PathWalker): void {
  const patterns = usedTilingPatterns(page, layer.ops);
  if (patterns.length === 0) return;
  const areas = patternAreas(layer, patterns);
  for (const pattern of patterns) {
    if (walker.isDone) return;
    const cell = openPatternCell(layer, pattern, walker.budget);
    if (!cell) continue;
    // A pattern without an entry keeps a tile without areas, which readers must take as painted
    // anywhere.
    const painted = areas.get(pattern.name);
    const tile = painted ? { ...cell.tile, areas: painted } : cell.tile;
    walker.walk(cell.layer, { prefix: `pt${pattern.index}.`, source: "pattern", tile });
  }
}

function walkAppearances(page: PDFPageLeaf, layer: ContentLayer, walker: PathWalker): void {
  const { budget } = walker;
  for (const appearance of annotationAppearances(page).appearances) {
    if (walker.isDone) return;
    const bytes = streamBytesOrEmpty(appearance.stream);
    // An appearance isn't cut as a large form is: above 8 MB it is passed over whole.
    if (bytes.length === 0 || bytes.length > MAX_STREAM_BYTES) continue;
    const ops = parseContentStream(bytes);
    // The operations are taken from the budget before they are interpreted; if that is refused,
    // the next appearance is tried.
    if (!budget.takeOps(ops.length)) continue;
    const drawn = appearanceLayer(layer.scope, appearance, ops, budget.limits.deadline);
    walker.walk(drawn, { prefix: `pa${appearance.index}.`, source: "annotation" });
  }
}

interface WalkedPlace {
  /** What the ids of its paths begin with. */
  readonly prefix: string;
  readonly source: PathObject["source"];
  readonly tile?: TileInfo;
}

class PathWalker {
  /**
   * Shared by all walks, so the limit of 20,000 holds for the page as a whole.
   */
  readonly paths: PathObject[] = [];

  constructor(
    private readonly page: PageIndex,
    readonly budget: WalkBudget,
  ) {}

  /** Notes that something is left out when it is. */
  get isDone(): boolean {
    const isDone = this.paths.length >= MAX_PATHS || this.budget.isSpent;
    // Reading this getter changes the budget, so ask only when there is more to do. `walk` asks
    // before an item and not after the last one, so exactly 20,000 paths with nothing behind them
    // don't count as cut.
    if (isDone) this.budget.isCut = true;
    return isDone;
  }

  /** `stack` holds the forms around the layer. */
  walk(layer: ContentLayer, place: WalkedPlace, stack: readonly PDFStream[] = []): void {
    for (const item of layer.items) {
      // This ends one layer only; the layers around it ask again before their next item and stop
      // there too.
      if (this.isDone) return;
      if (item.kind === "path") this.#add(item, place, stack.length > 0);
      // A form out of reach stays closed, which spares the budget its bytes and operations.
      if (item.kind !== "form" || !this.budget.reaches(inflateRect(item.bounds, MARGIN))) continue;
      const inner = openFormLayer(layer, item, stack, this.budget);
      // The index of each form goes into the prefix, so ids stay distinct when one form is drawn
      // twice. A path at operation 12 of the form at operation 5 is p5.12 on the page, and
      // pt2.5.12 in the cell of pattern 2.
      const prefix = `${place.prefix}${item.index}.`;
      // The stack is copied for the inner layer, so a form drawn twice side by side isn't mistaken
      // for one that draws itself.
      if (inner) this.walk(inner, { ...place, prefix }, [...stack, item.stream]);
    }
  }

  #add(item: PlacedPath, { prefix, source, tile }: WalkedPlace, inForm: boolean): void {
    // Half the line's width as drawn, plus the margin: a width of 4 at scale 2 gives 4 + 1. A
    // negative width counts as 0, or it would shrink the bounds.
    const reach = (Math.max(item.lineWidth, 0) * matrixScale(item.ctm)) / 2 + MARGIN;
    // A pattern's cell is repeated, so where its own path lies doesn't tell whether a copy touches
    // the region.
    if (!tile && !this.budget.reaches(inflateRect(item.bounds, reach))) return;
    // Counted before the record is made, so this number can exceed that of the listed paths.
    this.budget.pathsMade++;
    const id = `${prefix}${item.index}`;
    const path = pathObjectRecord({ id, page: this.page, inForm, source, ...(tile && { tile }) }, item);
    if (!path) return;
    // Only a path that is listed is charged for its points, and these are the points left after
    // the curves were flattened.
    this.budget.addPath(path.rings.reduce((count, { points }) => count + points.length, 0));
    this.paths.push(path);
  }
}
