import type { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { ToolManager } from "@quorvel/tools/drawing/toolManager";
import type { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import type { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";

/** What others may use of the engine itself while a drawing is in front. Never kept: ask again each time. */
export interface EngineHandles {
  readonly viewer: PdfViewer;
  readonly backend: PdfDocument;
  /** Null for a drawing that is read by ranges. */
  readonly bytes: Uint8Array | null;
  readonly text: PageTextCache | null;
  /** As `text`, without what lies on hidden layers: for all that is selected and copied. */
  readonly seenText: PageTextCache | null;
  readonly markup: MarkupHandles | null;
  readonly data: typeof MARKUP_DATA_KEYS;
}

export interface MarkupHandles {
  readonly store: AnnotationStore;
  readonly selection: MarkupSelection;
  readonly history: MarkupHistory;
  readonly tools: ToolManager;
}

/** Leaving a drawing waits for work that writes its bytes, and gives up work that only reads them. */
export type BackgroundWork = "reading" | "writing";

/** A markup with a text, as spelling and word lists read it. */
export interface MarkupComment {
  readonly id: string;
  /** The markup that it answers, else its own id. */
  readonly root: string;
  readonly page: PageIndex;
  readonly contents: string;
}

/** The adapter itself: its place on the page, its handles and the work that runs behind it. */
export interface EngineOperations {
  /** Gives the element that drawings are shown in. Nothing opens without one. */
  mount(host: HTMLElement): void;
  unmount(): void;

  /** Null while no drawing is in front. */
  engineHandles(): EngineHandles | null;
  /** Throws "Open a drawing first.". */
  requireMarkupEngine(): MarkupHandles;

  /** Saves wait for it, whatever its kind. Its failure is its owner's to report. */
  trackBackgroundWork(work: Promise<unknown>, kind: BackgroundWork): void;
  hasBackgroundWork(kind?: BackgroundWork): boolean;
  /** Waits for work that is added meanwhile, too. */
  settleBackgroundWork(kind?: BackgroundWork): Promise<void>;

  /**
   * Runs a change so that one undo takes all of it back. With the id of a markup that the last step made or deleted, that
   * step is taken back with it.
   */
  asOneHistoryStep<Result>(change: () => Result, rejoin?: string | null): Result;

  /** The first member of the markup's group, or the markup itself. */
  groupRootId(id: string): string;
  /** The XFDF of a markup and its group without some of their data; null for an unknown markup. */
  withoutDataKeys(id: string, keys: readonly string[]): string | null;
  /** The data keys that hold a review's statuses. */
  statusDataKeys(): readonly string[];
  /** At most 20,000, in the order of the store. */
  markupComments(): readonly MarkupComment[];
  /** The markup tools used a press of this key in the last 50 ms. */
  toolsJustHandledKey(key: string): boolean;
}
