import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { documentIdOf, draftKey, type FileParts, keptFileId } from "../drafts/draftKeys";
import { type DraftStorage, draftStorage } from "../drafts/draftStorage";
import { withoutWords } from "../drafts/draftTexts";
import { openAsNew } from "../drafts/keptFiles";
import { nameForKey, nameInKey } from "../drafts/keyNames";
import { takeDraftKey } from "../drafts/openPages";
import { pageWay } from "../drafts/pageWays";
import { comeBackUnasked, doubtDrafts, wantDrafts } from "../drafts/wantedDrafts";

/** The places at which drafts were waiting when their drawing was opened. */
const foundKeys = new Set<string>();

/** Whether drafts may still be laid over it. */
export function hasFoundDrafts({ drafts }: Drawing): boolean {
  return drafts.some(({ key }) => foundKeys.has(key));
}

/**
 * Where the drafts of a file are that is being opened: the first place that has some and that no open drawing holds, in
 * any window, or else a new one. To be asked inside the turn that opens it, with the file as it lies on the disk.
 */
export async function draftKeyForOpening(
  name: string,
  file: Uint8Array | FileParts,
  storage: DraftStorage = draftStorage(),
  heldKeys: () => ReadonlySet<string> = keysOfOpenDrawings,
): Promise<string> {
  const start = draftKey(name, file instanceof Uint8Array ? [file] : file);
  const withDrafts = await keysOf(start, storage);
  const held = heldKeys();
  const waiting = withDrafts.filter((key) => !held.has(key)).sort((a, b) => numberIn(a, start) - numberIn(b, start));
  const elsewhere = new Set<string>();
  for (;;) {
    const found = waiting[elsewhere.size];
    const key = found ?? freeKey(start, withDrafts, new Set([...held, ...elsewhere]));
    if (await takeDraftKey(key)) {
      if (found) foundKeys.add(key);
      return key;
    }
    elsewhere.add(key); // another window has the same drawing open
  }
}

/**
 * Where drafts wait that were made for this drawing before another program changed its file. Null when there are none, or
 * when some were made for the file as it is. Where pages had changed, too, that version opens in a tab of its own.
 */
export async function draftKeyOfFormerVersion(name: string, file: Uint8Array): Promise<string | null> {
  const id = documentIdOf(file);
  if (!id) return null;
  const storage = draftStorage();
  const stored = await storage.keys(`${nameForKey(name)}|`).catch(() => []);
  const held = keysOfOpenDrawings();
  const waiting = [...stored].filter((key) => !held.has(key));
  const start = draftKey(name, [file]);
  if (waiting.some((key) => !Number.isNaN(numberIn(key, start)))) return null;
  for (const key of waiting) {
    const { draft } = await storage.read(key).catch(() => ({ draft: null }));
    if (draft?.documentId !== id || !(await takeDraftKey(key))) continue;
    const { changedPages } = draft;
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
 * The same for a file of the library. Its drawing may have had another name than the file: drafts tell whose they are.
 * Those of its equal copies there are left alone. Whoever wants the drafts of the file's id gets them unasked.
 */
export async function draftKeyForLibraryFile(id: string, name: string, file: Uint8Array): Promise<string> {
  const { own, ofOthers } = await draftKeysOfLibrary(id, file);
  const heldKeys = () => new Set([...keysOfOpenDrawings(), ...ofOthers]);
  const key =
    (await firstFree(own)) ??
    (await draftKeyOfFormerVersion(name, file)) ??
    (await draftKeyForOpening(name, file, draftStorage(), heldKeys));
  if (comeBackUnasked(id, false)) wantDrafts(key);
  return key;
}

/** Where drafts wait for this content that were made for a file of the library: for this one, and for others. */
async function draftKeysOfLibrary(id: string, file: Uint8Array): Promise<Record<"own" | "ofOthers", string[]>> {
  const storage = draftStorage();
  const content = draftKey("", [file]);
  const found = { own: [] as string[], ofOthers: [] as string[] };
  for (const key of await storage.keys("").catch(() => [])) {
    if (Number.isNaN(numberIn(key, nameInKey(key) + content))) continue;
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
export async function newDraftKey(name: string, file: FileParts): Promise<() => string> {
  const start = draftKey(name, file);
  const withDrafts = await keysOf(start, draftStorage());
  return () => {
    const key = freeKey(start, withDrafts, keysOfOpenDrawings());
    void takeDraftKey(key);
    return key;
  };
}

/** Equal copies of one file have a number behind their key, from 2 on. */
function numberIn(key: string, start: string): number {
  return key === start ? 1 : Number(/^-(\d+)$/.exec(key.slice(start.length))?.[1] ?? Number.NaN);
}

/** Storage that can't be read tells of no drafts: then a new place is as good as any. */
async function keysOf(start: string, storage: DraftStorage): Promise<string[]> {
  const keys = await storage.keys(start).catch(() => []);
  return [...keys].filter((key) => !Number.isNaN(numberIn(key, start)));
}

function freeKey(start: string, withDrafts: readonly string[], held: ReadonlySet<string>): string {
  for (let number = 1; ; number++) {
    const key = number === 1 ? start : `${start}-${number}`;
    if (!held.has(key) && !withDrafts.includes(key)) return key;
  }
}

function keysOfOpenDrawings(): ReadonlySet<string> {
  const front = frontDrawing();
  const drawings = viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);
  return new Set([...drawings, ...(front ? [front] : [])].flatMap(({ drafts }) => drafts.map(({ key }) => key)));
}
