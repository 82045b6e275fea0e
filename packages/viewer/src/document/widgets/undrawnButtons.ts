/*
 * Makes looks for chosen push buttons of a page: a picture where an icon could be drawn, and an
 * SVG box and caption for the others. The page's widgets are read first, and only if a chosen
 * button has an icon are the page's appearances asked for as well. What that gives decides between
 * the two lists, so no button lands in both. Pictures are placed in page coordinates, while shapes
 * have their y negated, since y grows upwards on the page and downwards in SVG.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { readWidgetPage } from "./pageWidgets";
import { svgElement } from "./shapes";
import { widgetAppearances } from "./widgetAppearances";
import type { WidgetDocument } from "./widgetDocument";
import type { AppearancePicture, ButtonFace, PageWidget, PlacedLook } from "./widgetRecords";

/** Without a size of its own, a caption is as large as its button has room for, up to this. */
const MAX_CAPTION = 12;
/**
 * The part of the button's height that a caption takes: a height of 15 gives 9px, and from 20 on
 * MAX_CAPTION holds.
 */
const CAPTION_SHARE = 0.6;
const MAX_BUTTONS = 1000;

/** The looks of push buttons that have no appearance, which the renderer leaves blank: their icons or captions. */
export async function undrawnButtons(
  document: WidgetDocument,
  page: number,
  ids: ReadonlySet<string>,
  scale: number,
): Promise<{ readonly pictures: readonly PlacedLook[]; readonly shapes: readonly SVGElement[] }> {
  const { widgets } = (await readWidgetPage(document, page)) ?? { widgets: [] };
  const buttons = widgets.filter(({ id }) => ids.has(id)).slice(0, MAX_BUTTONS);
  // Asking for appearances draws the whole page's widgets, so it is left out when it could give no
  // icon.
  const hasIcons = buttons.some(({ appearance }) => appearance?.icon);
  const icons = hasIcons ? await widgetAppearances(document, page, scale) : null;
  const pictures = buttons.flatMap(({ id, rect }): PlacedLook[] => {
    const icon = icons?.get(id)?.normal;
    return icon ? [{ x: rect.x1, y: rect.y2, element: copyOf(icon), scale: icon.scale }] : [];
  });
  // Includes buttons whose icon gave no picture, which fall back to their face.
  const plain = buttons.filter(({ id }) => !icons?.get(id)?.normal);
  return {
    pictures,
    shapes: plain.flatMap((button) => (button.buttonFace ? faceShapes(button, button.buttonFace) : [])),
  };
}

/** An element can stand in one place only, and the picture is kept for others who ask for it. */
function copyOf({ canvas, width, height }: AppearancePicture): HTMLCanvasElement {
  const copy = Object.assign(document.createElement("canvas"), { width, height });
  copy.getContext("2d")?.drawImage(canvas, 0, 0);
  return copy;
}

function faceShapes({ rect, fontSize, rotation }: PageWidget, face: ButtonFace): SVGElement[] {
  const { background, border, caption, text } = face;
  const [width, height] = [rectWidth(rect), rectHeight(rect)];
  const shapes: SVGElement[] = [];
  if (background || border) {
    const box = svgElement("rect", { x: rect.x1, y: -rect.y2, width, height });
    box.style.fill = background ?? "none";
    box.style.stroke = border ?? "none";
    shapes.push(box);
  }
  if (caption) shapes.push(captionShape(caption, rect, { fontSize, rotation, colour: text ?? "#000000" }));
  return shapes;
}

function captionShape(
  caption: string,
  rect: Rect,
  { fontSize, rotation, colour }: Pick<PageWidget, "fontSize" | "rotation"> & { readonly colour: string },
): SVGElement {
  const { x, y } = rectCentre(rect);
  // The extent across the line of text: a caption turned by 90 or 270 degrees runs along the
  // button's height, so the width limits its size.
  const height = rotation % 180 === 0 ? rectHeight(rect) : rectWidth(rect);
  // The sign changes because a positive angle turns clockwise in SVG, while the rotation of a PDF
  // widget counts counterclockwise.
  const label = svgElement("text", { x, y: -y, transform: `rotate(${-rotation} ${x} ${-y})` });
  label.textContent = caption;
  label.style.font = `${fontSize ?? Math.min(MAX_CAPTION, CAPTION_SHARE * height)}px Helvetica, Arial, sans-serif`;
  label.style.fill = colour;
  label.style.textAnchor = "middle";
  label.style.dominantBaseline = "central";
  return label;
}
