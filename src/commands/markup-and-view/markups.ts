import { keptAuthor } from "@app/model/hub/person";
import { isFixed, type MarkupRow, whyFixed } from "@app/model/markupRow";
import { rowsById } from "@app/model/rowsById";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { DEFAULT_AUTHOR } from "@app/state/authorName";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine, engineFor } from "@app/state/engine-access/adapterAccess";
import type { MarkupEdit } from "@app/state/engine-access/operations/edits";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import type { ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import { type RichTextRun, trimRuns } from "@quorvel/annotations/rich-text/runs/richTextRun";

/** With `reveal` the first of them comes into view. */
export function selectMarkups(ids: readonly string[], reveal = false): void {
  appStore.set({ selection: ids });
  callEngine("Selecting", (adapter) => {
    adapter.select(ids);
    const first = reveal ? adapter.annotationStore()?.get(ids[0] ?? "") : undefined;
    if (!first) return;
    adapter.goTo(first.page + 1);
    adapter.engineHandles()?.viewer.scrollToRect(first.page, first.rect);
  });
}

/**
 * Selects all that can be selected on the page in front. The file's own markups may still have to be read; false when the
 * person went elsewhere meanwhile.
 */
export async function selectPageMarkups(): Promise<boolean> {
  const { page, areMarkupsAwaited } = appStore.get();
  const drawing = frontDrawing();
  if (areMarkupsAwaited) {
    await callEngine("Selecting", (adapter) => adapter.settleBackgroundWork("reading"));
    if (frontDrawing() !== drawing || appStore.get().page !== page) return false;
  }
  const { markups } = appStore.get();
  const ids = markups.filter((markup) => markup.page === page).map(({ id }) => id);
  selectMarkups(ids);
  const taken = engineFor(drawing).engineHandles()?.markup?.selection;
  // Those on hidden and locked layers aren't.
  if (taken && taken.size < appStore.get().selection.length) appStore.set({ selection: taken.ids });
  const { length } = appStore.get().selection;
  if (length > 0) announceLive(`${countText(length, "markup")} selected.`);
  else showToast(ids.length > 0 ? "This page's markups are hidden or locked." : "This page has no markups.");
  return true;
}

/** Changes those of the selected markups that the person may change. */
export function updateSelectedMarkups(edit: MarkupEdit): void {
  const { markups, selection } = appStore.get();
  const rows = rowsById(markups);
  const ids = selection.filter((id) => {
    const row = rows.get(id);
    return !row || takesEdit(row, edit);
  });
  if (ids.length > 0) callEngine("Changing the markup", (adapter) => adapter.updateMarkups(ids, edit));
  else tellFixed("changed", selectedRowsNow());
}

/** Everybody may give a status, and a locked markup can be unlocked. */
function takesEdit(row: MarkupRow, { status, locked }: MarkupEdit): boolean {
  if (status !== undefined) return true;
  return locked === undefined ? !isFixed(row) : !row.notMine;
}

function selectedRowsNow(): readonly MarkupRow[] {
  const { markups, selection } = appStore.get();
  const rows = rowsById(markups);
  // A group has one row, that of its first markup: others in it may still be the person's own.
  return selection.flatMap((id) => rows.get(id) ?? []);
}

/** For when nothing came of what was done to these markups. */
function tellFixed(what: string, rows: readonly MarkupRow[]): void {
  const why = whyFixed(rows);
  if (why) showToast(`Not ${what}: ${why}.`);
}

/** Those that the person may not delete stay, which is said when nothing goes. */
export function deleteSelection(): void {
  const selected = selectedRowsNow();
  const gone = callEngine("Deleting", (adapter) => adapter.deleteSelected());
  // Who clicked one marker may have meant that one.
  const count =
    selected.length === 1 && selected[0]!.measurement?.kind === "count" ? selected[0]!.measurement.value : 0;
  if (gone && count > 1 && gone >= count) showToast(`All ${count} markers deleted. The eraser takes single ones.`);
  else if (gone) announceLive(`${countText(gone, "markup")} deleted.`);
  if (gone === 0) tellFixed("deleted", selected);
}

export function duplicateSelection(): void {
  const count = callEngine("Duplicating", (adapter) => adapter.duplicateSelected());
  if (count) announceLive(`${countText(count, "markup")} duplicated.`);
  else if (appStore.get().selection.length === 0) showToast("Select a markup first.");
  else if (count === 0) tellFixed("duplicated", selectedRowsNow());
}

export function groupSelection(): void {
  const count = callEngine("Grouping", (adapter) => adapter.groupSelected());
  if (count) announceLive(`${countText(count, "markup")} grouped.`);
  else if (count === 0) tellFixed("grouped", selectedRowsNow());
}

export function ungroupSelection(): void {
  const isDone = callEngine("Ungrouping", (adapter) => adapter.ungroupSelected());
  if (isDone === false) tellFixed("ungrouped", selectedRowsNow());
}

export function setMarkupStatus(id: string, status: ReviewStatus): void {
  callEngine("Setting the status", (adapter) => adapter.updateMarkups([id], { status }));
}

/** True once the reply is there: what was typed must not go before. */
export function replyToMarkup(id: string, typed: string, rich?: readonly RichTextRun[] | null): boolean {
  const text = typed.trim();
  if (!text) return false;
  const { author } = appStore.get();
  const isAdded = callEngine("Adding a reply", (adapter) => {
    adapter.addReply(id, text, author, rich && trimRuns(rich));
    return true;
  });
  return isAdded ?? false;
}

/** Adds the person's reaction, or takes it back. */
export function toggleMarkupReaction(id: string, reaction: string): void {
  callEngine("Reacting", (adapter) => adapter.toggleReaction(id, reaction, appStore.get().author));
}

export function deleteReplyCommand(id: string): void {
  callEngine("Deleting the reply", (adapter) => adapter.deleteReply(id));
}

/** The name that new markups carry, now and from now on. */
export function setAuthorName(name: string): void {
  const author = name.trim() || DEFAULT_AUTHOR;
  appStore.set({ author });
  keptAuthor.set(author);
}
