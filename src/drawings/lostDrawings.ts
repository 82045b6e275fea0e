import { countText, namesText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast, showToastAfterwards } from "@app/state/app-store/toasts";
import { askInDialog } from "@app/state/dialogQuestion";
import { onDrawingChange } from "@app/state/drawing/changes";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { KeptFileMeta } from "./drafts/draftRecords";
import { draftStorage } from "./drafts/draftStorage";
import { draftKeyOfCopy, listKeptFiles, openKeptFile } from "./drafts/keptFiles";
import { nameForKey } from "./drafts/keyNames";
import { hasEnded, thisPage } from "./drafts/openPages";
import { wantDrafts } from "./drafts/wantedDrafts";
import { type LostDrawing, lostDrawings, notePage, noteUnsaved } from "./lostNames";
import { openPdfDialog } from "./opening/openFiles";
import { isInSession, keeperOf, onOnlyHere } from "./save-state/draftKeeper";
import { onSaved } from "./save-state/runSave";
import { tabsInstalled } from "./tabs/drawingTabs";

/**
 * Opens the drawings again that the page before this one left unsaved in this window, after a crash or when it was loaded
 * anew. Their drafts come back with them. For pages in a browser: the desktop shell opens its own files again.
 * `openFromLibrary` opens a file of the library, and tells whether it could: only there is what was saved before.
 */
export async function bringBackLostDrawings(
  openFromLibrary: (id: string, name: string) => Promise<boolean>,
): Promise<void> {
  await tabsInstalled;
  const pageBefore = notePage((await thisPage()) ?? "");
  let lost = lostDrawings();
  // A duplicated tab has the other's storage, too. The drawings and their drafts are still the other's.
  if (lost.length > 0 && pageBefore && !(await hasEnded(pageBefore))) {
    const open = lost.filter(({ isAwaited }) => !isAwaited).map(({ name }) => name);
    if (open.length > 0) showToast(`Still open in another tab, with unsaved markups: ${namesText(open)}.`);
    lost = [];
  }
  let areBack = false;
  /** Those that only the person can open again. They stay noted until then, so that the next page asks for them, too. */
  let awaited = lost.filter(({ isAwaited }) => isAwaited);
  /** Another drawing may take its place before its drafts are laid over it. */
  const isWaiting = ({ name, drawing }: DrawingTab) =>
    areBack && lost.some((one) => one.name === name) && drawing.ownMarkups === "unread";
  const note = () => {
    const { tabs, active } = viewerStore.get().tabs;
    awaited = awaited.filter(({ name }) => !tabs.some((tab) => tab.name === name));
    // A live session gives its markups back, also those that wait to go there.
    const unsaved = tabs.filter((tab) => (tab.dirty && !isInSession(tab.drawing)) || isWaiting(tab));
    // What is opened last is in front.
    const inOrder = [...unsaved.filter(({ id }) => id !== active), ...unsaved.filter(({ id }) => id === active)];
    noteUnsaved([...awaited, ...inOrder.map(lostDrawingOf)]);
  };
  note(); // a drawing that ends the page is opened once, and not again and again
  viewerStore.subscribe(note);
  onSaved(note); // its drafts lie elsewhere then
  onOnlyHere(note);
  onDrawingChange(note); // its live session may have ended
  if (lost.length === 0) return;
  const kept = new Set(await listKeptFiles());
  const missing = new Set<string>();
  for (const one of lost) {
    const { name, libraryFile } = one;
    if (libraryFile !== undefined && (await openFromLibrary(libraryFile, name))) continue;
    const copies = copiesOf(one, [...kept], lost);
    for (const copy of copies) kept.delete(copy);
    await openAll(copies);
    if (copies.length === 0) missing.add(name);
  }
  areBack = true;
  await rememberAccounts(lost);
  const withDrafts = await draftedAmong([...missing]);
  awaited = lost.filter(({ name }) => withDrafts.includes(name)).map((one) => ({ ...one, isAwaited: true }));
  note();
  const without = [...missing].filter((name) => !withDrafts.includes(name));
  if (without.length > 0) showToast(lostForGood(without), "error");
  const incomplete = lost.filter(({ name, isIncomplete }) => isIncomplete && !without.includes(name));
  if (incomplete.length > 0) tellIncomplete(incomplete.map(({ name }) => name));
  if (awaited.length > 0) void askForFiles(awaited);
}

/** Its own copy; without one those of its name that no other drawing is known to have. */
function copiesOf(
  { name, draftKey, libraryFile }: LostDrawing,
  kept: readonly KeptFileMeta[],
  lost: readonly LostDrawing[],
): readonly KeptFileMeta[] {
  const keyOf = ({ id }: KeptFileMeta) => draftKeyOfCopy(id) ?? undefined;
  const own = kept.filter((file) => draftKey !== undefined && keyOf(file) === draftKey);
  if (own.length > 0) return own;
  const known = new Set(lost.flatMap((one) => one.draftKey ?? []));
  const isFree = (file: KeptFileMeta) =>
    !known.has(keyOf(file) ?? "") && [undefined, libraryFile].includes(file.libraryFile);
  return kept.filter((file) => file.name === name && isFree(file));
}

/** Else people would save to this browser what the account is waiting for. */
async function rememberAccounts(lost: readonly LostDrawing[]): Promise<void> {
  if (!lost.some(({ account }) => account)) return;
  await libraryHooks.coming;
  for (const { name, draftKey, account } of lost) {
    const isIt = ({ drawing }: DrawingTab) => !draftKey || drawing.drafts.some(({ key }) => key === draftKey);
    const tabs = viewerStore.get().tabs.tabs.filter((tab) => tab.name === name && isIt(tab));
    // Of two with one name the other may be saved elsewhere.
    if (account && tabs.length === 1) libraryHooks.cameFrom?.(tabs[0]!.drawing, account);
  }
}

/** A browser may have thrown all of them away, as it does when the disk has become full. */
async function draftedAmong(names: readonly string[]): Promise<readonly string[]> {
  const keysOf = (name: string) => draftStorage().keys(`${nameForKey(name)}|`);
  // What can't be read now may be there.
  const areGone = await Promise.all(
    names.map((name) =>
      keysOf(name)
        .then(({ size }) => size === 0)
        .catch(() => false),
    ),
  );
  return names.filter((_, index) => !areGone[index]);
}

function lostForGood(names: readonly string[]): string {
  const theirs = names.length === 1 ? "its" : "their";
  return `This browser has lost ${namesText(names)} and ${theirs} unsaved markups. Downloaded markups can be loaded from the File menu.`;
}

/** After the message that markups are back. */
function tellIncomplete(names: readonly string[]): void {
  const tell = () => {
    if (appStore.get().areMarkupsAwaited) return;
    stop();
    showToastAfterwards(
      `This browser could not keep your last changes to ${namesText(names)}: look what is missing.`,
      "error",
    );
  };
  const stop = appStore.subscribe(tell);
  tell();
}

/** A passing message would be gone with the next one, which tells of the markups that are back. */
async function askForFiles(lost: readonly LostDrawing[]): Promise<void> {
  const names = lost.map(({ name }) => name);
  const files = names.length === 1 ? "file" : "files";
  const isWanted = await askInDialog({
    title: `Pick ${countText(names.length, "drawing")} again?`,
    text: `This browser could not open ${namesText(names)} again. Pick the same ${files} to get your markups back.`,
    action: `Pick ${files}`,
  });
  if (!isWanted) return;
  for (const { draftKey } of lost) if (draftKey) wantDrafts(draftKey);
  openPdfDialog();
}

function lostDrawingOf({ name, drawing }: DrawingTab): LostDrawing {
  const libraryFile = libraryHooks.fileOf?.(drawing);
  const account = libraryHooks.accountOf?.(drawing);
  const draftKey = drawing.drafts[0]?.key;
  return {
    ...{ name, ...(draftKey && { draftKey }), ...(libraryFile && { libraryFile }), ...(account && { account }) },
    ...(keeperOf(drawing).isOnlyHere && { isIncomplete: true }),
  };
}

/** For the desktop: opens drawings again that were made here and never saved. Only a crash leaves any. */
export async function bringBackNewDrawings(): Promise<void> {
  const newestFirst = (await listKeptFiles()).filter(({ isNew }) => isNew);
  await openAll(newestFirst.toReversed()); // the one that was changed last comes to the front
}

async function openAll(kept: readonly KeptFileMeta[]): Promise<void> {
  for (const { id } of kept) {
    await openKeptFile(id).catch((error) => reportEngineFailure("Opening the drawing", error));
  }
}
