import type { SheetWay } from "@app/model/sheets/sheetWays";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Drawing } from "./drawing/drawing";
import { frontDrawing } from "./drawing/front";

/** The folder in which several people share the drawing in front. */
export interface ReviewFolder {
  /** Any file of the folder, null for one that isn't there or is larger. Only folders picked in the browser have it. */
  readBytes?(name: string, maxBytes: number): Promise<Uint8Array | null>;
}

/** Filled by the shared review. */
export const reviewHooks: {
  folder?: () => ReviewFolder | null;
  /** Whether the markups of everybody who works on the drawing are in it. */
  isShared?: (drawing: Drawing) => boolean;
  /**
   * Brings into a shared drawing what others have answered in its file with other programs, and gives how much that was; null
   * where nobody can tell.
   */
  takeAnswers?: (drawing: Drawing, file: Uint8Array) => Promise<number | null>;
  /** What a save of the drawing is to hold beside its markups, from what it would hold without a review. */
  besideToSave?: (drawing: Drawing, beside: readonly XmlElement[]) => readonly XmlElement[];
  /** Others have taken the place of some of its sheets, in the content that it is about to get. `ways` are by the old pages. */
  sheetsReplaced?: (
    drawing: Drawing,
    to: Pick<Drawing, "bytes" | "file" | "pageIds">,
    ways: ReadonlyMap<PageIndex, SheetWay>,
  ) => void;
} = {};

/** Whether the person works together with others on the drawing in front. */
export function isFrontShared(): boolean {
  const drawing = frontDrawing();
  return drawing !== null && reviewHooks.isShared?.(drawing) === true;
}

export function sharedReviewFolder(): ReviewFolder | null {
  return reviewHooks.folder?.() ?? null;
}
