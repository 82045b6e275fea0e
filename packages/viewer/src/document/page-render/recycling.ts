import { OperatorListTransfer, type RecyclePlan, RendererRecycler } from "../../rendering/recycling";
import { type RendererWorker, rendererWorkerOf, swapRendererWorker } from "../renderer";
import { installOn } from "./givenLists";
import type { DrawnDocument } from "./types";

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
    if (isSwapped) held.clear();
    return isSwapped;
  };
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
