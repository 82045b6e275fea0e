import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { useEffect, useRef, useState } from "react";
import type { ExportRun } from "../exportDrawing";
import { exportDialog } from "./exportDialogs";

export interface RunState {
  readonly done: number;
  readonly count: number;
}

/**
 * One run of an export at a time. Its dialog closes after a success, and stays when nothing was saved; closing it ends the
 * run. `running` is null while there is none.
 */
export function useExportRun(): {
  readonly running: RunState | null;
  readonly start: (run: (options: ExportRun) => Promise<boolean>) => Promise<void>;
  readonly close: () => void;
} {
  const [running, setRunning] = useState<RunState | null>(null);
  const control = useRef<AbortController | null>(null);
  // With another drawing in front the dialog goes, and the run ends by itself.
  useEffect(
    () => () => {
      control.current = null;
    },
    [],
  );
  return {
    running,
    async start(run) {
      const controller = new AbortController();
      control.current = controller;
      setRunning({ done: 0, count: 0 });
      const onProgress = (done: number, count: number) => setRunning({ done, count });
      // What saves the file may still have to be loaded.
      const isSaved = await run({ signal: controller.signal, onProgress }).catch((error: unknown) => {
        reportEngineFailure("Export", error);
        return false;
      });
      if (control.current !== controller) return;
      control.current = null;
      setRunning(null);
      if (isSaved) exportDialog.show(null);
    },
    close() {
      control.current?.abort();
      control.current = null;
      exportDialog.show(null);
    },
  };
}
