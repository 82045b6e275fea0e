/*
 * Turns an edit of one path into replacements for operations, keyed by their places. The
 * operations themselves stay untouched, so places remain valid while several edits gather in the
 * same map. Moves and colours are wrapped in a saved state; deletions take out only what draws.
 */
import type { Colour } from "@quorvel/core/geometry/geometry";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import type { ContentOp } from "../../stream/operations/contentOp";
import { type ContentLayer, itemAt, refuseStale } from "../page-objects/pageState";
import { type ObjectEdit, pageChange, pageMove, RESTORE, type Replacements, SAVE } from "./objectEdit";

const BUILDING: ReadonlySet<string> = new Set("m l c v y h re".split(" "));
/** What some programs write in the middle of a path. It holds for what follows as well. */
const STATE: ReadonlySet<string> = new Set("w J j M d ri i gs cm g rg k cs sc scn G RG K CS SC SCN".split(" "));

/** Notes what takes the place of a path, which is named by the operation that paints it. */
export function editPath({ ops, items }: ContentLayer, index: number, edit: ObjectEdit, edits: Replacements): void {
  const path = itemAt(items, "path", index);
  if (!path || path.paint === "n") refuseStale(`path p${index}`);
  if (edit.kind === "delete") {
    if (path.clip) {
      // `n` ends the path without paint but still applies the clip, on which later content may
      // depend.
      edits.set(index, [{ op: "n", args: [] }]);
      return;
    }
    // State set between the building operations stays, since later content may rely on it.
    for (let at = path.start; at < index; at++) if (BUILDING.has(ops[at].op)) edits.set(at, []);
    edits.set(index, []);
    return;
  }
  if (path.clip) throw new Error("a drawn path that also clips can only be deleted (its clip stays)");
  const change =
    edit.kind === "move"
      ? [pageMove(path.ctm, edit.by)]
      : edit.kind === "change"
        ? [pageChange(path.ctm, edit.change)]
        : colourOps(edit.stroke, edit.fill);
  // The `Q` after the path also undoes state set inside it, so that is repeated behind: `1 1 m 3 w
  // 2 2 l S` ends in `S Q 3 w`.
  const lasting = ops.slice(path.start, index).filter(({ op }) => STATE.has(op));
  edits.set(path.start, [SAVE, ...change, ops[path.start]]);
  edits.set(index, [ops[index], RESTORE, ...lasting]);
}

function colourOps(stroke: Colour | undefined, fill: Colour | undefined): ContentOp[] {
  return [...(stroke ? [colourOperation("RG", stroke)] : []), ...(fill ? [colourOperation("rg", fill)] : [])];
}

export function colourOperation(op: "rg" | "RG", { r, g, b }: Colour): ContentOp {
  // Channels run from 0 to 255, so 128 becomes 0.502; alpha is left out.
  return { op, args: [r, g, b].map((channel) => roundTo(clamp(channel / 255, 0, 1), 4)) };
}
