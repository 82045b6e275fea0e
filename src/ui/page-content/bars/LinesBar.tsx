/*
 * Shows the commands for the drawn lines chosen on a page: deleting them, and recolouring when a
 * single line is chosen. ContentBar draws the frame and handles Escape, while the rule made by
 * useClearPlace tells it where to stand. That rule searches with the boxes of the chosen lines and
 * the others, then remembers the result as an offset from the chosen area.
 */
import { chosenLinesClientBoxes } from "@app/commands/content/contentCommands";
import { pathListPartial } from "@app/commands/content/contentHandle";
import {
  chosenLines,
  clearChoice,
  deleteChosenLines,
  recolourChosenLines,
} from "@app/commands/content/edit-commands/chosenObjects";
import type { ChosenPaths } from "@app/commands/content/redaction-marks/pageEditStore";
import { placeNearAnchor } from "@app/ui/panels/findingPopover";
import { ColourInput } from "@app/ui/panels/style/form/ColourInput";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { BLACK, parseHexColour } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectUnionAll, rectWidth } from "@quorvel/core/geometry/rect";
import { useMemo, useRef } from "react";
import { ContentBar } from "./ContentBar";
import type { BarRule } from "./useBarPlace";

const PARTIAL_HELP = "Reading this page stopped early, so some lines may be missing from the list.";

/** What can be done with the chosen lines, where it covers neither them nor others. */
export function LinesBar(chosen: ChosenPaths) {
  const { page, object } = chosen;
  const lines = chosenLines(chosen);
  const area = useMemo(() => rectUnionAll(chosenLines(chosen).map(({ bounds }) => bounds)), [chosen]);
  const rule = useClearPlace(chosen);
  const isSingle = lines.length === 1;
  // Takes the part to paint first and returns the handler for its colour input. A text that does
  // not parse as a colour paints black.
  const recolour = (which: "fill" | "stroke") => (colour: string) =>
    void recolourChosenLines(parseHexColour(colour) ?? BLACK, which);
  return (
    <ContentBar
      label={isSingle ? "Drawn line" : "Drawn lines"}
      page={page}
      area={area}
      rule={rule}
      onEscape={clearChoice}
    >
      {!isSingle && (
        <span className="quiet" role="status">
          {lines.length} lines
        </span>
      )}
      {pathListPartial(page) && (
        <span className="quiet" role="status" title={PARTIAL_HELP}>
          {isSingle ? "" : "· "}List is partial
        </span>
      )}
      {isSingle && !object.clips && object.stroked && (
        <ColourInput label="Line colour" value="#000000" onPick={recolour("stroke")} />
      )}
      {isSingle && !object.clips && object.filled && (
        <ColourInput label="Fill colour" value="#000000" onPick={recolour("fill")} />
      )}
      <BarButton icon="trash" label="Delete" shortcut="Del" onClick={() => void deleteChosenLines()} />
    </ContentBar>
  );
}

/** A page may have very many lines: the place is looked for once for each size of the sheet, and then moves along. */
function useClearPlace(chosen: ChosenPaths): BarRule {
  // Holds an offset from the target's corner, not a position. With the target at (100, 200) and
  // the bar found at (100, 160), `by` is (0, -40); when the target scrolls to (100, 90), the bar
  // goes to (100, 50) without a new search.
  const found = useRef<{ readonly key: string; readonly by: Point } | null>(null);
  return (target, bar, room) => {
    // Only rounded sizes are in the key. Scrolling changes none of them, but zooming changes the
    // size of the target and so starts a new search.
    const key = [rectWidth(target), rectHeight(target), bar.width, room.width, room.height].map(Math.round).join(" ");
    if (found.current?.key !== key) {
      const { sel, others } = chosenLinesClientBoxes(chosen.page, chosenLines(chosen));
      // The boxes are those of the window.
      const [dx, dy] = sel ? [sel.x1 - target.x1, sel.y1 - target.y1] : [0, 0];
      // dx and dy lead from the layer to the window: with sel.x1 at 340 and target.x1 at 100, dx
      // is 240, so a room 800 wide spans 240 to 1040. The room is 8 pixels shorter at the top and
      // at the bottom.
      const bounds = { x1: dx, y1: dy + 8, x2: dx + room.width, y2: dy + room.height - 8 };
      const { left, top } = placeNearAnchor(sel ?? target, { w: bar.width, h: bar.height }, others, bounds);
      // Taking dx and dy off again brings the place back into the layer before the offset is
      // stored.
      found.current = { key, by: { x: left - dx - target.x1, y: top - dy - target.y1 } };
    }
    const { by } = found.current;
    return { x: target.x1 + by.x, y: target.y1 + by.y };
  };
}
