/** Turned text is changed like level text: its places are turned back first, and what is drawn for it is turned again. */

import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectCorners, rectFromPoints, rectUnionAll } from "@quorvel/core/geometry/rect";
import { formatPdfNumber } from "@quorvel/editing/content/stream/operations/serializeContent";
import type { TextBlock } from "../../editing/text-blocks/textBlock";

/** The block as it is seen by somebody who holds the page so that its text is level. */
export function levelText(block: TextBlock): TextBlock {
  const { angle } = block;
  if (angle === 0) return block;
  const turn = (point: Point) => rotatePoint(point, -degToRad(angle));
  const runs = block.runs.map((run) => {
    const quad = run.quad.map(turn) as unknown as Quad;
    return { ...run, quad, origin: turn(run.origin), bounds: rectFromQuad(quad) };
  });
  return {
    ...block,
    runs,
    bounds: rectUnionAll(runs.map(({ bounds }) => bounds)),
    origin: turn(block.origin),
    angle: 0,
  };
}

/** The box round a part of the page, seen in the same way; with the angle the other way round, back on the page. */
export function levelRect(rect: Rect, angle: number): Rect {
  return angle === 0 ? rect : rectFromPoints(rectCorners(rect).map((corner) => rotatePoint(corner, -degToRad(angle))));
}

/** Content that was made for level text, turned to where the text is. */
export function turnedContent(content: string, angle: number): string {
  if (angle === 0) return content;
  const [cos, sin] = [Math.cos(degToRad(angle)), Math.sin(degToRad(angle))];
  return `q ${[cos, sin, -sin, cos, 0, 0].map(formatPdfNumber).join(" ")} cm\n${content}Q\n`;
}
