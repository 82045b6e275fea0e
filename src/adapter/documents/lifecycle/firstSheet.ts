import "@app/widgets/look";
import { startAccessibility } from "@app/state/interface-options/interfaceOptions";
import { endKeptSheet, keptSheetPlace, type SheetElements } from "@app/state/keptSheet";
import { startTheme } from "@app/state/theme/themeStore";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";
import { makeScrollElement, showScrollBars } from "@quorvel/viewer/viewer/pdf-viewer/elements";

/** Round every sheet, in pixels. */
export const SHEET_MARGIN = 4;

let shown: FirstSheet | null = null;

/**
 * Shows the sheet of the page's first drawing where the application is going to show it, while the application's code is
 * still being read. Settles when it is on the screen, or when it can't be before the application shows it.
 */
export function showFirstSheet(drawing: PdfDocument, isSmall: boolean): Promise<SheetElements | undefined> {
  shown?.end();
  shown = new FirstSheet();
  return shown.show(drawing, isSmall);
}

/** Before there is anything to show: on the way to the picture it would be waited for. */
export function startLook(): void {
  startTheme();
  startAccessibility();
}

/** The application shows the sheet itself by now, in this window. */
export function replaceFirstSheet(element: HTMLElement): void {
  if (shown) noteSheetPlace(element.getBoundingClientRect());
  endFirstSheet();
}

/** The application shows something else. */
export function endFirstSheet(): void {
  shown?.end();
  shown = null;
  endKeptSheet();
}

class FirstSheet {
  readonly #isPlaceKnown: boolean;
  readonly #box = document.createElement("div");
  readonly #window = makeScrollElement();

  constructor() {
    const { inset, isKnown } = notedPlace();
    this.#isPlaceKnown = isKnown;
    this.#box.style.cssText = "position:fixed;visibility:hidden;pointer-events:none;background:var(--backdrop)";
    this.#box.style.inset = inset;
    this.#box.ariaHidden = "true";
    this.#window.tabIndex = -1;
    this.#box.append(this.#window);
    document.body.append(this.#box);
    showScrollBars(this.#window, { width: 0, height: 0 });
    addEventListener("resize", this.end);
  }

  /** The picture is drawn in any case: the application takes it when its window has the same size. */
  async show(drawing: PdfDocument, isSmall: boolean): Promise<SheetElements | undefined> {
    const { clientWidth: width, clientHeight: height } = this.#window;
    const { size, picture } = drawing.drawFirstPage({ width, height }, SHEET_MARGIN, isSmall && this.#isPlaceKnown);
    if (!this.#isPlaceKnown) return;
    const { pixels, request } = await picture;
    if (!this.#box.isConnected || !(pixels instanceof HTMLCanvasElement) || pixels.isConnected) return;
    pixels.style.display = "block";
    pixels.style.width = `${pixels.width / request.devicePixelRatio}px`;
    const paper = paperIn(this.#window, size);
    paper.append(pixels);
    this.#window.append(paper);
    this.#box.style.visibility = "visible";
    await afterPaint();
    endKeptSheet();
    return { box: this.#box, paper, pixels };
  }

  readonly end = (): void => {
    this.#box.remove();
    removeEventListener("resize", this.end);
  };
}

/** White paper at the top of the window, to a fraction of a pixel where the viewer is going to lay it. */
function paperIn({ clientWidth }: HTMLElement, { width, height }: Size): HTMLElement {
  const left = (clientWidth - width) / 2;
  const paper = document.createElement("div");
  paper.style.cssText = `position:absolute;left:${left}px;top:${SHEET_MARGIN}px;width:${width}px;height:${height}px;overflow:hidden;background:#fff`;
  return paper;
}

/** Tells the next start where the application will show its first sheet: in a window with these edges. */
export function noteSheetPlace({ left, top, right, bottom }: Pick<DOMRect, "left" | "top" | "right" | "bottom">): void {
  if (right <= left || bottom <= top) return; // it is hidden
  const edges = [left, top, innerWidth - right, innerHeight - bottom];
  keptSheetPlace.set([innerWidth, innerHeight, ...edges].join(" "));
}

/** It is known where the page has the same size as then: the application will look the same, as far as one can tell. */
function notedPlace(): { readonly inset: string; readonly isKnown: boolean } {
  const numbers = (keptSheetPlace.get() ?? "").split(" ").map((length) => Number(length) || 0);
  const [width, height, left = 0, top = 0, right = 0, bottom = 0] = numbers;
  const isKnown = width === innerWidth && height === innerHeight;
  return { inset: `${top}px ${right}px ${bottom}px ${left}px`, isKnown };
}
