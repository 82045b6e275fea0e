import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";

/** Browsers draw no letters below some size; smaller text is laid out larger and shown shrunk. */
const LEAST_LAYOUT_PX = 8;

interface LayoutInput {
  readonly fontPt: number;
  readonly wrapPt: number;
  readonly padPt: number;
  readonly zoom: number;
  readonly minLayoutPx: number;
}

export interface SurfaceLayout {
  /** How much larger than shown the text is laid out. */
  readonly scale: number;
  readonly fontPx: number;
  readonly wrapPx: number;
  /** As shown. */
  readonly shownWidth: number;
  readonly padPx: number;
}

export function layoutScale({ fontPt, wrapPt, padPt, zoom, minLayoutPx }: LayoutInput): SurfaceLayout {
  const shownZoom = Number.isFinite(zoom) && zoom > 0 ? zoom : 1;
  const least = Number.isFinite(minLayoutPx) && minLayoutPx >= 0 ? minLayoutPx : LEAST_LAYOUT_PX;
  const fontPx = Math.max(0, fontPt) * shownZoom;
  const scale = fontPx > 0 && fontPx < least ? least / fontPx : 1;
  const shownWidth = Math.max(0, wrapPt) * shownZoom;
  return {
    scale,
    fontPx: fontPx * scale,
    wrapPx: shownWidth * scale,
    shownWidth,
    padPx: Math.max(0, padPt) * shownZoom,
  };
}

const PROBE_TEXT = "Mm Mm Mm Mm Mm Mm Mm Mm Mm Mm";
const SMALL_PX = 2;
const LARGE_PX = 40;
const PROBE_TOLERANCE = 0.02;

let leastLayoutPx: number | null = null;

/** 0 in a browser that draws letters of any size. */
export function minLayoutPx(): number {
  leastLayoutPx ??= probeSmallText() ? 0 : LEAST_LAYOUT_PX;
  return leastLayoutPx;
}

function probeSmallText(): boolean {
  if (typeof document === "undefined" || !document.body) return false;
  const line = document.createElement("span");
  line.textContent = PROBE_TEXT;
  line.style.cssText =
    "position:fixed;left:-9999px;top:0;visibility:hidden;white-space:nowrap;font:2px/normal sans-serif;" +
    "text-rendering:geometricPrecision;font-kerning:none";
  document.body.append(line);
  const widthAt = (size: number) => {
    line.style.fontSize = `${size}px`;
    return line.getBoundingClientRect().width;
  };
  const [small, large] = [widthAt(SMALL_PX), widthAt(LARGE_PX)];
  line.remove();
  const expected = (large * SMALL_PX) / LARGE_PX;
  return small > 0 && expected > 0 && Math.abs(small - expected) <= PROBE_TOLERANCE * expected;
}

type Rendering = "geometricPrecision" | "auto";
/** The width of a line; null when it can't be measured. */
export type LineMeasurer = (line: string, font: string, rendering: Rendering) => number | null;

const SAME_WIDTH = 0.05;

/** Whether the browser's usual letters are as wide as those that drawings are painted with. */
export function renderCheck(font: string, text: string, measure: LineMeasurer): boolean {
  const lines = text.split("\n").filter((line) => line !== "");
  return (lines.length > 0 ? lines : ["Mm"]).every((line) => {
    const [exact, usual] = [measure(line, font, "geometricPrecision"), measure(line, font, "auto")];
    return exact !== null && usual !== null && Math.abs(exact - usual) <= SAME_WIDTH;
  });
}

let context: CanvasRenderingContext2D | null = null;

export const measureOnCanvas: LineMeasurer = (line, font, rendering) => {
  context ??= document.createElement("canvas").getContext("2d");
  if (!context) return null;
  context.font = font;
  if ("fontKerning" in context) context.fontKerning = "normal";
  if ("textRendering" in context) context.textRendering = rendering;
  const { width } = context.measureText(line);
  return Number.isFinite(width) ? width : null;
};

/** Where a box keeps its width, words are only broken that are wider than it. */
export function wrapBreakMode(
  { autoSize, font }: Pick<FreeTextMarkup, "autoSize" | "font">,
  text: string,
  wrapWidth: number,
): "normal" | "break-word" {
  if (autoSize !== "none") return "break-word";
  const isTooWide = (word: string, wordFont: FontSpec) => textWidth(word, wordFont) > wrapWidth + 1;
  const words = text.split(/[\s\-\u2010\u2011\u00ad]+/);
  return wrapWidth > 0 && words.some((word) => isTooWide(word, font)) ? "break-word" : "normal";
}
