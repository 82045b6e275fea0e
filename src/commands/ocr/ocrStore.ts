import { Store } from "@app/state/store";
import type { PageChoice } from "@app/widgets/view-aids/pageChoices";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { OcrMode } from "@quorvel/text/ocr/engine/pageKind";
import type { OcrReviewItem } from "./reviewList";

export interface OcrPageProgress {
  readonly page: PageNumber;
  readonly state: "waiting" | "reading" | "done" | "failed" | "cancelled";
  /** While it is read, from 0 to 100. */
  readonly pct?: number;
  /** Once it is done: how many words were found, and how long that took. */
  readonly words?: number;
  readonly ms?: number;
}

/** How far reading the text of scanned pages is. */
export interface OcrProgress {
  readonly running: boolean;
  /** The pages of the last run. */
  readonly progress: readonly OcrPageProgress[];
}

export type OcrPages = Extract<PageChoice, "current" | "pages"> | "all" | "area";
export type OcrLayout = OcrMode | "auto";

export interface OcrArea extends Rect {
  readonly page: PageIndex;
}

export interface OcrState extends OcrProgress {
  readonly open: boolean;
  readonly choice: OcrPages;
  /** The pages as typed. */
  readonly spec: string;
  readonly lang: string;
  readonly layout: OcrLayout;
  /** A sentence. */
  readonly error: string | null;
  /** The pages of a drawing that have no text; `knownPagesWithoutText` tells whether it is still the one in front. */
  readonly noText: readonly PageNumber[] | null;
  /** The very bytes that `noText` is of. */
  readonly scannedFor: Uint8Array | null;
  readonly area: OcrArea | null;
  /** The person is drawing the area. */
  readonly picking: boolean;
  /** Words are checked before they are written. */
  readonly review: boolean;
  readonly listed: readonly OcrReviewItem[] | null;
  /** What was typed for listed words, by their ids. */
  readonly edits: ReadonlyMap<number, string>;
  /** The listed words are those of the saved text. */
  readonly saved: boolean;
}

export const NOTHING_LISTED = { listed: null, edits: new Map<number, string>(), saved: false } as const;

export const ocrStore = new Store<OcrState>({
  ...{ open: false, choice: "all", spec: "", lang: "eng", layout: "auto" },
  ...{ running: false, error: null, progress: [], noText: null, scannedFor: null },
  ...{ area: null, picking: false, review: false },
  ...NOTHING_LISTED,
});

/** For looking on from outside. */
Object.assign(globalThis, { __ocr32: Object.freeze({ get: ocrStore.get }) });
