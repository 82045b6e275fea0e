/*
 * Keeps the state of a split for its dialog: whether one is running, the last message, and the
 * controller that stops it. A success is worded by the caller's `textOf`, a refusal by its own
 * reason.
 */
import type { Refusal } from "@app/model/refusal";
import { showToast } from "@app/state/app-store/toasts";
import { untilFinished } from "@app/state/unfinishedWork";
import { useEffect, useRef, useState } from "react";

interface SplitMessage {
  readonly ok: boolean;
  readonly text: string;
}

/** One split at a time. It ends with its dialog; what came of it is told all the same. */
export function useSplitRun() {
  const [isSplitting, setIsSplitting] = useState(false);
  const [message, setMessage] = useState<SplitMessage | null>(null);
  const control = useRef<AbortController | null>(null);
  // Reads the ref at unmount, so it stops the latest run and not the one known at mount.
  useEffect(() => () => control.current?.abort(), []);

  const run = async <Saved extends { readonly ok: true }>(
    split: (signal: AbortSignal) => Promise<Saved | Refusal>,
    textOf: (saved: Saved) => string,
  ): Promise<void> => {
    // An aborted controller cannot be used again, so each run gets a new one.
    control.current = new AbortController();
    const { signal } = control.current;
    setIsSplitting(true);
    setMessage(null);
    const saved = await untilFinished("Split", () => split(signal));
    const text = saved.ok ? textOf(saved) : saved.reason;
    // The dialog is gone by now, so a toast carries the text and no state is set.
    if (signal.aborted) return showToast(text);
    setIsSplitting(false);
    setMessage({ ok: saved.ok, text });
  };
  return { isSplitting, message, run, forget: () => setMessage(null) };
}
