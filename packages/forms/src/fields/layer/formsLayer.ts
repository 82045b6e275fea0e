import type { PageView } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { PageWidget } from "@quorvel/viewer/document/widgets/widgetRecords";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer/layer";
import { isToggle } from "../model/formField";
import { type FormModel, NOT_SHOWN } from "../model/formModel";
import { FieldControl, type SignatureNote } from "./fieldControls";
import { FileLooks, place } from "./fileLooks";

export interface FormsLayerOptions {
  readonly isReadOnly?: boolean;
  /** A push button or a field to sign was clicked. */
  readonly onPress?: (widget: PageWidget) => void;
  /** What is known of the digital signature in a field; null where nothing is. */
  readonly signatureOf?: (field: string) => SignatureNote | null;
  /** A field was left with something that it doesn't take; the text says what it does. */
  readonly onFault?: (text: string) => void;
  /** The sheet's tools take the clicks on this field: something lies over it. */
  readonly isCovered?: (widget: PageWidget) => boolean;
  /** The keyboard leaves a page: brings the field that comes next, which may stand on a page that isn't built. */
  readonly onReach?: (widget: PageWidget) => void;
  /** A key in a field is meant for what was done before the person came there. */
  readonly onHistory?: (step: "undo" | "redo") => void;
}

interface FormPage {
  readonly root: HTMLElement;
  /** Holds the controls, in page units. */
  readonly element: HTMLElement;
  view: PageView;
  readonly controls: Map<string, FieldControl>;
  /** Its fields are known. */
  isRead: boolean;
  /** Pixels per page unit of the pictures of check boxes, or 0 without. */
  pictureScale: number;
}

/** In page units. */
const SMALLEST_SEEN = 0.5;
const UNDER_MARKUPS = 25;
const OVER_MARKUPS = 31;

function isInvisible({ rect }: PageWidget): boolean {
  return rectWidth(rect) < SMALLEST_SEEN || rectHeight(rect) < SMALLEST_SEEN;
}

/** What browsers do in their fields, by keys of their own. */
function historyStep({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): "undo" | "redo" | null {
  const letter = (ctrlKey || metaKey) && !altKey ? key.toLowerCase() : null;
  if (letter === "z") return shiftKey ? "redo" : "undo";
  return letter === "y" ? "redo" : null;
}

/** The badges of signatures stand upright, and at the same corner, however the page is turned. */
function placeUpright(shown: FormPage): void {
  place(shown);
  shown.element.dataset.turn = String(shown.view.rotation);
}

/** Shows the fields of a form on its pages, over what the file itself shows of its annotations. */
export class FormsLayer implements ViewerLayer {
  readonly id = "forms";
  readonly zIndex = UNDER_MARKUPS; // on the page's picture
  readonly #pages = new Map<number, FormPage>();
  readonly #looks: FileLooks;
  readonly #stops: readonly (() => void)[];
  #isIdle = false;
  /** The field that gets the focus as soon as its page is there. */
  #wanted: string | null = null;

  constructor(
    private readonly document: PdfDocument,
    private readonly model: FormModel,
    private readonly options: FormsLayerOptions = {},
  ) {
    this.#looks = new FileLooks(document, (page) => this.#coverPictures(this.#pages.get(page)));
    this.#stops = [
      model.events.on("field-changed", (name) => this.#refresh(name)),
      model.events.on("designed", () => {
        for (const [page, shown] of this.#pages) if (shown.isRead) this.#build(page, shown);
      }),
    ];
  }

  destroy(): void {
    for (const stop of this.#stops) stop();
  }

  /** While it is idle, the sheet's tools work over the fields as if they weren't there. */
  setIdle(isIdle: boolean): void {
    this.#isIdle = isIdle;
    for (const { root } of this.#pages.values()) root.toggleAttribute("data-idle", isIdle);
  }

  mount(page: number, root: HTMLElement, view: PageView): void {
    const layer = document.createElement("div");
    layer.className = "qv-forms-layer";
    layer.style.cssText = `position:absolute;left:0;top:0;z-index:${this.zIndex};pointer-events:none`;
    const element = document.createElement("div");
    // Over the file's pictures, which may have a ground of their own.
    element.style.cssText = `position:absolute;left:0;top:0;transform-origin:0 0;z-index:${this.zIndex + 1}`;
    layer.toggleAttribute("data-idle", this.#isIdle);
    root.append(layer);
    this.#looks.mount(page, layer, view);
    layer.append(element);
    const shown = { root: layer, element, view, controls: new Map(), isRead: false, pictureScale: 0 };
    this.#pages.set(page, shown);
    placeUpright(shown);
    this.#fill(page, shown).catch(() => {}); // the drawing was closed, or its form can't be read
  }

  unmount(page: number): void {
    this.#looks.unmount(page);
    this.#pages.get(page)?.root.remove();
    this.#pages.delete(page);
  }

  update(page: number, view: PageView): void {
    this.#looks.update(page, view);
    const shown = this.#pages.get(page)!;
    if (shown.view === view) return;
    shown.view = view;
    placeUpright(shown);
  }

  bitmapShown(page: number): void {
    this.#looks.bitmapShown(page);
    const shown = this.#pages.get(page);
    if (shown?.pictureScale) void this.#showPictures(page, shown);
  }

  /** Puts the cursor into a field, now or when its page is built. */
  focus({ id }: Pick<PageWidget, "id">): void {
    this.#wanted = id;
    for (const { controls } of this.#pages.values()) this.#giveFocus(controls);
  }

  /** Shows all fields anew. */
  refresh(): void {
    for (const shown of this.#pages.values()) for (const control of shown.controls.values()) control.refresh();
  }

  async #fill(page: number, shown: FormPage): Promise<void> {
    const widgets = await this.document.widgets(page);
    if (this.#pages.get(page) !== shown) return;
    this.model.addWidgets(widgets);
    shown.isRead = true;
    this.#build(page, shown);
  }

  #build(page: number, shown: FormPage): void {
    shown.controls.clear();
    shown.pictureScale = 0;
    const { userUnit } = this.document.geometry(page);
    for (const widget of this.model.widgets.filter((one) => one.page === page)) {
      const field = this.model.field(widget.fieldName);
      const isHidden = (widget.annotationFlags & NOT_SHOWN) !== 0;
      if (!field || (isHidden && !this.model.canAppear(field.name))) continue;
      if (field.type === "signature" && isInvisible(widget)) continue; // its badge would stand somewhere on the sheet
      const control = new FieldControl(this.model, widget, { ...this.options, userUnit });
      shown.controls.set(widget.id, control);
      control.element.addEventListener("pointerdown", (event) => {
        if (!this.options.isCovered?.(widget)) event.stopPropagation(); // the sheet's tools have no part in it
      });
      control.element.addEventListener("keydown", (event) => this.#takeKey(event, control));
      for (const event of ["focusin", "focusout"])
        control.element.addEventListener(event, () => this.#coverPictures(shown));
      control.element.addEventListener("click", () => this.#press(widget));
      if (control.isChanged) void this.#showPictures(page, shown);
    }
    const isOnMarkup = [...shown.controls.values()].some(({ widget }) => widget.isOnMarkup);
    shown.root.style.zIndex = String(isOnMarkup ? OVER_MARKUPS : UNDER_MARKUPS);
    shown.element.replaceChildren(...[...shown.controls.values()].map(({ element }) => element));
    this.#coverPictures(shown);
    this.#giveFocus(shown.controls);
  }

  /** A field that shows its value itself takes the place of the file's picture. */
  #coverPictures(shown: FormPage | undefined): void {
    for (const picture of shown?.root.querySelectorAll<HTMLElement>("[data-art-for]") ?? []) {
      const id = picture.dataset.artFor!;
      const isCovered = shown?.controls.get(id)?.isShown || this.model.isPictureLeft(id);
      picture.style.visibility = isCovered ? "hidden" : "";
    }
  }

  #refresh(name: string): void {
    for (const [page, shown] of this.#pages) {
      for (const control of shown.controls.values()) {
        if (control.widget.fieldName !== name) continue;
        control.refresh();
        const field = this.model.field(name);
        if (field && isToggle(field)) void this.#showPictures(page, shown);
      }
      this.#coverPictures(shown);
    }
  }

  /** The file has a picture of each state of its check boxes. */
  async #showPictures(page: number, shown: FormPage): Promise<void> {
    const scale = 2 ** Math.ceil(Math.log2(shown.view.zoom * devicePixelRatio));
    if (shown.pictureScale === scale) return;
    shown.pictureScale = scale;
    const pictures = await this.document.widgetAppearances(page, scale).catch(() => null);
    if (shown.pictureScale !== scale) return;
    for (const [id, picture] of pictures ?? []) shown.controls.get(id)?.setPictures(picture);
  }

  #giveFocus(controls: ReadonlyMap<string, FieldControl>): void {
    const wanted = this.#wanted && controls.get(this.#wanted);
    if (!wanted) return;
    this.#wanted = null;
    wanted.focus();
  }

  #press(widget: PageWidget): void {
    const type = this.model.field(widget.fieldName)?.type;
    if (type === "button" || type === "signature") this.options.onPress?.(widget);
  }

  #takeKey(event: KeyboardEvent, control: FieldControl): void {
    const { key, shiftKey, target } = event;
    if (key === "Escape" && target instanceof HTMLElement) {
      target.blur();
      event.stopPropagation();
    }
    if (target === control.element && (key === "Enter" || key === " ")) {
      event.preventDefault();
      this.#press(control.widget);
    }
    const step = historyStep(event);
    if (step && this.options.onHistory && control.isBeyondTyping(step)) {
      event.preventDefault();
      control.endTyping();
      this.options.onHistory(step);
    }
    const next = key === "Tab" ? this.#neighbour(control.widget, shiftKey ? -1 : 1) : null;
    if (!next || !this.options.onReach) return;
    event.preventDefault();
    this.options.onReach(next);
  }

  /** The next field that can be filled in, in the order of the pages; null at the ends, where the focus goes on. */
  #neighbour(widget: PageWidget, step: 1 | -1): PageWidget | null {
    const order = this.model.tabOrder;
    const at = order.findIndex(({ id }) => id === widget.id);
    return at < 0 ? null : (order[at + step] ?? null);
  }
}
