/*
 * Keeps one cover element over each mounted page, fills it with boxes for the signature fields,
 * and turns a pointer drag on it into a new field. What it shows comes from the shared request
 * form, whose drawnFor says for whom a box is being drawn. A press starts the drag, moves redraw
 * its preview, and the release hands the finished box to takeBox, which stores it in the form. The
 * layer does not listen to the form itself, so whoever adds it must call draw after each form
 * change.
 */
import { userUnitOn } from "@app/commands/content/contentCommands";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import type { PageView, Point, Rect } from "@quorvel/core/geometry/geometry";
import { pageToViewMatrix } from "@quorvel/core/geometry/page";
import { rectFromTwoPoints, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer/layer";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { isTooSmallToSign } from "../client/signaturePlaces";
import { changeFile, changeSigner, pageOfField, requestForm } from "./requestForm";

/**
 * The view is swapped by update, while the cover stays the same element from mount to unmount.
 */
interface LayerPage {
  readonly cover: HTMLElement;
  view: PageView;
}

/**
 * Both from and rect are in the page's own coordinates, not screen pixels, so a drag stays right
 * if the view changes halfway. The page is an index that counts from 0.
 */
interface Drag {
  readonly page: number;
  readonly from: Point;
  rect: Rect;
}

/** Shows where everyone is to sign. While a box is being drawn, it has the sheet to itself. */
export class FieldLayer implements ViewerLayer {
  readonly id = "signing-fields";
  readonly zIndex = 92;
  readonly #pages = new Map<number, LayerPage>();
  #drag: Drag | null = null;

  constructor(private readonly viewer: PdfViewer) {}

  mount(page: number, root: HTMLElement, view: PageView): void {
    const cover = document.createElement("div");
    cover.className = "signing-fields";
    cover.style.zIndex = String(this.zIndex);
    cover.addEventListener("pointerdown", (event) => this.#press(event, page));
    cover.addEventListener("pointermove", (event) => this.#move(event));
    cover.addEventListener("pointerup", (event) => this.#release(event));
    cover.addEventListener("pointercancel", () => this.#end());
    root.append(cover);
    this.#pages.set(page, { cover, view });
    this.draw();
  }

  update(page: number, view: PageView): void {
    const shown = this.#pages.get(page)!;
    // Views are compared by reference, so a changed view must come as a new object to be drawn.
    if (shown.view === view) return;
    shown.view = view;
    this.#drawPage(page, shown);
  }

  unmount(page: number): void {
    this.#pages.get(page)?.cover.remove();
    this.#pages.delete(page);
  }

  draw(): void {
    for (const [page, shown] of this.#pages) this.#drawPage(page, shown);
  }

  #drawPage(page: number, { cover, view }: LayerPage): void {
    const { signers, drawnFor, isBulk } = requestForm.get();
    const drawing = frontDrawing();
    cover.toggleAttribute("data-drawing", drawnFor !== null);
    // With several drawings, no signer fields are shown. Otherwise a field passes only if it lies
    // on this page of the front drawing, which is also what makes field! below sound.
    const fields = isBulk ? [] : signers.filter(({ field }) => pageOfField(field, drawing) === page);
    // Boxes are placed inside the page's own cover, so the page's offset must not be added a
    // second time.
    const toView = pageToViewMatrix({ ...view, offsetX: 0, offsetY: 0 });
    const boxes = fields.map(({ field, name }) => boxElement(transformRect(toView, field!.rect), name));
    if (this.#drag?.page === page) boxes.push(boxElement(transformRect(toView, this.#drag.rect), ""));
    cover.replaceChildren(...boxes);
  }

  #pointOf({ clientX, clientY }: PointerEvent) {
    return this.viewer.pageAtViewer(this.viewer.clientToViewer(clientX, clientY));
  }

  #press(event: PointerEvent, page: number): void {
    const from = this.#pointOf(event)?.pdf;
    // Any press that does not start a box returns before stopPropagation, and so still reaches the
    // viewer's own handlers.
    if (event.button !== 0 || !from || !requestForm.get().drawnFor) return;
    event.stopPropagation();
    event.preventDefault();
    // Capture keeps the moves and the release coming to this cover even when the pointer has left
    // it. That is why the page under the pointer is checked again in #move and #release.
    this.#pages.get(page)?.cover.setPointerCapture(event.pointerId);
    this.#drag = { page, from, rect: rectFromTwoPoints(from, from) };
  }

  #move(event: PointerEvent): void {
    const at = this.#drag && this.#pointOf(event);
    // Over another page, or none, the preview keeps its last shape.
    if (!this.#drag || at?.page !== this.#drag.page) return;
    this.#drag.rect = rectFromTwoPoints(this.#drag.from, at.pdf);
    this.draw();
  }

  #release(event: PointerEvent): void {
    const drag = this.#drag;
    if (!drag) return;
    const end = this.#pointOf(event);
    // The drag ends before the box is stored, because storing changes the form and redraws the
    // layer, which would otherwise still paint the preview. The local drag keeps what is needed
    // below.
    this.#end();
    // The release point settles the box, not the last preview. A refused box leaves drawnFor set,
    // so the person can drag again at once.
    const rect = end?.page === drag.page ? rectFromTwoPoints(drag.from, end.pdf) : null;
    if (!rect) showToast("Draw the field on one sheet", "error");
    else if (isTooSmallToSign(rect, userUnitOn(drag.page))) showToast("Draw a bigger field", "error");
    else takeBox(drag.page, rect);
  }

  #end(): void {
    this.#drag = null;
    this.draw();
  }
}

/** Upright for the reader, however the sheet is turned. */
function boxElement(rect: Rect, name: string): HTMLElement {
  const box = document.createElement("div");
  box.textContent = name;
  const sides = { left: rect.x1, top: rect.y1, width: rectWidth(rect), height: rectHeight(rect) };
  for (const [side, length] of Object.entries(sides)) box.style.setProperty(side, `${length}px`);
  return box;
}

/**
 * Stores the box under a page id for a signer, but under a page index of the copy for a file. If
 * the drawing has pages a, b, c and the copy holds a, c, a box on c comes in as page 2 and is
 * stored as page 1.
 */
function takeBox(page: number, rect: Rect): void {
  const { drawnFor, files } = requestForm.get();
  const drawing = frontDrawing();
  const pageId = drawing?.pageIds[page];
  if (!drawnFor || !drawing || pageId === undefined) return;
  // Drawing mode ends here, before the file is looked up, so it is over even when the sheet turns
  // out not to be in the copy.
  requestForm.set({ drawnFor: null });
  if (drawnFor.kind === "signer") {
    changeSigner(drawnFor.id, { field: { drawingId: drawing.id, pageId, rect } });
    return;
  }
  const file = files.find(({ id }) => id === drawnFor.id);
  if (!file || file.source instanceof File) return;
  const inCopy = file.source.pageIds.indexOf(pageId);
  if (inCopy >= 0) changeFile(file.id, { place: { page: inCopy, rect } });
  else
    showToast("That sheet came after the drawing was added to the list. Remove the drawing and add it again.", "error");
}
