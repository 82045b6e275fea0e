import { type PDFRef, textString } from "@quorvel/pdf/library/pdfLibrary";
import { type Annotation, REVIEW_STATUS_NAMES, systemClock } from "../../model/markupRecord";
import type { ReviewDecision } from "../../model/reviewData";
import { dateValue, type Entries, rectNumbers } from "../writtenEntries";

/** Printing, and of the same size and direction whatever the view. */
const NOTE_FLAGS = 28;
const HIDDEN = 2;

export function reviewNoteId({ id }: Pick<Annotation, "id">): string {
  return `${id}-review-state`;
}

/**
 * The note by which PDF tells what somebody decided about a markup. Nobody is to see it: it is hidden, or has an empty `look`
 * where nothing may be.
 */
export function reviewNote(
  id: string,
  { rect: { x1, y1 } }: Annotation,
  ref: PDFRef,
  { status, author, date }: ReviewDecision,
  look: PDFRef | null,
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
    F: look ? NOTE_FLAGS : NOTE_FLAGS | HIDDEN,
    AP: look ? { N: look } : undefined,
    IRT: ref,
    State: textString(state),
    StateModel: textString("Review"),
  };
}
