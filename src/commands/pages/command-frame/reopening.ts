import { isSameBeside, type SheetWays } from "@app/drawings/drafts/pageWays";
import type { DrawingContents } from "@app/drawings/undo-timeline/drawingMoment";
import { showChanged } from "@app/drawings/undo-timeline/showChanged";
import { recordDocChange, recordPageChange } from "@app/drawings/undo-timeline/timeline";
import type { ColumnsChange } from "@app/model/custom-columns/joinColumns";
import { appStore } from "@app/state/app-store/appStore";
import { noteUndoable } from "@app/state/drawing/changes";
import { type Drawing, newPageIds } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type PageMap, remapCurrent } from "@quorvel/editing/pages/sequence/pagePlan";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { assertPagesUnlocked } from "./drawingBytes";
import { measureStep, onPages, type PageWork } from "./op";

/**
 * Shows the drawing from new bytes, as a step that can be undone. The map tells where its pages went; without one they are
 * where they were. Markups, scales and the selection of pages go along. A command that changes markups itself gives them
 * for the pages as they are afterwards.
 */
export function reopenWith(
  what: string,
  bytes: Uint8Array,
  map?: PageMap | null,
  given?: GivenContents,
): Promise<void> {
  return onPages((work) => reopen(work, { what, map, given }, { bytes, file: null }));
}

/** What comes with pages of other files. */
export interface NewPages {
  readonly map: PageMap;
  /** Their scales and viewports, counted as they are afterwards. */
  readonly scales: readonly XmlElement[];
  /** What they add to the markup list's own columns. */
  readonly columns?: ColumnsChange | null;
  /** For those that replace others. */
  readonly sheetWays: SheetWays;
}

/** As `reopenWith`, with pages of other files. */
export function reopenWithNewPages(what: string, bytes: Uint8Array, pages: NewPages): Promise<void> {
  return onPages((work) => reopen(work, { what, ...pages }, { bytes, file: null }));
}

type GivenContents = Pick<DrawingContents, "markups" | "beside"> & Partial<Pick<DrawingContents, "looks">>;

interface Reopening {
  readonly what: string;
  readonly map?: PageMap | null;
  readonly given?: GivenContents;
  readonly scales?: readonly XmlElement[];
  readonly columns?: ColumnsChange | null;
  readonly sheetWays?: SheetWays;
  /** The next save writes the file anew. */
  readonly startsAfresh?: boolean;
}

/** As `reopenWith`, for a drawing that need not be in front. */
export async function reopen(
  { drawing, turn, known, bringsAnnotations }: PageWork,
  { what, map, given: changed, scales, columns, sheetWays, startsAfresh = false }: Reopening,
  content: Pick<Drawing, "bytes" | "file">,
): Promise<void> {
  assertPagesUnlocked(drawing);
  const current = drawing === frontDrawing() ? appStore.get().page : drawing.page;
  const page = map ? remapCurrent(current - 1, map) + 1 : current;
  const pageIds = map ? movedPageIds(drawing.pageIds, map) : drawing.pageIds;
  const given = changed ? { looks: new Map(drawing.looks), ...changed } : null;
  const contents = given ?? (scales ? { markups: [], looks: new Map(), beside: scales } : null);
  const change = {
    to: { ...content, pageIds, page, contents },
    replaces: given && known,
    columns,
    sheetWays,
    bringsAnnotations,
  };
  const before = await measureStep("reopen", () => showChanged(drawing, change, turn));
  const beside = given?.beside ?? [];
  const former = before.contents?.beside.filter(({ name }) => beside.some((element) => element.name === name)) ?? [];
  const movesMarkups = [...(sheetWays?.values() ?? [])].some(({ way }) => way !== IDENTITY_MATRIX);
  const changesBeside = movesMarkups || !isSameBeside(beside, former);
  const { disk, saves } = drawing;
  const formerDisk = startsAfresh ? { disk, saves } : null;
  recordPageChange(drawing, {
    what,
    before,
    changesMarkups: given !== null || movesMarkups,
    changesBeside,
    columns,
    sheetWays,
    formerDisk,
  });
  if (startsAfresh) drawing.disk = null;
  pagePanelStore.set(({ version }) => ({ version: version + 1 }));
}

/** Pages that are new, or there twice, get names of their own. */
export function movedPageIds(pageIds: readonly string[], { newToOld, oldToNew }: PageMap): string[] {
  return newToOld.map((old, place) => (old !== null && oldToNew[old] === place ? pageIds[old] : newPageIds(1)[0]));
}

/** Puts other bytes in place of the drawing's, as a step that can be undone, while pages and markups stay as they are. */
export function replaceBytes(what: string, bytes: Uint8Array): Promise<void> {
  return onPages(async ({ drawing }: PageWork) => {
    assertPagesUnlocked();
    recordDocChange({ what });
    engineFor(drawing).setDocumentBytes(bytes);
    noteUndoable(drawing);
  });
}

/** What an edit of a big file writes behind it, and what it had to leave out. */
export interface PageUpdate {
  readonly update: Uint8Array;
  readonly droppedNote: string;
}

/**
 * Changes a drawing that is read by ranges, by an update behind its file. Null when it isn't one, or when the writer gives
 * up: then the whole file has to be changed. Otherwise the answer tells what was left out.
 */
export async function editByAppend(
  what: string,
  write: (file: BlobLike) => Promise<PageUpdate | null>,
  pages: Partial<NewPages> = {},
): Promise<string | null> {
  return onPages(async (work) => {
    const { file, bytes } = work.drawing;
    if (!file || bytes) return null;
    assertPagesUnlocked();
    const written = await write(file);
    if (!written) return null;
    await reopen(work, { what, ...pages }, { bytes: null, file: withAppendedBytes(file, written.update) });
    return written.droppedNote;
  });
}

export function toIndexes(pages: readonly PageNumber[]): number[] {
  return pages.map((page) => page - 1);
}
