import { typedIn } from "@app/adapter/markups/exchange/drawingElements";
import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { formHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { KeptCopy } from "@app/state/engine-access/pageActions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { wholeSeconds } from "@quorvel/annotations/xfdf/elements/dates";
import { typedValuesOf } from "@quorvel/forms/fields/typedValues";
import type { FilledField } from "@quorvel/forms/fields/writing/fillFields";
import {
  type DraftKey,
  documentIdOf,
  draftKey,
  type FileParts,
  type KeyedPlace,
  keptFileId,
  keyOfPlace,
  readDraftKey,
} from "../drafts/draftKeys";
import type { DraftRecord } from "../drafts/draftRecords";
import { type DraftStorage, draftStorage, lastChangeIn, type StoredDrafts } from "../drafts/draftStorage";
import { readKeptWork, withoutWords } from "../drafts/draftTexts";
import { draftKeyOfCopy, openAsNew } from "../drafts/keptFiles";
import { nameForKey } from "../drafts/keyNames";
import { letGoOfDraftKey, takeDraftKey } from "../drafts/openPages";
import { pageWay } from "../drafts/pageWays";
import { comeBackUnasked, doubtDrafts, wantDrafts } from "../drafts/wantedDrafts";

/** The places at which drafts were waiting when their drawing was opened. */
const foundKeys = new Set<string>();

/** The places of drawings that another window had open, too, with drafts of its own. */
const foundElsewhere = new Set<string>();

/** Whether another window had unsaved markups on the same file when this drawing was opened. */
export function hasWorkElsewhere({ drafts }: Drawing): boolean {
  return drafts.some(({ key }) => foundElsewhere.has(key));
}

/** Whether drafts may still be laid over it. */
export function hasFoundDrafts({ drafts }: Drawing): boolean {
  return drafts.some(({ key }) => foundKeys.has(key));
}

interface OpeningOptions {
  /** Of the file. */
  readonly home?: KeyedPlace["home"];
  readonly storage?: DraftStorage;
  readonly heldKeys?: () => ReadonlySet<string>;
}

/**
 * Where the drafts of a file are that is being opened: the first place that has some and that no open drawing holds, in
 * any window, or else a new one. To be asked inside the turn that opens it, with the file as it lies on the disk. Whoever
 * wants the drafts of the file's home gets them unasked.
 */
export async function draftKeyForOpening(
  name: string,
  file: Uint8Array | FileParts,
  { home = null, storage = draftStorage(), heldKeys = keysOfOpenDrawings }: OpeningOptions = {},
): Promise<string> {
  const isHeld = file instanceof Uint8Array;
  const start = draftKey(name, isHeld ? [file] : file);
  const opened = { ...readDraftKey(start)!, home };
  const areWanted = home !== null && comeBackUnasked(home, false);
  const waiting = await withoutPagesOfCopies(await claimable(opened, heldKeys(), storage), opened, storage);
  const ofFile = waiting.filter(({ content }) => content === opened.content);
  const newer = ofFile.length > 0 ? waiting.slice(0, waiting.indexOf(ofFile[0])) : waiting;
  const former = isHeld ? await takeFormerVersion(newer, home, file, storage) : null;
  const found = former ?? (await takeFirst(ofFile));
  const key = found?.key ?? (await takeNewKey(start, home, storage, heldKeys));
  if (found && areWanted && found.home === home) wantDrafts(key);
  if (!former && ofFile.length > 0 && found !== ofFile[0]) foundElsewhere.add(key);
  return key;
}

/** Where drafts wait. */
interface FoundPlace extends DraftKey {
  readonly key: string;
  readonly draft: DraftRecord | null;
  /** The number of the last change that is kept there. */
  readonly lastChange: number;
}

async function placeAt(key: string, told: DraftKey, storage: DraftStorage): Promise<FoundPlace> {
  const stored = await storage.read(key).catch(() => ({ draft: null, journal: [] }));
  const { draft } = stored;
  // A drawing may have come into the library since its drafts got their place.
  return { ...told, key, home: draft?.libraryFile ?? told.home, draft, lastChange: lastChangeIn(stored) };
}

/**
 * The places whose drafts a file may get, without those `held` by open drawings: first those that were made on it, then those
 * that don't tell on which. What was made on an equal copy comes only where that is no longer where it was, as it may have been
 * moved or renamed: then the person is asked. The last work is first: what is left over elsewhere may be saved by now.
 */
async function claimable(
  { name, content, home }: DraftKey,
  held: ReadonlySet<string>,
  storage: DraftStorage,
): Promise<readonly FoundPlace[]> {
  const keys = [...(await storage.keys("").catch(() => []))]; // of storage that can't be read a new place is as good as any
  const reading = keys.flatMap((key) => {
    const told = held.has(key) ? null : readDraftKey(key);
    return told && (told.name === name || told.content === content) ? placeAt(key, told, storage) : [];
  });
  const found = (await Promise.all(reading))
    .filter((place) => place.name === name || place.home)
    .sort((a, b) => b.lastChange - a.lastChange || a.number - b.number);
  const own = found.filter((place) => place.home === home);
  const ofNobody = home === null ? [] : found.filter((place) => place.home === null);
  const ofOthers = found.filter((place) => place.home !== null && place.home !== home);
  const copies = ofOthers.length > 0 ? await (await storage.durable).listFiles().catch(() => []) : [];
  const withCopy = new Set(copies.map(({ id }) => draftKeyOfCopy(id)));
  // All at once: the drawing isn't shown before, and a share that hangs takes its time for each.
  const areThere = await Promise.all(ofOthers.map((place) => withCopy.has(place.key) || isAtHome(place)));
  const moved = ofOthers.filter((_, index) => !areThere[index]);
  for (const { key } of moved) doubtDrafts(key);
  return [...own, ...ofNobody, ...moved];
}

/**
 * Nobody can tell whether a file is the one that was moved, or only equal to it. Pages that were changed on that one open in a tab
 * of their own; where they can't, they wait until it is back.
 */
async function withoutPagesOfCopies(
  places: readonly FoundPlace[],
  { content, home }: DraftKey,
  storage: DraftStorage,
): Promise<readonly FoundPlace[]> {
  const isOfCopy = (place: FoundPlace) =>
    place.content === content && home !== null && place.home !== null && place.home !== home;
  const left: FoundPlace[] = [];
  for (const place of places) {
    const changedPages = place.draft?.changedPages;
    if (!changedPages || !isOfCopy(place)) left.push(place);
    else if (await takeDraftKey(place.key)) {
      if (await openAsNew(changedPages)) await storage.drop(place.key);
      letGoOfDraftKey(place.key);
    }
  }
  return left;
}

/** Whether the drawing that drafts were made on can still be opened there, and get them then. */
async function isAtHome({ home }: FoundPlace): Promise<boolean> {
  if (!home) return false;
  const desktop = globalThis.window?.quorvelDesktop;
  if (await desktop?.hasFile(home)) return true;
  return (await libraryHooks.hasFile?.(home)) ?? !desktop; // nobody can tell before the library is open
}

/** False when another window has the same drawing open. */
async function takeFound(key: string): Promise<boolean> {
  const isTaken = await takeDraftKey(key);
  if (isTaken) foundKeys.add(key);
  return isTaken;
}

async function takeFirst(places: readonly FoundPlace[]): Promise<FoundPlace | null> {
  for (const place of places) if (await takeFound(place.key)) return place;
  return null;
}

/**
 * Drafts that were made for this drawing before another program changed its file: its home tells that it is the same, and a PDF
 * mostly says which document it is. Where pages had changed, too, that version opens in a tab of its own.
 */
async function takeFormerVersion(
  places: readonly FoundPlace[],
  home: KeyedPlace["home"],
  file: Uint8Array,
  storage: DraftStorage,
): Promise<FoundPlace | null> {
  const id = documentIdOf(file);
  for (const place of places) {
    const { key, draft } = place;
    const isOfDocument = id !== null && draft?.documentId === id;
    if (!(home && place.home === home) && !isOfDocument) continue;
    if (!(await takeFound(key))) continue;
    const changedPages = draft?.changedPages;
    if (changedPages && changedPages.of !== keptFileId(file) && (await openAsNew(changedPages))) {
      await storage.drop(key);
      continue;
    }
    doubtDrafts(key);
    return place;
  }
  return null;
}

/**
 * The key of the drafts that lie over a kept copy: they come back unasked. Copies of earlier days don't tell where theirs are.
 * Where another window has the drawing, this one gets a place of its own.
 */
export async function draftKeyForCopy({ id, libraryFile }: KeptCopy, name: string, file: Uint8Array): Promise<string> {
  const key = draftKeyOfCopy(id);
  if (key === null) {
    const found = await draftKeyForOpening(name, [file], { home: libraryFile ?? null });
    wantDrafts(found);
    return found;
  }
  if (!keysOfOpenDrawings().has(key) && (await takeFound(key))) {
    wantDrafts(key);
    return key;
  }
  const own = await newDraftKey(name, [file], readDraftKey(key)?.home ?? null);
  foundElsewhere.add(own);
  return own;
}

/**
 * A redaction is in no file before the next save. Until then its marks stay in the drafts, without the words that they
 * were made for: whoever opens the file again finds the old content, and has to see that it isn't redacted.
 */
export function keepRedactionMarks(drawing: Drawing, marks: readonly Annotation[], ids: ReadonlySet<string>): void {
  const file = drawing.disk && keptFileId(drawing.disk.bytes);
  for (const place of drawing.drafts) {
    const way = pageWay(drawing.pageIds, place.pageIds);
    const placed = marks.flatMap((mark) => {
      const page = way(mark.page);
      return page < 0 ? [] : [{ ...withoutWords(mark), page }];
    });
    const { redacted } = place;
    place.redacted = {
      marks: [...(redacted?.marks ?? []), ...placed],
      ids: new Set([...(redacted?.ids ?? []), ...ids]),
      file: redacted?.file ?? file,
    };
  }
}

/** Takes a place for the drafts of a file that is about to be written. */
export function newDraftKey(name: string, file: FileParts, home: KeyedPlace["home"]): Promise<string> {
  return takeNewKey(draftKey(name, file), home, draftStorage());
}

/**
 * A save has written this drawing's file. What a crash has left for former versions of that file would bring back what is gone
 * by now. Changed pages stay: they open as a drawing of their own. So does work that never came back, and drafts at `waiting`,
 * which the person was asked about.
 */
export async function dropFormerDrafts(drawing: Drawing, waiting: DraftPlace | null): Promise<void> {
  const { name, token } = drawing;
  if (token === null) return;
  const storage = draftStorage();
  const keys = await storage.keys(`${nameForKey(name)}|`);
  const held = new Set([...keysOfOpenDrawings(), waiting?.key]); // reading what was drawn during the save would take long
  const former = [...keys].filter((key) => !held.has(key) && readDraftKey(key)?.home === token);
  for (const key of former) {
    const stored = await storage.read(key);
    const isOver = !stored.draft?.changedPages && hadAllOf(drawing, stored);
    if (isOver && !keysOfOpenDrawings().has(key)) await storage.drop(key);
  }
}

/**
 * Whether each markup of these drafts has been on the drawing, as new as it is there, and its form was filled in wherever they
 * fill it in.
 */
function hadAllOf(drawing: Drawing, drafts: StoredDrafts): boolean {
  const { store, heldIds, forms } = drawing;
  const work = readKeptWork(drafts);
  const changedAt = (markup: Annotation) => wholeSeconds(markup.modifiedAt ?? 0); // files tell no more
  const hadMarkup = (markup: Annotation) => {
    const present = store.get(markup.id);
    return heldIds.has(markup.id) && (!present || changedAt(present) >= changedAt(markup));
  };
  const hadAnswer = ([name, { value }]: [string, FilledField]) =>
    typedValuesOf(forms).has(name) || formHooks.isInFile?.(drawing, name, value);
  return (
    [...(work?.markups.values() ?? [])].every(hadMarkup) && [...typedIn(work?.whole?.beside ?? [])].every(hadAnswer)
  );
}

/** What tells an open drawing from equal ones: a save leaves it where it is at home. */
export function homeOfDrawing(drawing: Drawing): string {
  const [place] = drawing.drafts;
  return drawing.token ?? libraryHooks.fileOf?.(drawing) ?? (place && readDraftKey(place.key)?.home) ?? "";
}

/** A place for drafts of the file that `start` names: one that has none, and that no drawing holds in any window. */
async function takeNewKey(
  start: string,
  home: KeyedPlace["home"],
  storage: DraftStorage,
  heldKeys = keysOfOpenDrawings,
): Promise<string> {
  const withDrafts = await storage.keys(start).catch(() => new Set()); // else a new place is as good as any
  for (let number = 1; ; number++) {
    const key = keyOfPlace(start, { number, home });
    if (!withDrafts.has(key) && !heldKeys().has(key) && (await takeDraftKey(key))) return key;
  }
}

function keysOfOpenDrawings(): ReadonlySet<string> {
  const front = frontDrawing();
  const drawings = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);
  return new Set([...drawings, ...(front ? [front] : [])].flatMap(({ drafts }) => drafts.map(({ key }) => key)));
}
