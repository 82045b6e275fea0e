import { changeDrawing } from "@app/commands/pages/command-frame/changeDrawing";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { aboutDrawing, frontDrawing } from "@app/state/drawing/front";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { messageOf } from "@quorvel/core/messageOf";
import { PagesError } from "@quorvel/editing/pages/frame/pagesError";
import {
  REDUCE_STEPS,
  type ReduceResult,
  reduceToTarget,
} from "@quorvel/editing/pages/size/audit-and-reduce/reduceToTarget";
import { BYTES_PER_MB } from "./sizeTexts";

/** It goes on while its dialog is closed. */
interface ReduceState {
  readonly running: boolean;
  /** What is being tried, and its place among all that may be. */
  readonly step: string;
  readonly index: number;
  readonly total: number;
  readonly result: Omit<ReduceResult, "bytes"> | null;
  readonly error: string | null;
}

const IDLE: ReduceState = { running: false, step: "", index: 0, total: 0, result: null, error: null };

const reduceStore = new Store(IDLE);
/** The drawing that the last result is about. */
let reduced: Drawing | null = null;
let control: AbortController | null = null;

export function useReduce(): ReduceState {
  return useStore(reduceStore, (state) => state);
}

export function cancelReduce(): void {
  control?.abort();
}

/** Forgets the last result. */
export function resetReduce(): void {
  if (!reduceStore.get().running) reduceStore.set(IDLE);
}

/** A result that came after its dialog had closed tells nothing of another drawing. */
export function forgetOtherDrawing(): void {
  if (reduced !== frontDrawing()) resetReduce();
}

/** Makes the file of the drawing in front smaller, step by step, until it is under a size. */
export async function reduceFileSizeCommand(megabytes: number): Promise<void> {
  if (reduceStore.get().running) return;
  reduced = frontDrawing();
  control = new AbortController();
  const { signal } = control;
  reduceStore.set({ ...IDLE, running: true, step: "Reading the file", total: REDUCE_STEPS.length + 1 });
  let error: string | null = null;
  const result = await changeDrawing("Reduce file size", async (before, drawing) => {
    try {
      const { bytes, ...reduced } = await reduceToTarget(before, {
        targetBytes: Math.round(megabytes * BYTES_PER_MB),
        signal,
        onProgress: (name, index, total) => reduceStore.set({ step: stepText(name), index, total }),
      });
      return { bytes, result: reduced };
    } catch (cause) {
      if (cause instanceof PagesError && cause.code === "cancelled") {
        showToast(aboutDrawing(drawing, cause.message));
        return { bytes: before, result: null };
      }
      error = messageOf(cause);
      throw cause;
    }
  });
  control = null;
  reduceStore.set({ ...IDLE, result, error });
}

function stepText(name: string): string {
  return name === "free" ? "Dropping what is free" : `Pictures at ${name}`;
}
