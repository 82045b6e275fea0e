import type { PageNumber } from "@quorvel/core/pageCounting";
import type { CopyGuard, Drawing } from "../drawing/drawing";

/** The copy of a drawing that was never saved, by its id. */
export interface NewCopy {
  readonly id: string;
  readonly guard: CopyGuard | null;
}

/** The copy that was kept of a drawing with unsaved markups. */
export interface KeptCopy {
  readonly id: string;
  /** The id of the drawing's file in the library. */
  readonly libraryFile?: string;
}

/** Commands for parts of the application that are loaded later or may not import them. */
export interface PageActions {
  /** The drawing as a PDF without its hidden markups, and how many were left out. */
  copyOfOpenPdf(): Promise<{ readonly bytes: Uint8Array; readonly left: number }>;
  /** False when a live session forbids it. */
  downloadBlob(data: Uint8Array | Blob | string, fileName: string, mimeType: string, drawing: Drawing | null): boolean;
  goTo(pageNumber: PageNumber): void;
  /** Null when the drawing could not be opened, which the page shows. */
  openBytes(
    bytes: Uint8Array,
    name: string,
    options?: { readonly newCopy?: NewCopy; readonly keptCopy?: KeptCopy },
  ): Promise<Drawing | null>;
}

let actions: PageActions | null = null;

/** Called once, at start-up. */
export function setPageActions(started: PageActions): void {
  actions = started;
}

export function pageActions(): PageActions {
  if (!actions) throw new Error("The page has not started.");
  return actions;
}
