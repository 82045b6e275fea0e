import type { Annotation, MarkupOf, MarkupType } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation, type NewMarkup } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";

/** A markup on the first page, made by "ann". */
export function markupOf<T extends MarkupType>(
  type: T,
  id: string,
  fields: Omit<NewMarkup<T>, "page"> & { readonly page?: number },
): MarkupOf<T> {
  const options = { clock: () => 0, author: "ann" };
  return createAnnotation(type, { page: 0, ...fields, id } as unknown as NewMarkup<T>, options);
}

/** A square of 10 units whose lower left corner stands at (x, y). */
export function squareAt(id: string, x = 0, y = 0, fields: Partial<MarkupOf<"square">> = {}): MarkupOf<"square"> {
  return markupOf("square", id, { box: { x1: x, y1: y, x2: x + 10, y2: y + 10 }, rotation: 0, ...fields });
}

export function countMarker(id: string, fields: Partial<MarkupOf<"text">> = {}): MarkupOf<"text"> {
  const note = { position: { x: 0, y: 0 }, icon: "Check", open: false, state: null, stateModel: null } as const;
  return markupOf("text", id, { ...note, count: { group: "Doors" }, ...fields });
}

/** The store of the user "ann", whose clock stands at 1000. */
export function storeOf(...markups: readonly Annotation[]): AnnotationStore {
  const store = new AnnotationStore({ clock: () => 1000, currentUser: "ann" });
  store.put(markups, { origin: "import" });
  return store;
}
