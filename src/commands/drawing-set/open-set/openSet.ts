import type { SetFile, SetPage, SheetInfo } from "@app/model/drawing-set/set-file/setFile";
import { pagesOfSet, setPageOf } from "@app/model/drawing-set/set-file/setPages";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { askInDialog } from "@app/state/dialogQuestion";
import { Store } from "@app/state/store";
import { noteUnfinished } from "@app/state/unfinishedWork";
import { useStore } from "@app/state/useStore";
import type { DrawingTab } from "@app/state/viewer-store/tabList";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { fileOfTab, type SetDrawing } from "./setDrawings";

/** One drawing of the open set. It stays the same record when the drawings change places. */
export class SetMember {
  /** The tab that it was opened in; the person may have closed that since. */
  tabId: string | null = null;
  /** What became of its bookmarks and title blocks. */
  titles: "unread" | "being read" | "read" = "unread";
  /** As they were when somebody last asked for them. */
  markups: KnownMarkups | null = null;
  /** It was changed since its last save. */
  isUnsaved = false;
  /** Of its file as it was seen last, in bytes. */
  size: number | null = null;
  /** Its pages as they were when its sheets were last looked at. */
  pages: MemberPages | null = null;

  /** Null while nobody has picked its file. */
  constructor(public file: SetDrawing | null) {}
}

interface KnownMarkups {
  readonly store: AnnotationStore;
  /** What the drawing held beside them when it was last left, as its layers. */
  readonly beside: readonly XmlElement[];
}

interface MemberPages {
  /** Each opening names the pages anew. */
  readonly drawingId: string;
  readonly pageIds: readonly string[];
  /** Those of the file from which it would open again. */
  savedPageIds: readonly string[];
  /** By the page's name, with those of deleted pages, which an undo brings back. */
  readonly sheets: ReadonlyMap<string, SheetInfo>;
}

/** The drawing set that is open; there is one at most. */
export interface DrawingSetState {
  /** Null while none is open. */
  readonly set: SetFile | null;
  /** Every sheet of the set, in order. */
  readonly rows: readonly SetPage[];
  /** One for each entry of the set. */
  readonly members: readonly SetMember[];
}

const NO_SET: DrawingSetState = { set: null, rows: [], members: [] };

export const drawingSetStore = new Store<DrawingSetState>(NO_SET);
export const drawingSetState = drawingSetStore.get;

/** Opens a set, or puts a changed one in its place. */
export function showDrawingSet(set: SetFile, members = drawingSetState().members): void {
  const missing = new Set(members.flatMap(({ file }, index) => (file ? [] : [index])));
  drawingSetStore.set({ set, members, rows: pagesOfSet(set, missing) });
}

/** Forgets the set. Its drawings stay open. */
export function closeDrawingSet(): void {
  noteSetKept();
  drawingSetStore.set(NO_SET);
}

/** Tells that what the person did to the set is in a file, or given up; null while there is nothing. */
let forgetEdits: (() => void) | null = null;
let edits = 0;

/** For what the person does to the set itself: its order, and what its sheets are called. */
export function noteSetEdited(): void {
  edits++;
  forgetEdits ??= noteUnfinished("What you changed in the set is not saved in a set file.");
}

/** Whether something of that is in no file yet. */
export const isSetEdited = () => forgetEdits !== null;

export function noteSetKept(): void {
  forgetEdits?.();
  forgetEdits = null;
}

/** For a file of the set as it is now. Gives the function that tells that the person has the file. */
export function beginKeepingSet(): () => void {
  const written = edits;
  return () => {
    if (edits === written) noteSetKept();
  };
}

/** Whether the set may give way. The person is asked when they have worked on it. */
export async function mayLeaveSet(): Promise<boolean> {
  const text = "The order and sheet names that you gave it are not saved in a set file. Its drawings stay open.";
  return forgetEdits === null || askInDialog({ title: "Close the set?", text, action: "Close", danger: true });
}

/** For changes that the members tell by themselves. */
export function tellOfMembers(): void {
  drawingSetStore.set({});
}

export function tabOfMember({ tabId }: SetMember): DrawingTab | null {
  return viewerStore.get().tabs.tabs.find(({ id }) => id === tabId) ?? null;
}

/** The path of a drawing of the set, to speak of it. */
export function pathOfMember(member: SetMember): string | null {
  const { set, members } = drawingSetState();
  return set?.entries[members.indexOf(member)]?.path ?? null;
}

/** The place of the active tab's drawing in the set; -1 when it is in none. */
export function activeEntry(): number {
  return entryOfTab(drawingSetState(), viewerStore.get().tabs.active);
}

/** Whether the drawing in front belongs to the set. */
export function isInSet(): boolean {
  return activeEntry() >= 0;
}

function entryOfTab({ members }: DrawingSetState, tabId: string | null): number {
  return tabId === null ? -1 : members.findIndex((member) => member.tabId === tabId);
}

/** The sheet in view, counted through the whole set; null when it isn't of the set. */
export function currentSetPage(): PageNumber | null {
  return setPageOf(drawingSetState().rows, activeEntry(), appStore.get().page);
}

/** In the form in which links name them. */
export function setEntryPaths(): readonly string[] {
  return drawingSetState().set?.entries.map(({ path }) => path.replaceAll("\\", "/")) ?? [];
}

/** The markups of the set's other drawings, as far as they were open since the set was. */
export interface OtherDrawings {
  readonly known: readonly KnownMarkups[];
  /** How many drawings nobody has opened yet. */
  readonly unknown: number;
}

/** Null when the drawing in front is in no set. */
export function otherDrawingsOfSet(): OtherDrawings | null {
  const active = activeEntry();
  if (active < 0) return null;
  const others = drawingSetState().members.filter((_, entry) => entry !== active);
  const known = others.flatMap((member) => knownMarkups(member) ?? []);
  return { known, unknown: others.length - known.length };
}

/**
 * Follows what becomes of the members' drawings: where they are saved, and what was given up with a closed tab, which is in no
 * drawing. Gives the function that ends it.
 */
export function followMembers(): () => void {
  return viewerStore.subscribe(() => {
    for (const member of drawingSetState().members) {
      const tab = tabOfMember(member);
      if (!tab && member.isUnsaved) member.markups = null;
      member.isUnsaved = tab?.dirty ?? false;
      member.size = tab?.drawing.seen?.size ?? member.size;
      const file = tab ? fileOfTab(tab, member.file) : member.file;
      if (file === member.file) continue;
      member.file = file;
      tellOfMembers();
    }
  });
}

/** They are kept when the tab is closed. */
export function knownMarkups(member: SetMember): KnownMarkups | null {
  const drawing = tabOfMember(member)?.drawing;
  if (drawing?.ownMarkups === "read") member.markups = { store: drawing.store, beside: drawing.beside };
  return member.markups;
}

export function useDrawingSet(): DrawingSetState {
  return useStore(drawingSetStore, (state) => state);
}

/** The sheet of the set that is in view, and the entry whose drawing is in front; null and -1 without one. */
export function useSetPosition(): { readonly setPage: PageNumber | null; readonly entry: number } {
  const state = useDrawingSet();
  const tabId = useViewerStore(({ tabs }) => tabs.active);
  const page = useAppStore((app) => app.page);
  const entry = entryOfTab(state, tabId);
  return { setPage: setPageOf(state.rows, entry, page), entry };
}
