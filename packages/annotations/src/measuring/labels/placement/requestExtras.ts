import { addPoints, type Point } from "@quorvel/core/geometry";
import type { Annotation } from "../../../model/markupRecord";
import { labelOffsetOf } from "../../../model/operations";
import { captionAnchoring, isNoOffset, isUsableOffset } from "../captions";
import { isMoved } from "./prepare";
import type { MovedPlace } from "./types";

/** Where a person moved the label of a markup; empty for a label that stands by itself. */
export function labelRequestExtras(markup: Annotation): MovedPlace {
  const at = markup.type === "line" ? captionAnchoring(markup) : null;
  if (at) return { at };
  const offset = markup.type === "line" ? labelOffsetOf(markup) : movedBy(markup);
  if (!offset) return {};
  if (markup.type !== "line") return { offset };
  return { offset, offsetFrom: { kind: "segment", from: markup.start, to: markup.end } };
}

/** A person can take hold of the label itself, or of the caption's handle: both ways add up. */
function movedBy({ data, measure }: Annotation): Point | null {
  const own = labelOffsetOf({ data });
  const byHandle = measure?.captionOffset;
  if (!byHandle || !isUsableOffset(byHandle) || isNoOffset(byHandle)) return own;
  return own ? addPoints(own, byHandle) : byHandle;
}

export function hasLabelOffset(markup: Annotation): boolean {
  return isMoved(labelRequestExtras(markup));
}
