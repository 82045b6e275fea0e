import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { wholeSeconds } from "@quorvel/annotations/xfdf/elements/dates";
import type { FileToken } from "@quorvel/core/bridge/files";
import {
  documentIdOf,
  draftKey,
  type FileParts,
  fileInKey,
  type KeyedPlace,
  keptFileId,
  keyOfPlace,
  placeInKey,
} from "../drafts/draftKeys";
import { type DraftStorage, draftStorage, type StoredDrafts } from "../drafts/draftStorage";
import { readKeptWork, withoutWords } from "../drafts/draftTexts";
import { openAsNew } from "../drafts/keptFiles";
import { nameForKey, nameInKey } from "../drafts/keyNames";
import { takeDraftKey } from "../drafts/openPages";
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
  /** Of the file; null where the shell doesn't know it. */
  readonly token?: FileToken | null;
  readonly storage?: DraftStorage;
  readonly heldKeys?: () => ReadonlySet<string>;
}

/**
 * Where the drafts of a file are that is being opened: the first place that has some and that no open drawing holds, in
 * any window, or else a new one. To be asked inside the turn that opens it, with the file as it lies on the disk.
 */
export async function draftKeyForOpening(
  name: string,
  file: Uint8Array | FileParts,
  { token = null, storage = draftStorage(), heldKeys = keysOfOpenDrawings }: OpeningOptions = {},
): Promise<string> {
  const start = draftKey(name, file instanceof Uint8Array ? [file] : file);
  const places = await placesOf(start, storage);
  const withDrafts = places.map(({ key }) => key);
  const held = heldKeys();
  const waiting = (await claimable(places, token, storage)).filter((key) => !held.has(key));
  const elsewhere = new Set<string>();
  for (;;) {
    const found = waiting[elsewhere.size];
    const key = found ?? freeKey(start, token, withDrafts, new Set([...held, ...elsewhere]));
    if (await takeDraftKey(key)) {
      if (found) foundKeys.add(key);
      if (waiting.some((other) => elsewhere.has(other))) foundElsewhere.add(key);
      return key;
    }
    elsewhere.add(key); // another window has the same drawing open
  }
}

interface FoundPlace extends KeyedPlace {
  readonly key: string;
}

/**
 * The places whose drafts a file may get: first those that were made on it, then those that tell of no file. What was made on an
 * equal copy comes only where that is no longer where it was, as it may have been moved here: then the person is asked.
 */
async function claimable(
  places: readonly FoundPlace[],
  token: FileToken | null,
  storage: DraftStorage,
): Promise<string[]> {
  const sorted = places.toSorted((a, b) => a.number - b.number);
  const own = sorted.filter((place) => place.token === token);
  const ofNobody = token === null ? [] : sorted.filter((place) => place.token === null);
  const ofOthers = sorted.filter((place) => place.token !== null && place.token !== token);
  // All at once: the drawing isn't shown before, and a share that hangs takes its time for each.
  const areThere = await Promise.all(ofOthers.map((place) => isThere(place.token!)));
  const moved = ofOthers.filter((_, index) => !areThere[index]);
  for (const { key } of moved) doubtDrafts(key);
  const groups = [own, ofNobody, moved].map((group) => group.map(({ key }) => key));
  return (await Promise.all(groups.map((keys) => newestFirst(keys, storage)))).flat();
}

/** What is left over at another place may be saved by now, and would hide the last work. */
async function newestFirst(keys: readonly string[], storage: DraftStorage): Promise<readonly string[]> {
  if (keys.length < 2) return keys;
  const changes = await Promise.all(keys.map((key) => storage.lastChange(key).catch(() => 0)));
  const changedAt = new Map(keys.map((key, index) => [key, changes[index]]));
  return keys.toSorted((a, b) => changedAt.get(b)! - changedAt.get(a)!);
}

async function isThere(token: FileToken): Promise<boolean> {
  return (await globalThis.window?.quorvelDesktop?.hasFile(token)) ?? true;
}

/**
 * Where drafts wait that were made for this drawing before another program changed its file: the shell knows the file by its
 * place, and elsewhere a PDF mostly says which document it is. Null when there are none, or when newer ones were made for the
 * file as it is. Where pages had changed, too, that version opens in a tab of its own.
 */
export async function draftKeyOfFormerVersion(
  name: string,
  file: Uint8Array,
  token: FileToken | null = null,
): Promise<string | null> {
  const id = documentIdOf(file);
  if (id === null && token === null) return null;
  const storage = draftStorage();
  const stored = await storage.keys(`${nameForKey(name)}|`).catch(() => []);
  const held = keysOfOpenDrawings();
  const places = [...stored].flatMap((key) => {
    const place = placeInKey(key, fileInKey(key));
    return place ? [{ key, ...place }] : [];
  });
  const waiting = (await claimable(places, token, storage)).filter((key) => !held.has(key));
  const start = draftKey(name, [file]);
  for (const key of waiting) {
    if (placeInKey(key, start)) return null;
    const { draft } = await storage.read(key).catch(() => ({ draft: null }));
    const isOfPlace = token !== null && placeInKey(key, fileInKey(key))?.token === token;
    const isOfDocument = id !== null && draft?.documentId === id;
    if (!(isOfPlace || isOfDocument) || !(await takeDraftKey(key))) continue;
    const changedPages = draft?.changedPages;
    if (changedPages && changedPages.of !== keptFileId(file) && (await openAsNew(changedPages))) {
      await storage.drop(key);
      continue;
    }
    doubtDrafts(key);
    foundKeys.add(key);
    return key;
  }
  return null;
}

/**
 * The key that drafts of a library file have. Its drawing may have had another name than the file: drafts tell whose they are.
 * Those of its equal copies there are left alone. Whoever wants the drafts of the file's id gets them unasked.
 */
export async function draftKeyForLibraryFile(id: string, name: string, file: Uint8Array): Promise<string> {
  const { own, ofOthers } = await draftKeysOfLibrary(id, file);
  const heldKeys = () => new Set([...keysOfOpenDrawings(), ...ofOthers]);
  const key =
    (await firstFree(await newestFirst(own, draftStorage()))) ??
    (await draftKeyOfFormerVersion(name, file)) ??
    (await draftKeyForOpening(name, file, { heldKeys }));
  if (comeBackUnasked(id, false)) wantDrafts(key);
  return key;
}

/** Where drafts wait for this content that were made for a file of the library: for this one, and for others. */
async function draftKeysOfLibrary(id: string, file: Uint8Array): Promise<Record<"own" | "ofOthers", string[]>> {
  const storage = draftStorage();
  const content = draftKey("", [file]);
  const found = { own: [] as string[], ofOthers: [] as string[] };
  for (const key of await storage.keys("").catch(() => [])) {
    if (!placeInKey(key, nameInKey(key) + content)) continue;
    const { draft } = await storage.read(key).catch(() => ({ draft: null }));
    if (draft?.libraryFile) found[draft.libraryFile === id ? "own" : "ofOthers"].push(key);
  }
  return found;
}

async function firstFree(keys: readonly string[]): Promise<string | null> {
  for (const key of keys) {
    if (keysOfOpenDrawings().has(key) || !(await takeDraftKey(key))) continue;
    foundKeys.add(key);
    return key;
  }
  return null;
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

/**
 * Names a place for the drafts of a file that is about to be written. The returned function has to be called when the
 * place is taken, and not before, so that no other drawing takes it too.
 */
export async function newDraftKey(name: string, file: FileParts, token: FileToken | null): Promise<() => string> {
  const start = draftKey(name, file);
  const withDrafts = (await placesOf(start, draftStorage())).map(({ key }) => key);
  return () => {
    const key = freeKey(start, token, withDrafts, keysOfOpenDrawings());
    void takeDraftKey(key);
    return key;
  };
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
  const former = [...keys].filter((key) => !held.has(key) && placeInKey(key, fileInKey(key))?.token === token);
  for (const key of former) {
    const stored = await storage.read(key);
    const isOver = !stored.draft?.changedPages && hadAllOf(drawing, stored);
    if (isOver && !keysOfOpenDrawings().has(key)) await storage.drop(key);
  }
}

/** Whether each markup of these drafts has been on the drawing, as new as it is there. */
function hadAllOf({ store, heldIds }: Drawing, drafts: StoredDrafts): boolean {
  const kept = [...(readKeptWork(drafts)?.markups.values() ?? [])];
  const changedAt = (markup: Annotation) => wholeSeconds(markup.modifiedAt ?? 0); // files tell no more
  return kept.every((markup) => {
    const present = store.get(markup.id);
    return heldIds.has(markup.id) && (!present || changedAt(present) >= changedAt(markup));
  });
}

/** Storage that can't be read tells of no drafts: then a new place is as good as any. */
async function placesOf(start: string, storage: DraftStorage): Promise<FoundPlace[]> {
  const keys = await storage.keys(start).catch(() => []);
  return [...keys].flatMap((key) => {
    const place = placeInKey(key, start);
    return place ? [{ key, ...place }] : [];
  });
}

function freeKey(
  start: string,
  token: FileToken | null,
  withDrafts: readonly string[],
  held: ReadonlySet<string>,
): string {
  for (let number = 1; ; number++) {
    const key = keyOfPlace(start, { number, token });
    if (!held.has(key) && !withDrafts.includes(key)) return key;
  }
}

function keysOfOpenDrawings(): ReadonlySet<string> {
  const front = frontDrawing();
  const drawings = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);
  return new Set([...drawings, ...(front ? [front] : [])].flatMap(({ drafts }) => drafts.map(({ key }) => key)));
}
