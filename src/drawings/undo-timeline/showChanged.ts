import { COLUMNS } from "@app/adapter/markups/exchange/drawingElements";
import { markersWithLabels, pagesLedTo } from "@app/adapter/measuring/matchlines/markers";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import { readColumnStoreText, writeColumnStoreText } from "@app/model/custom-columns/columnStore";
import { type ColumnsChange, changedColumns } from "@app/model/custom-columns/joinColumns";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing, FoundLook } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import type { Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor } from "@app/state/engine-access/adapterAccess";
import { reviewHooks } from "@app/state/reviewFolder";
import { carryPageSnapshots, snapshotPages } from "@app/widgets/view-aids/viewCover";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { makeElement, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import { isSameList } from "@quorvel/core/isSameList";
import { isSameMarkup } from "../drafts/draftTexts";
import {
  besideOnNewSheets,
  markupOnNewSheets,
  mergedBeside,
  movedBeside,
  type PageWay,
  pageWay,
  type SheetWays,
} from "../drafts/pageWays";
import { type DrawingContents, type DrawingMoment, stateWithContents } from "./drawingMoment";
import { centreOfView, scrollBackTo } from "./keepView";

export interface ShownChange {
  /** Of its contents, pages that the drawing lacks now bring theirs along. */
  readonly to: DrawingMoment;
  /**
   * The contents take the place of all that lies on the pages. These markups were there when the change began: what was
   * drawn since stays.
   */
  readonly replaces?: ReadonlySet<Annotation> | null;
  /** With `replaces`: scales and such stay as they are now. */
  readonly keepsBeside?: boolean;
  /** Columns of the markup list that come, or go again, with pages of other files. */
  readonly columns?: ColumnsChange | null;
  /** For pages that show the same sheet turned or placed in another way: what lies on them is to stay where it shows. */
  readonly sheetWays?: SheetWays;
  /** The new pages have markups of their own, which are read once they are shown. */
  readonly bringsAnnotations?: boolean;
  /** What the pages showed must not be seen any more, not even until they are drawn anew. */
  readonly hidesFormerPages?: boolean;
  /** A change has failed halfway: what the drawing is now must not come back, even if it can't be shown as it was before. */
  readonly endsFailure?: boolean;
}

const SILENT = { origin: "import", source: "import", keepDates: true } as const;

/**
 * Shows a drawing with other pages, and gives what it was like just before. Markups and scales go with their pages. One that
 * isn't in front stays behind. All of it changes while nothing is in front, so that nobody can draw on a page that is about to
 * move. When it can't be shown like that, it is as it was, and this fails.
 */
export async function showChanged(drawing: Drawing, change: ShownChange, turn: Turn): Promise<DrawingMoment> {
  if (frontDrawing() !== drawing) return changeBehind(drawing, change);
  const adapter = currentAdapter();
  await adapter.openAhead({ ...change.to, name: drawing.name }, turn);
  const seen = centreOfView(drawing);
  const onSheet = seen && change.sheetWays?.get(drawing.pageIds.indexOf(seen.pageId));
  const centre = onSheet ? { ...seen, ...transformPoint(onSheet.way, seen) } : seen;
  const shown = engineFor(drawing).engineHandles();
  const pictures = change.hidesFormerPages || !shown ? null : snapshotPages(shown.viewer.element);

  await adapter.leaveDrawing(turn);
  const before = stateWithContents(drawing);
  const heldIds = new Set(drawing.heldIds);
  const { ownMarkups } = drawing;
  putPages(drawing, change);
  if (change.bringsAnnotations && ownMarkups === "read") drawing.ownMarkups = "unread";
  noteUndoable(drawing);
  try {
    await adapter.showDrawing(drawing, turn);
  } catch (error) {
    if (change.endsFailure) throw error; // the page shows why, and a click on the tab tries again
    putBack(drawing, before, heldIds);
    drawing.ownMarkups = ownMarkups;
    noteUndoable(drawing);
    await adapter.showDrawing(drawing, turn).catch(() => {}); // the page shows why
    throw error;
  }

  scrollBackTo(drawing, centre);
  const now = engineFor(drawing).engineHandles();
  if (shown && now && pictures) {
    const way = pageWay(before.pageIds, drawing.pageIds);
    const isSame = (page: number) => looksSame(shown.backend.geometry(page), now.backend.geometry(way(page)));
    const kept = [...pictures].filter(([page]) => way(page) >= 0 && isSame(page));
    carryPageSnapshots(now.viewer, new Map(kept.map(([page, picture]) => [way(page), picture])));
  }
  return before;
}

async function changeBehind(drawing: Drawing, change: ShownChange): Promise<DrawingMoment> {
  const content = change.to.bytes ?? change.to.file;
  if (content) {
    const { openPlainDocument } = await import("@quorvel/viewer/document/opening/plainDocument");
    await openPlainDocument(content).then(({ close }) => close()); // what can't be shown must not take its place
  }
  const before = stateWithContents(drawing);
  putPages(drawing, change);
  noteUndoable(drawing);
  return before;
}

/** The old picture of a page that was turned or cut would be a wrong one. */
function looksSame(a: PageGeometry, b: PageGeometry): boolean {
  return a.rotation === b.rotation && isSameList(Object.values(a.cropBox), Object.values(b.cropBox));
}

function putPages(
  drawing: Drawing,
  { to, replaces, keepsBeside = false, columns, sheetWays = new Map() }: ShownChange,
): void {
  const { store, heldIds } = drawing;
  const way = pageWay(drawing.pageIds, to.pageIds);
  const present = new Set(drawing.pageIds);
  const returns = (page: number) => !present.has(to.pageIds[page]);
  const before = store.all();
  const ledTo = pagesLedTo(before);
  const labelled = new Map(markersWithLabels(before).map((marker) => [marker.id, marker]));
  const moved = new Map(
    before.flatMap((markup): [string, Annotation][] => {
      const isLeft = way(ledTo(markup) ?? markup.page) >= 0;
      const known = labelled.get(markup.id) ?? markup;
      const there = isLeft && markupOnMovedPages(markupOnNewSheets(known, sheetWays), way);
      return there ? [[markup.id, there]] : [];
    }),
  );
  const markups = replaces
    ? replaced(to.contents?.markups ?? [], moved, before, replaces)
    : withReturning(moved, to.contents?.markups ?? [], returns);

  const looks = movedLooks(drawing, moved, way);
  for (const [id, look] of to.contents?.looks ?? []) {
    const now = looks.get(id);
    if (now && replaces) looks.set(id, { ...now, layers: look.layers });
    else if (!now && (replaces || returns(look.markup.page))) looks.set(id, look);
  }
  drawing.looks.clear();
  for (const [id, look] of looks) drawing.looks.set(id, look);

  const beside = movedBeside(besideOnNewSheets(drawing.beside, sheetWays), way);
  const kept = to.contents?.beside ?? [];
  if (replaces && !keepsBeside) {
    drawing.beside = [...beside.filter(({ name }) => !kept.some((given) => given.name === name)), ...kept];
  } else drawing.beside = to.pageIds.some((_, page) => returns(page)) ? mergedBeside(kept, beside, returns) : beside;

  if (columns) drawing.beside = withColumns(drawing.beside, columns, markups);

  // Undo and redo bring back sheets of which that is known.
  if (sheetWays.size > 0) reviewHooks.sheetsReplaced?.(drawing, to, replaces ? new Map() : sheetWays);
  Object.assign(drawing, { bytes: to.bytes, file: to.file, pageIds: to.pageIds });
  drawing.page = clamp(to.page, 1, Math.max(1, to.pageIds.length));
  store.transaction(() => {
    store.clear();
    store.put(markups);
  }, SILENT);
  // What goes with its page isn't deleted: it is there again wherever the page is.
  for (const { id, page } of before) if (way(page) < 0 && !store.has(id)) heldIds.delete(id);
}

function withColumns(
  beside: readonly XmlElement[],
  change: ColumnsChange,
  markups: readonly Annotation[],
): XmlElement[] {
  const element = beside.find(({ name }) => name === COLUMNS);
  const now = (element && readColumnStoreText(textOf(element))) ?? EMPTY_COLUMN_STORE;
  const used = new Set(markups.flatMap(({ data }) => Object.keys(data[columnValuesKey] ?? {})));
  const text = writeColumnStoreText(changedColumns(now, change, (id) => used.has(id)));
  return [...beside.filter((other) => other !== element), ...(text ? [makeElement(COLUMNS, [], [text])] : [])];
}

/** Those of pages that come back lie under the others, unless the person has moved them to another page meanwhile. */
function withReturning(
  moved: ReadonlyMap<string, Annotation>,
  kept: readonly Annotation[],
  returns: (page: number) => boolean,
): Annotation[] {
  const ledTo = pagesLedTo(kept);
  const comesBack = (markup: Annotation) => returns(markup.page) || returns(ledTo(markup) ?? markup.page);
  return [...kept.filter((markup) => comesBack(markup) && !moved.has(markup.id)), ...moved.values()];
}

function replaced(
  given: readonly Annotation[],
  moved: ReadonlyMap<string, Annotation>,
  before: readonly Annotation[],
  known: ReadonlySet<Annotation>,
): Annotation[] {
  const drawn = before.flatMap((markup) => (known.has(markup) ? [] : (moved.get(markup.id) ?? [])));
  const there = new Set(before.map(({ id }) => id));
  const deleted = [...known].filter(({ id }) => !there.has(id));
  const touched = new Set([...drawn, ...deleted].map(({ id }) => id));
  const same = (markup: Annotation) => {
    const there = moved.get(markup.id);
    return there && isSameMarkup(there, markup) ? there : markup; // the same one keeps its look in the file
  };
  return [...given.filter(({ id }) => !touched.has(id)).map(same), ...drawn];
}

function movedLooks(
  { looks }: Pick<Drawing, "looks">,
  moved: ReadonlyMap<string, Annotation>,
  way: PageWay,
): Map<string, FoundLook> {
  const entries = [...looks].flatMap(([id, look]): [string, FoundLook][] => {
    const page = way(look.markup.page);
    if (page < 0) return [];
    if (page === look.markup.page) return [[id, look]];
    const now = moved.get(id);
    const markup = now && isSameMarkup({ ...look.markup, page }, now) ? now : { ...look.markup, page };
    return [[id, { ...look, markup, appearance: look.appearance && { ...look.appearance, page } }]];
  });
  return new Map(entries);
}

function putBack(drawing: Drawing, before: DrawingMoment, heldIds: ReadonlySet<string>): void {
  const { bytes, file, pageIds, page } = before;
  const { markups, looks, beside } = before.contents as DrawingContents;
  const { store } = drawing;
  Object.assign(drawing, { bytes, file, pageIds, page, beside });
  store.transaction(() => {
    store.clear();
    store.put(markups);
  }, SILENT);
  drawing.looks.clear();
  for (const [id, look] of looks) drawing.looks.set(id, look);
  drawing.heldIds.clear();
  for (const id of heldIds) drawing.heldIds.add(id);
}
