import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageView, Point } from "@quorvel/core/geometry/geometry";
import { viewToPage } from "@quorvel/core/geometry/page";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { rectUnionAll } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { EditGesture } from "../../editing/gestures/editGesture";
import type { GestureOptions } from "../../editing/gestures/gestureOptions";
import { beginMove } from "../../editing/gestures/moveGesture";
import { duplicateMarkups, insertVertex } from "../../editing/markupOperations";
import { canEditMarkup, runStoreChange } from "../../selection/markupSelection";
import { isMovableMarkup } from "../../selection/movableMarkup";
import { pointerUnitsPerPixel } from "../defaults/pagePoints";
import { axisDistance } from "../pointerDrag";
import type { MarkupShift, MovingMarkups, ToolContext } from "./tool";

/** A press with Alt held: moving on drags copies away, letting go in place may insert a vertex. */
export interface CopyPress {
  readonly ids: readonly string[];
  readonly start: Point;
  readonly page: number;
  readonly insert?: { readonly id: string; readonly tolerance: number };
}

interface RunningEdit {
  readonly gesture: EditGesture;
  readonly page: number;
  /** Every page that the markups have been over. */
  readonly pages: Set<number>;
  /** The other page that a move has reached. */
  over: { readonly page: number; readonly view: PageView } | null;
  /** Set while copies are dragged. */
  readonly copies?: { readonly ids: readonly string[]; readonly originals: readonly string[]; release(): void };
}

const COPY_DRAG_PIXELS = 3;
/** As many are moved one by one, so that their labels follow what they lie on. */
const MOST_MOVED_SINGLY = 200;

/** The drag that moves, copies or reshapes selected markups, whichever tool is active. */
export class SelectionEditing {
  #copyPress: CopyPress | null = null;
  #edit: RunningEdit | null = null;
  #moving: MovingMarkups | null = null;

  constructor(
    private readonly context: ToolContext,
    private readonly gestureOptions: (pointer: ViewerPointer) => GestureOptions,
  ) {}

  get active(): boolean {
    return this.#edit !== null || this.#copyPress !== null;
  }

  /** The markups as the edit shows them; none while they are shown by their `shift`. */
  get previews(): readonly Annotation[] {
    return this.#edit?.gesture.started && !this.shift ? this.#edit.gesture.preview : [];
  }

  get shift(): MarkupShift | null {
    const { gesture, page } = this.#edit ?? {};
    if (!gesture?.started || !gesture.shift || gesture.originals.length <= MOST_MOVED_SINGLY) return null;
    const { originals: markups } = gesture;
    if (this.#moving?.markups !== markups) {
      const bounds = rectUnionAll(markups.map(({ rect }) => rect));
      this.#moving = { markups, ids: new Set(gesture.ids), page: page!, bounds };
    }
    return { moving: this.#moving, by: gesture.shift };
  }

  start(gesture: EditGesture, page: number): void {
    this.#moving = null;
    this.#edit = { gesture, page, pages: new Set([page]), over: null };
  }

  pressToCopy(press: CopyPress): void {
    this.#copyPress = press;
  }

  move(pointer: ViewerPointer): void {
    if (this.#copyPress) this.#dragCopies(this.#copyPress, pointer);
    if (this.#edit) this.#update(this.#edit, pointer);
  }

  /** True when something was changed. */
  release(pointer: ViewerPointer): boolean {
    const press = this.#copyPress;
    const edit = this.#edit;
    this.#copyPress = null;
    this.#edit = null;
    if (press) return this.#insertVertex(press);
    if (!edit) return false;
    this.#update(edit, pointer);
    const change = edit.gesture.commit();
    if (!change) this.#dropCopies(edit);
    edit.copies?.release();
    if (change) this.context.history?.flush();
    this.#redraw(edit);
    return Boolean(change);
  }

  cancel(): void {
    const edit = this.#edit;
    this.#copyPress = null;
    this.#edit = null;
    if (!edit) return;
    edit.gesture.cancel();
    this.#dropCopies(edit);
    edit.copies?.release();
    this.#redraw(edit);
  }

  #update(edit: RunningEdit, pointer: ViewerPointer): void {
    if (pointer.page !== edit.page || !pointer.pdf) return;
    edit.gesture.update(pointer.pdf, pointer, otherPage(edit, pointer));
    this.#redraw(edit);
  }

  #redraw({ pages }: RunningEdit): void {
    for (const page of pages) this.context.requestRedraw(page);
  }

  #dragCopies(press: CopyPress, pointer: ViewerPointer): void {
    const { ids, start, page } = press;
    const { pdf } = pointer;
    if (pointer.page !== page || !pdf) return;
    if (axisDistance(start, pdf) < COPY_DRAG_PIXELS * pointerUnitsPerPixel(pointer)) return;

    this.#copyPress = null;
    const { store, selection, history, idGenerator, clock } = this.context;
    // A copy that couldn't be dragged away would lie unseen on its original and count twice.
    const originals = ids.filter((id) => this.#canDragCopyOf(id));
    if (originals.length === 0) return;
    // Copying and moving are one step to undo.
    history?.flush();
    const release = history?.hold() ?? (() => {});
    const added = duplicateMarkups(store, originals, () => ORIGIN, { idGenerator, clock });
    this.context.copied?.(originals, added);
    const copies = added.map(({ id }) => id);
    selection.set(copies);
    const gesture = beginMove(store, copies, start, this.gestureOptions(pointer));
    this.#edit = {
      gesture,
      page,
      pages: new Set([page]),
      over: null,
      copies: { ids: copies, originals: ids, release },
    };
  }

  #canDragCopyOf(id: string): boolean {
    const markup = this.context.store.get(id);
    // The copy has the current user as its author.
    return markup !== undefined && isMovableMarkup(markup) && canEditMarkup(markup, { user: null, admin: true });
  }

  /** Takes back copies that still lie on their originals. */
  #dropCopies({ copies }: RunningEdit): void {
    if (!copies) return;
    const { store, selection } = this.context;
    runStoreChange(store, { source: "delete" }, () => ({ removed: store.remove(copies.ids) }));
    selection.set(copies.originals);
  }

  #insertVertex({ insert, start, page }: CopyPress): boolean {
    const { store, history } = this.context;
    const markup = insert && store.get(insert.id);
    if (!markup || !insertVertex(store, markup, start, insert.tolerance)) return false;
    history?.flush();
    this.context.requestRedraw(page);
    return true;
  }
}

/** Where a move has gone on another page; undefined on its own page and for gestures that stay on theirs. */
function otherPage(
  edit: RunningEdit,
  { over, viewer }: ViewerPointer,
): { readonly page: number; readonly point: Point } | undefined {
  if (edit.gesture.kind !== "move" || over === undefined) return undefined;
  if (over?.page === edit.page) edit.over = null;
  else if (over) {
    edit.over = { page: over.page, view: over.view };
    edit.pages.add(over.page);
    return { page: over.page, point: over.pdf };
  }
  // Between two pages the markups keep following the pointer on the page they came to last.
  return edit.over ? { page: edit.over.page, point: viewToPage(edit.over.view, viewer) } : undefined;
}
