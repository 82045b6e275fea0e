import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { annotationRect } from "@quorvel/annotations/geometry/bounds/markupBounds";
import { moveMarkup, moverBy, rotateAnnotation } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { dataOnPage } from "@quorvel/annotations/model/data-records/filledStamp";
import { BULGE_KEY, MARKUP_DATA_KEYS, RISE_KEY } from "@quorvel/annotations/model/dataKeys";
import {
  type Annotation,
  idsInRow,
  type MarkupData,
  type PolygonMarkup,
  type PolylineMarkup,
  systemClock,
} from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { compareCountOrder } from "@quorvel/annotations/model/quantities/countSummary";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { PageGeometry, Point, Rect } from "@quorvel/core/geometry/geometry";
import { ORIGIN, pointDistance } from "@quorvel/core/geometry/point";
import { nearestOnSegment } from "@quorvel/core/geometry/polygon";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import {
  inflateRect,
  rectCentre,
  rectContainsRect,
  rectHeight,
  rectsEqual,
  rectUnionAll,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { withUserUnit } from "@quorvel/measure/scales/scale";
import {
  canEditMarkup,
  groupChildren,
  groupsOf,
  isCommentReply,
  isGroupMember,
  reachableMarkups,
  replaceMarkups,
  rightsIn,
  runStoreChange,
  withCountValues,
  withGroupParent,
} from "../selection/markupSelection";
import { isMovableMarkup } from "../selection/movableMarkup";

export interface EditOptions {
  /** May change everybody's markups. */
  readonly admin?: boolean;
}

export interface CopyOptions {
  readonly idGenerator?: () => string;
  readonly clock?: () => number;
}

export interface PlaceCopiesOptions extends CopyOptions {
  readonly author?: string | null;
  /** The target page; its crop box then holds the copies where they fit. */
  readonly geometry?: PageGeometry | null;
}

export interface PasteTarget {
  readonly page: number;
  readonly sheet: ReaderSpace;
  /**
   * Where the reader sees the middle of the pasted markups. Without it they land on their old place, as those of a sheet's
   * last issue have to, or a little beside it where they lie there already.
   */
  readonly at?: Point | null;
}

export interface VertexInsertion {
  /** The index of the vertex that the split edge starts from. */
  readonly edge: number;
  readonly point: Point;
}

const PASTE_OFFSET: Point = { x: 10, y: -10 };
/** Further places for what is pasted again: on in the same direction, and from an edge of the sheet back. */
const PASTE_STEPS = Array.from({ length: 40 }, (_, step) => (step < 20 ? step : 18 - step));
const DUPLICATE_STEPS = Array.from({ length: 20 }, (_, step) => step + 1);
/** Points between places that look the same. */
const SAME_PLACE = 0.5;
/** Points that pasted markups keep from the edge of the sheet. */
const PASTE_MARGIN = 2;
const MAX_PATH_POINTS = 5000;

/** Belongs to a page's text, marks something to be blacked out, or can't be made anew. */
const UNCOPYABLE_TYPES = new Set<Annotation["type"]>([
  "highlight",
  "underline",
  "strikeout",
  "squiggly",
  "redact",
  "unknown",
]);

/**
 * Deletes what may be deleted, with its replies and group members, and gives the ids of all that went. Members that may not
 * be deleted stay together.
 */
export function deleteMarkups(store: AnnotationStore, ids: readonly string[], { admin }: EditOptions = {}): string[] {
  const rights = rightsIn(store, admin);
  const isReachable = reachableMarkups(store);
  const mayGo = (markup: Annotation | undefined) => markup !== undefined && canEditMarkup(markup, rights);
  const going = new Set(ids.filter((id) => mayGo(store.get(id))));
  // Files can hold groups within groups. A set is walked in the order of adding, ids added on the way included.
  for (const id of going) {
    for (const member of groupChildren(store, id)) if (mayGo(member) && isReachable(member)) going.add(member.id);
  }
  if (going.size === 0) return [];
  const change = runStoreChange(store, { source: "delete", keepDates: true }, () => {
    store.put([...going].flatMap((id) => handedOn(store, id, going)));
    return { removed: store.remove([...going]) };
  });
  return change?.removed.map(({ id }) => id) ?? [];
}

/**
 * A group hangs on its head. Before that goes, the first member that stays takes its place, with the other members and what
 * was said in answer or in a list: these are their new records. There are none when no member stays.
 */
export function handedOn(store: AnnotationStore, headId: string, going: ReadonlySet<string>): Annotation[] {
  const left = store.childrenOf(headId).filter(({ id }) => !going.has(id));
  const heir = left.find(isGroupMember);
  const head = store.get(headId);
  if (!heir || !head) return [];
  const newHead = withCountValues(withGroupParent(heir, null), head);
  return left.map((child) => (child === heir ? newHead : { ...child, inReplyTo: heir.id }));
}

/** Copies with new ids, dates and author. Groups stay together; replies aren't copied. */
function copyWithNewIds(
  markups: readonly Annotation[],
  author: string | null,
  { idGenerator = idsInRow(), clock = systemClock }: CopyOptions = {},
): Annotation[] {
  const originals = markups.filter((markup) => !isCommentReply(markup));
  const newIds = newIdsFor(originals, idGenerator);
  const now = clock();
  return originals.map((markup) => {
    const headId = (isGroupMember(markup) && newIds.get(markup.inReplyTo!)) || null;
    const id = newIds.get(markup.id)!;
    const flags = markup.flags.readOnly ? { ...markup.flags, readOnly: false } : markup.flags;
    const twin = { ...markup, id, author, createdAt: now, modifiedAt: now, flags, data: dataOfCopy(markup.data, id) };
    const copy = headId === markup.inReplyTo ? twin : withGroupParent(twin, headId);
    const areArcsById = copy.type === "polygon" && copy.cloudArcs === "random";
    return areArcsById ? { ...copy, rect: annotationRect(copy) } : copy;
  });
}

const { status: STATUS, history: HISTORY, statuses: STATUSES, run: RUN } = MARKUP_DATA_KEYS;

/**
 * Nobody has decided on a copy yet. It isn't a part of the run that its original is a part of, either: it begins its own, and
 * so its label tells its own length again.
 */
function dataOfCopy(data: MarkupData, id: string): MarkupData {
  if (![STATUS, HISTORY, STATUSES, RUN].some((key) => key in data)) return data;
  const { [HISTORY]: _, [STATUSES]: __, ...own } = data;
  return { ...own, ...(STATUS in own && { [STATUS]: "open" }), ...(RUN in own && { [RUN]: `${id}:1` }) };
}

/** Copies are all made at one time, and then count markers are numbered by their ids: these keep the order. */
function newIdsFor(originals: readonly Annotation[], idGenerator: () => string): ReadonlyMap<string, string> {
  const newIds = new Map(originals.map(({ id }) => [id, idGenerator()]));
  const markers = originals.filter(isCountMarker).sort(compareCountOrder);
  const inOrder = markers.map(({ id }) => newIds.get(id)!).sort();
  for (const [index, { id }] of markers.entries()) newIds.set(id, inOrder[index]);
  return newIds;
}

/** Nobody would see a copy that lies exactly on another markup, though that one's layer be locked, and it would count twice. */
function liesOnAnother(
  store: AnnotationStore,
  { page, type, rect }: Pick<Annotation, "page" | "type" | "rect">,
): boolean {
  return store.all().some((other) => {
    return other.page === page && other.type === type && rectsEqual(other.rect, rect, SAME_PLACE);
  });
}

/** Anyone may duplicate what they see. The copies lie so far beside the originals, or beside those that lie there already. */
export function duplicateMarkups(
  store: AnnotationStore,
  ids: readonly string[],
  offsetOn: (page: number) => Point,
  options?: CopyOptions,
): Annotation[] {
  const originals = [...new Set(ids)].map((id) => store.get(id)).filter((markup) => markup !== undefined);
  const known = originals.filter(({ type }) => type !== "unknown");
  const moved = (markup: Annotation, steps: number) => {
    const { x, y } = offsetOn(markup.page);
    return moveMarkup(markup, steps * x, steps * y);
  };
  const isFree = (steps: number) => !known[0] || !liesOnAnother(store, moved(known[0], steps));
  const steps = DUPLICATE_STEPS.find(isFree) ?? 1;
  return addCopies(store, "duplicate", options, (dated) =>
    copyWithNewIds(known, store.currentUser, dated).map((copy) => moved(copy, steps)),
  );
}

/** The copies get the date of the change, so that the store takes them as they are. */
function addCopies(
  store: AnnotationStore,
  source: string,
  options: CopyOptions | undefined,
  copy: (dated: CopyOptions) => readonly Annotation[],
): Annotation[] {
  let added: Annotation[] = [];
  runStoreChange(store, { source }, (date = systemClock()) => {
    added = store.add(copy({ clock: () => date, ...options }));
    return { added };
  });
  return added;
}

/** Copies on the page, their middle on the point; the store isn't changed. */
export function placeCopies(
  markups: readonly Annotation[],
  page: number,
  point: Point,
  { author = null, geometry = null, ...options }: PlaceCopiesOptions = {},
): Annotation[] {
  const copies = copyWithNewIds(markups, author, options);
  if (copies.length === 0) return [];
  const bounds = jointBounds(copies);
  const middle = rectCentre(bounds);
  const box = geometry?.cropBox ?? null;
  const dx = shiftInside(point.x - middle.x, bounds.x1, bounds.x2, box && [box.x1, box.x2]);
  const dy = shiftInside(point.y - middle.y, bounds.y1, bounds.y2, box && [box.y1, box.y2]);
  const move = moverBy(dx, dy);
  return copies.map((copy) => movedToPage(move(copy), page, geometry));
}

/** A shift that would leave the span is held back; one that can't fit into it stays. */
function shiftInside(shift: number, low: number, high: number, span: readonly [number, number] | null): number {
  if (!span || high - low > span[1] - span[0]) return shift;
  return Math.max(span[0] - low, Math.min(shift, span[1] - high));
}

/** A measured markup takes the user unit of the page it comes to, which may be one of another drawing. */
export function movedToPage(
  markup: Annotation,
  page: number,
  geometry: Pick<PageGeometry, "userUnit"> | null,
): Annotation {
  const { measure } = markup;
  const settings = measure && geometry && withUserUnit(measure.settings, geometry.userUnit);
  return updateAnnotation(markup, {
    ...(markup.page !== page && { page, data: dataOnPage(markup.data, page) }),
    ...(settings && settings !== measure.settings && { measure: { ...measure, settings } }),
  });
}

function jointBounds(markups: readonly Annotation[]): Rect {
  return rectUnionAll(markups.map(({ rect }) => rect));
}

export function pasteMarkups(
  store: AnnotationStore,
  markups: readonly Annotation[],
  page: number,
  point: Point,
  options?: PlaceCopiesOptions,
): Annotation[] {
  return addCopies(store, "create", options, (dated) =>
    placeCopies(markups, page, point, { author: store.currentUser, ...options, ...dated }),
  );
}

export function isCopyable(markup: Annotation): boolean {
  return !UNCOPYABLE_TYPES.has(markup.type) && !isCommentReply(markup);
}

export function copyableMarkupsXfdf(markups: readonly Annotation[]): string {
  return writeXfdf(markups.filter(isCopyable));
}

/** Copies of markups that were taken from any sheet, as the reader saw them there. */
export function pasteCopied(
  store: AnnotationStore,
  copied: readonly Annotation[],
  { page, sheet, at = null }: PasteTarget,
): Annotation[] {
  const markups = copied.filter(isCopyable);
  if (markups.length === 0) return [];
  const bounds = jointBounds(markups);
  const middle = rectCentre(bounds);
  const start = at ? { x: at.x - middle.x, y: at.y - middle.y } : PASTE_OFFSET;
  const paper = { x1: 0, y1: 0, x2: sheet.width, y2: sheet.height };
  const room = inflateRect(paper, -PASTE_MARGIN);
  // Markups that don't fit start at the left and at the top.
  const placed = (steps: number): Point => ({
    x:
      rectWidth(bounds) > rectWidth(room)
        ? room.x1 - bounds.x1
        : shiftInside(start.x + steps * PASTE_OFFSET.x, bounds.x1, bounds.x2, [room.x1, room.x2]),
    y:
      rectHeight(bounds) > rectHeight(room)
        ? room.y2 - bounds.y2
        : shiftInside(start.y + steps * PASTE_OFFSET.y, bounds.y1, bounds.y2, [room.y1, room.y2]),
  });
  const oldPlace = !at && rectContainsRect(paper, bounds) ? [ORIGIN] : [];
  const isFree = ({ x, y }: Point) => {
    const { type, rect } = markupOnSheet(moveMarkup(markups[0], x, y), sheet);
    return !liesOnAnother(store, { page, type, rect });
  };
  const { x: dx, y: dy } = [...oldPlace, ...PASTE_STEPS.map(placed)].find(isFree) ?? placed(0);
  const move = moverBy(dx, dy);
  return addCopies(store, "paste", undefined, (dated) =>
    copyWithNewIds(markups, store.currentUser, dated).map((copy) =>
      movedToPage(markupOnSheet(move(copy), sheet), page, sheet),
    ),
  );
}

/**
 * Turns the markups of each page together about their common middle, and gives the ids of those turned. What belongs to a
 * page's text stays on it.
 */
export function rotateMarkups(
  store: AnnotationStore,
  ids: readonly string[],
  degrees: number,
  { admin }: EditOptions = {},
): string[] {
  if (degrees === 0) return [];
  const rights = rightsIn(store, admin);
  const isReachable = reachableMarkups(store);
  const mayTurn = (markup: Annotation) =>
    markup.type !== "unknown" && canEditMarkup(markup, rights) && isReachable(markup);
  const turning = groupsOf(store, ids).flatMap((members) =>
    members.every(mayTurn) ? members.filter(isMovableMarkup) : [],
  );
  const pages = new Set(turning.map(({ page }) => page));
  const turned = [...pages].flatMap((page) => {
    const markups = turning.filter((markup) => markup.page === page);
    const centre = rectCentre(jointBounds(markups));
    return markups.map((markup) => rotateAnnotation(markup, degrees, centre));
  });
  replaceMarkups(store, { source: "rotate" }, turned);
  return turned.map(({ id }) => id);
}

type PathMarkup = PolygonMarkup | PolylineMarkup;

function isPath(markup: Annotation): markup is PathMarkup {
  return markup.type === "polygon" || markup.type === "polyline";
}

/** Where a press beside a path's straight edge would put a new vertex; null beside none, or on a vertex. */
export function vertexInsertPoint(markup: Annotation, point: Point, tolerance: number): VertexInsertion | null {
  if (!isPath(markup) || markup.flags.locked) return null;
  const { points, type } = markup;
  if (points.length < 2 || points.length >= MAX_PATH_POINTS) return null;
  if (points.some((vertex) => pointDistance(vertex, point) <= tolerance)) return null;

  const ends = type === "polygon" ? [...points.slice(1), points[0]] : points.slice(1);
  let nearest: VertexInsertion | null = null;
  let least = tolerance;
  for (const [edge, end] of ends.entries()) {
    const candidate = nearestOnSegment(point, points[edge], end);
    const distance = pointDistance(point, candidate);
    if (distance > least) continue;
    least = distance;
    nearest = { edge, point: candidate };
  }
  return nearest && !bulgesOf(markup)?.[nearest.edge] ? nearest : null;
}

export function insertVertex(
  store: AnnotationStore,
  { id }: Annotation,
  point: Point,
  tolerance: number,
): StoreChange | null {
  const markup = store.get(id);
  const insertion = markup && vertexInsertPoint(markup, point, tolerance);
  if (!insertion || !isPath(markup) || !canEditMarkup(markup, store.rights)) return null;
  const after = updateAnnotation(markup, {
    points: markup.points.toSpliced(insertion.edge + 1, 0, insertion.point),
    data: splitSegment(markup, insertion),
    ...(markup.type === "polygon" && markup.shape === "rectangle" && { shape: "free" as const }),
  });
  return replaceMarkups(store, { source: "vertex-insert" }, [after]);
}

/** What a path's data says of each segment, with one of them cut in two. */
function splitSegment(markup: PathMarkup, { edge, point }: VertexInsertion): MarkupData {
  const { points, data } = markup;
  const bulges = bulgesOf(markup);
  const rises = data[RISE_KEY];
  const rise = Array.isArray(rises) ? Number(rises[edge] ?? 0) : 0;
  // Shared by length, the rise leaves the run as long as it was.
  const share = pointDistance(points[edge], point) / pointDistance(points[edge], points[(edge + 1) % points.length]);
  return {
    ...data,
    ...(bulges && { [BULGE_KEY]: padded(bulges, edge + 1).toSpliced(edge + 1, 0, 0) }),
    ...(Array.isArray(rises) && { [RISE_KEY]: rises.toSpliced(edge, 1, rise * share, rise * (1 - share)) }),
  };
}

function padded(bulges: readonly number[], length: number): readonly number[] {
  return Array.from({ length: Math.max(length, bulges.length) }, (_, index) => bulges[index] ?? 0);
}
