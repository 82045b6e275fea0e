import { showToast } from "@app/state/app-store/toasts";
import { copyText } from "@app/state/copyText";
import { frontDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { keepWhenTypingEnds } from "@app/state/textEditing";
import { hasRunStyle, type RichTextRun, runsText } from "@quorvel/annotations/rich-text/runs/richTextRun";
import { runsToRichText } from "@quorvel/annotations/rich-text/runs/writeRuns";
import { useEffect, useState } from "react";
import { isSameRuns } from "./editorContent";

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
  const richContents = hasRunStyle(runs) ? runsToRichText(runs) : null;
  callEngine("Changing the comment", (adapter) =>
    adapter.updateMarkups([id], { contents: runsText(runs), richContents }),
  );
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

/** What is typed in a field until it is stored. */
export class KeptText {
  #stored: readonly RichTextRun[];
  #typed: readonly RichTextRun[] | null = null;
  readonly #store: (runs: readonly RichTextRun[]) => void;

  constructor(stored: readonly RichTextRun[], store: (runs: readonly RichTextRun[]) => void) {
    this.#stored = stored;
    this.#store = store;
  }

  change(runs: readonly RichTextRun[]): void {
    this.#typed = runs;
  }

  /** Stores the text if it was changed. */
  keep(): void {
    const runs = this.drop();
    if (!runs) return;
    this.#stored = runs;
    this.#store(runs);
  }

  /** Forgets what was typed, and gives it if it changed the text. */
  drop(): readonly RichTextRun[] | null {
    const runs = this.#typed;
    this.#typed = null;
    return runs && !isSameRuns(runs, this.#stored) ? runs : null;
  }
}

/**
 * Text is stored when its field is left, and also when that goes away, the drawing is saved or left, or the page closes.
 * Whoever shows another text gives the component another key.
 */
export function useKeptText(stored: readonly RichTextRun[], store: (runs: readonly RichTextRun[]) => void): KeptText {
  const [text] = useState(() => new KeptText(stored, store));
  useEffect(() => {
    const keep = () => text.keep();
    const stop = keepWhenTypingEnds(keep);
    // Before the question whether unsaved changes may be lost.
    window.addEventListener("beforeunload", keep, true);
    return () => {
      stop();
      window.removeEventListener("beforeunload", keep, true);
      keep();
    };
  }, [text]);
  return text;
}
