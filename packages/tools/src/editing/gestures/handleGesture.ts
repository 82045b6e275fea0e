/*
 * Turns a drag on one handle into an edit of its markup. Handles other than text ends get an edit
 * function, which computes the changed markup from each dragged point. Text ends ask the callbacks
 * in the options for the new range, and when the text isn't there yet, the last such point is kept
 * and the edit is stored after the commit. Both ways hand their result to the shared gesture base
 * as a list of markups, or null for no result.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Point } from "@quorvel/core/geometry/geometry";
import { midpoint } from "@quorvel/core/geometry/point";
import { answerOf } from "../answerOf";
import type { EditHandle, HandleKind } from "../edit-handles/handleKinds";
import { textQuadsOf } from "../edit-handles/textHandles";
import { EditGesture, editableMarkups, storeEdits } from "./editGesture";
import type { GestureModifiers, GestureOptions } from "./gestureOptions";
import { draggedPoint, type HandleDrag, type HandleEdit, handleEditOf } from "./handleEdits";

const SOURCES: { readonly [kind in HandleKind]: string } = {
  corner: "resize",
  edge: "resize",
  vertex: "edit-points",
  bulge: "edit-points",
  rotate: "rotate",
  caption: "move-caption",
  leader: "leader",
  "text-start": "text-range",
  "text-end": "text-range",
};

/** Drags one handle of a markup. The gesture of a markup that may not be edited does nothing. */
export function dragHandle(
  store: AnnotationStore,
  handle: EditHandle,
  start: Point,
  options: GestureOptions,
): EditGesture {
  const [markup] = editableMarkups(store, [handle.annotationId], options.admin);
  // With no originals and a null edit function, `edited` gives null for every point, so the caller
  // gets a gesture in any case and needs no check of its own.
  if (!markup) return new HandleGesture(store, [], SOURCES[handle.kind], start, options, null);
  const drag = { markup, handle, start, options };
  const isTextRange = handle.kind === "text-start" || handle.kind === "text-end";
  if (isTextRange) return new TextRangeGesture(store, drag);
  return new HandleGesture(store, [markup], SOURCES[handle.kind], start, options, handleEditOf(drag));
}

class HandleGesture extends EditGesture {
  readonly kind = "handle";

  constructor(
    store: AnnotationStore,
    originals: readonly Annotation[],
    source: string,
    start: Point,
    options: GestureOptions,
    private readonly edit: HandleEdit | null,
  ) {
    super(store, originals, source, start, options);
  }

  protected edited(point: Point, modifiers: GestureModifiers): readonly Annotation[] | null {
    const edited = this.edit?.(point, modifiers);
    return edited ? [edited] : null;
  }
}

/** The last point that found no text, and what it waits for. */
interface LateRange {
  readonly point: Point;
  readonly textLoaded: Promise<unknown>;
}

/** Moves an end of a text markup. The page's text may still be loading: then the edit is stored once it is there. */
class TextRangeGesture extends EditGesture {
  readonly kind = "handle";
  #hasResult = false;
  #late: LateRange | null = null;

  constructor(
    store: AnnotationStore,
    private readonly drag: HandleDrag,
  ) {
    super(store, [drag.markup], SOURCES[drag.handle.kind], drag.start, drag.options);
  }

  protected edited(point: Point): readonly Annotation[] | null {
    const { markup, options } = this.drag;
    const edited = withRangeEnd(this.drag, point);
    if (edited) {
      // Stays true for the rest of the drag: once a point has found text, a later one that finds
      // none no longer leads to a late edit.
      this.#hasResult = true;
      return [edited];
    }
    const textLoaded = answerOf(() => options.markupRangePending?.(markup));
    if (textLoaded) this.#late = { point, textLoaded };
    return null;
  }

  override commit(): StoreChange | null {
    const { started } = this;
    const change = super.commit();
    // Not awaited: the caller gets null from this commit, and the late edit reaches the store as a
    // separate change.
    if (!change && started && !this.#hasResult && this.#late) void this.#storeLate(this.#late);
    return change;
  }

  async #storeLate({ point, textLoaded }: LateRange): Promise<void> {
    // A failed load becomes false here, since nobody awaits this method and a rejection would go
    // unhandled.
    const isLoaded = await textLoaded.then(
      () => true,
      () => false,
    );
    const { markup, options } = this.drag;
    // Compares the object itself, not its id: a markup that was deleted or replaced while the text
    // loaded is left as it is, because the edit would be built from the old one.
    if (!isLoaded || this.store.get(markup.id) !== markup) return;
    const edited = withRangeEnd(this.drag, point);
    if (edited) storeEdits(this.store, [markup], [edited], this.source, options);
  }
}

/** Null where no text is found. */
function withRangeEnd(drag: HandleDrag, point: Point): Annotation | null {
  const { markup, handle, options } = drag;
  const quads = textQuadsOf(markup);
  if (quads.length === 0) return null;
  const end = handle.kind === "text-start" ? "start" : "end";
  // Without a bar of its own, the start lies between corners 0 and 3 of the first quad and the end
  // between corners 1 and 2 of the last. The check for empty quads above must come first.
  const [low, high] =
    handle.bar ?? (end === "start" ? [quads[0][0], quads[0][3]] : [quads.at(-1)![1], quads.at(-1)![2]]);
  const place = draggedPoint(drag, midpoint(low, high), point);
  const range = answerOf(() => options.markupRange?.(markup, end, place));
  // An empty range counts as no text found, so a drag never leaves the markup without quads.
  return range && range.length > 0 ? updateAnnotation(markup, { quads: range }) : null;
}
