import { browserStorage } from "@app/model/keptSetting";
import type { CopyGuard } from "@app/state/drawing/drawing";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { pageActions } from "@app/state/engine-access/pageActions";
import { askForPassword, needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";
import { keptFileId } from "./draftKeys";
import type { ChangedPages, DurableStore, KeptFileMeta } from "./draftRecords";
import { draftStorage } from "./draftStorage";
import { localDraftKeys, readLocalDraft } from "./localDrafts";
import { openPages } from "./openPages";

/**
 * How the ids of those copies begin that `PageKeeper` makes. The copy of a new drawing stands by itself; any other is of use
 * only with the drafts that tell of it.
 */
export const PAGES_COPY = "pages ";

const MIB = 1024 * 1024;
/** Drawings of this size are read from the disk part by part, and never copied. */
const READ_BY_PARTS_FROM = 128 * MIB;

export type NotKeptReason = "lazy" | "too-big" | "full" | "unavailable" | "replaced";

export type KeepingResult = { readonly dropped: readonly string[] } & (
  | { readonly kept: true }
  | { readonly kept: false; readonly reason: NotKeptReason }
);

export interface KeepCopyOptions {
  readonly maxBytes?: number;
  readonly maxFiles?: number;
  readonly estimate?: StorageEstimate | null;
  readonly libraryFile?: string | null | undefined;
}

/** Keeps a copy of a drawing, in the place of the oldest ones if need be. `dropped` are the ids of those. */
export async function keepDrawingCopy(
  store: DurableStore,
  id: string,
  name: string,
  bytes: Uint8Array,
  { maxBytes = 150 * MIB, maxFiles = 3, estimate, libraryFile }: KeepCopyOptions = {},
): Promise<KeepingResult> {
  const dropped: string[] = [];
  const refuse = (reason: NotKeptReason): KeepingResult => ({ kept: false, reason, dropped });
  if (bytes.length >= READ_BY_PARTS_FROM) return refuse("lazy");
  if (bytes.length > maxBytes) return refuse("too-big");
  const meta: KeptFileMeta = { id, name, size: bytes.length, at: Date.now(), ...(libraryFile && { libraryFile }) };
  try {
    const free = estimate?.quota === undefined ? Number.POSITIVE_INFINITY : estimate.quota - (estimate.usage ?? 0);
    const stored = await copiesIn(store);
    // Its id names its content, too. On a full disk there would be no room to write it again.
    const isThere = stored.some((other) => other.id === id && other.libraryFile === meta.libraryFile);
    if (isThere) return { kept: true, dropped };
    const others = stored.filter((other) => other.id !== id).sort((a, b) => a.at - b.at);
    const tooMany = Math.max(0, others.length + 1 - maxFiles);
    const leaving = others.splice(0, tooMany + (bytes.length > free / 2 ? 1 : 0));
    // Nothing is deleted for a copy that doesn't fit even then.
    if (bytes.length > free + bytesOf(leaving)) return refuse("full");
    const drop = async (copies: readonly KeptFileMeta[]) => {
      for (const other of copies) {
        await store.deleteFile(other.id);
        dropped.push(other.id);
      }
    };
    if (await isPut(store, meta, bytes)) {
      await drop(leaving);
      return { kept: true, dropped };
    }
    // A browser that told of enough room has less: only what the oldest ones take up themselves is sure to be free then.
    const left = bytes.length > free ? free : 0;
    const oldest = others.slice(0, 1);
    if (bytes.length > left + bytesOf([...leaving, ...oldest])) return refuse("full");
    for (const copies of [leaving, oldest]) {
      await drop(copies);
      if (await isPut(store, meta, bytes)) return { kept: true, dropped };
    }
    return refuse("full");
  } catch {
    return refuse("unavailable");
  }
}

function bytesOf(copies: readonly KeptFileMeta[]): number {
  return copies.reduce((sum, { size }) => sum + size, 0);
}

function isPut(store: DurableStore, meta: KeptFileMeta, bytes: Uint8Array): Promise<boolean> {
  return store.putFile(meta, bytes).then(
    () => true,
    () => false,
  );
}

export function keepNoteText(reason: NotKeptReason): string {
  const cause: Record<NotKeptReason, string> = {
    "too-big": "This drawing is too big to keep in the browser, so",
    lazy: "This is a large file read from your disk, so it is not copied:",
    full: "This browser has no room to keep the drawing, so",
    unavailable: "This browser cannot keep the drawing, so",
    replaced: "Other drawings took its place in this browser, so",
  };
  return `${cause[reason]} pick the same file again to get your markups back.`;
}

/** Names the copy that is kept of a file for the drafts at this key: equal drawings have one each. */
export function copyIdFor(bytes: Uint8Array, draftKey: string): string {
  return `${keptFileId(bytes)} ${draftKey}`;
}

/** Where the drafts are that lie over a copy. Null for one of earlier days: equal drawings shared it. */
export function draftKeyOfCopy(id: string): string | null {
  if (id.startsWith(PAGES_COPY)) return id;
  const space = id.indexOf(" ");
  return space < 0 ? null : id.slice(space + 1);
}

/**
 * Keeps a copy of the file that the drafts at this key lie over, and gives its id, or else why there is none. `dropped` are the
 * ids of those that made room for it.
 */
export async function keepCopyOf(
  name: string,
  bytes: Uint8Array,
  draftKey: string,
  libraryFile?: string | null,
): Promise<({ id: string } | { note: string }) & { dropped: readonly string[] }> {
  const manager = globalThis.navigator?.storage;
  const estimate = await manager?.estimate?.().catch(() => null);
  await manager?.persist?.().catch(() => false); // a browser that refuses keeps it all the same, as long as it has room
  await afterPaint(); // the first change of a drawing asks for it
  const id = copyIdFor(bytes, draftKey);
  const copy = await keepDrawingCopy(await draftStorage().durable, id, name, bytes, { estimate, libraryFile });
  const { dropped } = copy;
  return copy.kept ? { id, dropped } : { note: keepNoteText(copy.reason), dropped };
}

/**
 * Drawings that can be opened from their copies, the newest first; none when the browser's storage fails. A new drawing is
 * not among them while the window is open that has it.
 */
export async function listKeptFiles(): Promise<readonly KeptFileMeta[]> {
  const durable = await draftStorage().durable;
  const files = await durable.listFiles().catch(() => []);
  const pages = await openPages();
  const isThere = (file: KeptFileMeta) => (file.isNew ? !(file.writer && pages?.has(file.writer)) : !isOfPages(file));
  return files.filter(isThere).toSorted((a, b) => b.at - a.at);
}

/** A copy lies there for a moment before its drafts tell of it. Where nobody knows whose it is, that may be another window's. */
const LEFT_AFTER_MS = 24 * 60 * 60 * 1000;

/** Deletes copies of changed pages that no draft tells of, as when the application ended while they were written. */
export async function dropLeftCopies(): Promise<void> {
  const durable = await draftStorage().durable;
  const copies = async () => (await durable.listFiles()).filter((file) => isOfPages(file) && !file.isNew);
  if ((await copies()).length === 0) return;
  const told = new Set<string | undefined>();
  for (const key of await durable.keysWithDrafts("")) told.add((await durable.getDraft(key))?.changedPages?.file);
  // Looked at in this order: meanwhile a copy may become a drawing of its own, and other pages may open and write some.
  const untold = (await copies()).filter(({ id }) => !told.has(id));
  const pages = await openPages();
  const isLeft = ({ at, writer }: KeptFileMeta) =>
    pages && writer ? !pages.has(writer) : at < Date.now() - LEFT_AFTER_MS;
  for (const { id } of untold.filter(isLeft)) {
    await durable.deleteFile(id);
    await draftStorage().drop(id);
  }
}

async function copiesIn(store: DurableStore): Promise<readonly KeptFileMeta[]> {
  return (await store.listFiles()).filter((file) => !isOfPages(file));
}

function isOfPages({ id }: KeptFileMeta): boolean {
  return id.startsWith(PAGES_COPY);
}

/** Fails when the copy is gone. */
export async function openKeptFile(id: string): Promise<void> {
  const file = await (await draftStorage().durable).getFile(id);
  if (!file) throw new Error("The kept drawing is no longer in this browser.");
  const { name, isNew, guardedBy, libraryFile } = file.meta;
  // A copy that opens by itself would be saved beside the library's file.
  if (libraryFile && (await libraryHooks.openFile?.(libraryFile, name))) return;
  if (isNew) {
    const { bytes, guard } = guardedBy ? await unlockedCopy(file.bytes, guardedBy) : { bytes: file.bytes, guard: null };
    await pageActions().openBytes(bytes, name, { newCopy: { id, guard } });
    return;
  }
  const drawing = await pageActions().openBytes(file.bytes, name, { keptCopy: file.meta });
  if (drawing && libraryFile) void libraryHooks.standInFor?.(drawing, libraryFile);
}

/**
 * Opens a copy of changed pages as a drawing of its own, once whatever opens now is there. False when it can't stand alone.
 */
export async function openAsNew({ file: id, behind }: ChangedPages): Promise<boolean> {
  const durable = await draftStorage().durable;
  const copy = behind === undefined ? await durable.getFile(id).catch(() => null) : null;
  if (!copy) return false;
  await durable.putFile({ ...copy.meta, isNew: true }, copy.bytes);
  openKeptFile(id).catch((error) => reportEngineFailure("Opening the drawing", error));
  return true;
}

/** Asks for the password of the file whose pages the copy holds. The copy stays when the person doesn't tell it. */
async function unlockedCopy(copy: Uint8Array, name: string): Promise<{ bytes: Uint8Array; guard: CopyGuard }> {
  let opened = decryptWithPassword(copy);
  for (let incorrect = false; opened.status === "password"; incorrect = true) {
    const password = await askForPassword(name, incorrect);
    if (password === null) throw new Error(needsPasswordText);
    opened = decryptWithPassword(copy, password);
  }
  if (opened.status !== "unlocked") throw new Error("The kept drawing could not be unlocked.");
  return { bytes: opened.bytes, guard: { name, lock: opened.lock } };
}

/** Deletes the copy with all drafts that came with it. What can't be deleted is only left over. */
export async function forgetKeptFile(id: string): Promise<void> {
  const storage = draftStorage();
  const durable = await storage.durable;
  const local = browserStorage();
  await durable.deleteFile(id).catch(() => {});
  const own = draftKeyOfCopy(id);
  const stored = await durable.keysWithDrafts("").catch(() => []);
  for (const key of new Set([...stored, ...localDraftKeys(local)])) {
    const draft = readLocalDraft(local, key) ?? (await durable.getDraft(key).catch(() => null));
    if (key !== own && draft?.file !== id) continue;
    if (draft?.changedPages) await durable.deleteFile(draft.changedPages.file).catch(() => {});
    await storage.drop(key).catch(() => {});
  }
}
