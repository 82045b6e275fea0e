/*
 * Joins two sheets at a matchline and keeps the joins, their markers and the undo timeline in
 * step. `startJoinSheets` opens the picking, `addJoinPick` gathers points in the measure store,
 * and the fourth accepted one leads to `joinSheets`. That function replaces joins that the new one
 * displaces and records one step for undo. Renaming and rebuilding begin from the joins that
 * `withMarkedJoins` gives for the stored joins and the markups present.
 */
import { addJoin, mapAcrossJoin, newJoinId } from "@app/adapter/measuring/matchlines/joins";
import { withMarkedJoins } from "@app/adapter/measuring/matchlines/markers";
import { takeMarkupsAlong } from "@app/drawings/undo-timeline/takenAlong";
import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { noteUndoable } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine, engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { SheetName } from "@app/state/engine-access/operations/matchlines";
import { measureStore, type PagePoint } from "@app/state/panel-stores/measureStore";
import { type KnownFacts, pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";

/** Joins sheets that show one site: the person clicks two points of a matchline on one sheet, then the same two on the other. */

const SNAP_PIXELS = 12;
/** What the screen's scale is measured by, in points of the page. */
const MEASURED_LENGTH = 100;

export function startJoinSheets(): void {
  // An empty list means that picking has begun, while null means that it is off. The offer to
  // continue is withdrawn at the same time.
  if (appStore.get().doc.phase === "ready") measureStore.set({ joinPick: [], continueOffer: null });
}

export function cancelJoinSheets(): void {
  measureStore.set({ joinPick: null });
}

/** The point of a sheet under the pointer, on the drawing's lines where one is near. */
export function pickJoinPoint({ clientX, clientY }: MouseEvent): PagePoint | null {
  const picked = callEngine("Join sheets", (adapter): PagePoint | null => {
    const at = adapter.clientToPdf(clientX, clientY);
    if (!at) return null;
    const { page, x, y } = at;
    const [from, to] = [adapter.pdfToClient(page - 1, 0, 0), adapter.pdfToClient(page - 1, MEASURED_LENGTH, 0)];
    // The tolerance is set in pixels but the engine wants page units. If 100 units cover 200
    // pixels, that is 2 pixels a unit, and 12 pixels become 6 units. Without both places the ratio
    // is 0, and snapping is left out rather than dividing by it.
    const pixelsPerUnit = from && to ? pointDistance(from, to) / MEASURED_LENGTH : 0;
    const snapped = pixelsPerUnit > 0 ? adapter.snapToDrawing(page - 1, { x, y }, SNAP_PIXELS / pixelsPerUnit) : null;
    return { page, p: snapped ?? { x, y } };
  });
  return picked ?? null;
}

/** Takes the next of the four points; one on the wrong sheet is refused. */
export function addJoinPick(pick: PagePoint): void {
  const picks = measureStore.get().joinPick;
  // A press that comes after the picking was cancelled changes nothing.
  if (!picks) return;
  const reason = refusalOf(picks, pick);
  if (reason) showToast(reason, "error");
  else if (picks.length < 3) measureStore.set({ joinPick: [...picks, pick] });
  else joinSheets([...picks, pick] as unknown as FourPicks);
}

function refusalOf(picks: readonly PagePoint[], { page }: PagePoint): string | null {
  // With one or three picks the next point completes a line and must lie on the sheet of the last
  // pick. With two it must lie on a sheet other than the first. With none, `picks[0]` is undefined
  // and any sheet will do.
  const isSecondPoint = picks.length % 2 === 1;
  if (isSecondPoint) return picks.at(-1)!.page === page ? null : "Pick both points of a matchline on one sheet.";
  return picks[0]?.page === page ? "Go to the other sheet for these two points." : null;
}

type FourPicks = readonly [PagePoint, PagePoint, PagePoint, PagePoint];

export function joinSheets([first, second, third, fourth]: FourPicks): void {
  // Picking ends before anything can fail, so a join that is refused also takes the prompt away.
  cancelJoinSheets();
  const drawing = frontDrawing();
  const join: MatchlineJoin = {
    id: newJoinId(),
    from: first.page,
    to: third.page,
    fromLine: [plainPoint(first), plainPoint(second)],
    toLine: [plainPoint(third), plainPoint(fourth)],
  };
  // Mapping the first point across is the test of the two lines: where it gives nothing, the join
  // is refused before the store or the timeline is touched.
  if (!drawing || !mapAcrossJoin(join, join.from, first.p)) {
    showToast("The matchline points could not be joined.", "error");
    return;
  }
  const isJoined = callEngine("Mark the matchline", (adapter) => {
    const store = adapter.annotationStore();
    if (!store) throw new Error("no drawing is open");
    const before = withMarkedJoins(measureStore.get().joins, store.all());
    const joins = addJoin(before, join);
    // Compared by identity: a join counts as displaced if `addJoin` didn't carry over the same
    // object.
    const displaced = before.filter((former) => !joins.includes(former));
    // What placing does to the markups is kept as a pair of undo and redo, which the step below
    // runs together with the change of the joins.
    const markers = takeMarkupsAlong("matchline", () =>
      adapter.placeMatchlineMarkers(
        join,
        sheetNames(),
        displaced.map(({ id }) => id),
      ),
    );
    // Takes a function of the present joins instead of a finished list, so that undo and redo work
    // on what is there when they run. The offer and the mark are cleared because they may rest on
    // a join that is changing.
    const setJoins = (change: (present: readonly MatchlineJoin[]) => readonly MatchlineJoin[]) => {
      measureStore.set({ joins: change(measureStore.get().joins), continueOffer: null, continueMark: null });
      noteUndoable(drawing);
    };
    setJoins(() => joins);
    const undo = () => {
      // Takes away this join by its id and puts the displaced ones back at the end of the list.
      setJoins((present) => [...present.filter(({ id }) => id !== join.id), ...displaced]);
      markers.undo();
    };
    const redo = () => {
      setJoins((present) => addJoin(present, join));
      markers.redo();
    };
    recordCustomSteps([{ what: "Join sheets", undo, redo }]);
    return true;
  });
  if (isJoined) showToast(`Sheets ${join.from} and ${join.to} joined at the matchline.`);
}

function plainPoint({ p: { x, y } }: PagePoint): Point {
  return { x, y };
}

/** `facts` are those of the drawing in front, as soon as they are known again after a change of its pages. */
export function renumberMatchlines(joins: readonly MatchlineJoin[], facts: KnownFacts | null): void {
  const markups = storeInFront()?.all();
  // After a switch of drawings the facts may still be those of the other one. Its page labels
  // would then be written into the markers of this drawing.
  const isKnown = facts !== null && pagePanelStore.get().factsOf === frontDrawing()?.id;
  if (isKnown && markups) engineInFront().renameMatchlineMarkers(withMarkedJoins(joins, markups), sheetNames());
}

/** Sheets that are only numbered have no name. */
function sheetNames(): SheetName {
  const { facts } = pagePanelStore.get();
  const labels = pageLabelsOrNumbers(facts, appStore.get().doc.pages.length);
  return (page) => labels[page - 1] ?? "";
}

/** Puts back markers that were deleted. */
export function rebuildMatchlines(): void {
  if (appStore.get().doc.phase !== "ready") return;
  const joins = withMarkedJoins(measureStore.get().joins, storeInFront()?.all() ?? []);
  const changed = callEngine("Rebuild matchlines", (adapter) => adapter.rebuildMatchlineMarkers(joins, sheetNames()));
  // A result of 0 is an answer too, and has a message of its own below. Undefined means that the
  // call gave no result, so nothing is reported.
  if (changed === undefined) return;
  if (joins.length === 0) {
    const removed = changed > 0 ? " Their old markers were removed." : "";
    showToast(`This file has no joined sheets.${removed}`);
  } else showToast(changed > 0 ? "Matchline markers made again." : "Every matchline already has its marker.");
}
