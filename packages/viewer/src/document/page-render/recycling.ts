/*
 * Sets up the exchange of a drawing's renderer worker for a new one, and reports on the operator
 * lists that pass through. One transfer is installed on the present worker and on each that
 * follows, so its counts go on across swaps. The recycler decides when to call `swap`, and renders
 * find both in `renderState`.
 */
import { OperatorListTransfer } from "../../rendering/recycling/operatorListTransfer";
import { type RecyclePlan, RendererRecycler } from "../../rendering/recycling/rendererRecycler";
import { rendererWorkerOf } from "../renderer/innerState";
import { swapRendererWorker } from "../renderer/workerSwap";
import type { RendererWorker } from "../renderer/workers";
import type { DrawnDocument } from "./drawnDocument";
import { installOn } from "./givenLists";

/** Has the drawing's renderer worker replaced between renders. A second call replaces what the first one set up. */
export function startRecycling(
  { destroyed, renderState, rendererDocument, held }: DrawnDocument,
  makeWorker: (oldWorker: RendererWorker) => RendererWorker | null,
  plan?: Partial<RecyclePlan>,
): void {
  if (destroyed) return;
  const transfer = new OperatorListTransfer();
  installOn(rendererWorkerOf(rendererDocument), transfer);
  const swap = async () => {
    const isSwapped = await swapRendererWorker(rendererDocument, (oldWorker) => {
      const worker = makeWorker(oldWorker);
      installOn(worker, transfer);
      return worker;
    });
    // Held pages belong to the old worker; if the swap didn't happen, they stay in use.
    if (isSwapped) held.clear();
    return isSwapped;
  };
  // Two recyclers must not swap the same worker.
  renderState.recycler?.destroy();
  renderState.recycler = new RendererRecycler(swap, plan);
  renderState.transfer = transfer;
}

/** Starts counting at the first call. */
export function listTransferStats({ renderState }: DrawnDocument): OperatorListTransfer["stats"] | null {
  const { transfer } = renderState;
  if (!transfer) return null;
  transfer.counting = true;
  return { ...transfer.stats };
}
