/*
 * Turns pointer and key input on a page into choices and edits of its texts, pictures and lines. A
 * press records a gesture, moves update its end point, and the release either chooses what was
 * clicked or runs an edit command. What is chosen lives in the shared page edit store, while the
 * gesture and what the pointer hovers over belong to the tool. The overlay is built from both.
 * Page content may still be loading at a press, so a box gesture can finish after a wait and must
 * then check that nothing else has begun.
 */
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { BoxHandle } from "@app/widgets/view-aids/resizeBoxByHandle";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformVector } from "@quorvel/core/geometry/matrix";
import { pointDistance, scalePoint, subtractPoints } from "@quorvel/core/geometry/point";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { inflateRect, moveRect, rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PathObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { ToolContext } from "@quorvel/tools/drawing/base/tool";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import {
  addPathsIn,
  hasLetterAt,
  loadPagePaths,
  pageObjectsFor,
  pagePathsFor,
  pathAt,
  pathListPartial,
  pathsIn,
} from "../contentHandle";
import { openTextEditor } from "../edit-commands/textEditor";
import { type ContentObject, pageEditStore } from "../redaction-marks/pageEditStore";
import { boxAfterHandle, handleAtPoint, handlesOf, lineRoom, textTurn, topObjectAt } from "./draggedBoxes";
import { boxItem, handleItem, PALE_BLUE, pathItems } from "./outlineItems";
import { PageTool } from "./pageTool";

/** Everything that a drag can begin with, from one point of a page to another. */
interface Drag {
  readonly page: PageIndex;
  readonly from: Point;
  readonly to: Point;
  /** How many pixels a unit of the page has. */
  readonly zoom: number;
}

/**
 * What was hit is settled at the press and kept here, so the release acts on that object or group
 * even though the press cleared the choice in the store.
 */
type Gesture =
  | (Drag & { readonly kind: "object"; readonly object: ContentObject })
  | (Drag & {
      readonly kind: "handle";
      readonly object: ContentObject;
      readonly handle: BoxHandle;
      /**
       * Follows the shift key as of the last move, since the release brings no pointer data.
       */
      readonly keepsAspect: boolean;
    })
  | (Drag & { readonly kind: "lines"; readonly line: PathObject; readonly group: readonly PathObject[] })
  | (Drag & {
      readonly kind: "box";
      /** Nobody knew yet what is on the page. */
      readonly isEarly: boolean;
    });

/**
 * The page belongs to the key: an id is compared with a page's content only after the page has
 * matched.
 */
interface Hovered {
  readonly page: PageIndex;
  readonly id: string;
}

/** How near the pointer has to be, in pixels. */
const REACH = { object: 3, line: 4, handle: 6 } as const;
/** What moved by no more was a click: units of the page or pixels of the screen, whichever is more. */
const CLICK_SLIP = { units: 1, pixels: 3 } as const;
const MOST_LINES = 5000;

/**
 * Corners ne and sw use this order, nw and se the reverse, because a quarter turn swaps the two
 * diagonals.
 */
const DIAGONALS = ["nesw-resize", "nwse-resize"] as const;
/** The second is for what lies across on the screen. */
const HANDLE_CURSORS: Readonly<Record<BoxHandle, readonly [string, string]>> = {
  e: ["ew-resize", "ns-resize"],
  ne: DIAGONALS,
  sw: DIAGONALS,
  nw: [DIAGONALS[1], DIAGONALS[0]],
  se: [DIAGONALS[1], DIAGONALS[0]],
};

/** As the sheet is seen, with y upwards. */
const ARROWS: ReadonlyMap<string, Point> = new Map([
  ["ArrowLeft", { x: -1, y: 0 }],
  ["ArrowRight", { x: 1, y: 0 }],
  ["ArrowUp", { x: 0, y: 1 }],
  ["ArrowDown", { x: 0, y: -1 }],
]);

/**
 * A type-only import, which is erased and so doesn't load the commands.
 */
type EditCommands = typeof import("../edit-commands");

/** They bring along all that writes texts, so that they are fetched when they are needed. */
function edit(label: string, command: (commands: EditCommands) => unknown): void {
  // Taken before the import starts, so that the check afterwards compares with the drawing the
  // user acted on.
  const drawing = frontDrawing();
  import("../edit-commands")
    .then((commands) => {
      assertInFront(drawing); // on another one's pages these names stand for other objects
      return command(commands);
    })
    .catch((error) => reportEngineFailure(label, error));
}

/**
 * Uses || rather than ??, so a zoom of 0 also becomes 1 and the divisions by zoom below stay
 * finite.
 */
const zoomOf = ({ view }: ViewerPointer) => view?.zoom || 1;
const movement = ({ from, to }: Drag) => subtractPoints(to, from);
/**
 * At zoom 0.5 the limit is 3 / 0.5 = 6 units; at zoom 6 it would be 0.5, so 1 unit applies.
 * Movement of exactly the limit is still a click.
 */
const hasMoved = ({ from, to, zoom }: Drag) =>
  pointDistance(from, to) > Math.max(CLICK_SLIP.units, CLICK_SLIP.pixels / zoom);

/** Chooses, moves, resizes and deletes the texts, pictures and lines of a page, and opens its texts. */
export class ContentEditTool extends PageTool {
  readonly name = "contentEdit";
  #gesture: Gesture | null = null;
  #hovered: Hovered | null = null;
  #hoveredLine: Hovered | null = null;

  override activate(context: ToolContext): void {
    super.activate(context);
    context.setCursor("default");
    // The store counts pages from 1, the tool from 0.
    pageObjectsFor(appStore.get().page - 1); // begins to read it
    this.#redrawAll();
  }

  override deactivate(): void {
    // Goes first because #redrawAll takes the page count from the context and would redraw nothing
    // without one.
    this.#redrawAll();
    super.deactivate();
  }

  /** The outlines round what can be changed come and go with the tool. */
  #redrawAll(): void {
    for (let page = 0; page < (this.context?.pageCount ?? 0); page++) this.redraw(page);
  }

  cancel(): void {
    const page = this.#gesture?.page;
    this.#gesture = null;
    this.#hovered = null;
    this.#hoveredLine = null;
    pageEditStore.set({ selected: null, path: null });
    if (page !== undefined) this.redraw(page);
  }

  // Pointer

  pointerDown(pointer: ViewerPointer): void {
    const { page, pdf, shift } = pointer;
    if (page === null || !pdf || pageEditStore.get().busy) return;
    const zoom = zoomOf(pointer);
    const drag = { page, from: pdf, to: pdf, zoom };
    const { selected, path } = pageEditStore.get();
    const handle = handleUnder(page, pdf, zoom);
    // Handles are tried before objects, so a press within reach of one resizes the chosen object
    // even where another lies beneath.
    if (selected && handle) {
      this.#gesture = { ...drag, kind: "handle", object: selected.object, handle, keepsAspect: shift };
      return;
    }
    const object = objectUnder(page, pdf, zoom);
    if (object) {
      this.#gesture = { ...drag, kind: "object", object };
      // The choice is dropped at the press and set again in pointerUp if it was a click.
      pageEditStore.set({ selected: null, path: null, editing: null });
      this.redraw(page);
      return;
    }
    const line = pathAt(page, pdf, REACH.line / zoom);
    // Lines chosen on another page don't count, so a shift click here starts a new group.
    const chosen = path?.page === page ? [path.object, ...path.extra] : [];
    const isChosen = chosen.some(({ id }) => id === line?.id);
    if (line && shift) {
      // Shift adds a line or takes it out: with 4 and 7 chosen, a shift click on 7 leaves 4. This
      // is complete at the press, so no gesture is left for the release.
      chooseLines(page, isChosen ? chosen.filter(({ id }) => id !== line.id) : [...chosen, line]);
      return;
    }
    // A press on a chosen line takes the whole group along, a press on another line just that one.
    // For a box, null means the objects aren't known yet, while an empty list means there are
    // none.
    this.#gesture = line
      ? { ...drag, kind: "lines", line, group: isChosen ? chosen : [line] }
      : { ...drag, kind: "box", isEarly: pageObjectsFor(page) === null };
    pageEditStore.set({ selected: null, path: null });
    this.redraw(page);
  }

  pointerMove(pointer: ViewerPointer): void {
    const { page, pdf, shift } = pointer;
    const gesture = this.#gesture;
    if (!gesture) {
      this.#hover(pointer);
      return;
    }
    // Off the starting page the end point stays where it was last seen, so a gesture can't span
    // two pages.
    if (page !== gesture.page || !pdf) return;
    this.#gesture = { ...gesture, to: pdf, ...(gesture.kind === "handle" && { keepsAspect: shift }) };
    this.redraw(page);
  }

  #hover(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf) return;
    const zoom = zoomOf(pointer);
    const handle = handleUnder(page, pdf, zoom);
    if (handle) {
      // The assertion holds because handleUnder finds handles only on a selected object.
      const turn = textTurn(pageEditStore.get().selected!.object);
      // A text turned by 90 in an upright view gives 90, so its e handle shows ns-resize; with the
      // view turned by 90 too it gives 0 and ew-resize. A negative remainder such as -90 also
      // counts as across.
      const isAcross = (turn - (pointer.view?.rotation ?? 0)) % 180 !== 0;
      this.context?.setCursor(HANDLE_CURSORS[handle][isAcross ? 1 : 0]);
      return;
    }
    const object = objectUnder(page, pdf, zoom);
    const line = object ? null : pathAt(page, pdf, REACH.line / zoom);
    const hasChanged = object?.id !== this.#hovered?.id || line?.id !== this.#hoveredLine?.id;
    // Read before the fields are overwritten, since the page that the pointer left needs a redraw
    // to lose its mark. At most one of the two fields is set, so either gives the page.
    const left = this.#hovered?.page ?? this.#hoveredLine?.page;
    this.#hovered = object && { page, id: object.id };
    this.#hoveredLine = line && { page, id: line.id };
    if (hasChanged) this.redraw(page);
    if (left !== undefined && left !== page) this.redraw(left);
    this.context?.setCursor(object || line ? "move" : "default");
  }

  pointerUp(): void {
    const gesture = this.#gesture;
    // Cleared before the redraw so that the preview goes, and so that #endBox can take any gesture
    // it finds after its wait for a new one.
    this.#gesture = null;
    if (!gesture) return;
    const { page } = gesture;
    this.redraw(page);
    switch (gesture.kind) {
      case "box":
        void this.#endBox(gesture);
        return;
      case "lines": {
        const { group, line } = gesture;
        // A drag moves the group, but a plain click on one of several chosen lines narrows the
        // choice to that line.
        if (hasMoved(gesture)) edit("Move line", ({ moveLines }) => moveLines(page, group, movement(gesture)));
        else chooseLines(page, [line]);
        return;
      }
      case "handle": {
        const { object } = gesture;
        // A click on a handle changes nothing: the press left the object chosen.
        if (!hasMoved(gesture)) return;
        const box = boxAfter(gesture);
        // A picture takes the whole new box, a text only the width that lineRoom derives from it.
        if (object.kind === "image") edit("Resize image", ({ resizeImage }) => resizeImage(page, object, box));
        else edit("Text box width", ({ setTextWidth }) => setTextWidth(object, lineRoom(object, box)));
        return;
      }
      case "object": {
        const { object } = gesture;
        if (hasMoved(gesture)) edit("Move", ({ moveObject }) => moveObject(page, object, movement(gesture)));
        else pageEditStore.set({ selected: { page, object } });
      }
    }
  }

  async #endBox(gesture: Gesture & { kind: "box" }): Promise<void> {
    const { page, from, to, zoom, isEarly } = gesture;
    // Unlike hasMoved, this has no minimum of one unit: at zoom 6 a drag of 0.6 units is already
    // an area, as 3 / 6 is 0.5.
    const isTap = pointDistance(from, to) < CLICK_SLIP.pixels / zoom;
    const isListed = pagePathsFor(page) !== null;
    if (isTap && isListed && !isEarly) {
      // There was nothing else at the press, as far as the page was read.
      const line = pathListPartial(page) ? unlistedLineAt(page, from, REACH.line / zoom) : null;
      if (line) chooseLines(page, [line]);
      else tellOfReusedText(page, from);
      return;
    }
    // Without the list of lines neither a click nor an area can be resolved, so a load that gives
    // nothing ends the gesture here.
    if (!isListed && !(await loadPagePaths(page))) return;
    // Read after the wait, as the store may have changed during it; an older copy would let this
    // late result replace a newer choice.
    const { selected, path, editing } = pageEditStore.get();
    if (!this.context || this.#gesture || selected || path || editing) return; // the person has gone on meanwhile
    if (!isTap) {
      const area = rectFromTwoPoints(from, to);
      // Has to come before the choice, so that lines which a partial list lacks can be found in
      // the area.
      addPathsIn(page, area);
      chooseLinesIn(page, area);
      return;
    }
    // Objects are looked up again only if they were unknown at the press; otherwise the press has
    // already found none here.
    const object = isEarly ? objectUnder(page, from, zoom) : null;
    const line = object ? null : pathAt(page, from, REACH.line / zoom);
    if (object) pageEditStore.set({ selected: { page, object } });
    else if (line) chooseLines(page, [line]);
  }

  doubleClick(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf || pageEditStore.get().busy) return;
    const object = objectUnder(page, pdf, zoomOf(pointer));
    if (object?.kind === "text") openTextEditor(page, object);
    else tellOfReusedText(page, pdf);
  }

  // Keys

  keyDown({ phase, key, shift, inEditable }: ViewerKey): boolean {
    if (phase !== "down" || inEditable) return false;
    const { selected, path } = pageEditStore.get();
    const deletes = key === "Delete" || key === "Backspace";
    // With nothing chosen no key is taken, and false tells the caller so.
    if (!selected && !path) return false;
    if (key === "Escape") {
      pageEditStore.set({ selected: null, path: null });
      return true;
    }
    const arrow = ARROWS.get(key);
    const sheet = path && this.context?.page(path.page);
    // The sheet is looked up for chosen lines only, so arrow keys with an object selected fall
    // through to false.
    if (arrow && sheet) {
      const { toPage } = readerSpace(sheet, appStore.get().viewTurn);
      // The step is converted as a vector, so it is turned but not shifted by the page's origin.
      // In a view turned by 90, ArrowRight's (1, 0) comes out along the page's y.
      const by = transformVector(toPage, scalePoint(arrow, shift ? 10 : 1));
      edit("Move line", ({ moveChosenLines }) => moveChosenLines(by));
    } else if (deletes && path) edit("Delete line", ({ deleteChosenLines }) => deleteChosenLines());
    else if (deletes) edit("Delete from page", ({ deleteSelectedObject }) => deleteSelectedObject());
    else if (key === "Enter" && selected?.object.kind === "text") openTextEditor(selected.page, selected.object);
    else return false;
    return true;
  }

  // What it draws over a page

  overlay(page: PageIndex, unitsPerPixel: number): DrawingItem[] {
    const objects = pageObjectsFor(page);
    // Until the objects are read nothing is drawn, not even chosen lines or a box being dragged.
    if (!objects) return [];
    const { selected, path, editing } = pageEditStore.get();
    const gesture = this.#gesture?.page === page ? this.#gesture : null;
    const chosen = selected?.page === page ? selected.object : null;
    const lines = path?.page === page ? [path.object, ...path.extra] : [];
    const hoveredId = this.#hovered?.page === page ? this.#hovered.id : null;
    const box = (area: Rect, outline: Parameters<typeof boxItem>[1]) => boxItem(area, outline, unitsPerPixel);

    // The text block open in the editor gets no outline here. Objects that are chosen or hovered
    // over get a stronger one.
    const outlines = objects
      .filter(({ id }) => !(editing?.page === page && editing.block?.id === id))
      .map(({ id, bounds }) => {
        const isMarked = id === chosen?.id || id === hoveredId;
        return box(bounds, isMarked ? { width: 1.5 } : { width: 0.75, colour: PALE_BLUE, dashes: [3, 3] });
      });
    const hoveredLine = this.#hoveredLine?.page === page ? this.#hoveredLine.id : null;
    // A hovered line that is also chosen is left to the chosen style and isn't drawn twice.
    const isNew = hoveredLine !== null && !lines.some(({ id }) => id === hoveredLine);
    const underPointer = isNew ? pagePathsFor(page)?.find(({ id }) => id === hoveredLine) : null;
    // During a line drag the chosen lines stay drawn in place while the group appears a second
    // time, offset by the movement. Handles are left out during a gesture, as they would mark the
    // old box.
    return [
      ...outlines,
      ...(gesture?.kind === "object" || gesture?.kind === "handle"
        ? [box(boxAfter(gesture), { width: 1.5, fill: 0.08 })]
        : []),
      ...(underPointer ? pathItems(underPointer, { width: 1.5, colour: PALE_BLUE }, unitsPerPixel) : []),
      ...lines.flatMap((line) => [
        ...pathItems(line, { width: 2 }, unitsPerPixel),
        box(line.bounds, { width: 0.75, dashes: [3, 3] }),
      ]),
      ...(gesture?.kind === "lines"
        ? gesture.group.flatMap((line) => pathItems(line, { width: 1.5 }, unitsPerPixel, movement(gesture)))
        : []),
      ...(gesture?.kind === "box"
        ? [box(rectFromTwoPoints(gesture.from, gesture.to), { width: 1, dashes: [4, 3], fill: 0.06 })]
        : []),
      ...(chosen && !gesture ? handlesOf(chosen).map(([, place]) => handleItem(place, unitsPerPixel)) : []),
    ];
  }
}

function handleUnder(page: PageIndex, point: Point, zoom: number): BoxHandle | null {
  const { selected } = pageEditStore.get();
  // Dividing by the zoom turns pixels into page units: at zoom 2, a reach of 6 pixels is 3 units.
  return selected?.page === page ? handleAtPoint(selected.object, point, REACH.handle / zoom) : null;
}

/** Of a page with more lines than are read at once, as title blocks have them, which are drawn last. */
function unlistedLineAt(page: PageIndex, point: Point, tolerance: number): PathObject | null {
  // The rectangle from one point to itself has no area, so it is widened by the tolerance before
  // lines are looked up in it.
  addPathsIn(page, inflateRect(rectFromTwoPoints(point, point), tolerance));
  return pathAt(page, point, tolerance);
}

/** Texts of the page itself can be chosen. Other letters stand in blocks that the page draws, maybe in many places. */
function tellOfReusedText(page: PageIndex, point: Point): void {
  const isOwn = topObjectAt(pageObjectsFor(page) ?? [], point, 0)?.kind === "text";
  // Stays silent where the page's own text is hit or no letter is found, so clicks on empty paper
  // show no message.
  if (isOwn || !hasLetterAt(page, point)) return;
  showToast("This text is part of a reused block, so it can't be edited here.");
}

/** A picture gives way to a line that is drawn over it. */
function objectUnder(page: PageIndex, point: Point, zoom: number): ContentObject | null {
  // Only pictures are checked against lines; a text keeps the pointer even where a line crosses
  // it.
  const object = topObjectAt(pageObjectsFor(page) ?? [], point, REACH.object / zoom);
  const line = object?.kind === "image" ? pathAt(page, point, REACH.line / zoom) : null;
  return object && line && isDrawnOver(line, object) ? null : object;
}

/** Ids tell the place in the drawing's order; what belongs to annotations and patterns counts as later. */
function isDrawnOver(line: PathObject, object: ContentObject): boolean {
  const place = ({ id }: { readonly id: string }) => Number(/\d+/.exec(id)?.[0]);
  return line.source !== "page" || place(line) > place(object);
}

/** What a drag makes of the object's box. */
function boxAfter(gesture: Gesture & { kind: "object" | "handle" }): Rect {
  const { object } = gesture;
  // The whole way since the press, applied to the object's original box, so repeated previews
  // don't add up.
  const by = movement(gesture);
  if (gesture.kind === "object") return moveRect(object.bounds, by.x, by.y);
  return boxAfterHandle(object, gesture.handle, by, gesture.keepsAspect);
}

function chooseLines(page: PageIndex, lines: readonly PathObject[]): void {
  const [object, ...extra] = lines;
  // Choosing lines drops a selected object, so the two kinds of choice don't stand together. An
  // empty list leaves no path at all.
  pageEditStore.set({ selected: null, path: object ? { page, object, extra } : null });
}

function chooseLinesIn(page: PageIndex, area: Rect): void {
  // Asks for one more than allowed: 5001 results show that the box holds too many. Then nothing is
  // chosen, rather than an arbitrary part.
  const lines = pathsIn(page, area, MOST_LINES + 1);
  if (lines.length <= MOST_LINES) {
    chooseLines(page, lines);
    return;
  }
  const most = MOST_LINES.toLocaleString("en-GB");
  reportEngineFailure("Select lines", new Error(`More than ${most} lines are inside that box. Draw a smaller box.`));
}
