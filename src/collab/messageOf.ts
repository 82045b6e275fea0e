import { showToast } from "@app/state/app-store";

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** For work that nobody waits for: the person is told when it fails. */
export function tellFailure(work: Promise<unknown>): void {
  work.catch((error: unknown) => showToast(messageOf(error), "error"));
}
