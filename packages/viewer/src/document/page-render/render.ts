import type { RenderRequest, RenderResult } from "../../rendering/planning";
import type { OperatorListTransfer, RendererRecycler } from "../../rendering/recycling";
import { AbortError } from "../abortError";
import { logEvent } from "../eventLog";
import { drawPage } from "./drawPage";
import type { DrawnDocument, RenderProgressOptions } from "./types";

/** A render's leave to use the renderer worker, which is replaced only when nobody has one. */
export interface RecyclerTurn {
  readonly recycler: RendererRecycler;
  readonly transfer: OperatorListTransfer | null;
  readonly ticket: number;
  /** The size of the drawing lists of a whole page that the worker drew; −1 for any other render. */
  drawnBytes: number;
}

const MAX_ATTEMPTS = 3;

/** Draws what is asked for. A render that is cut because the renderer worker has to be replaced starts again. */
export async function render(
  document: DrawnDocument,
  request: RenderRequest,
  signal?: AbortSignal,
  progress?: RenderProgressOptions,
): Promise<RenderResult> {
  if (signal?.aborted) throw new AbortError();
  const { recycler, transfer } = document.renderState;
  if (!recycler) return drawPage(document, request, { signal, progress });
  for (let attempt = 1; ; attempt++) {
    const turn: RecyclerTurn = { recycler, transfer, ticket: await recycler.enter(), drawnBytes: -1 };
    try {
      return await drawPage(document, request, { signal, progress, turn });
    } catch (error) {
      const isCut = recycler.wasCut(turn.ticket) && !signal?.aborted && !document.destroyed;
      if (!isCut || attempt === MAX_ATTEMPTS) throw error;
      logEvent("__rendererLog", `p${request.page} cut by a recycle, drawn again`);
    } finally {
      recycler.leave(turn.ticket, turn.drawnBytes);
    }
  }
}
