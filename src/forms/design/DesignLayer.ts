/*
 * Draws the fields of a form as boxes over the viewer's pages and turns pointer and key input into
 * new rects. Distances are measured in reader space, the sheet as the person sees it, and turned
 * back into page space for writing. A change waits in #drag or #keys, where #draw adds it to the
 * stored rects for show, until #release or #writeKeys hands it to #write. The selection and the
 * kind to create are kept in designStore, whose changes redraw the mounted pages. destroy has to
 * be called, as it takes the window listeners away.
 */
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { askOnSheet } from "@app/state/sheetAsk";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { PageView, Point, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import { addPoints, ORIGIN, subtractPoints } from "@quorvel/core/geometry/point";
import { hangingRect, type ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { moveRect, rectFromTwoPoints, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { place } from "@quorvel/forms/fields/layer/fileLooks";
import type { DrawnKind } from "@quorvel/forms/fields/model/formDesign";
import type { FormModel } from "@quorvel/forms/fields/model/formModel";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer/layer";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { addField, placeFields } from "./designCommands";
import { designStore, selectFields, setCreateKind } from "./designStore";

/** Of fields that are made by a click, in points of paper. */
const USUAL_SIZES: Readonly<Record<DrawnKind, readonly [width: number, height: number]>> = {
  ...{ text: [150, 22], checkbox: [14, 14], radio: [14, 14] },
  ...{ dropdown: [150, 22], list: [150, 64], signature: [180, 48] },
};
/** The box of a new field, of its usual size, right of and below a point of the page as the reader sees it. */
export function usualBox(kind: DrawnKind, sheet: ReaderSpace, point: Point): Rect {
  // The point is in page space; the sheet tells which way is right and down on a turned page.
  const [width, height] = USUAL_SIZES[kind];
  return hangingRect(sheet, point, { width, height });
}

/** Shorter drags are clicks. */
const LEAST_DRAG = 4;
const LEAST_SIZE = 6;
/** A run of arrow keys is one step. */
const KEY_PAUSE_MS = 350;

interface DesignPage {
  readonly element: HTMLElement;
  view: PageView;
}

/** What is done to a field, as the person sees its sheet: a field can stand on several, each stored in another way. */
interface Change {
  readonly kind: "move" | "resize" | "create";
  readonly by: Point;
}

/** How far arrow keys have moved fields that aren't written there yet. */
interface KeyMove extends Change {
  /**
   * The drawing in front at the last key press. Another may be in front when the timer fires, and
   * the move still belongs to this one.
   */
  readonly drawing: Drawing | null;
  readonly names: readonly string[];
  readonly timer: ReturnType<typeof setTimeout>;
}

const POINTER_EVENTS = ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const;

/**
 * Shift counts as well, so pressing it between arrow keys doesn't end the run.
 */
const isMovingKey = (event: Event) => event instanceof KeyboardEvent && /^(Arrow|Shift)/.test(event.key);

interface Drag extends Change {
  readonly page: PageIndex;
  readonly from: Point;
}

/** The fields of a form as boxes that can be chosen, moved, sized and drawn. It has the sheet to itself. */
export class DesignLayer implements ViewerLayer {
  readonly id = "form-design";
  readonly zIndex = 90;
  readonly #pages = new Map<number, DesignPage>();
  readonly #stops: readonly (() => void)[];
  #drag: Drag | null = null;
  #keys: KeyMove | null = null;
  #endAsk: (() => void) | null = null;

  constructor(
    private readonly viewer: PdfViewer,
    private readonly model: FormModel,
    /** How the person has a page before them. */
    private readonly sheetOf: (page: PageIndex) => ReaderSpace,
    private readonly openMenu: (at: Point, count: number) => void,
  ) {
    // Whatever the person does next, a save, an undo or another drawing, finds the fields where the keys have moved them.
    const finish = (event: Event) => !isMovingKey(event) && this.#writeKeys();
    // Capturing on the window runs this before the handlers of the elements inside, so a waiting
    // move is handed over before an undo key or a press takes effect there.
    for (const type of ["keydown", "pointerdown"]) window.addEventListener(type, finish, true);
    const onKeyPress = (event: PointerEvent) => this.#takeKeyPress(event);
    for (const type of POINTER_EVENTS) window.addEventListener(type, onKeyPress, true);
    this.#stops = [
      designStore.subscribe(() => this.#draw()),
      designStore.subscribe(() => this.#askForBox()),
      model.events.on("designed", () => this.#draw()),
      () => {
        for (const type of ["keydown", "pointerdown"]) window.removeEventListener(type, finish, true);
        for (const type of POINTER_EVENTS) window.removeEventListener(type, onKeyPress, true);
        this.#endAsk?.();
      },
    ];
    // A kind may have been chosen before this layer was made, and the subscription tells only of
    // later changes.
    this.#askForBox();
  }

  /**
   * A move still waiting for its timer would otherwise be written after the layer is gone.
   */
  destroy(): void {
    this.#writeKeys();
    for (const stop of this.#stops) stop();
  }

  mount(page: number, root: HTMLElement, view: PageView): void {
    const cover = document.createElement("div");
    cover.className = "qv-fill-place qv-form-design";
    cover.style.zIndex = String(this.zIndex);
    const element = document.createElement("div");
    element.style.cssText = "position:absolute;left:0;top:0;transform-origin:0 0";
    cover.append(element);
    cover.addEventListener("pointerdown", (event) => this.#press(event, page));
    cover.addEventListener("pointermove", (event) => this.#move(event));
    cover.addEventListener("pointerup", () => this.#release());
    cover.addEventListener("pointercancel", () => this.#cancel());
    cover.addEventListener("contextmenu", (event) => this.#openMenu(event));
    root.append(cover);
    const shown = { element, view };
    this.#pages.set(page, shown);
    place(shown);
    this.#draw();
  }

  update(page: number, view: PageView): void {
    const shown = this.#pages.get(page)!;
    if (shown.view === view) return;
    const isTurned = shown.view.rotation !== view.rotation;
    shown.view = view;
    place(shown);
    // Boxes are laid out in page units, so a zoom needs only place; a turn changes how they lie on
    // the page, and they are made again.
    if (isTurned) this.#draw();
  }

  unmount(page: number): void {
    this.#pages.get(page)?.element.parentElement?.remove();
    this.#pages.delete(page);
  }

  /** Moves the chosen fields as the screen shows it, and writes that once the keys rest. */
  nudge(right: number, up: number): void {
    const { selected: names } = designStore.get();
    // The list itself is compared, not the names in it: another selection writes the old run first
    // and starts again from zero. Three presses of 1 to the right, each within the pause, become
    // one write of 3.
    if (this.#keys?.names !== names) this.#writeKeys();
    clearTimeout(this.#keys?.timer);
    const by = addPoints(this.#keys?.by ?? ORIGIN, { x: right, y: up });
    const timer = setTimeout(() => this.#writeKeys(), KEY_PAUSE_MS);
    this.#keys = { kind: "move", drawing: frontDrawing(), names, by, timer };
    this.#draw();
  }

  #writeKeys(): void {
    if (!this.#keys) return;
    const move = this.#keys;
    clearTimeout(move.timer);
    // Cleared before the write, so a redraw that follows from it doesn't add the move to rects
    // that already contain it.
    this.#keys = null;
    void this.#write(move.names, move, move.drawing);
  }

  /** As the person sees it. */
  #boxNow({ fieldName, rect }: PageWidget, sheet: ReaderSpace): Rect {
    const box = transformRect(sheet.fromPage, rect);
    const moved = this.#keys?.names.includes(fieldName) ? changedBox(box, this.#keys) : box;
    return this.#drag && designStore.get().selected.includes(fieldName) ? changedBox(moved, this.#drag) : moved;
  }

  #draw(): void {
    const { selected, createKind } = designStore.get();
    for (const [page, { element }] of this.#pages) {
      element.parentElement?.toggleAttribute("data-creating", createKind !== null);
      const sheet = this.sheetOf(page);
      const widgets = this.model.fields.flatMap((field) => field.widgets.filter((widget) => widget.page === page));
      const boxes = widgets.map((widget) => {
        const box = boxElement(this.#boxNow(widget, sheet), sheet, widget.fieldName);
        box.toggleAttribute("data-chosen", selected.includes(widget.fieldName));
        if (selected.includes(widget.fieldName)) box.append(document.createElement("i"));
        return box;
      });
      const drag = this.#drag;
      if (drag?.kind === "create" && drag.page === page) boxes.push(boxElement(drawnBox(drag), sheet, ""));
      element.replaceChildren(...boxes);
    }
  }

  /** A new field can be drawn by keyboard, too. */
  #askForBox(): void {
    const isWanted = designStore.get().createKind !== null;
    // This runs on each change of the store, so it acts only when asking has to start or to end.
    if (isWanted === (this.#endAsk !== null)) return;
    this.#endAsk?.();
    this.#endAsk = isWanted ? askOnSheet("box") : null;
  }

  /** Drawing by keyboard presses on the viewer itself, past what covers its pages. */
  #takeKeyPress(event: PointerEvent): void {
    const { type, isTrusted, target, clientX, clientY } = event;
    // Events sent by a script have isTrusted false. A real press is left to the covers, which have
    // listeners of their own.
    if (isTrusted || !this.#endAsk || target !== this.viewer.element) return;
    event.stopPropagation();
    const page = this.viewer.pageAtViewer(this.viewer.clientToViewer(clientX, clientY))?.page;
    if (type === "pointermove") this.#move(event);
    else if (type === "pointerup") this.#release();
    else if (type === "pointercancel") this.#cancel();
    else if (page !== undefined) this.#press(event, page);
  }

  /** Where the pointer is on a sheet, as the person sees it; null beside the sheet. */
  #pointOn(page: PageIndex, { clientX, clientY }: PointerEvent): Point | null {
    const at = this.viewer.pageAtViewer(this.viewer.clientToViewer(clientX, clientY));
    // Over another page the answer is null too, so a drag that leaves its sheet keeps the last
    // distance measured on it.
    return at?.page === page ? transformPoint(this.sheetOf(page).fromPage, at.pdf) : null;
  }

  #press(event: PointerEvent, page: number): void {
    const from = this.#pointOn(page, event);
    const { target, button, shiftKey, currentTarget, pointerId } = event;
    // The viewer would take the pointer, and with it the click that opens the field's menu.
    if (button === 2) event.stopPropagation();
    if (button !== 0 || !from || !(target instanceof Element)) return;
    event.stopPropagation();
    this.viewer.element.focus({ preventScroll: true });
    // The cover captures the pointer, not the box that was pressed, because #draw replaces the
    // boxes during a drag.
    if (currentTarget instanceof Element) currentTarget.setPointerCapture(pointerId); // a key has none
    const { createKind, selected } = designStore.get();
    const name = target.closest<HTMLElement>("[data-field]")?.dataset.field;
    // While a kind is to be created, a press on an existing field starts a new box over it and
    // leaves the selection alone.
    if (createKind) this.#drag = { page, from, kind: "create", by: ORIGIN };
    else if (!name) selectFields([]);
    else {
      // Any press on a field starts a drag, and #release decides by its length whether it was a
      // click. A plain press on a chosen field keeps the others chosen, so that they move
      // together.
      this.#drag = { page, from, kind: target.matches("i") ? "resize" : "move", by: ORIGIN };
      if (shiftKey)
        selectFields(selected.includes(name) ? selected.filter((one) => one !== name) : [...selected, name]);
      else if (!selected.includes(name)) selectFields([name]);
    }
  }

  #openMenu(event: MouseEvent): void {
    const { target, clientX, clientY } = event;
    const name = target instanceof Element ? target.closest<HTMLElement>("[data-field]")?.dataset.field : undefined;
    if (name === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    // A field outside the selection becomes the only one chosen, so the menu is for what was
    // pointed at. The count is read afterwards for the same reason.
    if (!designStore.get().selected.includes(name)) selectFields([name]);
    this.openMenu({ x: clientX, y: clientY }, designStore.get().selected.length);
  }

  #move(event: PointerEvent): void {
    const at = this.#drag && this.#pointOn(this.#drag.page, event);
    if (!this.#drag || !at) return;
    this.#drag = { ...this.#drag, by: subtractPoints(at, this.#drag.from) };
    this.#draw();
  }

  #cancel(): void {
    this.#drag = null;
    this.#draw();
  }

  #release(): void {
    const drag = this.#drag;
    if (!drag) return;
    // 3 across and 2 down is about 3.6, a click; 3 and 3 is about 4.2, a drag. Creating goes by
    // the size of the box instead.
    const isClick = Math.hypot(drag.by.x, drag.by.y) < LEAST_DRAG;
    const { createKind, selected } = designStore.get();
    if (drag.kind === "create" && createKind) {
      const drawn = drawnBox(drag);
      // One short side is enough: a box drawn 40 by 5 gets the usual size, hung from the point
      // where the press began.
      const isTiny = Math.min(rectWidth(drawn), rectHeight(drawn)) < LEAST_SIZE; // nobody could see what is in it
      const sheet = this.sheetOf(drag.page);
      const rect = isTiny
        ? usualBox(createKind, sheet, transformPoint(sheet.toPage, drag.from))
        : transformRect(sheet.toPage, drawn);
      this.#cancel();
      setCreateKind(null);
      void addField(createKind, drag.page, rect).then(() => {
        const added = designStore.get().selected;
        if (added !== selected && added.length > 0) announceLive(`${added.join()} added.`);
      });
    } else if (isClick) this.#cancel();
    else {
      // #write works out the new rects from this drag before it returns, so clearing the drag
      // afterwards doesn't change what is written.
      void this.#write(selected, drag);
      this.#cancel();
    }
  }

  /**
   * The default applies only when no drawing is passed; a null from #writeKeys stays null. Each
   * widget goes through the sheet of its own page, so a field on an upright and a turned page
   * moves the same way on both for the person.
   */
  #write(names: readonly string[], change: Change, drawing = frontDrawing()): Promise<void> {
    const changed = ({ page, rect }: PageWidget) => {
      const { fromPage, toPage } = this.sheetOf(page);
      return transformRect(toPage, changedBox(transformRect(fromPage, rect), change));
    };
    const rects = names.map((name) => [name, (this.model.field(name)?.widgets ?? []).map(changed)] as const);
    return placeFields(new Map(rects), drawing);
  }
}

function drawnBox({ from, by }: Drag): Rect {
  return rectFromTwoPoints(from, addPoints(from, by));
}

/** A field is sized at its lower right corner. */
function changedBox(box: Rect, { kind, by }: Change): Rect {
  if (kind === "move") return moveRect(box, by.x, by.y);
  // #boxNow passes the creating drag for chosen fields as well, and they have to stay where they
  // are while a new box is drawn.
  if (kind === "create") return box;
  const { x1, y1, x2, y2 } = box;
  // y grows upwards here, so y1 is the lower edge. A box from 100, 200 to 250, 222 sized by -160,
  // 30 becomes 100, 216 to 106, 222: the upper left corner stays, and 6 points are left each way.
  return { x1, y1: Math.min(y1 + by.y, y2 - LEAST_SIZE), x2: Math.max(x2 + by.x, x1 + LEAST_SIZE), y2 };
}

function boxElement(box: Rect, { toPage }: ReaderSpace, name: string): HTMLElement {
  const element = document.createElement("div");
  element.className = "qv-design-field";
  if (name) element.dataset.field = name;
  element.title = name;
  element.style.width = `${rectWidth(box)}px`;
  element.style.height = `${rectHeight(box)}px`;
  // An element's y runs down while the sheet's runs up. The first matrix puts the element's upper
  // left corner at x1, y2 and flips y, so 22 down from a y2 of 222 lands on 200; toPage then
  // carries the result to the page.
  element.style.transform = `matrix(${composeMatrices([1, 0, 0, -1, box.x1, box.y2], toPage).join()})`;
  return element;
}
