import { refreshDerivedLabel } from "@quorvel/annotations/drawing/captions/labelText";
import { type Annotation, isShownMarkup, type MarkupData } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { type TakeoffKind, takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { canEditMarkup } from "../../selection/markupSelection";

/** The markup with these take-off values in its data, and with the label that follows from them. */
export function withTakeoffData(markup: Annotation, values: MarkupData): Annotation {
  const isNew = ([key, value]: [string, unknown]) => JSON.stringify(markup.data[key]) !== JSON.stringify(value);
  const changes = Object.entries(values).some(isNew);
  const marked = changes ? updateAnnotation(markup, { data: { ...markup.data, ...values } }) : markup;
  return refreshDerivedLabel(marked) ?? marked;
}

/** The page's measured markups of these kinds that the user sees and may change, from the bottom up. */
export function takeoffMarkupsOn(store: AnnotationStore, page: number, ...kinds: readonly TakeoffKind[]): Annotation[] {
  return shownTakeoff(store, page, kinds).filter((markup) => canEditMarkup(markup, store.rights));
}

/** Those that the user sees but may not change, as they are locked or somebody else's. */
export function fixedTakeoffOn(store: AnnotationStore, page: number, ...kinds: readonly TakeoffKind[]): Annotation[] {
  return shownTakeoff(store, page, kinds).filter((markup) => !canEditMarkup(markup, store.rights));
}

function shownTakeoff(store: AnnotationStore, page: number, kinds: readonly TakeoffKind[]): Annotation[] {
  const isOfKind = (markup: Annotation) => kinds.some((kind) => kind === takeoffKindOf(markup));
  return store.onPage(page).filter((markup) => isOfKind(markup) && isShownMarkup(markup));
}
