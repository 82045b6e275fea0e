import { openFile } from "@app/drawings/opening/openFiles";
import { shellOpens } from "@app/drawings/opening/pendingOpens";
import { activate } from "@app/drawings/tabs/drawingTabs";
import { findTabOf, tabOfFile } from "@app/drawings/tabs/pickedFile";
import { matchSetEntries } from "@app/model/drawing-set/set-file/setEditing";
import type { SetEntry, SetFile } from "@app/model/drawing-set/set-file/setFile";
import { fileNameOf } from "@app/model/drawing-set/set-file/setPaths";
import { rememberFile } from "@app/state/app-store/drawingNames";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { FileToken } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";

/** How long the desktop's shell may take to open a drawing. */
const SHELL_MS = 30_000;

/** The file of one drawing of a set. */
export type SetDrawing = File | ShellDrawing | DrawingInLibrary;

/** One that was saved in a browser, which can't write the file that the person picked. */
export class DrawingInLibrary {
  constructor(
    readonly id: string,
    readonly name: string,
    /** For when the library has it no more. */
    readonly picked: SetDrawing | null = null,
  ) {}
}

/** From where the drawing of this tab opens again: the library, as soon as it has it, or else `file`. */
export function fileOfTab({ name, drawing }: DrawingTab, file: SetDrawing | null): SetDrawing | null {
  const id = drawing.token === null ? libraryHooks.fileOf?.(drawing) : null;
  if (!id || (file instanceof DrawingInLibrary && file.id === id)) return file;
  return new DrawingInLibrary(id, name, file);
}

/** One that the desktop's shell finds. */
interface ShellDrawing {
  readonly name: string;
  /** By which the shell knows it; null when it is gone. */
  token(): Promise<FileToken | null>;
  /** Has the shell open it, and gives its token. */
  open(): Promise<FileToken>;
}

/** A drawing of the set that was open when the application ended. */
export class DrawingFromBefore implements ShellDrawing {
  constructor(
    private readonly desktop: Pick<QuorvelDesktop, "openKnown">,
    readonly name: string,
    private readonly known: FileToken,
  ) {}

  async token(): Promise<FileToken> {
    return this.known;
  }

  async open(): Promise<FileToken> {
    this.desktop.openKnown(this.known);
    return this.known;
  }
}

/** A drawing in the folder of its set file. */
class DrawingBesideSet implements ShellDrawing {
  readonly name: string;

  constructor(
    private readonly desktop: Pick<QuorvelDesktop, "setMembers" | "tokenOf">,
    private readonly setFile: File,
    readonly path: string,
    readonly size: number,
  ) {
    this.name = fileNameOf(path);
  }

  /** Null when the shell refuses to read it. */
  static async find(
    desktop: QuorvelDesktop,
    setFile: File,
    { path, size = 0 }: { readonly path: string; readonly size?: number },
  ): Promise<DrawingBesideSet | null> {
    const isThere = await desktop.setMembers.read(setFile, path, true).catch(() => null);
    return isThere ? new DrawingBesideSet(desktop, setFile, path, size) : null;
  }

  async token(): Promise<FileToken | null> {
    return this.desktop.tokenOf(this.setFile, this.path);
  }

  async open(): Promise<FileToken> {
    const token = await this.token();
    if (!token) throw new Error(`${this.path} could not be read from the set's folder.`);
    this.desktop.setMembers.open(this.setFile, this.path);
    return token;
  }
}

/**
 * The drawings that a set file names, without those that were `picked`: null for each that isn't there. The names of files from
 * several folders tell no folder, so they are looked for below that of the set file, too.
 */
export async function findBesideSet(
  desktop: QuorvelDesktop,
  setFile: File,
  set: SetFile,
  picked: readonly number[],
): Promise<readonly (DrawingBesideSet | null)[]> {
  const { entries } = set;
  const isNamedOnce = ({ path }: SetEntry) => entries.filter((entry) => entry.path === path).length === 1;
  const found = await Promise.all(
    entries.map((entry, index) =>
      picked[index]! < 0 && isNamedOnce(entry) ? DrawingBesideSet.find(desktop, setFile, entry) : null,
    ),
  );
  const left = entries.flatMap((_, index) => (picked[index]! < 0 && !found[index] ? [index] : []));
  if (left.length === 0) return found;
  const nameAt = (index: number) => fileNameOf(entries[index]!.path);
  const named = await desktop.setMembers.find(setFile, left.map(nameAt));
  const files = named.filter(({ path }) => !found.some((drawing) => drawing?.path === path));
  const matches = matchSetEntries(
    { ...set, entries: left.map((index) => entries[index]!) },
    files.map(({ path, size }) => ({ name: fileNameOf(path), size })),
  );
  for (const [at, index] of left.entries()) {
    const file = files[matches[at]!];
    if (file) found[index] = new DrawingBesideSet(desktop, setFile, file.path, file.size);
  }
  return found;
}

type IsFree = (tab: Pick<DrawingTab, "id">) => boolean;

/** By which the desktop's shell knows its file; null without one. */
export async function tokenOfSetDrawing(file: SetDrawing): Promise<FileToken | null> {
  if (file instanceof DrawingInLibrary) return null;
  if (!(file instanceof File)) return file.token();
  return (await window.quorvelDesktop?.tokenOf(file)) ?? null;
}

/** Whether the desktop's shell finds it no more. */
export async function isGone(file: SetDrawing): Promise<boolean> {
  const desktop = window.quorvelDesktop;
  if (!desktop || file instanceof DrawingInLibrary) return false;
  const token = await tokenOfSetDrawing(file);
  return token ? !(await desktop.hasFile(token)) : !(file instanceof File);
}

/** The tab that has it open already. */
export async function findTabOfSetDrawing(file: SetDrawing, isFree: IsFree): Promise<DrawingTab | null> {
  const tabs = viewerStore.get().tabs.tabs.filter(isFree);
  if (file instanceof File) return findTabOf(file, isFree);
  if (file instanceof DrawingInLibrary) {
    return tabs.find(({ drawing }) => libraryHooks.fileOf?.(drawing) === file.id) ?? null;
  }
  const token = await file.token();
  return token ? tabOfFile(token, () => true, tabs) : null;
}

/**
 * Opens it in a tab of its own, unless it is open already: then that drawing comes to the front. Null when that failed,
 * which the page shows, or when the person went on. `isFree` tells which tabs may be taken.
 */
export async function openSetDrawing(file: SetDrawing, isFree: IsFree): Promise<Drawing | null> {
  if (file instanceof DrawingInLibrary) return openFromLibrary(file, isFree);
  // What the shell opens can be saved in its place, and the shell knows what is open.
  if (!(file instanceof File)) return shownByShell(await file.open());
  const desktop = window.quorvelDesktop;
  const token = await desktop?.tokenOf(file);
  if (desktop?.openPicked(file)) return token ? shownByShell(token) : null;
  const open = await findTabOf(file, isFree); // two tabs with one drawing would soon have different markups
  if (open) return (await activate(open.id)) ? open.drawing : null;
  rememberFile(file);
  return openFile(file, file.name);
}

async function openFromLibrary({ id, name, picked }: DrawingInLibrary, isFree: IsFree): Promise<Drawing | null> {
  if (!(await libraryHooks.openFile?.(id, name))) {
    if (picked) return openSetDrawing(picked, isFree);
    throw new Error(`${name} is no longer in My documents.`);
  }
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork("reading"); // the library knows its drawings by then
  return drawing && libraryHooks.fileOf?.(drawing) === id ? drawing : null;
}

/**
 * The shell opens files in its own time, and brings those to the front that are open already. Another drawing of the same
 * name, as of an earlier issue, isn't the one.
 */
function shownByShell(token: FileToken): Promise<Drawing | null> {
  const found = () => {
    const drawing = frontDrawing();
    return drawing?.token === token ? drawing : null;
  };
  const first = found();
  if (first) return Promise.resolve(first);
  return new Promise((resolve) => {
    const end = (drawing: Drawing | null) => {
      clearTimeout(timer);
      for (const off of offs) off();
      resolve(drawing);
    };
    const timer = setTimeout(() => end(null), SHELL_MS);
    const offs = [
      onFrontChange(() => {
        const drawing = found();
        if (drawing) end(drawing);
      }),
      // Others of the set wait for this one.
      shellOpens.on("ended", (ended) => ended === token && end(found())),
    ];
  });
}
