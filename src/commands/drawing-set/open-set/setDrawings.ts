import { openFile } from "@app/drawings/opening";
import { activate } from "@app/drawings/tabs";
import { fileNameOf } from "@app/model/drawing-set/set-file";
import { appStore, readFileBytes, rememberFile } from "@app/state/app-store";
import { type Drawing, frontDrawing, onFrontChange } from "@app/state/drawing";
import { desktopHooks } from "@app/state/engine-access";
import { type DrawingTab, viewerStore } from "@app/state/viewer-store";
import type { QuorvelDesktop } from "@quorvel/core/bridge";
import { sameBytes } from "@quorvel/pdf/security/standard-handler/bytes";

/** How long the desktop's shell may take to open a drawing. */
const SHELL_MS = 30_000;

/** The file of one drawing of a set. */
export type SetDrawing = File | DrawingBesideSet;

/** A drawing that the desktop's shell reads from the folder of its set file. */
export class DrawingBesideSet {
  readonly name: string;

  constructor(
    private readonly setMembers: QuorvelDesktop["setMembers"],
    private readonly setFile: File,
    readonly path: string,
    readonly size: number,
  ) {
    this.name = fileNameOf(path);
  }

  /** Null when the shell refuses to read it. */
  static async find(
    { setMembers }: QuorvelDesktop,
    setFile: File,
    { path, size = 0 }: { readonly path: string; readonly size?: number },
  ): Promise<DrawingBesideSet | null> {
    const isThere = await setMembers.read(setFile, path, true).catch(() => null);
    return isThere ? new DrawingBesideSet(setMembers, setFile, path, size) : null;
  }

  /** Tells whether it is still there. */
  async open(): Promise<boolean> {
    if (!(await this.setMembers.read(this.setFile, this.path, true))) return false;
    this.setMembers.open(this.setFile, this.path);
    return true;
  }
}

type IsFree = (tab: Pick<DrawingTab, "id">) => boolean;

/**
 * Opens it in a tab of its own, unless it is open already: then that drawing comes to the front. Null when that failed,
 * which the page shows, or when the person went on. `isFree` tells which tabs may be taken.
 */
export async function openSetDrawing(file: SetDrawing, isFree: IsFree): Promise<Drawing | null> {
  // What the shell opens can be saved in its place, and the shell knows what is open.
  if (file instanceof DrawingBesideSet) {
    if (!(await file.open())) throw new Error(`${file.path} could not be read from the set's folder.`);
    return openedByShell(file, isFree);
  }
  if (desktopHooks.openFile?.(file)) return openedByShell(file, isFree);
  const open = await findOpenTab(file, isFree);
  if (open) return (await activate(open.id)) ? open.drawing : null;
  rememberFile(file);
  return openFile(file, file.name);
}

/** Two tabs with one drawing would soon have different markups. */
async function findOpenTab(file: File, isFree: IsFree): Promise<DrawingTab | null> {
  const isLike = ({ name, drawing }: DrawingTab) => name === file.name && drawing.disk?.bytes.length === file.size;
  const tabs = viewerStore.get().tabs.tabs.filter((tab) => isLike(tab) && isFree(tab));
  if (tabs.length === 0) return null;
  const bytes = await readFileBytes(file);
  return tabs.find(({ drawing }) => drawing.disk && sameBytes(drawing.disk.bytes, bytes)) ?? null;
}

/** The shell opens files in its own time, and brings those to the front that are open already. */
function openedByShell(file: SetDrawing, isFree: IsFree): Promise<Drawing | null> {
  const found = () => {
    const drawing = frontDrawing();
    return drawing?.token && drawing.name === file.name && isFree(drawing) ? drawing : null;
  };
  const first = found();
  // One that is in front already doesn't come there. The size that a set file tells may be an old one.
  if (first && (file instanceof DrawingBesideSet || first.seen?.size === file.size)) return Promise.resolve(first);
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
      appStore.subscribe(() => {
        const { phase, name } = appStore.get().doc;
        if (phase === "error" && name === file.name) end(null);
      }),
    ];
  });
}
