import { useAppStore } from "@app/state/app-store/useAppStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { DrawingLeftError, frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useEffect, useRef, useState } from "react";
import type { ExportRun } from "../exportDrawing";
import { exportDialog } from "./exportDialogs";

export interface RunState {
  readonly done: number;
  readonly count: number;
}

interface Run {
  readonly control: AbortController;
  readonly drawing: Drawing | null;
}

/**
 * One run of an export at a time. Its dialog closes after a success, and stays when nothing was saved; closing it ends the
 * run, and so does another drawing, which the person is told. `running` is null while there is none.
 */
export function useExportRun(): {
  readonly running: RunState | null;
  readonly start: (run: (options: ExportRun) => Promise<boolean>) => Promise<void>;
  readonly close: () => void;
  /** There is a drawing, and its pages aren't being changed. */
  readonly canStart: boolean;
} {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [running, setRunning] = useState<RunState | null>(null);
  const latest = useRef<Run | null>(null);
  useEffect(
    () => () => {
      latest.current = null;
    },
    [],
  );
  return {
    running,
    canStart: isReady && !isBusy,
    async start(run) {
      const own: Run = { control: new AbortController(), drawing: frontDrawing() };
      latest.current = own;
      setRunning({ done: 0, count: 0 });
      const onProgress = (done: number, count: number) => setRunning({ done, count });
      // What saves the file may still have to be loaded.
      const isSaved = await run({ signal: own.control.signal, onProgress }).catch((error: unknown) => {
        reportEngineFailure("Export", error);
        return false;
      });
      const { reason } = own.control.signal;
      if (!isSaved && reason instanceof DrawingLeftError) reportEngineFailure("Export", reason);
      if (latest.current !== own) return;
      latest.current = null;
      setRunning(null);
      if (isSaved) exportDialog.show(null);
    },
    close() {
      if (latest.current) {
        const { control, drawing } = latest.current;
        control.abort(drawing === frontDrawing() ? undefined : new DrawingLeftError(drawing));
        latest.current = null;
      }
      exportDialog.show(null);
    },
  };
}
