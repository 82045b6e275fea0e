import { chunkBudget, deviceMemoryBudget, imageAreaBudget, imageAreaChanged } from "../../rendering/memoryBudget";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import type { HeldPages } from "../pdf-document/heldPages";
import { sendChunkBudget, sendImageArea } from "../renderer/memoryHints";
import type { RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import { paintsPictures } from "./operatorLists";

let isBudgeting = false;

/** Has every drawing tell its parsing worker how large a decoded picture its renders can use. Off at first. */
export function setImageAreaBudgeting(on = true): void {
  isBudgeting = on;
}

interface MeasuredDocument {
  readonly rendererDocument: RendererDocument;
  readonly held: HeldPages;
}

/** The picture areas that a drawing's renders in flight can use, in bytes. */
export class ImageAreas {
  /** −1 before any. */
  sent = -1;
  readonly #inFlight = new Set<{ readonly area: number }>();
  #isChunkBudgetSent = false;

  /** Registers a render; the action returned ends that. `pixels` are those of the whole page at the render's size. */
  enter(document: MeasuredDocument, rendererPage: RendererPage, { role }: RenderRequest, pixels: number): () => void {
    if (!isBudgeting || role === "backdrop") return () => {};
    const budget = deviceMemoryBudget();
    this.#isChunkBudgetSent ||= sendChunkBudget(document.rendererDocument, chunkBudget(budget));

    const render = { area: imageAreaBudget(pixels, budget) };
    const held = document.held.of(rendererPage);
    if (held && imageAreaChanged(held.imageArea, render.area)) {
      // Nothing else depends on the area: a page without pictures keeps its drawing list.
      if (paintsPictures(rendererPage)) rendererPage.cleanup();
      held.imageArea = undefined;
    }
    this.#inFlight.add(render);
    const largest = Math.max(...[...this.#inFlight].map(({ area }) => area));
    if (largest !== this.sent && sendImageArea(document.rendererDocument, largest)) this.sent = largest;
    if (held) held.imageArea ??= largest;
    return () => this.#inFlight.delete(render);
  }
}
