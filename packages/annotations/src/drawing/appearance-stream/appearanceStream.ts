import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import {
  inflateRect,
  rectCentre,
  rectFromPoints,
  rectHeight,
  rectUnionAll,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { mitreTips } from "../../geometry/paths/mitreTips";
import { pathBounds } from "../../geometry/paths/path";
import type { Annotation } from "../../model/markupRecord";
import type { DrawingItem, ImageItem, PathItem } from "../drawing-lists/drawingList";
import { markupDrawingList } from "../drawing-lists/markupDrawingList";
import type { Appearance, AppearanceFaces } from "./appearance";
import { operator } from "./operators";
import { drawPath } from "./pathItems";
import { StreamResources } from "./resources";
import { drawText } from "./textItems";

export interface AppearanceOptions {
  /** Without it only the standard fonts draw text. */
  readonly fonts?: AppearanceFaces | null;
  /** How the page is shown for which captions are to be readable. */
  readonly pageRotation?: PageRotation;
  /** Points of paper for each unit of the page. */
  readonly userUnit?: number;
}

/** In points of paper, in place of a width of 0, which programs that smooth their lines hardly show, and printers not at all. */
const HAIRLINE = 0.5;
/** Room round the corners of text, for what reaches out of its line. */
const TEXT_MARGIN = 1;

/** What a markup looks like, as the content and the resources of a PDF appearance stream. */
export function appearanceStream(
  markup: Annotation,
  { fonts, pageRotation, userUnit = 1 }: AppearanceOptions = {},
): Appearance {
  const resources = new StreamResources();
  const bounds: Rect[] = [markup.rect];
  const draw = (item: DrawingItem): readonly string[] => {
    switch (item.kind) {
      case "path": {
        const box = markup.type === "line" && pathBounds(item.path);
        if (box) bounds.push(inflateRect(box, (item.stroke?.width ?? 0) / 2));
        const tips = item.stroke?.join === "miter" ? mitreTips(item.path, item.stroke.width) : [];
        if (tips.length > 0) bounds.push(rectFromPoints(tips));
        return drawPath(withPen(item, HAIRLINE / userUnit), resources);
      }
      case "image":
        return drawImage(item, resources);
      case "text": {
        const { operators, corners } = drawText(item, resources, fonts ?? undefined);
        bounds.push(inflateRect(rectFromPoints(corners), TEXT_MARGIN + (item.halo ?? 0)));
        return [...resources.graphicsState(item.opacity, "normal"), ...operators];
      }
    }
  };
  // Other programs keep the icons of notes upright by themselves.
  const viewRotation = markup.type === "text" ? 0 : pageRotation;
  const items = markupDrawingList(markup, { viewRotation, unitsPerPixel: 1 / userUnit });
  const content = items.flatMap((item) => ["q", ...draw(item), "Q"]);
  return { bbox: rectUnionAll(bounds), matrix: IDENTITY_MATRIX, content: content.join("\n"), resources };
}

function withPen(item: PathItem, hairline: number): PathItem {
  return item.stroke && !item.stroke.width ? { ...item, stroke: { ...item.stroke, width: hairline } } : item;
}

/** Puts the unit square, which pictures fill, onto the turned box. */
function drawImage({ box, rotation, image, opacity }: ImageItem, resources: StreamResources): readonly string[] {
  const angle = degToRad(rotation);
  const along: Point = { x: rectWidth(box) * Math.cos(angle), y: rectWidth(box) * Math.sin(angle) };
  const up: Point = { x: -rectHeight(box) * Math.sin(angle), y: rectHeight(box) * Math.cos(angle) };
  const centre = rectCentre(box);
  const corner: Point = { x: centre.x - (along.x + up.x) / 2, y: centre.y - (along.y + up.y) / 2 };
  return [
    ...resources.graphicsState(opacity, "normal"),
    operator("cm", along.x, along.y, up.x, up.y, corner.x, corner.y),
    operator("Do", `/${resources.addImage(image)}`),
  ];
}
