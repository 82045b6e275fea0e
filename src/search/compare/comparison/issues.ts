import { matchSheets } from "@app/model/sheets/sheetMatching";
import type { SheetPair } from "@app/model/sheets/sheetPairs";
import type { Drawing } from "@app/state/drawing/drawing";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { parsePdfDate } from "../report/parsePdfDate";
import { type ComparedSide, frontSide, openSide } from "./comparedSide";
import { readSheetFacts, type SheetFacts } from "./sheetFacts";

/** One issue of a drawing, as far as it matters for choosing what is compared with what. */
export interface Issue {
  readonly name: string;
  /** When it was last changed, in milliseconds; null when the file doesn't tell. */
  readonly date: number | null;
  readonly pageCount: number;
  /** Null when there are too many sheets to be looked at. */
  readonly sheets: readonly SheetFacts[] | null;
}

export interface ChosenIssue {
  readonly content: Uint8Array | BlobLike;
  /** The open drawing that the content is of; null for a file from the disk. */
  readonly drawing: Drawing | null;
  readonly chosen: Issue;
  /** The drawing in front. */
  readonly open: Issue;
  /** The content is the file of the drawing in front, without what was done to that since. */
  readonly isOlder?: boolean;
}

/** Reads what both drawings call their sheets. Null when that was given up, or failed, which is shown. */
export async function readIssues(
  content: Uint8Array | BlobLike,
  name: string,
  onProgress: (done: number, total: number) => void,
  signal: AbortSignal,
  drawing: Drawing | null = null,
): Promise<ChosenIssue | null> {
  let other: ComparedSide | null = null;
  try {
    const front = frontSide();
    if (!front) return null;
    other = await openSide(content, name, signal);
    const total = front.backend.pageCount + other.backend.pageCount;
    const open = await readIssue(front, (done) => onProgress(done, total), signal);
    const chosen = await readIssue(other, (done) => onProgress(open.pageCount + done, total), signal);
    return { content, drawing, chosen, open };
  } catch (error) {
    if (!signal.aborted) reportEngineFailure(`Reading ${name}`, error);
    return null;
  } finally {
    other?.close();
  }
}

async function readIssue(side: ComparedSide, onProgress: (done: number) => void, signal: AbortSignal): Promise<Issue> {
  const { backend, name } = side;
  const { info } = await backend.rendererDocument.getMetadata();
  const dates = [info.ModDate, info.CreationDate].map((date) => (typeof date === "string" ? parsePdfDate(date) : null));
  const sheets = await readSheetFacts(side, onProgress, signal);
  return { name, date: dates.find((date) => date !== null) ?? null, pageCount: backend.pageCount, sheets };
}

/** The drawing in front is the revision, unless the other one is newer. */
export function isChosenNewer({ chosen, open }: ChosenIssue): boolean {
  return chosen.date !== null && open.date !== null && chosen.date > open.date;
}

/** Without that, nobody can tell what was added from what was removed. */
export function isOrderKnown({ chosen, open, isOlder = false }: ChosenIssue): boolean {
  return isOlder || (chosen.date !== null && open.date !== null && chosen.date !== open.date);
}

/** Null when nothing is known of the sheets: then they are compared page by page. */
export function pairSheets(old: Issue, revised: Issue): readonly SheetPair[] | null {
  return old.sheets && revised.sheets && matchSheets(old.sheets, revised.sheets);
}
