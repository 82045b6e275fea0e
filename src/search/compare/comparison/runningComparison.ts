import { isPlainSheetPairing, plainSheetPairs } from "@app/model/sheets/sheetPairs";
import { appStore } from "@app/state/app-store/appStore";
import { onDrawingChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { callEngine, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { CompareChange, CompareState } from "@app/state/viewer-store/compareState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { SheetOverlay } from "../raster/sheetOverlay";
import { type PagePair, type SheetNames, sheetInfoOf } from "./changeList";
import { closeCompare } from "./closeCompare";
import { type ComparedSide, frontSide, openSide, withSeenContent } from "./comparedSide";
import { ComparePanes } from "./comparePanes";
import { Comparison, type ComparisonParts, changeCompare, type SideName } from "./comparison";

export interface CompareOptions {
  /** The drawing that was in front when the person asked. Without it the one in front now. */
  readonly of?: Drawing | null;
  /** The open drawing that the chosen content is of. */
  readonly chosenDrawing?: Drawing | null;
  /** The chosen file is the revision, and the drawing in front the original. */
  readonly chosenRevised: boolean;
  /** Page by page, unless they are given. */
  readonly pairs?: readonly PagePair[];
  readonly names?: SheetNames;
  readonly markedOnly?: boolean;
}

type PaneHosts = { readonly [side in SideName]: HTMLElement };

/** The comparison that the person looks at. */
let running: Comparison | null = null;
let panes: ComparePanes | null = null;
let paneHosts: PaneHosts | null = null;
let stopWatching = () => {};
/** The comparison that waits for its file. */
let starting = new AbortController();

export function runningComparison(): Comparison | null {
  return running;
}

/** Compares the drawing in front with another file. A failure is shown. */
export async function startComparison(
  content: Uint8Array | BlobLike,
  name: string,
  options: CompareOptions,
): Promise<void> {
  closeCompare();
  starting.abort();
  starting = new AbortController();
  const { signal } = starting;
  const { of: drawing = frontDrawing() } = options;
  let chosen: ComparedSide | null = null;
  let front: ComparedSide | null = null;
  try {
    chosen = await openSide(content, name, signal, options.chosenDrawing);
    chosen = await withSeenContent(chosen, signal);
    front = frontSide();
    if (front) front = await withSeenContent(front, signal);
    signal.throwIfAborted();
    if (!front || frontDrawing() !== drawing) throw new Error("Another drawing was opened meanwhile.");
    const { chosenRevised, names, markedOnly = false } = options;
    const sides = chosenRevised ? { old: front, new: chosen } : { old: chosen, new: front };
    const [oldCount, newCount] = [sides.old.backend.pageCount, sides.new.backend.pageCount];
    const pairs = options.pairs ?? plainSheetPairs(oldCount, newCount);
    const isPlain = isPlainSheetPairing(
      pairs.map((pair) => ({ ...pair, confidence: 1, by: null })),
      oldCount,
      newCount,
    );
    begin({ sides, pairs, names: isPlain ? null : (names ?? null), markedOnly }, {});
    void running?.build();
  } catch (error) {
    chosen?.close();
    front?.close();
    if (!signal.aborted) reportEngineFailure("Comparing the drawings", error);
  }
}

/** Shows the drawing in front twice, each time with a page and a zoom of its own. */
export function compareWithItself(): void {
  closeCompare();
  const front = frontSide();
  if (!front) return;
  const count = front.backend.pageCount;
  const parts = { sides: { old: front, new: front }, pairs: plainSheetPairs(count, count), names: null };
  begin(
    { ...parts, markedOnly: false },
    { sheet: appStore.get().page, busy: false, highlight: false, listView: "hidden", same: true, sync: false },
  );
}

function begin(parts: ComparisonParts, state: Partial<CompareState>): void {
  const { sides } = parts;
  running = new Comparison(parts);
  // Nobody sees what is selected now, and a key could delete it.
  callEngine("Selecting markups", (adapter) => adapter.select([]));
  viewerStore.set({
    compare: {
      ...{ mode: "side", oldName: sides.old.name, newName: sides.new.name },
      ...{ sync: viewerStore.get().settings.compareSync, align: true },
      ...{ sheet: 1, sheets: parts.pairs.length, sheetInfo: running.sheets.map(sheetInfoOf) },
      ...{ busy: true, comparedSheets: 0, changes: [], query: "", selected: null, selections: 0 },
      ...{ highlight: true, error: null, picks: null, linedUp: [] },
      ...{ showHeldText: false, heldText: 0, heldChanges: [] },
      ...{ showOutsideText: false, outsideText: 0, outsideChanges: [] },
      ...{ coarseText: [], failedSheets: [], wordByWord: null, wordLimit: [], listView: "side", same: false },
      ...state,
    },
  });
  stopWatching = watch();
}

/** Others end a comparison by clearing its state; and it can't outlive the pages that it compares. */
function watch(): () => void {
  const drawing = frontDrawing();
  const pageIds = drawing?.pageIds;
  let shown = viewerStore.get().compare;
  const offs = [
    viewerStore.subscribe(() => {
      const { compare } = viewerStore.get();
      const isMarkedAnew = (["changes", "selected", "highlight"] as const).some(
        (key) => compare?.[key] !== shown?.[key],
      );
      shown = compare;
      if (!compare) end();
      else if (isMarkedAnew) panes?.markSoon();
    }),
    onFrontChange(closeCompare),
    onDrawingChange((changed: Drawing) => {
      if (changed === drawing && changed.pageIds !== pageIds) closeCompare();
    }),
  ];
  return () => {
    for (const off of offs) off();
  };
}

function end(): void {
  stopWatching();
  panes?.close();
  panes = null;
  running?.close();
  running = null;
}

/** Shows both drawings in these elements, until the function that it gives is called. */
export function mountPanes(hosts: PaneHosts): () => void {
  paneHosts = hosts;
  showPanes();
  return () => {
    if (paneHosts !== hosts) return;
    paneHosts = null;
    showPanes();
  };
}

function showPanes(): void {
  panes?.close();
  panes = running && paneHosts && new ComparePanes(paneHosts, running);
}

export function swapSides(): void {
  if (!running) return;
  running.swap();
  showPanes();
  void running.build();
}

/** Whether the revision is moved a little to fit the original. */
export function setAlign(align: boolean): void {
  changeCompare({ align });
  void running?.build();
}

/** Lets the person pick the same two points on both sheets. */
export function pickPoints(): void {
  changeCompare({ picks: { old: [], new: [] }, mode: "side" });
}

export function cancelPicks(): void {
  changeCompare({ picks: null, mode: "overlay" });
}

export function removeLineUp(sheet: number): void {
  running?.lineUp(sheet, null);
  void running?.build();
}

export function showMoreText(which: "showHeldText" | "showOutsideText"): void {
  changeCompare({ [which]: true });
  void running?.build();
}

export function listWordByWord(): void {
  const comparison = running;
  comparison?.listWordByWord().catch((error) => {
    if (comparison !== running) return; // it was closed, and its drawings with it
    changeCompare({ wordByWord: null });
    reportEngineFailure("Listing the words", error);
  });
}

export function selectChange(change: CompareChange): void {
  const { selections = 0 } = viewerStore.get().compare ?? {};
  changeCompare({ selected: change.id, selections: selections + 1, sheet: change.sheet });
  panes?.showChange(change);
}

/** Of both panes. */
export function zoomPanes(factor: number | "fit"): void {
  panes?.zoom(factor);
}

/** Null when neither drawing has the sheet. */
export async function overlayOfSheet(sheet: number): Promise<SheetOverlay | null> {
  return (await running?.compareSheet(sheet))?.overlay ?? null;
}
