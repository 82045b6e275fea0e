/*
 * Lists what can be done to pages, with a separate label for each place that offers it. A command
 * gets the page numbers it is to work on; most either open a dialog by writing to pagePanelStore
 * or call a page function directly. isIdle lets a place find out beforehand that a command would
 * do nothing, but run does not consult it. Several commands take the first or last number of the
 * list, so they rely on its ascending order and on its not being empty.
 */
import { openBatchLink } from "@app/commands/drawing-set/link-review/batchLinkDialog";
import { startBox } from "@app/commands/pages/cropLabelsSelection";
import { insertFromClipboard } from "@app/commands/pages/insert-replace-extract/inserting";
import { arePagesFirst, arePagesLast, movePages, rotatePages } from "@app/commands/pages/pageOrder";
import type { IconName } from "@app/model/tool-registry/icons";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { type PageDialogState, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { openWebPageDialog } from "../../export/light-copy-and-web-page/openWebPageDialog";
import { openPageActionsDialog } from "../../page-dialogs/page-actions/pageActionsState";

interface PlaceLabel {
  readonly label: string;
  readonly icon?: IconName;
}

/** One thing that can be done to pages. Each place that offers it says to which, in ascending order. */
export interface PageCommand {
  /** On the Insert tab. The command search calls it the same. */
  readonly insert?: PlaceLabel & { readonly help?: string };
  /** In the menu of the thumbnails. */
  readonly thumbnails?: PlaceLabel;
  /** In the menu over the sheet. */
  readonly sheet?: PlaceLabel;
  /** Takes something away. */
  readonly danger?: true;
  /** Whether it would do nothing to these pages of so many. */
  readonly isIdle?: (pages: readonly PageNumber[], count: number) => boolean;
  readonly run: (pages: readonly PageNumber[]) => unknown;
}

/**
 * Takes the kind now and the pages later, so that open("replace") can itself serve as a run
 * function. Opening the dialog closes the panel's menu in the same update.
 */
const open = (kind: PageDialogState["kind"]) => (pages: readonly PageNumber[]) =>
  pagePanelStore.set({ dialog: { kind, pages }, menu: null });
/**
 * New pages go after the last one given: for pages 2 and 5 the dialog gets only page 5, with
 * "after". An empty list has no last page, so at least one is required.
 */
const openInsert = (kind: "insert" | "insertFile") => (pages: readonly PageNumber[]) =>
  pagePanelStore.set({ dialog: { kind, pages: [pages.at(-1)!], where: "after" } });

/**
 * Shown by deletePages when the given pages are all there are.
 */
const LAST_PAGE = "A drawing keeps at least one page.";

export const pageCommands = {
  insert: {
    insert: { label: "Insert blank page", icon: "insert" },
    thumbnails: { label: "Insert blank page", icon: "insert" },
    run: openInsert("insert"),
  },
  insertFile: {
    insert: { label: "Insert pages from file", icon: "insertFile" },
    thumbnails: { label: "Insert from file", icon: "insertFile" },
    run: openInsert("insertFile"),
  },
  insertFromClipboard: {
    insert: { label: "Insert picture from clipboard", icon: "paste" },
    thumbnails: { label: "Insert from clipboard", icon: "paste" },
    // Takes the number the new page is to have, not the page before it: for pages 2 and 5 that is
    // 6.
    run: (pages) => insertFromClipboard(pages.at(-1)! + 1),
  },
  insertWebPage: {
    insert: { label: "Insert web page", icon: "web" },
    thumbnails: { label: "Insert web page", icon: "web" },
    // Gets the last page itself, so 5 for pages 2 and 5, where insertFromClipboard gets 6.
    run: (pages) => openWebPageDialog("insert", pages.at(-1)!),
  },
  replace: {
    insert: { label: "Replace pages", icon: "replaceText" },
    thumbnails: { label: "Replace", icon: "replaceText" },
    run: open("replace"),
  },
  extract: {
    insert: { label: "Extract pages", icon: "extract" },
    thumbnails: { label: "Extract", icon: "extract" },
    run: open("extract"),
  },
  rotateCcw: {
    insert: { label: "Rotate page counter-clockwise", icon: "rotateCcw" },
    thumbnails: { label: "Rotate counter-clockwise", icon: "rotatePageCcw" },
    sheet: { label: "Rotate page left", icon: "rotatePageCcw" },
    // Negative is counter-clockwise here. turnSelection in sheetCommands.ts counts the other way
    // round, so angles can't be carried over from one to the other.
    run: (pages) => rotatePages(pages, -90),
  },
  rotateCw: {
    insert: { label: "Rotate page clockwise", icon: "rotateCw" },
    thumbnails: { label: "Rotate clockwise", icon: "rotatePageCw" },
    sheet: { label: "Rotate page right", icon: "rotatePageCw" },
    run: (pages) => rotatePages(pages, 90),
  },
  crop: {
    insert: { label: "Crop pages", icon: "crop" },
    thumbnails: { label: "Crop", icon: "crop" },
    run: (pages) => startBox("crop", pages),
  },
  batchLink: {
    insert: { label: "Batch Link", icon: "linkSheets", help: "Batch Link: link sheet numbers to their sheets" },
    // Ignores the pages it is given.
    run: () => openBatchLink(),
  },
  labels: {
    insert: { label: "Page labels", icon: "labels" },
    thumbnails: { label: "Page labels", icon: "labels" },
    // A single page is only the one in view.
    run: (pages) => open("labels")(pages.length > 1 ? pages : appStore.get().doc.pages.map(({ number }) => number)),
  },
  delete: {
    insert: { label: "Delete pages", icon: "trash" },
    thumbnails: { label: "Delete", icon: "trash" },
    sheet: { label: "Delete page", icon: "trash" },
    danger: true,
    // Three pages out of three would leave none, so the command is idle; two out of three is
    // allowed. deletePages tests the same again for callers that did not ask.
    isIdle: (pages, count) => pages.length >= count,
    run: deletePages,
  },
  toStart: {
    insert: { label: "Move pages to start", icon: "toStart" },
    thumbnails: { label: "Move to start", icon: "toStart" },
    isIdle: arePagesFirst,
    run: (pages) => movePages(pages, 1),
  },
  toEnd: {
    insert: { label: "Move pages to end", icon: "toEnd" },
    thumbnails: { label: "Move to end", icon: "toEnd" },
    isIdle: arePagesLast,
    // The target is the place before which the pages go, so the end is one past the last page: 11
    // in a drawing of ten. toStart passes 1 for the same reason.
    run: (pages) => movePages(pages, appStore.get().doc.pages.length + 1),
  },
  longPage: {
    insert: { label: "One long page", icon: "replaceText" },
    thumbnails: { label: "One long page" },
    sheet: { label: "One long page", icon: "pageContinuous" },
    run: open("longPage"),
  },
  actions: {
    insert: { label: "Page actions", icon: "more" },
    thumbnails: { label: "Page actions" },
    // The dialog deals with one page, so the command is idle for a larger selection.
    isIdle: (pages) => pages.length > 1,
    // Takes the first page and leaves out the rest; the list must hold at least one.
    run: ([page]) => openPageActionsDialog(page!),
  },
} satisfies { readonly [id: string]: PageCommand };

export type PageCommandId = keyof typeof pageCommands;

/**
 * Object.hasOwn looks only at the table's own keys, so an inherited name such as "toString" is not
 * taken for a command.
 */
export function isPageCommandId(id: string): id is PageCommandId {
  return Object.hasOwn(pageCommands, id);
}

/**
 * Returns the entry as the general PageCommand, so that callers can read optional parts such as
 * isIdle or sheet, which the exact type of some entries lacks.
 */
export function pageCommand(id: PageCommandId): PageCommand {
  return pageCommands[id];
}

/**
 * Counts the drawing's pages at the moment of running. Deleting two of three opens the dialog;
 * three of three shows the error and opens nothing.
 */
function deletePages(pages: readonly PageNumber[]): void {
  if (pages.length < appStore.get().doc.pages.length) open("delete")(pages);
  else showToast(LAST_PAGE, "error");
}
