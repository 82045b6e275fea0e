import type { Annotation } from "../../../model/markupRecord";
import { labelOffsetOf } from "../../../model/operations";
import { captionAnchoring } from "../captions";
import { isMoved } from "./prepare";
import type { MovedPlace } from "./types";

/** Where a person moved the label of a markup; empty for a label that stands by itself. */
export function labelRequestExtras(markup: Annotation): MovedPlace {
  const at = markup.type === "line" ? captionAnchoring(markup) : null;
  if (at) return { at };
  const offset = labelOffsetOf(markup);
  if (!offset) return {};
  if (markup.type !== "line") return { offset };
  return { offset, offsetFrom: { kind: "segment", from: markup.start, to: markup.end } };
}

export function hasLabelOffset(markup: Annotation): boolean {
  return isMoved(labelRequestExtras(markup));
}
