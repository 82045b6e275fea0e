import { labelRecord } from "@app/adapter/markups/exchange/labelRecord";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readReviewStatus } from "@quorvel/annotations/model/reviewData";
import { SharedStacking } from "../../SharedStacking";
import { readFileMarkups } from "../client/fileMarkups";
import type { SessionMarkup } from "../protocol/sessionRecords";
import { withSessionData } from "../shared-markups/applyRemoteMarkups";
import { isChangeRequest } from "../shared-markups/ChangeRequests";
import { isInFile, markupIn } from "../shared-markups/inFile";

/** By an attendee's id. */
export type NameOf = (id: string) => string;

/**
 * The markups as records of the drawing, from back to front. What can't be read, or was deleted, is left out. `inFile` are
 * those that `markupsInFile` gives.
 */
export function recordsOf(
  markups: readonly SessionMarkup[],
  nameOf: NameOf,
  inFile: readonly Annotation[] = [],
): readonly Annotation[] {
  const records = markups.flatMap((markup): Annotation[] => {
    const inFileToo = inFile.find(({ id }) => id === markup.id);
    const read = markup.deleted || isChangeRequest(markup) ? null : readMarkup(markup, inFileToo);
    if (!read) return [];
    const data = withSessionData(read.data, {}, markup, nameOf);
    return [{ ...read, author: read.author || nameOf(markup.owner), data }];
  });
  return new SharedStacking().inOrder(records);
}

/** The markups of the drawing's file for which the session only has a text that stands for them. */
export async function markupsInFile(
  file: Uint8Array,
  markups: readonly SessionMarkup[],
): Promise<readonly Annotation[]> {
  const ids = new Set(markups.flatMap((markup) => (isInFile(markup) ? markup.id : [])));
  if (ids.size === 0) return [];
  const read = await readFileMarkups(file).catch((error) => {
    console.warn("The markups of a session's drawing could not be read:", error);
    return [];
  });
  return read.filter(({ id }) => ids.has(id));
}

function readMarkup(markup: SessionMarkup, inFile: Annotation | undefined): Annotation | null {
  try {
    const read = markupIn(markup, inFile);
    return read && read.type !== "unknown" ? read : null;
  } catch (error) {
    console.warn(`The session's markup ${markup.id} could not be read:`, error);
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
    leftOut: true, // what was deleted isn't to be found in a copy either
    measure: (markup) => labelRecord(markup, "pdf"),
    status: ({ data }) => readReviewStatus(data[MARKUP_DATA_KEYS.status]),
  });
}
