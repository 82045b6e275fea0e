import type { PageView } from "@quorvel/core/geometry/geometry";
import { pageToViewMatrix } from "@quorvel/core/geometry/page";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer/layer";

interface FieldPage {
  readonly element: HTMLElement;
  view: PageView;
  /** Pixels per page unit of the pictures that are there or on their way; infinite for lines alone. */
  scale: number;
}

/** Shows fields with what they hold, links, films and such as the file draws them. Nobody changes them here. */
export class FileLooks implements ViewerLayer {
  readonly id = "fields";
  readonly zIndex = 25; // on the page's picture, under the markups
  readonly #pages = new Map<number, FieldPage>();

  constructor(
    private readonly document: PdfDocument,
    /** Told when the pictures of a page are there, or others. */
    private readonly onDrawn?: (page: number) => void,
  ) {}

  mount(page: number, root: HTMLElement, view: PageView): void {
    const element = document.createElement("div");
    element.style.cssText = `position:absolute;left:0;top:0;z-index:${this.zIndex};pointer-events:none`;
    root.append(element);
    const shown = { element, view, scale: 0 };
    this.#pages.set(page, shown);
    place(shown);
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
    // Much larger pictures would lose parts of their letters as they are made smaller.
    if (scale === shown.scale || shown.scale === Number.POSITIVE_INFINITY) return;
    shown.scale = scale;
    const looks = await this.document.fixedLooks(page, scale);
    if (shown.scale !== scale) return;
    if (!looks.some(({ element }) => element instanceof HTMLCanvasElement)) shown.scale = Number.POSITIVE_INFINITY;
    for (const { id, x, y, element, scale } of looks) {
      if (id) element.dataset.artFor = id;
      const matrix = [1 / scale, 0, 0, -1 / scale, x, y];
      element.style.cssText = `position:absolute;left:0;top:0;transform-origin:0 0;transform:matrix(${matrix.join()})`;
    }
    shown.element.replaceChildren(...looks.map(({ element }) => element));
    this.onDrawn?.(page);
  }
}

/** What lies on the element is placed in page units. */
export function place({ element, view }: Pick<FieldPage, "element" | "view">): void {
  const toPage = pageToViewMatrix({ ...view, offsetX: 0, offsetY: 0 });
  element.style.transform = `matrix(${toPage.join()})`;
}
