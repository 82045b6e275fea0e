import { countText } from "@app/model/wording";
import { frontDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import type { AddedLinks } from "../batch-links/batchLinkMarkups";
import type { LeftOutFiles } from "../batch-links/scanBatchLinks";
import { drawingSetState } from "../open-set/openSet";

interface BatchLinkDialogState {
  readonly isOpen: boolean;
  /** The links that were added last, and the drawing that was in front then. */
  readonly last: { readonly added: readonly AddedLinks[]; readonly drawingId: string } | null;
}

/** The Batch Link dialog, and what it remembers from one opening to the next. */
export const batchLinkStore = new Store<BatchLinkDialogState>({ isOpen: false, last: null });

export function openBatchLink(): void {
  batchLinkStore.set({ isOpen: true });
}

export function closeBatchLink(): void {
  batchLinkStore.set({ isOpen: false });
}

export function rememberBatch(added: readonly AddedLinks[]): void {
  const drawingId = frontDrawing()?.id;
  if (drawingId !== undefined && added.length > 0) batchLinkStore.set({ last: { added, drawingId } });
}

/** How many links could be taken back here: none on another drawing, or with another set. */
export function countUndoable({ last }: BatchLinkDialogState): number {
  if (!last) return 0;
  const { members } = drawingSetState();
  const isHere = ({ member }: AddedLinks) =>
    member ? members.includes(member) : frontDrawing()?.id === last.drawingId;
  return last.added.filter(isHere).reduce((sum, { ids }) => sum + ids.length, 0);
}

/** What couldn't be taken back can be tried again. */
export async function undoBatch(): Promise<number> {
  const { last } = batchLinkStore.get();
  if (!last) return 0;
  const drawing = frontDrawing();
  const { removeBatchLinks } = await import("../batch-links/batchLinkMarkups");
  const { count, left } = await removeBatchLinks(last.added, drawing);
  batchLinkStore.set({ last: left.length > 0 ? { ...last, added: left } : null });
  return count;
}

/** About files that a run had to leave out; empty when it has them all. */
export function leftOutText({ loading, unopened }: LeftOutFiles): string {
  const are = loading.length === 1 ? "is" : "are";
  return [
    loading.length > 0 && `${leftOut(loading, `${are} still loading`)}: run Batch Link again.`,
    unopened.length > 0 && `${leftOut(unopened, "could not be opened")}.`,
  ]
    .filter(Boolean)
    .join(" ");
}

function leftOut(names: readonly string[], why: string): string {
  const more = names.length > 2 ? ` and ${names.length - 2} more` : "";
  const were = names.length === 1 ? "was" : "were";
  return `${countText(names.length, "file")} ${why} and ${were} left out (${names.slice(0, 2).join(", ")}${more})`;
}
