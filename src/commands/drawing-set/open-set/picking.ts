/*
 * Turns files that the person picks into the open set, and applies changes to that set. A new set
 * goes through startSet, which asks before an edited one gives way; the other changes read the set
 * from the store and hand a changed copy to showDrawingSet. The entries of the set and its members
 * are two lists that belong together by index, so whatever adds, drops or moves an entry has to do
 * the same to the members in the same call.
 */
import { countPdfPages } from "@app/model/drawing-set/set-file/countPdfPages";
import {
  addFilesToSet,
  type CountedFile,
  matchSetEntries,
  moveSetEntry,
  newSetFromFiles,
  type ReorderedSet,
  removeSetEntry,
} from "@app/model/drawing-set/set-file/setEditing";
import type { SetFile, SetPage } from "@app/model/drawing-set/set-file/setFile";
import { parseSetFile } from "@app/model/drawing-set/set-file/setFileFormat";
import { SET_FILE_EXTENSION, SET_FILE_MAX_BYTES, SET_MAX_ENTRIES } from "@app/model/drawing-set/set-file/setFileLimits";
import { setSheetInfo } from "@app/model/drawing-set/set-file/sheetEditing";
import { hasPdfName, isPdfFile } from "@app/model/pdfFiles";
import { showToast } from "@app/state/app-store/toasts";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { showLeftPanel } from "@app/state/sidePanels";
import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { pickFiles } from "../pickFiles";
import {
  closeDrawingSet,
  drawingSetState,
  mayLeaveSet,
  noteSetEdited,
  noteSetKept,
  SetMember,
  showDrawingSet,
} from "./openSet";
import { findBesideSet } from "./setDrawings";
import { goToSetPage } from "./visiting";

/** The part of a drawing in which its pages are looked for when its page tree can't be read. */
const COUNTED_BYTES = 8 * 1024 * 1024;

const PDFS = "application/pdf,.pdf";
const SET_FILES = `${SET_FILE_EXTENSION},application/json,${PDFS}`;

/** Lets the person pick drawings that make a set. */
export function openAsSet(): void {
  pick(PDFS, "Opening the set", startSetFromFiles);
}

/** Lets the person pick a set file and the drawings that it names. */
export function openSetFilePicker(): void {
  pick(SET_FILES, "Opening the set", async (files) => {
    // The extension counts in upper or lower case. If several set files are picked, the first is
    // opened and the others are passed on among the drawings.
    const setFile = files.find(({ name }) => name.toLowerCase().endsWith(SET_FILE_EXTENSION));
    if (setFile) {
      const drawings = files.filter((file) => file !== setFile);
      await openSetFileWithDrawings(setFile, drawings);
    } else showToast("Pick the set file (.qpset) together with its drawings.", "error");
  });
}

export function pickFilesToAdd(): void {
  pick(PDFS, "Adding to the set", addFilesToOpenSet);
}

export function pickMissingSetFiles(): void {
  // The async wrapper turns an error thrown while attaching into a rejected promise, which is what
  // pick reports.
  pick(PDFS, "Finding the files", async (files) => attachMissingSetFiles(files));
}

function pick(accept: string, label: string, use: (files: readonly File[]) => Promise<void>): void {
  pickFiles({ accept, multiple: true }, (files) => {
    use(files).catch((error) => reportEngineFailure(label, error));
  });
}

/** Opens these drawings as a new set, in place of the one that is open. */
export async function startSetFromFiles(files: readonly File[], name = "Set"): Promise<void> {
  const drawings = files.filter(isPdfFile).slice(0, SET_MAX_ENTRIES);
  if (drawings.length === 0) {
    showToast("Pick one or more PDF drawings for the set.", "error");
    return;
  }
  // Counts what the filter dropped and what the limit cut off together: 5 files with 2 that aren't
  // PDFs tell of 2.
  tellOfLeftOut(files.length - drawings.length);
  const set = newSetFromFiles(name, await withPageCounts(drawings));
  await startSet(
    set,
    drawings.map((file) => new SetMember(file)),
  );
}

/** One after the other: together they may be more than fits in memory. */
async function withPageCounts(files: readonly File[]): Promise<CountedFile[]> {
  const counted: CountedFile[] = [];
  for (const file of files) counted.push({ name: file.name, size: file.size, pages: await pageCountOf(file) });
  return counted;
}

/** Those of a damaged or protected file are guessed: they are known once it is open. */
async function pageCountOf(file: File): Promise<number> {
  // The page tree is asked first, through ranged reads. If there is no reader or no count, only
  // the first 8 MB are searched, and a search that finds 0 pages counts as 1, so that the drawing
  // still gets a sheet.
  const reader = await RangedPdfReader.open(blobByteReader(file));
  const count = await reader?.pageCount().catch(() => null);
  return count ?? (countPdfPages(new Uint8Array(await file.slice(0, COUNTED_BYTES).arrayBuffer())) || 1);
}

function tellOfLeftOut(count: number): void {
  if (count > 0) showToast(`${count} of the files were left out of the set.`, "error");
}

async function startSet(set: SetFile, members: readonly SetMember[]): Promise<boolean> {
  if (!(await mayLeaveSet())) return false;
  // Must come after the question was answered: the note belongs to the old set, and would
  // otherwise mark the new one as edited.
  noteSetKept();
  showDrawingSet(set, members);
  showLeftPanel("thumbnails");
  // Sheets whose file is missing are passed over; when all are missing, the set is shown without
  // going to a sheet.
  const first = drawingSetState().rows.find(({ missing }) => !missing);
  if (first) goToSetPage(first.setPage);
  return true;
}

/** Drawings that weren't picked are looked for around the set file, where the desktop's shell can do that. */
export async function openSetFileWithDrawings(setFile: File, drawings: readonly File[]): Promise<void> {
  // The size is checked before the text is read, so a huge file is never loaded.
  const read =
    setFile.size > SET_FILE_MAX_BYTES
      ? { ok: false as const, reason: "This set file is too large (over 512 KB)." }
      : parseSetFile(await setFile.text());
  if (!read.ok) {
    showToast(read.reason, "error");
    return;
  }
  const { set } = read;
  const desktop = window.quorvelDesktop;
  const picked = matchSetEntries(set, drawings);
  const beside = desktop ? await findBesideSet(desktop, setFile, set, picked) : [];
  // An entry without a picked file has a negative index, and drawings[-1] is undefined, so the
  // choice falls to the file found beside the set file, then to null. With picked [1, -1], entry 0
  // takes the second drawing and entry 1 takes beside[1].
  const members = set.entries.map((_, index) => new SetMember(drawings[picked[index]!] ?? beside[index] ?? null));
  if (await startSet(set, members)) tellOfMissing(members);
}

function tellOfMissing(members: readonly SetMember[]): void {
  const missing = members.filter(({ file }) => !file).length;
  if (missing > 0) {
    showToast(`${missing} of the set's files were not picked. They show greyed in the sheet list.`, "error");
  }
}

export async function addFilesToOpenSet(files: readonly File[]): Promise<void> {
  const pdfs = files.filter(({ name }) => hasPdfName(name)).slice(0, SET_MAX_ENTRIES);
  const counted = await withPageCounts(pdfs);
  // Read only after the pages are counted, which takes time: the files join the set as it stands
  // now, and changes made meanwhile are kept.
  const { set: before, members } = drawingSetState();
  if (!before) return;
  const { set, added } = addFilesToSet(before, counted);
  // Relies on the accepted files being the first ones: if 3 of 5 are added, the first three become
  // members, in step with the new entries.
  showDrawingSet(set, [...members, ...pdfs.slice(0, added).map((file) => new SetMember(file))]);
  if (added === 0) showToast("A set holds PDFs only, up to 200 files.", "error");
  else tellOfLeftOut(files.length - added);
}

export function attachMissingSetFiles(files: readonly File[]): void {
  const { set, members } = drawingSetState();
  if (!set) return;
  const isMissing = (_: unknown, index: number) => !members[index]!.file;
  // Matches are numbered among the missing entries, not through the whole set. If entries 1 and 4
  // lack a file, matches[0] is for entry 1 and matches[1] for entry 4. The members are filtered
  // before the loop fills in any file, so both lists count alike.
  const matches = matchSetEntries({ ...set, entries: set.entries.filter(isMissing) }, files);
  for (const [index, member] of members.filter(isMissing).entries()) member.file = files[matches[index]!] ?? null;
  showDrawingSet(set);
  tellOfMissing(members);
}

/** Keeps what the person typed for a sheet. A name that was left as it stood may only be that of the drawing. */
export function editSheetInfo(
  { entry, page, ...before }: SetPage,
  { number, name }: { readonly number: string; readonly name: string },
): void {
  const { set } = drawingSetState();
  if (!set) return;
  showDrawingSet(setSheetInfo(set, entry, page, { number, name: name === before.name ? undefined : name }));
  noteSetEdited();
}

export function moveSetFile(entry: number, step: -1 | 1): void {
  reorder((set) => moveSetEntry(set, entry, entry + step));
}

/** A set without drawings is closed. */
export function removeSetFile(entry: number): void {
  const { set } = drawingSetState();
  if (set && set.entries.length > 1) reorder((before) => removeSetEntry(before, entry));
  else closeDrawingSet();
}

function reorder(change: (set: SetFile) => ReorderedSet): void {
  const { set: before, members } = drawingSetState();
  if (!before) return;
  const { set, order } = change(before);
  // Each place in order holds the old index of the entry that now stands there: [0, 2] means that
  // entry 1 was removed. The same member records move along, so their tabs and markups stay with
  // them.
  showDrawingSet(
    set,
    order.map((index) => members[index]!),
  );
  noteSetEdited();
}
