import type { Drawing } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { LibraryItem } from "./libraryItems";
import { originOf, recordOrigin } from "./origins";

/** What an open drawing knows of its file in the library. */
export interface LibraryFile {
  readonly id: string;
  /** The item's `saved` and `replaced` when it was opened or last saved from here. */
  readonly saved: string | undefined;
  readonly replaced: string | undefined;
  /** The markups that the drawing had in common with the library then, and the times before: the latest last. */
  readonly known: readonly (string | null)[];
  /** The drawing's pages then, which the markups count by. */
  readonly pageIds: Drawing["pageIds"];
  /** The drawing's bytes that the file stands for. Null when it has to be written whole. */
  readonly from: SavePicture["bytes"] | null;
}

const files = new WeakMap<Drawing, LibraryFile>();
/** A save is seldom overtaken by more others than this. */
const MOST_KNOWN = 5;

/** Null for a drawing that doesn't belong to the library. */
export function libraryFileOf(drawing: Drawing): LibraryFile | null {
  return originOf(drawing)?.kind === "library" ? (files.get(drawing) ?? null) : null;
}

export function recordLibraryFile(
  drawing: Drawing,
  { id, name, space, saved, replaced }: LibraryItem,
  { markups, from }: Pick<LibraryFile, "from"> & { readonly markups: string | null },
): void {
  const former = files.get(drawing);
  const known = [...(former?.id === id ? former.known : []), markups].slice(-MOST_KNOWN);
  files.set(drawing, { id, saved, replaced, known, from, pageIds: drawing.pageIds });
  const origin = originOf(drawing);
  const isKnown = origin?.kind === "library" && origin.id === id && origin.name === name && origin.space === space;
  if (!isKnown) recordOrigin(drawing, { kind: "library", id, name, space });
}

/** The next save reads what the file has now, even if its time tells of nothing new. */
export function forgetSaved(drawing: Drawing): void {
  const file = files.get(drawing);
  if (file) files.set(drawing, { ...file, saved: undefined });
}
