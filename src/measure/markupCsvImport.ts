/*
 * Turns the text of an edited CSV into a plan of patches, custom cell values and new notes,
 * without touching the drawing. `importMarkupCsvById` matches records to markups by Id, lets
 * `changesOf` compare each pair, and merges the results for each markup. Records without a markup
 * go to `readNotes`, which makes notes of those that have a usable page and some text. The
 * finished counters then go through `markupCsvMessage`, which can be called again once it is known
 * how many notes were really made.
 */
import type { ColumnValue, CustomColumn } from "@app/model/custom-columns/columnTypes";
import { plainCellText, unguardCell } from "@quorvel/annotations/measuring/takeoff/csv";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { isFixed } from "../model/markupRow";
import { type Refusal, refuse } from "../model/refusal";
import type { CsvNote } from "../state/engine-access/operations/pagePictures";
import { delimiterOf, parseCsvText } from "./csvText";
import {
  type CsvMarkup,
  cellReader,
  changesOf,
  findByCell,
  type MarkupChanges,
  type MarkupCsvCells,
  type MarkupCsvPatch,
  statusNamed,
} from "./markupCsvCells";

export interface MarkupCsvOptions {
  /** Makes notes of the records whose markup isn't here. */
  readonly addNew: boolean;
  /**
   * Pages count from 1 up to and including this. Left out, there is no upper limit.
   */
  readonly pageCount?: number;
}

export interface MarkupCsvPlan {
  readonly ok: true;
  readonly patches: readonly { readonly id: string; readonly patch: MarkupCsvPatch }[];
  /** Null clears a cell. */
  readonly cells: readonly { readonly id: string; readonly columnId: string; readonly value: ColumnValue | null }[];
  /** Markups with a patch or a cell. */
  readonly changed: number;
  /** Records whose id no markup has. */
  readonly unmatched: number;
  /** Markups that the file would change, but that are locked or another person's. */
  readonly skipped: number;
  /**
   * Includes unknown statuses in unmatched records, even if no notes were asked for.
   */
  readonly badCells: number;
  /** Cells in which somebody typed, but whose markups were given something else since the file was written. */
  readonly newerHere: number;
  /** Markups whose status goes, though the file can't tell whether it is newer: its last column is missing. */
  readonly clearedStatuses: number;
  /** Columns in which somebody typed, and which aren't read back. */
  readonly unread: readonly string[];
  /**
   * Filled whether or not notes were asked for, so a caller can offer them first.
   */
  readonly newRows: readonly CsvNote[];
  /** The new rows if they are asked for. */
  readonly added: readonly CsvNote[];
  /** Unmatched records that can't become notes. */
  readonly newRefused: number;
  readonly message: string;
}

/** Plans what an edited CSV of the markup list changes, and changes nothing itself. */
export function importMarkupCsvById(
  markups: readonly CsvMarkup[],
  csv: string,
  columns: readonly CustomColumn[],
  { addNew, pageCount = Number.POSITIVE_INFINITY }: MarkupCsvOptions,
): MarkupCsvPlan | Refusal {
  const [headings = [], ...records] = parseCsvText(csv);
  // A semicolon as delimiter suggests a locale with decimal commas, so numbers are read
  // differently: `1.234,50` is then 1234.5.
  const cellsOf = cellReader(headings, columns, delimiterOf(csv) === ";");
  if (!cellsOf) {
    return refuse("This CSV has no Id column. Export the markups first, edit that file, and import it back.");
  }
  const markupWithId = findByCell(markups, ({ id }) => id);
  // Keyed by markup, as the sets are, so that several records for one markup count once.
  const changes = new Map<CsvMarkup, MarkupChanges>();
  const skipped = new Set<CsvMarkup>();
  const cleared = new Set<CsvMarkup>();
  const unmatched: MarkupCsvCells[] = [];
  const unread = new Set<string>();
  let badCells = 0;
  let newerHere = 0;
  for (const cells of records.map(cellsOf)) {
    const markup = markupWithId(cells.builtIn("Id") ?? "");
    if (!markup) {
      unmatched.push(cells);
      continue;
    }
    const change = changesOf(markup, cells);
    // Counted before any `continue` below, so that unreadable or outdated cells are told even when
    // the record changes nothing or its markup is locked.
    badCells += change.badCells;
    newerHere += change.newerHere;
    for (const name of change.unread) unread.add(name);
    if (Object.keys(change.patch).length + change.values.size === 0) continue;
    // Comes after the test for an empty change: a locked markup that the file leaves as it is
    // should not be reported as skipped.
    if (isFixed(markup)) {
      skipped.add(markup);
      continue;
    }
    // Without marks there is nothing to compare the status with, so going back to open may undo
    // something newer.
    if (change.patch.status === "open" && cells.marks.size === 0) cleared.add(markup);
    changes.set(markup, withChanges(changes.get(markup), change));
  }
  const notes = readNotes(unmatched, pageCount);
  // Walking the markups, not the map, gives the results in the drawing's order however the file
  // was sorted.
  const changed = markups.flatMap((markup) => {
    const change = changes.get(markup);
    return change ? { id: markup.id, ...change } : [];
  });
  const plan: Omit<MarkupCsvPlan, "message"> = {
    ok: true,
    patches: changed.flatMap(({ id, patch }) => (Object.keys(patch).length > 0 ? { id, patch } : [])),
    cells: changed.flatMap(({ id, values }) => [...values].map(([columnId, value]) => ({ id, columnId, value }))),
    changed: changed.length,
    unmatched: unmatched.length,
    skipped: skipped.size,
    badCells: badCells + notes.badCells,
    newerHere,
    clearedStatuses: cleared.size,
    unread: [...unread],
    newRows: notes.rows,
    added: addNew ? notes.rows : [],
    newRefused: unmatched.length - notes.rows.length,
  };
  return { ...plan, message: markupCsvMessage(plan, addNew) };
}

/** A later record of the same markup holds over an earlier one. */
function withChanges(earlier: MarkupChanges | undefined, later: MarkupChanges): MarkupChanges {
  if (!earlier) return later;
  const { patch, values } = later;
  // Merged field by field: a first record with a new subject and a second with a new comment give
  // both, while two subjects give the second one. The counters taken from `later` don't matter
  // here, as the loop has already added them up.
  return { ...later, patch: { ...earlier.patch, ...patch }, values: new Map([...earlier.values, ...values]) };
}

function readNotes(records: readonly MarkupCsvCells[], pageCount: number): { rows: CsvNote[]; badCells: number } {
  const rows: CsvNote[] = [];
  const takenIds = new Set<string>();
  const slots = new Map<PageNumber, number>();
  let badCells = 0;
  for (const { builtIn } of records) {
    const textOf = (heading: "Id" | "Subject" | "Comment" | "Status") =>
      unguardCell(plainCellText(builtIn(heading) ?? ""));
    const statusName = textOf("Status").trim();
    const status = statusName ? statusNamed(statusName) : "open";
    // An unknown status costs only itself: the row can still become a note, with the status open.
    // This is counted before the row may be refused for its page.
    if (!status) badCells++;
    // A blank or missing page becomes NaN, which fails the integer test below just as 1.5 does.
    const page = Number(builtIn("Page")?.trim() || Number.NaN);
    const id = textOf("Id").trim();
    const subject = textOf("Subject").trim();
    const contents = textOf("Comment");
    if (!Number.isSafeInteger(page) || page < 1 || page > pageCount) continue;
    // The empty id is never put into `takenIds`, so any number of rows without an Id can pass,
    // while a second row with the same Id is refused.
    if ((!subject && !contents.trim()) || takenIds.has(id)) continue;
    if (id) takenIds.add(id);
    // Numbers the accepted notes of each page from 0, so two notes on page 1 get 0 and 1. Refused
    // rows use up no number.
    const slot = slots.get(page) ?? 0;
    slots.set(page, slot + 1);
    // An Id with other characters, or more than 64, becomes null, but it still keeps later rows
    // with the same Id out.
    rows.push({
      id: /^[\w.:-]{1,64}$/.test(id) ? id : null,
      page,
      subject: subject || "Note",
      contents,
      status: status ?? "open",
      slot,
    });
  }
  return { rows, badCells };
}

/** What came of a plan; `addedNotes` is the number of notes that were really made. */
export function markupCsvMessage(
  {
    changed,
    added,
    unmatched,
    skipped,
    badCells,
    newerHere,
    clearedStatuses,
    unread,
    newRefused,
  }: Omit<MarkupCsvPlan, "message">,
  addNew: boolean,
  addedNotes = added.length,
): string {
  const sentences: string[] = [];
  if (changed > 0) sentences.push(`Updated ${counted(changed, "markup", "markups")} from the CSV.`);
  if (addedNotes > 0) {
    // The source is named once, in whichever of the two sentences comes first.
    const source = changed > 0 ? "" : " from the CSV";
    const kind = addedNotes === 1 ? "a sticky note" : "sticky notes";
    sentences.push(`Added ${counted(addedNotes, "markup", "markups")}${source} as ${kind}.`);
  }
  // Must follow both sentences about success and precede the rest, so that "changes nothing" can
  // still be explained by what was refused or left.
  if (sentences.length === 0) sentences.push("The CSV changes nothing.");
  if (addNew && newRefused > 0) {
    const rows = counted(newRefused, "row", "rows");
    sentences.push(`${rows} could not be added (no page in this drawing, or nothing to show).`);
  }
  // The counterpart of the sentence above: `addNew` decides which one is used, so unmatched rows
  // are not told twice.
  if (!addNew && unmatched > 0) {
    sentences.push(`${counted(unmatched, "row had", "rows had")} no markup with that Id here.`);
  }
  if (skipped > 0) {
    const markups = counted(skipped, "markup is", "markups are");
    sentences.push(`${markups} locked or another person's and ${skipped === 1 ? "was" : "were"} left.`);
  }
  if (badCells > 0) {
    const cells = counted(badCells, "cell", "cells");
    sentences.push(`${cells} could not be read and ${badCells === 1 ? "was" : "were"} left.`);
  }
  if (clearedStatuses > 0) {
    const statuses = counted(clearedStatuses, "status was", "statuses were");
    sentences.push(`${statuses} set back to None: undo the import if the drawing's were newer.`);
  }
  if (newerHere > 0) {
    const cells = counted(newerHere, "cell", "cells");
    sentences.push(`${cells} ${newerHere === 1 ? "was" : "were"} left: the drawing has something newer there.`);
  }
  if (unread.length > 0) {
    const names = unread.map((name) => `"${name}"`).join(", ");
    sentences.push(`What was changed under ${names} isn't read back.`);
  }
  return sentences.join(" ");
}

function counted(count: number, one: string, many: string): string {
  return `${count} ${count === 1 ? one : many}`;
}
