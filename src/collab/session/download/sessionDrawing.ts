import { labelRecord } from "@app/adapter/markups/exchange/labelRecord";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readReviewStatus } from "@quorvel/annotations/model/reviewData";
import { readXfdfCommands } from "@quorvel/annotations/xfdf/documents";
import { SharedStacking } from "../../SharedStacking";
import type { SessionMarkup } from "../protocol/sessionRecords";
import { withSessionData } from "../shared-markups/applyRemoteMarkups";
import { isChangeRequest } from "../shared-markups/ChangeRequests";

/** By an attendee's id. */
export type NameOf = (id: string) => string;

/** The markups as records of the drawing, from back to front. What can't be read, or was deleted, is left out. */
export function recordsOf(markups: readonly SessionMarkup[], nameOf: NameOf): readonly Annotation[] {
  const records = markups.flatMap((markup): Annotation[] => {
    const read = markup.deleted || isChangeRequest(markup) ? null : readMarkup(markup);
    if (!read) return [];
    const data = withSessionData(read.data, {}, markup, nameOf);
    return [{ ...read, author: read.author || nameOf(markup.owner), data }];
  });
  return new SharedStacking().inOrder(records);
}

function readMarkup({ id, payload }: SessionMarkup): Annotation | null {
  try {
    const { add, modify } = readXfdfCommands(payload);
    return [...add, ...modify].find((read) => read.id === id && read.type !== "unknown") ?? null;
  } catch (error) {
    console.warn(`The session's markup ${id} could not be read:`, error);
    return null;
  }
}

/** A drawing of the session with its markups in it. Those that the file brought along stay, unless the session has them. */
export async function drawingWithMarkups(
  file: Uint8Array,
  markups: readonly SessionMarkup[],
  records: readonly Annotation[],
): Promise<Uint8Array> {
  const deleted = markups.filter((markup) => markup.deleted).map(({ id }) => id);
  const heldIds = new Set([...deleted, ...records.map(({ id }) => id)]);
  const { pdfWithMarkups } = await import("@quorvel/annotations/pdf/writing/pdfWithMarkups");
  return pdfWithMarkups(file, records, {
    heldIds,
    measure: (markup) => labelRecord(markup, "pdf"),
    status: ({ data }) => readReviewStatus(data[MARKUP_DATA_KEYS.status]),
  });
}
