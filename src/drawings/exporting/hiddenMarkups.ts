import type { MarkupRow } from "@app/model/markupRow";
import { type HideMode, idsWithReplies, withoutIds } from "@app/model/measuring/rules/leftOutMarkups";
import { withMeasuredMembers } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";

/** Whether the view hides every markup. */
export function allMarkupsHidden(): boolean {
  return hiddenMarkupHooks.hideMarkups?.() ?? false;
}

export function hideModeOfView(): HideMode {
  return allMarkupsHidden() ? "leave-out-all" : "leave-out";
}

export function hiddenLeftOutText(count: number): string {
  return `${count} hidden ${count === 1 ? "markup" : "markups"} left out.`;
}

/** The markups and replies that exports leave out: all of them, where nobody can tell which are hidden. */
export function hiddenMarkupIdSet(): ReadonlySet<string> {
  try {
    return engineInFront().hiddenMarkupIds(allMarkupsHidden());
  } catch {
    return idsWithReplies(withMeasuredMembers(appStore.get().markups));
  }
}

export interface ExportRecords {
  readonly records: readonly MarkupRow[];
  /** How many rows are left out. */
  readonly left: number;
}

export function recordsForExport(): ExportRecords {
  const { markups } = appStore.get();
  const hidden = hiddenMarkupIdSet();
  const left = withMeasuredMembers(markups).filter(({ id }) => hidden.has(id)).length;
  return { records: withoutIds(markups, hidden), left };
}

/** The same once the file's own markups were read: a list would lack them, and nobody would know. */
export async function recordsOnceRead(): Promise<ExportRecords> {
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork("reading");
  assertInFront(drawing);
  return recordsForExport();
}

/** Fails without an engine. */
export function countHiddenMarkupsStrict(): number {
  return engineInFront().hiddenMarkupCount(allMarkupsHidden());
}

export function countHiddenMarkups(): number {
  try {
    return countHiddenMarkupsStrict();
  } catch {
    return 0;
  }
}

/** Whether a markup that is left out can still be read in the signed part of the file: true where nobody can tell. */
export function hiddenStaysSigned(): boolean {
  try {
    return engineInFront().leftOutStaysSigned(allMarkupsHidden());
  } catch {
    return true;
  }
}

export function signedCopyWarning(count: number): string {
  const what = count === 1 ? "The hidden markup is" : `The ${count} hidden markups are`;
  return (
    `This file is signed, so the copy keeps its signed part as it is. ${what} left out of the markups added to the ` +
    "copy, but one that came with the file can still be read from the signed part."
  );
}
