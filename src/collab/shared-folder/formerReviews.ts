import { keptSetting } from "@app/model/keptSetting";
import { askUntilAnswered } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { closeWithDrawing, onOtherDrawing } from "@app/state/drawing/front";
import { reviewHooks } from "@app/state/reviewFolder";

const MOST_KEPT = 50;

/** The files whose drawings were shared last, by their lasting tokens. */
const shared = keptSetting<readonly string[]>("quorvel-markup.sharedDrawings", (stored) =>
  Array.isArray(stored) ? stored.filter((token) => typeof token === "string").slice(0, MOST_KEPT) : [],
);

let endQuestion = () => {};

export function keepAsShared({ token }: Drawing): void {
  endQuestion();
  if (token) shared.set([token, ...shared.get().filter((other) => other !== token)].slice(0, MOST_KEPT));
}

/** A review ends with the page, also when that crashes. Whoever has the drawing before them again would go on unheard. */
export function remindOfReviews(workTogether: () => void): () => void {
  return onOtherDrawing((drawing) => {
    const { token, name } = drawing;
    const forget = () => shared.set(shared.get().filter((other) => other !== token));
    if (!token || !shared.get().includes(token) || reviewHooks.isShared?.(drawing)) return;
    const text = `You worked together on ${name}. Until you do so again, your markups are not shared.`;
    endQuestion = askUntilAnswered(text, "Work together?", [
      { label: "Work together", run: workTogether },
      { label: "Not now", run: forget },
    ]);
    closeWithDrawing(endQuestion);
  });
}
