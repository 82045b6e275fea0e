import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";

/** Runs what a person picked. What fails at once is shown under its name; what goes on for longer reports for itself. */
export function attempt(label: string, work: () => unknown): void {
  try {
    work();
  } catch (error) {
    reportEngineFailure(label, error);
  }
}
