import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { flushSync } from "react-dom";

/** Runs what a person picked. What fails at once is shown under its name; what goes on for longer reports for itself. */
export function attempt(label: string, work: () => unknown): void {
  try {
    work();
  } catch (error) {
    reportEngineFailure(label, error);
  }
}

/** As `attempt`. Whatever it opens gets the keys that were held until now, and not the drawing behind it. */
export function attemptThenPassKeys(label: string, work: () => unknown, passKeys: () => void): void {
  try {
    flushSync(() => attempt(label, work));
  } finally {
    passKeys();
  }
}
