import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { BLACK, parseHexColour } from "@quorvel/core/geometry/colour";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { isOverText } from "@quorvel/text/page-text/text-selection/hitTesting";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import { RedactTool } from "@quorvel/tools/drawing/placement/redactTool";
import type { ToolText } from "@quorvel/tools/drawing/placement/toolText";
import { pageEditStore } from "../redaction-marks/pageEditStore";

/** Marks text where a press is on text, and areas elsewhere. */
export function makeRedactTool(quadsBetween: ToolText["quadsBetween"]): RedactTool {
  const { text, fontSize, textColour, align, repeat, fill } = pageEditStore.get().overlay;
  const tool = new RedactTool({
    name: "redact",
    text: {
      quadsBetween(page, from, to) {
        const quads = quadsBetween(page, from, to);
        return quads instanceof Promise
          ? quads.then((read) => linesBetween(read, from, to))
          : linesBetween(quads, from, to);
      },
    },
    async textAt(page, point) {
      const pageText = await engineInFront().engineHandles()?.text?.get(page);
      return pageText !== undefined && isOverText(pageText, point);
    },
    overlay: { text, fontSize, textColour: parseHexColour(textColour) ?? BLACK, align, repeat },
  });
  tool.setStyle({ ...defaultDrawStyle("redact"), fillColour: { ...(parseHexColour(fill) ?? BLACK), a: 1 } });
  return tool;
}

/**
 * The lines of text that a drag passes. In a schedule that was written column by column, the text from one cell to the next
 * row runs through all other rows as well, and a redaction can't be undone.
 */
export function linesBetween(quads: readonly Quad[], from: Point, to: Point): Quad[] {
  return quads.filter((quad) => {
    const [start, end] = quad;
    const across = ({ x, y }: Point) => (end.x - start.x) * y - (end.y - start.y) * x;
    const line = quad.map(across);
    const [low, high] = [Math.min(...line), Math.max(...line)];
    const margin = (high - low) / 2; // a press beside the letters means them, too
    const drag = [from, to].map(across);
    return low - margin <= Math.max(...drag) && high + margin >= Math.min(...drag);
  });
}
