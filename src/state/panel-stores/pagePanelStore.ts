import { keptSetting } from "@app/model/keptSetting";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DocumentFacts } from "@quorvel/editing/pages/files/document-facts/documentFacts";
import { Store } from "../store";

/** The state of the pages panel and of the page dialogs. */
export interface PagePanelState {
  /** Grows with every page edit. */
  readonly version: number;
  readonly facts: KnownFacts | null;
  /** The id of the drawing that they are of: when another one comes to the front, they are still there for a moment. */
  readonly factsOf: string | null;
  /** False until the names of the drawing's sheets were looked for; they are known from then on. */
  readonly knowsLabels: boolean;
  /** A sentence when the facts could not be read. */
  readonly factsError: string | null;
  /** A sentence when the drawing's pages can't be changed. */
  readonly pagesLocked: string | null;
  /** In ascending order. */
  readonly selected: readonly PageNumber[];
  /** What a click with Shift selects from. */
  readonly anchor: PageNumber | null;
  /** The label of the page command that runs. */
  readonly busy: string | null;
  readonly progress: { readonly done: number; readonly total: number } | null;
  readonly dialog: PageDialogState | null;
  readonly menu: { readonly x: number; readonly y: number; readonly page: PageNumber } | null;
  readonly box: BoxRequest | null;
  /** The page changes that the panel can undo; the last one is undone first. */
  readonly undo: readonly PageUndoStep[];
  readonly thumbWidth: number;
  /** Whether pages are selected by check boxes. */
  readonly selecting: boolean;
}

/** What is known of the open drawing. Its labels can be read alone; the rest takes the whole file. */
export type KnownFacts = Pick<DocumentFacts, "labels"> & Partial<DocumentFacts>;

export interface PageDialogState {
  readonly kind: "insert" | "insertFile" | "replace" | "extract" | "delete" | "labels" | "print" | "longPage";
  readonly pages: readonly PageNumber[];
  readonly where?: "before" | "after";
  /** The pages to put in, when they were picked before the dialog opened. */
  readonly file?: InsertSource;
  /** A box that was drawn for the dialog. */
  readonly box?: { readonly page: PageNumber; readonly rect: Rect };
}

/** Pages to put into a drawing; `parts` tells the files that were joined into them. */
export interface InsertSource {
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly pageCount: number;
  /** Of the open drawing that the file is: its pages. They may stand in the drawing that they are put into. */
  readonly pageIds?: readonly string[];
  /** Nobody needs the password of their file for them any more. */
  readonly isUnlocked?: boolean;
  /** What is missing in a damaged file. */
  readonly loss?: string | null;
  readonly fileCount?: number;
  readonly parts?: readonly { readonly name: string; readonly pages: number; readonly size: number }[];
}

/** Asks the user to draw a box on a page, or for files to be pinned, to click it. */
export interface BoxRequest {
  readonly purpose: "crop" | "labels" | "pin";
  /** The pages that the box is for. */
  readonly pages: readonly PageNumber[];
  /** Null until the box is drawn. */
  readonly page: PageNumber | null;
  readonly rect: Rect | null;
  readonly pin?: { readonly names: readonly string[]; readonly files: readonly PinnedFile[] };
}

export interface PinnedFile {
  readonly name: string;
  readonly data: Uint8Array;
  readonly mime: string;
  readonly modified?: Date;
}

export interface PageUndoStep {
  /** The label of the command. */
  readonly what: string;
  /** The drawing before it. */
  readonly bytes: Uint8Array;
  readonly xfdf: string;
  readonly page: PageNumber;
  readonly reopen: boolean;
}

const MIN_STORED_WIDTH = 100;
const DEFAULT_WIDTH = 150;

function startState(thumbWidth: number): PagePanelState {
  return {
    version: 0,
    facts: null,
    factsOf: null,
    knowsLabels: false,
    factsError: null,
    pagesLocked: null,
    selected: [],
    anchor: null,
    busy: null,
    progress: null,
    dialog: null,
    menu: null,
    box: null,
    undo: [],
    thumbWidth,
    selecting: false,
  };
}

const keptWidth = keptSetting("quorvel-markup.thumbWidth", (width) =>
  typeof width === "number" && width >= MIN_STORED_WIDTH ? width : DEFAULT_WIDTH,
);

class PagePanelStore extends Store<PagePanelState> {
  /** For another drawing. */
  reset(): void {
    this.replace(startState(this.get().thumbWidth));
  }
}

export const pagePanelStore = new PagePanelStore(startState(keptWidth.get()));

export function setThumbWidth(thumbWidth: number): void {
  pagePanelStore.set({ thumbWidth });
  keptWidth.set(thumbWidth);
}

/** Waits until no page command runs. */
export function waitForPagePanel(): Promise<void> {
  return new Promise((resolve) => {
    if (!pagePanelStore.get().busy) return resolve();
    const remove = pagePanelStore.subscribe(() => {
      if (pagePanelStore.get().busy) return;
      remove();
      resolve();
    });
  });
}

/** The labels of all pages, or their numbers while the labels aren't known. */
export function pageLabelsOrNumbers(facts: Pick<DocumentFacts, "labels"> | null, pageCount: number): readonly string[] {
  if (facts?.labels.length === pageCount) return facts.labels;
  return Array.from({ length: pageCount }, (_, index) => String(index + 1));
}

/** What a command on a page is for: the selection that the page is in, else that page alone. */
export function selectionForPage(selected: readonly PageNumber[], page: PageNumber): PageNumber[] {
  return selected.includes(page) ? [...selected] : [page];
}
