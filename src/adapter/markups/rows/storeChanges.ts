import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { noteChange } from "@app/state/drawing/changes";
import { recentreCaption } from "@quorvel/annotations/drawing/captions/captionAnchoring";
import { alignLabelWith } from "@quorvel/annotations/measuring/labels/movedLabels";
import { countStyleOf, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { type Annotation, isShownMarkup } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { countNumbers } from "@quorvel/annotations/model/quantities/countSummary";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { pointsEqual } from "@quorvel/core/geometry/point";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { Adapter } from "../../engine/adapter";
import type { OpenDrawing } from "../../engine/openDrawing";
import { followWithLinks } from "../attachedLinks";
import { addMissingLayers } from "../exchange/markupLayerNames";
import { isLabelled, relabelled } from "../relabelled";
import { givePictures } from "../stampPictures";
import { publishAfterPaint, publishChanged } from "./publishing";

/** The source of a change that puts a measurement's label where a person dragged it. */
export const LABEL_MOVE = "label-move";

/** So many rows aren't made while the person waits for the markups. */
const MANY_MARKUPS = 500;

/** Brings everything in line with what changed in the store of the drawing in front. */
export function followChange(adapter: Adapter, change: StoreChange): void {
  const open = adapter.state.doc;
  if (!open?.mk) return;
  const isPageMove = open.pageMoveCarry !== null;
  // First of all: whatever fails below, the drawing counts as unsaved.
  if (change.origin !== "import") noteChange(open.drawing);
  if (change.origin === "user" && change.source !== LABEL_MOVE && change.source !== "label") {
    const placed = relabelledMarkups(adapter, change);
    // Their own change is followed in turn, and publishes.
    if (placed.length > 0) open.mk.store.put(placed, { origin: "user", source: "label", keepDates: true });
  }
  givePictures(adapter, open, change);
  followWithLinks(open.mk.store, change);
  const { added, modified, removed } = change;
  const isFromElsewhere = change.origin === "import" || change.origin === "remote";
  // Markups of colleagues can be on layers that nobody here has made.
  if (isFromElsewhere && !open.importHold) addMissingLayers(adapter, [...added, ...modified.map(({ after }) => after)]);
  if (change.source === "move") {
    // Measurements keep their scale when they are dragged to another sheet.
    adapter.askAboutScale(carriedToOtherPages(open, modified));
    tellOfUnmoved(open.mk.selection.annotations, modified);
  }
  const canWait = !isPageMove && added.length + modified.length > MANY_MARKUPS && removed.length === 0;
  if (!open.importHold) (canWait ? publishAfterPaint : publishChanged)(adapter);
  redraw(adapter, change, isPageMove);
  const pages = new Set<PageNumber>();
  let touchesCounts = false;
  const note = (markup: Annotation) => {
    pages.add(markup.page + 1);
    touchesCounts ||= isCountMarker(markup);
  };
  for (const markup of added) note(markup);
  for (const markup of removed) note(markup);
  for (const { before, after } of modified) {
    note(after);
    if (before.page !== after.page || before.type === "text") note(before); // no other kind is counted
  }
  adapter.markThumbs(touchesCounts ? new Set([...pages, ...renumbered(open)]) : pages);
}

function carriedToOtherPages({ drawing }: OpenDrawing, modified: StoreChange["modified"]): Annotation[] {
  const carried = modified.filter(({ before, after }) => before.page !== after.page);
  return carried.flatMap(({ after }) => drawing.store.get(after.id) ?? []);
}

/** A drag takes along what is selected on its own sheet. The others may be out of sight. */
function tellOfUnmoved(selected: readonly Annotation[], modified: StoreChange["modified"]): void {
  const pages = new Set(modified.map(({ before }) => before.page));
  const moved = new Set(modified.map(({ after }) => after.id));
  const count = selected.filter(({ id, page }) => !moved.has(id) && !pages.has(page)).length;
  if (count > 0) showToast(`${countText(count, "selected markup")} on other sheets stayed in place.`);
}

/** The markups whose label, or its place, has to follow the change. */
function relabelledMarkups(adapter: Adapter, { added, modified }: StoreChange): Annotation[] {
  const followed = [
    ...added.filter(isLabelled).map((after) => ({ after, now: relabelled(adapter, after), needsPlace: false })),
    ...modified
      .filter(({ after }) => isLabelled(after))
      .map(({ before, after }) => ({ after, ...withPlacedCaption(before, relabelled(adapter, after, before)) })),
  ];
  const unplaced = followed.filter(({ needsPlace }) => needsPlace).map(({ now }) => now);
  const snaps = unplaced.length > 0 ? adapter.state.doc?.mk?.takeoff.captionSnaps(unplaced) : null;
  return followed.flatMap(({ after, now }) => {
    const snap = snaps?.get(now.id);
    const placed = snap ? updateAnnotation(now, snap) : now;
    return placed === after ? [] : [placed];
  });
}

/** The caption of a measured line after its ends or its text changed. One that moved may still need a new place. */
function withPlacedCaption(before: Annotation, line: Annotation): { now: Annotation; needsPlace: boolean } {
  if (line.type !== "line" || before.type !== "line" || !line.measure) return { now: line, needsPlace: false };
  const hasMoved = !pointsEqual(line.start, before.start) || !pointsEqual(line.end, before.end);
  const hasNewText = line.measure.label !== before.measure?.label;
  const patch = hasMoved ? recentreCaption(line, before) : hasNewText ? alignLabelWith(line, before) : null;
  return patch ? { now: updateAnnotation(line, patch), needsPlace: false } : { now: line, needsPlace: hasMoved };
}

/** Markups that only went along with their page are still painted. */
function redraw({ state }: Adapter, { added, modified }: StoreChange, isPageMove: boolean): void {
  const layer = state.viewer?.markup;
  if (!isPageMove) {
    layer?.invalidate();
    return;
  }
  const edited = modified.filter(({ before, after }) => !isSameButPage(before, after));
  const pages = new Set<PageIndex>([...added, ...edited.map(({ after }) => after)].map(({ page }) => page));
  for (const page of pages) layer?.invalidate(page);
}

function isSameButPage(before: Annotation, after: Annotation): boolean {
  const members = new Set([...Object.keys(before), ...Object.keys(after)]) as Set<keyof Annotation>;
  return [...members].every((member) => member === "page" || before[member] === after[member]);
}

/** Counts the markers anew, and gives the pages of those whose number changed without them. */
function renumbered(open: OpenDrawing): PageNumber[] {
  const markups = open.drawing.store.all();
  const numbers = countNumbers(markups);
  const before = open.countNumbering;
  const now = new Map<string, number>();
  const pages = new Set<PageNumber>();
  for (const markup of markups) {
    const number = numbers.get(markup.id);
    if (number === undefined || !isCountMarker(markup) || !isShownMarkup(markup)) continue;
    if (!countStyleOf(markup).numbered) continue;
    now.set(markup.id, number);
    if (before.get(markup.id) !== number) pages.add(markup.page + 1);
  }
  open.countNumbering = now;
  return [...pages];
}
