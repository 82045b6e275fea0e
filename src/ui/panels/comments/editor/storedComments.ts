import { showToast } from "@app/state/app-store/toasts";
import { copyText } from "@app/state/copyText";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { hasRunStyle, type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { runsToRichText } from "@quorvel/annotations/rich-text/runs/writeRuns";

interface Commented {
  readonly rich?: readonly RichTextRun[];
}

export function commentRuns({ contents, rich }: Commented & { readonly contents: string }): readonly RichTextRun[] {
  return rich ?? (contents ? [{ text: contents }] : []);
}

export function replyRuns({ text, rich }: Commented & { readonly text: string }): readonly RichTextRun[] {
  return rich ?? (text ? [{ text }] : []);
}

/** Stores the comment of a markup, or the text of a reply. */
export function storeComment(id: string, runs: readonly RichTextRun[]): void {
  if (offerTextOfGone(id, runsText(runs))) return;
  callEngine("Changing the comment", (adapter) => adapter.updateMarkups([id], commentOf(runs)));
}

/** The text as the markup has it. */
export function commentOf(runs: readonly RichTextRun[]): {
  readonly contents: string;
  readonly richContents: string | null;
} {
  return { contents: runsText(runs), richContents: hasRunStyle(runs) ? runsToRichText(runs) : null };
}

/** Gives back what was typed about a markup that somebody else deleted meanwhile. False while it is still there. */
export function offerTextOfGone(id: string, text: string): boolean {
  const drawing = frontDrawing();
  if (!drawing?.heldIds.has(id) || drawing.store.has(id)) return false;
  if (text.trim() !== "") {
    const run = () => void copyText(text);
    showToast("The markup that you were writing about was deleted.", "info", { label: "Copy your text", run });
  }
  return true;
}
