import { type PDFRef, textString } from "@quorvel/pdf/library/pdfLibrary";
import { type Annotation, REVIEW_STATUS_NAMES, type ReviewStatus, systemClock } from "../../model/markupRecord";
import { dateValue, type Entries, rectNumbers } from "./writtenEntries";

/** Hidden, printing, and of the same size and direction whatever the view. */
const NOTE_FLAGS = 30;

export function reviewNoteId({ id }: Annotation): string {
  return `${id}-review-state`;
}

/** The note by which PDF tells a markup's review status. */
export function reviewNote(markup: Annotation, ref: PDFRef, status: ReviewStatus): Entries {
  const state = REVIEW_STATUS_NAMES[status];
  const { x1, y1 } = markup.rect;
  return {
    Type: "Annot",
    Subtype: "Text",
    Rect: rectNumbers({ x1, y1, x2: x1, y2: y1 }),
    NM: textString(reviewNoteId(markup)),
    T: textString(markup.author ?? ""),
    Contents: textString(`${state} set`),
    M: dateValue(markup.modifiedAt ?? systemClock()),
    F: NOTE_FLAGS,
    IRT: ref,
    State: textString(state),
    StateModel: textString("Review"),
  };
}
