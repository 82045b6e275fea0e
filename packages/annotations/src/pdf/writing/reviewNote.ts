import { type PDFRef, textString } from "@quorvel/pdf/library/pdfLibrary";
import { type Annotation, REVIEW_STATUS_NAMES, systemClock } from "../../model/markupRecord";
import type { ReviewDecision } from "../../model/reviewData";
import { dateValue, type Entries, rectNumbers } from "../writtenEntries";

/** Hidden, printing, and of the same size and direction whatever the view. */
const NOTE_FLAGS = 30;

export function reviewNoteId({ id }: Pick<Annotation, "id">): string {
  return `${id}-review-state`;
}

/** The note by which PDF tells what somebody decided about a markup. */
export function reviewNote(
  id: string,
  { rect: { x1, y1 } }: Annotation,
  ref: PDFRef,
  { status, author, date }: ReviewDecision,
): Entries {
  const state = REVIEW_STATUS_NAMES[status];
  return {
    Type: "Annot",
    Subtype: "Text",
    Rect: rectNumbers({ x1, y1, x2: x1, y2: y1 }),
    NM: textString(id),
    T: textString(author),
    Contents: textString(`${state} set`),
    M: dateValue(date ?? systemClock()),
    F: NOTE_FLAGS,
    IRT: ref,
    State: textString(state),
    StateModel: textString("Review"),
  };
}
