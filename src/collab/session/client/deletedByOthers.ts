import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { groupBy } from "@quorvel/core/groupBy";
import { nameOfAll, tellDeletion } from "../../tellDeletion";
import type { SessionMarkup } from "../protocol/sessionRecords";
import type { LiveSessionState } from "../shared-markups/LiveSessionState";

export interface DeletedMarkup {
  /** The person's own, or an answer to one. */
  readonly markup: SessionMarkup;
  /** An attendee's id; null where nobody tells. */
  readonly by: string | null;
}

/** Tells the person what the session's owner, or somebody with full control, has deleted of theirs. */
export function tellDeletedByOthers(
  gathered: readonly DeletedMarkup[],
  state: LiveSessionState,
  names: { person(id: string): string; openDrawing(docId: string): Drawing | undefined },
): void {
  for (const [docId, deleted] of groupBy(gathered, ({ markup }) => markup.docId)) {
    const drawing = names.openDrawing(docId);
    if (!drawing) continue;
    const markups = deleted.map(({ markup }) => markup);
    const deletion = {
      by: nameOfAll(deleted.map(({ by }) => by && names.person(by))),
      count: markups.filter(({ owner }) => owner === state.you?.id).length,
      bringBack: () => state.bringBack(markups),
      deleteAgain: () => state.deleteAgain(markups),
    };
    tellDeletion(drawing, deletion, (text, action) => showToast(text, "info", action));
  }
}
