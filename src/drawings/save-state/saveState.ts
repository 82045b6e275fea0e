import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { libraryHooks, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { Store } from "@app/state/store";
import type { DraftRecord } from "../drafts/draftRecords";

/** Where the markups of a drawing go by themselves. */
export type SaveTarget = "none" | "session" | "library" | "file" | "browser";

type Saved = { readonly kind: "saved"; readonly at: number };
/** `isOnlyHere` when no draft has the changes either. */
type Failed = { readonly kind: "error"; readonly message: string; readonly isOnlyHere?: boolean };

/** How far the keeping of the latest changes has come. Times are in ms since 1970. */
export type KeepingProgress = { readonly kind: "idle" | "pending" | "saving" } | Saved | Failed;

/** How far the person's own save has come. */
export type FileProgress = { readonly kind: "none" | "saving" } | Saved | Failed;

/** How safe the drawing in front is. */
export interface SaveState {
  readonly state: KeepingProgress;
  readonly target: SaveTarget;
  /** Older markups that wait for the person to restore or discard them. */
  readonly draft: Pick<DraftRecord, "name" | "at"> | null;
  readonly file: FileProgress;
  /** Why no copy of the drawing could be kept beside its draft. */
  readonly keepNote: string | null;
}

/** What is told of each drawing by itself. */
export type DrawingSaveState = Omit<SaveState, "target">;

export const NOTHING_TO_SAVE: DrawingSaveState = {
  state: { kind: "idle" },
  draft: null,
  file: { kind: "none" },
  keepNote: null,
};

export const saveState = new Store<SaveState>({ ...NOTHING_TO_SAVE, target: "none" });

export function saveTargetOf(drawing: Drawing | null): SaveTarget {
  if (!drawing) return "none";
  if (liveSessionHooks.savingOf?.(drawing)) return "session";
  if (drawing === frontDrawing() && libraryHooks.fromLibrary?.()) return "library";
  return drawing.token ? "file" : "browser";
}
