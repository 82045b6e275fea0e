import { Store } from "@app/state/store";
import type { PageNumber } from "@quorvel/core/pageCounting";

export interface OcrPageProgress {
  readonly page: PageNumber;
  readonly state: "waiting" | "reading" | "done" | "failed" | "cancelled";
}

/** How far reading the text of scanned pages is. */
export interface OcrProgress {
  readonly running: boolean;
  /** The pages of the last run. */
  readonly progress: readonly OcrPageProgress[];
}

export const ocrStore = new Store<OcrProgress>({ running: false, progress: [] });
