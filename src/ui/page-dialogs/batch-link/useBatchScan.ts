/*
 * Runs the Batch Link scan as a hook and gives its course as one state: reading with progress,
 * failed, or read with the scan. A change of withTitles aborts the running scan and starts again
 * from the reading state.
 */
import { type BatchScan, scanBatchLinks } from "@app/commands/drawing-set/batch-links/scan";
import { readPageLinksOf } from "@app/ui/sheet/links";
import { useEffect, useState } from "react";

export type BatchScanState =
  | { readonly kind: "reading"; readonly done: number; readonly total: number }
  | { readonly kind: "failed" }
  | { readonly kind: "read"; readonly scan: BatchScan };

const START: BatchScanState = { kind: "reading", done: 0, total: 1 };

/** Reads the sheets, and again for other choices; the reading before is given up. */
export function useBatchScan(withTitles: boolean): BatchScanState {
  const [state, setState] = useState<BatchScanState>(START);
  useEffect(() => {
    const reading = new AbortController();
    const { signal } = reading;
    // Callbacks of an aborted scan still arrive here and are dropped, so only the current run can
    // set the state. A scan that resolves to nothing counts as failed.
    const tell = (next: BatchScanState) => signal.aborted || setState(next);
    tell(START);
    const onProgress = (done: number, total: number) => tell({ kind: "reading", done, total });
    scanBatchLinks({ withTitles, signal, onProgress, readLinks: readPageLinksOf }).then(
      (scan) => tell(scan ? { kind: "read", scan } : { kind: "failed" }),
      (error) => {
        console.error("The sheets could not be read:", error);
        tell({ kind: "failed" });
      },
    );
    return () => reading.abort();
  }, [withTitles]);
  return state;
}
