import type { PageScope } from "@app/model/measuring/rules/pageScopes";
import { showToast } from "@app/state/app-store/toasts";
import { onFrontChange, onOtherDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { CutSymbol } from "../matching/symbolHue";

export interface FindSimilarSettings {
  readonly scope: PageScope;
  /** The pages as typed. */
  readonly range: string;
  readonly threshold: number;
  /** Whether turned and flipped copies count. */
  readonly rotations: boolean;
  /** The name of the count that copies are added to. */
  readonly group: string;
}

export type HitState = "pending" | "accepted" | "rejected";

export interface SymbolHit {
  readonly id: string;
  readonly page: PageIndex;
  /** In PDF units. */
  readonly rect: Rect;
  readonly score: number;
  /** The first word that stands beside it. */
  readonly tag: string | null;
  readonly state: HitState;
}

/** The symbol that was boxed on a page. */
export interface PickedSymbol extends CutSymbol {
  readonly page: PageNumber;
  readonly rect: Rect;
  /** Pixels of the picture for each point of paper. */
  readonly scale: number;
}

export interface FoundHits {
  /** Tells one search from the next. */
  readonly search: AbortController;
  /** The drawing's pages as they were searched: when others stand there, the hits are no longer right. */
  readonly pageIds: readonly string[];
  /** Those that were searched. */
  readonly pages: readonly PageIndex[];
  readonly hits: readonly SymbolHit[];
}

interface FindSimilarState {
  readonly open: boolean;
  readonly settings: FindSimilarSettings;
  /** The next drag over the sheets boxes the symbol. */
  readonly isPicking: boolean;
  readonly picked: PickedSymbol | null;
  /** Null before the first search. */
  readonly found: FoundHits | null;
  /** The tag whose hits are shown: null for all, empty for those without one. */
  readonly tag: string | null;
  /** The search that is running, and how much of it is done, from 0 to 1. */
  readonly search: AbortController | null;
  readonly progress: number;
}

const NOTHING_FOUND = { found: null, tag: null } as const;

export const findSimilarStore = new Store<FindSimilarState>({
  open: false,
  settings: { scope: "page", range: "", threshold: 0.85, rotations: true, group: "" },
  isPicking: false,
  picked: null,
  ...NOTHING_FOUND,
  search: null,
  progress: 0,
});

export function openFindSimilar(): void {
  findSimilarStore.set({ open: true });
}

export function closeFindSimilar(): void {
  cancelSearch();
  findSimilarStore.set({ open: false, isPicking: false });
}

export function cancelSearch(): void {
  findSimilarStore.get().search?.abort();
  findSimilarStore.set({ search: null });
}

export function changeSettings(changes: Partial<FindSimilarSettings>): void {
  findSimilarStore.set(({ settings }) => ({ settings: { ...settings, ...changes } }));
}

export function pickSymbol(picked: PickedSymbol): void {
  cancelSearch();
  findSimilarStore.set({ picked, ...NOTHING_FOUND });
}

export function setHits(hits: readonly SymbolHit[]): void {
  findSimilarStore.set(({ found }) => ({ found: found && { ...found, hits } }));
}

export function forgetSimilar(): void {
  findSimilarStore.set(NOTHING_FOUND);
}

// Whoever chose all pages of one drawing, or some, didn't mean those of the next.
onOtherDrawing(() => changeSettings({ scope: "page", range: "" }));

// A symbol and its copies belong to the drawing that they were found in.
onFrontChange(() => {
  const { picked, search } = findSimilarStore.get();
  if (search) showToast("Find similar stopped, since its drawing is no longer in front");
  cancelSearch();
  if (picked) findSimilarStore.set({ isPicking: false, picked: null, ...NOTHING_FOUND });
});
