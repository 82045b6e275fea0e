import "@app/widgets/look";
import { storedText, storeText } from "@app/state/browserStorage";
import { startAccessibility } from "@app/state/interface-options";
import { startTheme } from "@app/state/theme";
import type { Size } from "@quorvel/core/geometry";
import type { FirstPage } from "@quorvel/viewer/document/pdf-document";
import { makeScrollElement, showScrollBars } from "@quorvel/viewer/viewer/pdf-viewer/elements";

/**
 * Where the application showed its first sheet, so that the next start knows where that will stand. Panels and tabs that
 * are opened later change the place, and are gone by then. Six numbers in pixels: the page's width and height, and how far
 * the sheets' window was from its left, top, right and bottom edge.
 */
const PLACE_KEY = "quorvel.sheetPlace";
const PLACE_NUMBERS = 6;

export function noteSheetPlace(element: HTMLElement): void {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  if (right <= left || bottom <= top) return; // it is hidden
  const edges = [left, top, innerWidth - right, innerHeight - bottom];
  storeText(PLACE_KEY, [innerWidth, innerHeight, ...edges].join(" "));
}

let shown: FirstSheet | null = null;

/** The application shows the sheet itself by now, in this window. */
export function replaceFirstSheet(element: HTMLElement): void {
  if (shown) noteSheetPlace(element);
  endFirstSheet();
}

/** The application shows something else. */
export function endFirstSheet(): void {
  shown?.end();
  shown = null;
}

/**
 * Shows the sheet of the page's first drawing where the application is going to show it, while the application's code is
 * still being read.
 */
export class FirstSheet {
  /** Whether the application will look as it did when the place was noted, as far as one can tell. */
  readonly isPlaceKnown: boolean;
  readonly #box = document.createElement("div");
  readonly #window = makeScrollElement();
  readonly #end = () => this.end();

  constructor() {
    endFirstSheet();
    shown = this;
    const place = (storedText(PLACE_KEY) ?? "").split(" ").map((length) => Number(length) || 0);
    const [width, height, left = 0, top = 0, right = 0, bottom = 0] = place;
    this.isPlaceKnown = place.length === PLACE_NUMBERS && width === innerWidth && height === innerHeight;
    this.#box.style.cssText = "position:fixed;visibility:hidden;pointer-events:none;background:var(--backdrop)";
    this.#box.style.inset = `${top}px ${right}px ${bottom}px ${left}px`;
    this.#box.ariaHidden = "true";
    this.#window.tabIndex = -1;
    this.#box.append(this.#window);
    document.body.append(this.#box);
    showScrollBars(this.#window, { width: 0, height: 0 });
    addEventListener("resize", this.#end);
  }

  /** For a sheet that is fitted to the window. */
  get room(): Size {
    const { clientWidth, clientHeight } = this.#window;
    return { width: clientWidth, height: clientHeight };
  }

  /** Settles when the sheet is on the screen, or when it can't be before the application shows it. */
  async show({ size, picture }: FirstPage): Promise<void> {
    if (!this.isPlaceKnown) return;
    const { pixels, request } = await picture;
    if (!this.#box.isConnected || !(pixels instanceof HTMLCanvasElement) || pixels.isConnected) return;
    startTheme();
    startAccessibility();
    const sheet = document.createElement("div");
    const { clientWidth, clientHeight } = this.#window;
    sheet.style.cssText = "position:absolute;overflow:hidden;background:#fff";
    sheet.style.left = `${(clientWidth - size.width) / 2}px`;
    sheet.style.top = `${(clientHeight - size.height) / 2}px`;
    sheet.style.width = `${size.width}px`;
    sheet.style.height = `${size.height}px`;
    pixels.style.display = "block";
    pixels.style.width = `${pixels.width / request.devicePixelRatio}px`;
    sheet.append(pixels);
    this.#window.append(sheet);
    this.#box.style.visibility = "visible";
    await new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  }

  end(): void {
    this.#box.remove();
    removeEventListener("resize", this.#end);
  }
}
