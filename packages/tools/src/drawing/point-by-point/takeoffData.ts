import { refreshDerivedLabel } from "@quorvel/annotations/measuring/labels/captions";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations";

/** The markup with these take-off values in its data, and with the label that follows from them. */
export function withTakeoffData(markup: Annotation, values: MarkupData): Annotation {
  const isNew = ([key, value]: [string, unknown]) => JSON.stringify(markup.data[key]) !== JSON.stringify(value);
  const changes = Object.entries(values).some(isNew);
  const marked = changes ? updateAnnotation(markup, { data: { ...markup.data, ...values } }) : markup;
  return refreshDerivedLabel(marked) ?? marked;
}
