import { savedToolMode } from "@app/adapter/tools/toolSets";
import {
  isCounterOf,
  type NumberingCounter,
  numberingAfterPageMove,
  type PlacedMarker,
} from "@app/model/count-numbering/numbering";
import {
  adoptExistingNumbers,
  type NumberChange,
  renumberAfterInsert,
  renumberAfterRemoval,
} from "@app/model/count-numbering/renumbering";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { callEngine, engineFor } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { canEditMarkup } from "@quorvel/tools/selection/markupSelection";
import { chestHistory } from "../model/chestHistory";
import { countedDrawing, isNumbering, type NumberingTool, putCounters } from "./counters";
import { finishEarlyPlacements, finishPlacement } from "./placedMarkups";
import { afterPress } from "./pointerPress";
import { labelledMarkups } from "./standingNumbers";

const MAX_DELETED = 500;

interface DeletedMarker {
  readonly toolId: string;
  readonly marker: PlacedMarker;
}

/** What the tools have counted in a drawing when it was last left. A tool itself remembers only its last drawing. */
interface KeptNumbers {
  readonly pageIds: readonly string[];
  readonly tools: readonly CountingTool[];
  readonly deleted: Map<string, DeletedMarker>;
  readonly nextOn: Map<string, number>;
}

type CountingTool = NumberingTool & { readonly counter: NumberingCounter };

const kept = new WeakMap<Drawing, KeptNumbers>();

/** Keeps the numbers of saved tools in line with the markups of the drawing in front. */
export class DrawingNumbers {
  readonly #deleted: Map<string, DeletedMarker>;
  /** The next number by tool and page id, also of pages that are gone: an undo brings them back. */
  readonly #nextOn: Map<string, number>;
  /** The ids of markups that went while the drawing was in front. */
  readonly #gone = new Set<string>();
  readonly #offs: (() => void)[] = [];
  #name: string;
  /** The pages that the counters speak of. */
  #pageIds: readonly string[];
  #isLearning = false;
  #hasEnded = false;

  constructor(private readonly drawing: Drawing) {
    const before = kept.get(drawing);
    this.#deleted = before?.deleted ?? new Map();
    this.#nextOn = before?.nextOn ?? new Map();
    this.#name = countedDrawing(drawing);
    this.#pageIds = drawing.pageIds;
    if (before) this.#takeUp(before);
    this.#offs.push(
      drawing.store.events.on("change", (change) => this.#follow(change)),
      appStore.subscribe(() => {
        this.#followName();
        this.#followPages();
        finishEarlyPlacements(drawing);
      }),
    );
    const tools = engineFor(drawing).engineHandles()?.markup?.tools;
    if (tools) this.#offs.push(tools.events.on("annotation-added", ({ annotation }) => this.#finishDrawn(annotation)));
    this.#learnSoon();
  }

  end(): void {
    this.#hasEnded = true;
    for (const off of this.#offs.splice(0)) off();
    const [pageIds, deleted, nextOn] = [this.#pageIds, this.#deleted, this.#nextOn];
    kept.set(this.drawing, { pageIds, tools: this.#tools(), deleted, nextOn });
  }

  /** Those that have counted in this drawing. */
  #tools(): CountingTool[] {
    return appStore
      .get()
      .savedTools.filter(isNumbering)
      .flatMap((tool) => (isCounterOf(tool.counter, this.#name) ? [{ ...tool, counter: tool.counter }] : []));
  }

  /** The drawing is back: its pages may have moved meanwhile, and the tools may have counted elsewhere. */
  #takeUp({ pageIds, tools }: KeptNumbers): void {
    const { savedTools } = appStore.get();
    const counters = tools.flatMap(({ id, sequence, counter }) => {
      // A tool that got another numbering meanwhile begins anew.
      if (!savedTools.some((tool) => tool.id === id && tool.sequence === sequence)) return [];
      const here = { ...counter, doc: this.#name };
      return [[id, this.#onPresentPages(id, here, pageIds)] as const];
    });
    putCounters(new Map(counters));
  }

  /** Pages may move while the drawing stays in front. */
  #followPages(): void {
    const before = this.#pageIds;
    if (before === this.drawing.pageIds) return;
    const counters = this.#tools().map(({ id, counter }) => [id, this.#onPresentPages(id, counter, before)] as const);
    this.#pageIds = this.drawing.pageIds;
    putCounters(new Map(counters));
  }

  /** A tool's counter from when the drawing had the pages `before`. */
  #onPresentPages(toolId: string, counter: NumberingCounter, before: readonly string[]): NumberingCounter {
    const { pageIds } = this.drawing;
    if (isSameList(before, pageIds)) return counter;
    for (const [page, next] of Object.entries(counter.pages))
      this.#nextOn.set(`${toolId} ${before[Number(page)]}`, next);
    const places = new Map(pageIds.map((id, place): [string, PageIndex] => [id, place]));
    const moved = numberingAfterPageMove(
      counter,
      before.map((id) => places.get(id) ?? null),
    );
    const known = new Set(before);
    const returned = pageIds.flatMap((id, place) => {
      const next = known.has(id) ? undefined : this.#nextOn.get(`${toolId} ${id}`);
      return next === undefined ? [] : [[place, next] as const];
    });
    return { ...moved, pages: { ...moved.pages, ...Object.fromEntries(returned) } };
  }

  /** Saving under another name makes it no other drawing. */
  #followName(): void {
    const name = countedDrawing(this.drawing);
    if (name === this.#name) return;
    const counters = this.#tools().map(({ id, counter }) => [id, { ...counter, doc: name }] as const);
    this.#name = name;
    putCounters(new Map(counters));
  }

  /** Markups that are read from files, or that go along with their pages, are neither drawn nor deleted by anyone. */
  #follow({ origin, added, removed }: StoreChange): void {
    if (origin === "import") {
      this.#learnSoon();
      return;
    }
    if (origin !== "remote") chestHistory.set({ isLatest: false });
    for (const { id } of removed) this.#gone.add(id);
    if (added.length + removed.length === 0 || this.#tools().length + this.#deleted.size === 0) return;
    const isWritten = origin === "undo" || origin === "redo";
    afterPress(() => {
      if (this.#hasEnded) return;
      const changes = [...this.#forget(removed), ...this.#bringBack(added)];
      // Undo and redo bring the texts along; to write any would cost what can be redone.
      if (!isWritten) writeNumbers(changes, removed[0]?.id ?? added[0]?.id);
    });
  }

  /**
   * Where a number stands on a markup that the person may not change, all keep theirs. So they do where it stands on one
   * that was never here: the same drawing is open in another window then, and the tool counts in both.
   */
  #numberingOf({ sequence, counter }: CountingTool): CountingTool["sequence"] {
    const { store } = this.drawing;
    const rights = store.rights;
    const isFixed = (id: string) => {
      const markup = store.get(id);
      return markup !== undefined && !canEditMarkup(markup, rights);
    };
    const isElsewhere = (id: string) => !store.has(id) && !this.#gone.has(id);
    return counter.placed?.some(({ ids }) => isElsewhere(ids[0]!) || ids.some(isFixed))
      ? { ...sequence, renumber: false }
      : sequence;
  }

  /** Closes up the numbers of those that stay. */
  #forget(removed: readonly Annotation[]): readonly NumberChange[] {
    const ids = new Set(removed.map(({ id }) => id).filter((id) => !this.drawing.store.has(id)));
    if (ids.size === 0) return [];
    const counters = new Map<string, NumberingCounter>();
    const changes = this.#tools().flatMap((tool) => {
      const { id: toolId, counter } = tool;
      const left = renumberAfterRemoval(this.#numberingOf(tool), counter, ids);
      for (const marker of left.removed) this.#remember(marker, toolId);
      counters.set(toolId, left.counter);
      return left.changes;
    });
    putCounters(counters);
    return changes;
  }

  #remember(marker: PlacedMarker, toolId: string): void {
    const id = marker.ids[0]!;
    this.#deleted.delete(id);
    this.#deleted.set(id, { toolId, marker });
    if (this.#deleted.size > MAX_DELETED) this.#deleted.delete(this.#deleted.keys().next().value!);
  }

  /** Markers that come back take their places in the order again. */
  #bringBack(added: readonly Annotation[]): readonly NumberChange[] {
    const back = added.flatMap(({ id }) => this.#deleted.get(id) ?? []);
    if (back.length === 0) return [];
    const counters = new Map<string, NumberingCounter>();
    const changes = this.#tools().flatMap((tool) => {
      const { id: toolId, counter } = tool;
      const markers = back.filter((entry) => entry.toolId === toolId).map(({ marker }) => marker);
      if (markers.length === 0) return [];
      const result = renumberAfterInsert(this.#numberingOf(tool), counter, markers);
      counters.set(toolId, result.counter);
      return result.changes;
    });
    for (const { marker } of back) this.#deleted.delete(marker.ids[0]!);
    putCounters(counters);
    return changes;
  }

  /** A markup that was drawn with the style of a saved tool gets what the tool adds to it. */
  #finishDrawn({ id, page, inReplyTo }: Annotation): void {
    const { savedTools, activeSavedTool } = appStore.get();
    const tool = savedTools.find((candidate) => candidate.id === activeSavedTool);
    if (!tool || inReplyTo !== null || savedToolMode(tool) !== "properties") return;
    afterPress(() => {
      if (!this.#hasEnded && this.drawing.store.has(id)) finishPlacement(tool.id, { page, ids: [id], isDrawn: true });
    });
  }

  #learnSoon(): void {
    if (this.#isLearning) return;
    this.#isLearning = true;
    setTimeout(() => {
      this.#isLearning = false;
      if (!this.#hasEnded) this.#learn();
    });
  }

  /** Finds the markers on the sheets that the counters don't know, and forgets those that are not there. */
  #learn(): void {
    this.#followPages();
    const tools = this.#tools();
    // Until the file's own markups are read, they only seem to be gone.
    if (tools.length === 0 || this.drawing.ownMarkups === "unread") return;
    const markups = labelledMarkups();
    const counters = tools.map(({ id, sequence, counter }) => {
      const { placed, ...rest } = counter;
      const there = placed?.filter(({ ids }) => this.drawing.store.has(ids[0]!)) ?? [];
      const present = there.length === (placed?.length ?? 0) ? counter : { ...rest, placed: there };
      const others = tools.filter((tool) => tool.id !== id).map((tool) => tool.sequence);
      return [id, adoptExistingNumbers(sequence, present, markups, others)] as const;
    });
    putCounters(new Map(counters));
  }
}

/** Takes part in the step that made or deleted the markup of this id. */
function writeNumbers(changes: readonly NumberChange[], id: string | undefined): void {
  if (changes.length === 0) return;
  callEngine("Renumbering", (adapter) =>
    adapter.asOneHistoryStep(() => {
      for (const { ids, text } of changes) adapter.setChestTagText(ids, text);
    }, id),
  );
}
