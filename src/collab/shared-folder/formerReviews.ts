import { keptSetting } from "@app/model/keptSetting";
import { showToastAfterwards } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onOtherDrawing } from "@app/state/drawing/front";
import { reviewHooks } from "@app/state/reviewFolder";

const MOST_KEPT = 50;

/** The files whose drawings were shared last, by their lasting tokens. */
const shared = keptSetting<readonly string[]>("quorvel-markup.sharedDrawings", (stored) =>
  Array.isArray(stored) ? stored.filter((token) => typeof token === "string").slice(0, MOST_KEPT) : [],
);

export function keepAsShared({ token }: Drawing): void {
  if (token) shared.set([token, ...shared.get().filter((other) => other !== token)].slice(0, MOST_KEPT));
}

/** Opening a drawing has messages of its own, such as what drafts are there. */
const OPENING_MS = 1500;

/** A review ends with the page, also when that crashes. Whoever has the drawing before them again would go on unheard. */
export function remindOfReviews(): () => void {
  let soon: ReturnType<typeof setTimeout> | undefined;
  const stop = onOtherDrawing((drawing) => {
    clearTimeout(soon);
    soon = setTimeout(() => frontDrawing() === drawing && remindOf(drawing), OPENING_MS);
  });
  return () => {
    clearTimeout(soon);
    stop();
  };
}

function remindOf(drawing: Drawing): void {
  const tokens = shared.get();
  if (!drawing.token || !tokens.includes(drawing.token) || reviewHooks.isShared?.(drawing)) return;
  shared.set(tokens.filter((token) => token !== drawing.token)); // it is said once
  const run = async () => {
    const { workTogether } = await import("./review/workTogether");
    if (frontDrawing() === drawing) await workTogether();
  };
  const text = `You worked together on ${drawing.name}. Until you do so again, your markups are not shared.`;
  showToastAfterwards(text, "info", { label: "Work together", run: () => void run(), lasts: true });
}
