import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { hasDerivedLabel } from "@quorvel/annotations/model/quantities/derivedLabel";
import type { Adapter } from "../engine/adapter";

export function isLabelled(markup: Annotation): boolean {
  return markup.measure !== null || hasDerivedLabel(markup);
}

/** The markup with its label as it has to be by now; the same one when it was right, and when it can't be measured. */
export function relabelled(adapter: Adapter, markup: Annotation, before?: Annotation | null): Annotation {
  if (!isLabelled(markup)) return markup;
  try {
    return adapter.relabel(markup, before) ?? markup;
  } catch (error) {
    console.warn("A measurement keeps the label that it had:", error);
    return markup;
  }
}
