import { multiplyMatrices, type PageView, pageToViewMatrix } from "@quorvel/core/geometry";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import type { AppearancePicture, PageWidget, WidgetAppearance } from "@quorvel/viewer/document/widgets";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer";

interface FieldPage {
  readonly element: HTMLElement;
  view: PageView;
  /** Pixels per page unit of the pictures that are there or on their way. */
  scale: number;
  pictures: readonly (readonly [PageWidget, AppearancePicture])[];
}

/** Shows the fields of a form with what they hold, as the file draws them. Nobody fills them here. */
export class FieldLooks implements ViewerLayer {
  readonly id = "fields";
  readonly zIndex = 25; // on the page's picture, under the markups
  readonly #pages = new Map<number, FieldPage>();

  constructor(private readonly document: PdfDocument) {}

  mount(page: number, root: HTMLElement, view: PageView): void {
    const element = document.createElement("div");
    element.style.cssText = `position:absolute;inset:0;z-index:${this.zIndex};pointer-events:none`;
    root.append(element);
    this.#pages.set(page, { element, view, scale: 0, pictures: [] });
  }

  unmount(page: number): void {
    this.#pages.get(page)?.element.remove();
    this.#pages.delete(page);
  }

  update(page: number, view: PageView): void {
    const shown = this.#pages.get(page)!;
    if (shown.view === view) return;
    shown.view = view;
    place(shown);
  }

  /** The page itself comes first. */
  bitmapShown(page: number): void {
    const shown = this.#pages.get(page);
    if (shown) void this.#draw(page, shown).catch(() => {}); // the drawing was closed, or its form can't be read
  }

  async #draw(page: number, shown: FieldPage): Promise<void> {
    const scale = 2 ** Math.ceil(Math.log2(shown.view.zoom * devicePixelRatio));
    if (scale <= shown.scale) return;
    shown.scale = scale;
    const widgets = await this.document.widgets(page);
    if (widgets.length === 0) return;
    const looks = await this.document.widgetAppearances(page, scale);
    const pictures = await Promise.all(
      widgets.map(async (widget) => [widget, await this.#pictureOf(widget, looks.get(widget.id), scale)] as const),
    );
    if (shown.scale !== scale) return;
    shown.pictures = pictures.flatMap(([widget, picture]) => (picture ? [[widget, picture] as const] : []));
    shown.element.replaceChildren(...shown.pictures.map(([, { canvas }]) => canvas));
    place(shown);
  }

  async #pictureOf(widget: PageWidget, look: WidgetAppearance | undefined, scale: number) {
    const picture = look?.normal ?? (isOn(widget) ? look?.on : look?.off);
    if (picture || !widget.value?.length) return picture;
    // Many forms leave it to the viewer to write what their fields hold.
    return this.document.markupAppearance(widget.page, widget.id, widget.rect, scale);
  }
}

function isOn({ value, appearanceStates }: PageWidget): boolean {
  return value !== null && value === appearanceStates[1];
}

function place({ view, pictures }: FieldPage): void {
  const toPage = pageToViewMatrix({ ...view, offsetX: 0, offsetY: 0 });
  for (const [{ rect }, { canvas, scale }] of pictures) {
    const matrix = multiplyMatrices([1 / scale, 0, 0, -1 / scale, rect.x1, rect.y2], toPage);
    canvas.style.cssText = `position:absolute;left:0;top:0;transform-origin:0 0;transform:matrix(${matrix.join()})`;
  }
}
