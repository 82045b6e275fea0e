import type { SetFile, SetPage } from "@app/model/drawing-set/set-file";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** The drawing set that is open. */
export interface DrawingSetState {
  /** Null while none is open. */
  readonly set: SetFile | null;
  /** Every sheet of the set, in order. */
  readonly rows: readonly SetPage[];
}

const NO_SET: DrawingSetState = { set: null, rows: [] };

/** Quiet until sets can be opened: views ask for it all the time. */
export function useDrawingSet(): DrawingSetState {
  return NO_SET;
}

/** The sheet of the set that is in view, and the entry whose drawing is in front; null and -1 without one. */
export function useSetPosition(): { readonly setPage: PageNumber | null; readonly entry: number } {
  return { setPage: null, entry: -1 };
}

export const goToSetPage: (setPage: PageNumber) => void = notBuilt;
export const editSheetInfo: (row: SetPage, info: { readonly number: string; readonly name: string }) => void = notBuilt;
export const moveSetFile: (entry: number, step: -1 | 1) => void = notBuilt;
export const removeSetFile: (entry: number) => void = notBuilt;
export const pickFilesToAdd: () => void = notBuilt;
export const pickMissingSetFiles: () => void = notBuilt;
export const saveSetFile: () => void = notBuilt;
export const saveSetFiles: () => Promise<number> = notBuilt;
export const closeDrawingSet: () => void = notBuilt;
