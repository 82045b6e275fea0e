import { recordCustomSteps } from "@app/drawings/undo-timeline/timeline";
import { countText } from "@app/model/wording";
import type { ToastAction } from "@app/state/app-store/appState";
import { endOfferOnceSeen } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { hasTab } from "@app/state/viewer-store/viewerStore";

/** Who did it all, where that was one person whose name is known. */
export function nameOfAll(names: readonly (string | null | undefined)[]): string {
  const [name, ...others] = new Set(names);
  return (others.length === 0 && name) || "Somebody";
}

/** Markups of the person's that somebody else has deleted. */
export interface OthersDeletion {
  /** See `nameOfAll`. */
  readonly by: string;
  readonly count: number;
  readonly bringBack: () => void;
  readonly deleteAgain: () => void;
}

/** The person can bring them back, at once or as the last step that they undo. */
export function tellDeletion(
  drawing: Drawing,
  { by, count, bringBack, deleteAgain }: OthersDeletion,
  tell: (text: string, action?: ToastAction) => void,
): void {
  const what = count === 1 ? "a markup" : countText(count, "markup");
  const news = `${by} deleted ${what} of yours.`;
  if (!hasTab(drawing)) {
    tell(news); // nothing can come back to a closed drawing
    return;
  }
  const step = `Deletion of ${what} by ${by === "Somebody" ? "somebody" : by}`;
  recordCustomSteps([{ what: step, undo: bringBack, redo: deleteAgain }], drawing);
  const offer = { label: "Bring back", run: bringBack, lasts: true } as const;
  tell(news, offer);
  endOfferOnceSeen(offer);
}
