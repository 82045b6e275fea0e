import { showToast } from "@app/state/app-store/toasts";
import { messageOf } from "@quorvel/core/messageOf";

export function showFailure(error: unknown): void {
  showToast(messageOf(error), "error");
}

/** For work that nobody waits for: the person is told when it fails. */
export function tellFailure(work: Promise<unknown>): void {
  work.catch(showFailure);
}
