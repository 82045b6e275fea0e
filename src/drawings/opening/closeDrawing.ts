import { inTurn } from "@app/state/drawing/turns";
import { documentHooks } from "@app/state/engine-access/hooks/commandHooks";
import { showActive } from "../tabs/showing";
import { isFailureShown } from "./openInTurn";
import { CLOSED, dropPendingOpens } from "./pendingOpens";

/**
 * Closes what the person sees: the drawing in front, or one that is still being opened or could not be. In the latter case
 * the drawing of before is back.
 */
export async function closeOpenDrawing(): Promise<void> {
  const isBack = dropPendingOpens(CLOSED) || isFailureShown();
  if (isBack || !(await documentHooks.close?.())) await inTurn(showActive);
}
