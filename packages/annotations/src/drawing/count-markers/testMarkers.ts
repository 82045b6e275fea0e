import type { NoteMarkup } from "../../model/markupRecord";
import { createAnnotation } from "../../model/operations/createAndUpdate";

/** A marker that counts a door on the first page. */
export function doorMarker(fields: Partial<NoteMarkup> = {}): NoteMarkup {
  return createAnnotation("text", {
    page: 0,
    position: { x: 50, y: 50 },
    icon: "Comment",
    open: false,
    state: null,
    stateModel: null,
    count: { group: "Doors" },
    ...fields,
  });
}
