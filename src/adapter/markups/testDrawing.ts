/*
 * Builds the state that adapter code works on, so that a test can change markups and read the
 * outcome without a viewer. The selection and the history share the drawing's store, whose change
 * event drives the adapter. Rows are read from the app store, which is shared by all tests and
 * reset on each call.
 */
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import { checkEngineParts } from "../engine/engineParts";
import { makeAdapter } from "../engine/makeAdapter";
import type { MarkupEngine } from "../engine/openDrawing";
import { createOpenDrawing } from "../engine/openDrawingRecord";

/** For tests: a drawing of two pages in front, with these markups and without a screen. */
export function testDrawing(...markups: readonly Annotation[]) {
  appStore.reset();
  checkEngineParts();
  const adapter = makeAdapter();
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(2) });
  const { store } = drawing;
  // Added before the adapter listens, so it gets no change event for them; the publish at the end
  // is its first call.
  store.add(markups, { origin: "import" });
  const geometry = (page: number) => makePageGeometry(page, { x1: 0, y1: 0, x2: 600, y2: 800 });
  const open = createOpenDrawing(drawing, { pageCount: 2, geometry } as never);
  const [selection, history] = [new MarkupSelection(store), new MarkupHistory(store)];
  const parts = {
    tools: { previewIds: new Set(), active: null },
    takeoff: { captionSnaps: () => new Map(), pointsOf: () => [], viewports: { containing: () => null } },
  };
  // Only these parts exist: code that reaches for another part of the engine gets undefined, which
  // the cast hides from the type check.
  open.mk = { store, selection, history, ...parts } as unknown as MarkupEngine;
  adapter.state.doc = open;
  adapter.state.viewer = { markup: { invalidate() {} } } as never;
  store.events.on("change", adapter.onChange);
  adapter.publish();
  const row = (id: string) => appStore.get().markups.find((entry) => entry.id === id);
  return { adapter, drawing, store, selection, history, open, row };
}
