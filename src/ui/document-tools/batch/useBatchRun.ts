/*
 * Runs a batch action over picked files or the drawing in front, and holds what can be shown of
 * the run. start collects and checks the input, opens a sink where one is needed, and gives
 * runBatch callbacks that write progress and records into the state. cancel stops nothing by
 * itself: it sets a flag that the run and the sink can ask for. Records, message and savedIn
 * outlast the run until the next start resets them, and batchProgressText makes one line of the
 * progress.
 */
import type { BatchAction } from "@app/commands/document-tools/action-lists/checkAction";
import type { FileRecord } from "@app/commands/document-tools/batch-runner/batchRecords";
import {
  type BatchFile,
  type BatchOptions,
  type BatchProgress,
  checkBatchFiles,
} from "@app/commands/document-tools/batch-runner/runBatch";
import type { ResultSink } from "@app/commands/document-tools/batch-runner/sinks";
import { TimeLeft } from "@app/commands/document-tools/batch-runner/timeLeft";
import type { Logo } from "@app/commands/document-tools/steps/logo";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { untilFinished } from "@app/state/unfinishedWork";
import { useRef, useState } from "react";
import type { TypedNumbering } from "../BatesFields";
import { type Delivery, openSink } from "./deliveries";
import { openDrawingFile } from "./openDrawingFile";

export interface BatchRequest {
  readonly action: BatchAction;
  /** Null for the drawing in front. */
  readonly files: readonly BatchFile[] | null;
  readonly delivery: Delivery;
  readonly bates: TypedNumbering | null;
  readonly logo: Logo | null;
}

export interface BatchState {
  readonly isRunning: boolean;
  readonly isCancelling: boolean;
  /** Null before the first file begins. */
  readonly progress: { readonly at: BatchProgress; readonly timeLeft: string } | null;
  readonly actionName: string;
  /** The drawing that it runs on; null for picked files. */
  readonly drawing: Drawing | null;
  readonly total: number;
  readonly records: readonly FileRecord[];
  /** Where the results were saved; null while they are only here. */
  readonly savedIn: string | null;
  readonly message: string | null;
}

const IDLE: BatchState = {
  isRunning: false,
  isCancelling: false,
  progress: null,
  actionName: "",
  drawing: null,
  total: 0,
  records: [],
  savedIn: null,
  message: null,
};

const NO_FOLDER = "No folder was chosen, so nothing was run";

/** One run after the other, and what came of the last one. */
export function useBatchRun() {
  const [state, setState] = useState(IDLE);
  // A ref and not state: the callbacks made in start outlive the render they came from and must
  // see the flag as it is now.
  const isCancelled = useRef(false);
  const change = (members: Partial<BatchState>) => setState((before) => ({ ...before, ...members }));

  const start = async ({ action, files, delivery, bates, logo }: BatchRequest) => {
    if (sessionRefuses("saveCopy")) return;
    isCancelled.current = false;
    // Starting from IDLE drops the records and the message of the last run. The drawing is noted
    // before the first await, while it is still the one the run was started on.
    setState({ ...IDLE, isRunning: true, actionName: action.name, drawing: files ? null : frontDrawing() });
    let sink: ResultSink | null = null;
    try {
      const chosen = files ?? [await openDrawingFile()];
      const problem = checkBatchFiles(chosen);
      if (problem) throw new Error(problem);
      // The drawing in front gets no sink whatever the delivery says, and neither does a zip. Then
      // there is no save option, and savedIn stays null.
      if (files && delivery !== "zip") {
        sink = await openSink(delivery, action.name);
        if (!sink) throw new Error(NO_FOLDER);
      }
      const { runBatch } = await import("@app/commands/document-tools/batch-runner/runBatch");
      // The clock starts after the folder is chosen and the code is loaded, so that waiting does
      // not count in the time left.
      const [timeLeft, begun] = [new TimeLeft(), performance.now()];
      change({ total: chosen.length, savedIn: sink?.where ?? null });
      const options: BatchOptions = {
        logo,
        bates,
        isCancelled: () => isCancelled.current,
        onProgress: (at) =>
          change({ progress: { at, timeLeft: timeLeft.text(at, (performance.now() - begun) / 1000) } }),
        // Appends to the state as it is by then, so two records that arrive before a render are
        // both kept.
        onFileDone: (record) => setState((before) => ({ ...before, records: [...before.records, record] })),
        ...(sink && { save: (name, bytes) => sink!.put(name, bytes, () => isCancelled.current) }),
      };
      await untilFinished("Batch actions", () => runBatch(action, chosen, options));
    } catch (error) {
      // Covers a thrown null and an error with an empty message, which would otherwise show
      // nothing.
      change({ message: (error as Error | null)?.message || "The batch could not be run" });
    } finally {
      // The sink is ended after a failure or a cancel too. If its promise rejects, that is just
      // logged, so the next line still ends the running state.
      await Promise.resolve(sink?.end?.()).catch((error) => console.warn("The folder was not closed:", error));
      change({ isRunning: false, isCancelling: false, progress: null });
    }
  };
  const cancel = () => {
    isCancelled.current = true;
    change({ isCancelling: true });
  };
  return { state, start, cancel };
}

export function batchProgressText({ progress, isCancelling }: BatchState): string {
  const before = isCancelling ? "Cancelling - " : "";
  if (!progress) return `${before}Starting...`;
  // File 2 of 3 named a.pdf, step 1 of 2 and page 4 of 10 give "File 2 of 3 (a.pdf), step 1 of 2,
  // page 4 of 10". With one file the name is left out, and so are pages and time left when they
  // are missing.
  const { file, files, name, step, steps, page, pages } = progress.at;
  return [
    `${before}File ${file} of ${files}${files > 1 ? ` (${name})` : ""}`,
    `step ${step} of ${steps}`,
    ...(page && pages ? [`page ${page} of ${pages}`] : []),
    ...(progress.timeLeft ? [progress.timeLeft] : []),
  ].join(", ");
}
