import { addPoints, ORIGIN } from "@quorvel/core/geometry/point";
import { captionAnchoring, isNoOffset, isUsableOffset } from "../../../drawing/captions/captionAnchoring";
import type { Annotation } from "../../../model/markupRecord";
import { labelOffsetOf } from "../../../model/operations/takeoff";
import type { MovedPlace } from "./labelRequest";
import { isMoved } from "./prepare";

/** Where a person moved the label of a markup; empty for a label that stands by itself. */
export function labelRequestExtras(markup: Annotation): MovedPlace {
  const offset = labelOffsetOf(markup);
  if (markup.type === "line") {
    const at = captionAnchoring(markup);
    if (at) return { at };
    return offset ? { offset, offsetFrom: { kind: "segment", from: markup.start, to: markup.end } } : {};
  }
  // A person can take hold of the label itself, or of the caption's handle: both ways add up.
  const byHandle = markup.measure?.captionOffset;
  if (byHandle && isUsableOffset(byHandle) && !isNoOffset(byHandle)) {
    return { offset: addPoints(offset ?? ORIGIN, byHandle) };
  }
  return offset ? { offset } : {};
}

export function hasLabelOffset(markup: Annotation): boolean {
  return isMoved(labelRequestExtras(markup));
}
