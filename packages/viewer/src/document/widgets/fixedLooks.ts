/*
 * Draws what a page shows of its annotations other than markups and popups, and gives the results
 * as elements with their places on the page. The renderer draws those with an appearance, and
 * fields other than push buttons, in one pass at a shared scale. Borders of other annotations and
 * push buttons without an appearance are made separately afterwards. What comes out as shapes is
 * joined into one element at the end of the list.
 */
import { isMarkupSubtype } from "@quorvel/annotations/pdf/reading/markupSubtypes";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectFromArray, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { widgetRenderScale } from "../../widget-looks/icon-looks/appearanceSlots";
import { shownLayers } from "../pdf-document/shownLayers";
import { drawAnnotations, isHidden } from "./drawAnnotations";
import { isPushButton } from "./pageObjects";
import { pictureOfShapes, svgElement } from "./shapes";
import { undrawnButtons } from "./undrawnButtons";
import type { WidgetDocument } from "./widgetDocument";
import type { PlacedLook } from "./widgetRecords";

/** An annotation's border in the renderer's names. */
interface Border {
  readonly borderColor?: ArrayLike<number> | null;
  readonly borderStyle?: {
    readonly width: number;
    readonly style?: number;
    readonly dashArray?: readonly number[];
    readonly horizontalCornerRadius?: number;
    readonly verticalCornerRadius?: number;
  };
}

const WIDGET = "Widget";
/** Of a page's annotations, each on a canvas of its own. */
const MAX_DRAWN = 2000;
/** Of one border. Finer ones run together, and take long to draw. */
const MAX_DASHES = 10_000;
const NO_BUTTONS = { pictures: [], shapes: [] };
/** Styles of a border. */
const DASHED = 2;
const UNDERLINE = 5;

/** What the file shows of a page's annotations besides markups: fields with what they hold, links, films and such. */
export async function fixedLooks(
  document: WidgetDocument,
  page: number,
  wantedScale: number,
): Promise<readonly PlacedLook[]> {
  const rendererPage = await document.readPage(page);
  if (!rendererPage) return [];
  const { rendererDocument, optionalContentConfig } = document;
  const layers = await shownLayers(document);
  // The renderer's corner array is replaced by a `Rect` here, as the area test and all the steps
  // after it need one. Annotations without an area are dropped.
  const found = (await rendererPage.getAnnotations({ intent: "display" }))
    .filter(
      ({ subtype, annotationFlags, oc }) => !isMarkup(subtype) && !isHidden(annotationFlags) && layers.isVisible(oc),
    )
    .map((annotation) => ({ ...annotation, isPush: isPushButton(annotation), rect: rectFromArray(annotation.rect) }))
    .filter(({ rect }) => rectArea(rect) > 0);
  // Many forms leave it to the viewer to write what their fields hold.
  const drawn = found
    .filter(({ subtype, hasAppearance, isPush }) => hasAppearance || (subtype === WIDGET && !isPush))
    .slice(0, MAX_DRAWN);
  const scale = widgetRenderScale(
    wantedScale,
    drawn.map(({ rect }) => rectArea(rect)),
    [],
  );
  const canvases = await drawAnnotations(
    rendererDocument,
    rendererPage,
    drawn.map(({ id }) => id),
    { scale, optionalContentConfig },
  );
  // The place is the upper left corner, as y grows upwards on the page. An id with several
  // canvases gives no look.
  const looks = drawn.flatMap(({ id, rect }): PlacedLook[] => {
    const canvas = canvases.get(id);
    return canvas && !Array.isArray(canvas) ? [{ id, x: rect.x1, y: rect.y2, element: canvas, scale }] : [];
  });
  // Goes by the canvases and not by `drawn`, so that annotations cut off by `MAX_DRAWN` still get
  // their borders.
  const borders = found
    .filter(({ id, subtype }) => !canvases.has(id) && subtype !== WIDGET)
    .flatMap(({ rect, ...border }) => borderShape(rect, border) ?? []);
  // These are the push buttons that were kept out of the renderer's pass above.
  const blank = found.filter(({ isPush, hasAppearance }) => isPush && !hasAppearance).map(({ id }) => id);
  const buttons = blank.length > 0 ? await undrawnButtons(document, page, new Set(blank), scale) : NO_BUTTONS;
  const shapes = [...borders, ...buttons.shapes];
  looks.push(...buttons.pictures);
  // The shapes have page coordinates in them already, hence the place 0, 0 and the scale 1.
  if (shapes.length > 0) looks.push({ x: 0, y: 0, element: pictureOfShapes(shapes), scale: 1 });
  return looks;
}

function isMarkup(subtype: string): boolean {
  return isMarkupSubtype(subtype) || subtype === "Popup";
}

/** Runs along the rectangle's edges. */
function borderShape(rect: Rect, { borderStyle, borderColor }: Border): SVGElement | null {
  // Written as a negated comparison so that a width of NaN is refused along with 0 and negative
  // ones.
  if (!borderStyle || !(borderStyle.width > 0) || !borderColor) return null;
  const { style, dashArray = [], horizontalCornerRadius = 0, verticalCornerRadius = 0 } = borderStyle;
  const { x1, x2, y1, y2 } = rect;
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  const [rx, ry] = [Math.max(horizontalCornerRadius, 0), Math.max(verticalCornerRadius, 0)];
  // SVG's y grows downwards, so page heights are negated. A rectangle from y1 = 100 to y2 = 120
  // starts at -120 and is 20 high, and its underline runs at -100.
  const shape =
    style === UNDERLINE
      ? svgElement("line", { x1, x2, y1: -y1, y2: -y1 })
      : svgElement("rect", { x: x1, y: -y2, width, height, rx, ry, fill: "none" });
  shape.style.stroke = `rgb(${Array.from(borderColor).join()})`;
  shape.style.strokeWidth = String(borderStyle.width);
  // Counts how often the pattern repeats around the edges: 200 by 100 with the pattern [3] gives
  // 600 / 3 = 200. An empty pattern sums to 0 and gives Infinity, which fails the test below and
  // leaves the line solid.
  const dashes = (2 * (width + height)) / dashArray.reduce((sum, length) => sum + Number(length), 0);
  if (style === DASHED && dashes < MAX_DASHES) shape.style.strokeDasharray = dashArray.join();
  return shape;
}
