/*
 * Turns pages in the viewer to the rotation that is kept for undo or redo, then gives the session
 * the bytes of the moment that is shown. The moment before is taken first, and returned once the
 * stores are told.
 */
import type { DrawingMoment, StepInPlace } from "@app/drawings/undo-timeline";
import type { Drawing } from "@app/state/drawing";
import type { PageRotation } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { sess } from "../command-frame";
import { momentInFront, publishPages } from "./shownPages";

interface TurnedPage {
  readonly page: PageIndex;
  /** How it is turned before and after the step. */
  readonly undo: PageRotation;
  readonly redo: PageRotation;
}

export class TurnedPages implements StepInPlace {
  constructor(private readonly pages: readonly TurnedPage[]) {}

  async show(drawing: Drawing, to: DrawingMoment, direction: "undo" | "redo"): Promise<DrawingMoment | null> {
    const viewer = sess().engineHandles()?.viewer;
    if (!viewer || !drawing.bytes || !to.bytes) return null;
    const before = momentInFront(drawing);
    const turns = this.pages.map((turned) => ({ page: turned.page, rotation: turned[direction] }));
    if (!viewer.setPageRotations(turns)) return null;
    // Only after the viewer has taken the rotations: if it refuses, the old bytes stay in use.
    if (to.bytes !== drawing.bytes) sess().setDocumentBytes(to.bytes);
    // No page changes its place, so three pages give [0, 1, 2] and keep their labels.
    const unmoved = drawing.pageIds.map((_, page) => page);
    publishPages(drawing, unmoved);
    sess().publish(); // rows tell where markups stand on the page as it is turned
    return before;
  }
}
