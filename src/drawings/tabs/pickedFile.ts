import { readFileBytes } from "@app/state/app-store/fileReading";
import type { Drawing } from "@app/state/drawing/drawing";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { FileState, FileToken } from "@quorvel/core/bridge/files";
import { sameBytes } from "@quorvel/core/bytes";
import { homeOfDrawing } from "../save-state/draftPlaces";

/** What the drawings of this page were opened from. */
const openedFrom = new WeakMap<Drawing, File>();

export function notePickedFile(drawing: Drawing, file: File): void {
  openedFrom.set(drawing, file);
}

/** Tells which drawings were opened from this file. */
export const isDrawingOf = (file: File) => (drawing: Drawing) => isSameFile(openedFrom.get(drawing), file);

/**
 * The tab that has the file of a token open. After a Save As over an open drawing two have it, and one shows what the file was
 * before: then it is the one that has seen the file as it `isNow`.
 */
export function tabOfFile(
  token: FileToken,
  isNow: (seen: FileState) => boolean,
  tabs = viewerStore.get().tabs.tabs,
): DrawingTab | null {
  const open = tabs.filter(({ drawing }) => drawing.token === token);
  return open.find(({ drawing }) => drawing.seen && isNow(drawing.seen)) ?? open[0] ?? null;
}

/** The tab that has a picked file open, if `isWanted`; null when there is none. */
export async function findTabOf(
  file: File,
  isWanted: (tab: DrawingTab) => boolean = () => true,
): Promise<DrawingTab | null> {
  const tabs = viewerStore.get().tabs.tabs.filter(isWanted);
  const token = await globalThis.window?.quorvelDesktop?.tokenOf(file);
  if (token) return tabOfFile(token, ({ size }) => size === file.size, tabs);
  const known = tabs.find(({ drawing }) => isDrawingOf(file)(drawing));
  if (known) return known;
  // After a crash a drawing comes back without its file. Equal ones of the library or a session are others.
  const isAlike = (drawing: Drawing) =>
    drawing.disk?.bytes.length === file.size && !homeOfDrawing(drawing) && !liveSessionHooks.savingOf?.(drawing);
  const alike = tabs.filter(({ name, drawing }) => name === file.name && isAlike(drawing));
  if (alike.length === 0) return null;
  const bytes = await readFileBytes(file);
  return alike.find(({ drawing }) => drawing.disk && sameBytes(drawing.disk.bytes, bytes)) ?? null;
}

function isSameFile(a: File | undefined, b: File): boolean {
  return a?.name === b.name && a.size === b.size && a.lastModified === b.lastModified;
}
