import { whyFixed } from "@app/model/markupRow";
import { showToast } from "@app/state/app-store/toasts";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Tool, ToolContext } from "@quorvel/tools/drawing/base/tool";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import { pointerUnitsPerPixel } from "@quorvel/tools/drawing/defaults/pagePoints";
import { deleteMarkups, handedOn } from "@quorvel/tools/editing/markupOperations";
import { hitMarkups } from "@quorvel/tools/selection/markupHitTest";
import { canEditMarkup, isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";

const REACH_PIXELS = 5;

/** Deletes what it is drawn over, one markup after the other. */
class EraserTool implements Tool {
  readonly name = "eraser";
  readonly style = defaultDrawStyle("line");
  readonly draft = null;
  context: ToolContext | null = null;
  #isPressed = false;
  #hasErased = false;
  /** The first markup under the press that may not go. */
  #kept: Annotation | null = null;

  constructor(private readonly spares: (markup: Annotation) => boolean) {}

  setStyle(): void {}

  activate(context: ToolContext): void {
    this.context = context;
    this.restoreCursor();
  }

  deactivate(): void {
    this.cancel();
    this.context = null;
  }

  restoreCursor(): void {
    this.context?.setCursor("crosshair");
  }

  /** All that one press wiped away is one step to undo. */
  cancel(): void {
    if (this.#isPressed) this.context?.history?.flush();
    this.#isPressed = false;
  }

  pointerDown(pointer: ViewerPointer): void {
    if (!this.#isPressed) this.context?.history?.flush();
    this.#isPressed = true;
    this.#hasErased = false;
    this.#kept = null;
    this.#erase(pointer);
  }

  pointerMove(pointer: ViewerPointer): void {
    if (this.#isPressed) this.#erase(pointer);
  }

  pointerUp(): void {
    const { flags } = this.#kept ?? {};
    if (flags && !this.#hasErased)
      showToast(`Not erased: ${whyFixed([{ locked: flags.locked, ...(!flags.locked && { notMine: true }) }])}.`);
    this.#kept = null;
    this.cancel();
  }

  overlay(): DrawingItem[] {
    return [];
  }

  #erase(pointer: ViewerPointer): void {
    const { page, pdf, view } = pointer;
    if (!this.context || page === null || !pdf) return;
    const { store } = this.context;
    const unitsPerPixel = pointerUnitsPerPixel(pointer);
    const rights = store.rights;
    const candidates = store.onPage(page).filter((markup) => !isCommentReply(markup) && !this.spares(markup));
    const mayGo = (markup: Annotation) => canEditMarkup(markup, rights);
    const topOf = (markups: readonly Annotation[]) =>
      hitMarkups(markups, page, pdf, {
        tolerance: REACH_PIXELS * unitsPerPixel,
        unitsPerPixel,
        viewRotation: view?.rotation,
      })[0];
    const top = topOf(candidates.filter(mayGo));
    if (top) {
      this.#hasErased = true;
      eraseOne(store, top);
    } else if (!this.#hasErased) this.#kept ??= topOf(candidates.filter((markup) => !mayGo(markup))) ?? null;
  }
}

/** Other members of its group stay, whoever made them. */
function eraseOne(store: AnnotationStore, { id }: Annotation): void {
  store.transaction(
    () => {
      store.put(handedOn(store, id, new Set()));
      deleteMarkups(store, [id]);
    },
    { source: "delete", keepDates: true },
  );
}

/** The tool that deletes what it is drawn over, but for the markups that `spares` tells. */
export function makeEraserTool(spares: (markup: Annotation) => boolean): Tool {
  return new EraserTool(spares);
}
