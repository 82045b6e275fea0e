import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import { AbortError } from "../abortError";
import { logEvent } from "../eventLog";
import { unlessAborted } from "../unlessAborted";
import type { DrawnDocument, RenderProgressOptions } from "./drawnDocument";
import { drawPage, type RecyclerTurn } from "./drawPage";
import { heavyPage } from "./heavyPages";
import { PictureAhead } from "./pictureAhead";

const MAX_ATTEMPTS = 3;

/** Draws what is asked for; heavy pages one at a time, and of each first what the user wants to see sharp. */
export async function render(
  document: DrawnDocument,
  request: RenderRequest,
  signal?: AbortSignal,
  progress?: RenderProgressOptions,
): Promise<RenderResult> {
  if (signal?.aborted) throw new AbortError();
  if (request.role === "backdrop") return renderInTurn(document, request, signal, progress);
  const { pagePictures, ahead } = document.renderState;
  document.renderState.ahead = null;
  const drawing = ahead?.takeFor(request, signal, progress) ?? renderInTurn(document, request, signal, progress);
  pagePictures.set(request.page, drawing);
  try {
    return await drawing;
  } finally {
    if (pagePictures.get(request.page) === drawing) pagePictures.delete(request.page);
  }
}

/** Begins to draw the picture of a page that will be asked for first. */
export function drawAhead(
  document: DrawnDocument,
  request: RenderRequest,
  isPageIdle?: boolean,
): Promise<RenderResult> {
  const draw = (signal: AbortSignal, progress: RenderProgressOptions) => render(document, request, signal, progress);
  const picture = new PictureAhead(request, draw, isPageIdle);
  document.renderState.ahead = picture;
  return picture.result;
}

/**
 * Draws a heavy page when no other is being drawn, and not ahead of the page that the user looks at. While the file's
 * objects aren't known, any page may be heavy.
 */
async function renderInTurn(
  document: DrawnDocument,
  request: RenderRequest,
  signal?: AbortSignal,
  progress?: RenderProgressOptions,
): Promise<RenderResult> {
  const { page, role, focusPage = page } = request;
  const rendererPage = await document.readPage(page);
  const { objects } = document.file;
  const isHeavy = rendererPage !== null && heavyPage(objects, rendererPage) !== null;
  if (!rendererPage || (objects && !isHeavy)) return renderUncut(document, request, signal, progress);
  if (isHeavy && focusPage !== page) throw new Error(`page ${page} is too heavy to be drawn ahead`);

  const { held, renderState } = document;
  for (;;) {
    const turn = await renderState.heavyTurns.enter(page, signal);
    try {
      if (isHeavy && role === "backdrop") await pagePictureDrawn(document, page, turn.signal);
      held.makeRoomFor(page);
      return await renderUncut(document, request, turn.signal, progress);
    } catch (error) {
      const isPutOff = turn.signal.aborted && !signal?.aborted && !document.destroyed;
      if (!isPutOff) throw error;
      logEvent("__rendererLog", `p${page} put off`);
    } finally {
      turn.leave();
    }
  }
}

/** Drawn at once with a heavy page, its backdrop would come hardly sooner, and keep the sharp picture waiting. */
async function pagePictureDrawn({ renderState }: DrawnDocument, page: number, signal?: AbortSignal): Promise<void> {
  const drawn = renderState.pagePictures.get(page);
  if (!drawn) return;
  await unlessAborted(Promise.allSettled([drawn]), signal); // whoever asked for it hears of its failure
  if (signal?.aborted) throw new AbortError();
}

/** A render that is cut because the renderer worker has to be replaced starts again. */
async function renderUncut(
  document: DrawnDocument,
  request: RenderRequest,
  signal?: AbortSignal,
  progress?: RenderProgressOptions,
): Promise<RenderResult> {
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
