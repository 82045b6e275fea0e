/*
 * Builds what tests of the measuring operations need without a viewer: scales, measured lines and
 * an adapter over a drawing in memory. The adapter runs the real label, page scale and matchline
 * operations on a real store, history and selection, while the takeoff and the screen are small
 * substitutes. Calls that would reach the screen are written to a list that tests can read.
 */
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { Annotation, LineMarkup } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { rectCorners } from "@quorvel/core/geometry/rect";
import { type MeasureSettings, makeScale, type Scale } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { MarkupSelection } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine } from "../engine/openDrawing";
import { createOpenDrawing } from "../engine/openDrawingRecord";
import { startingState } from "../engine/startingState";
import { labelOperations } from "./labels/labelOperations";
import { matchlineOperations } from "./matchlines/matchlineOperations";
import { pageScaleOperations } from "./page-scales/pageScaleOperations";

/**
 * A ratio of 100 means 1 mm on paper for 100 mm in the world, which is 1:100.
 */
export const scaleOf = (ratio: number): Scale => makeScale(1, "mm", ratio, "mm");

/** A measured line, 100 mm long on paper unless `length` says otherwise. */
export function lengthAt(id: string, scale: Scale, fields: Partial<LineMarkup> = {}, length = 100): LineMarkup {
  const settings: MeasureSettings = { scale, precision: defaultPrecision };
  const plain = { startEnding: "None", endEnding: "None", leader: null, caption: null } as const;
  // Millimetres become points at 72 to 25.4 mm, so 100 mm end at x = 283.46.
  const end = { x: (length * 72) / 25.4, y: 100 };
  const measure = { kind: "distance" as const, settings, label: "" };
  // The fields come last and so replace any default, the measure and the page included.
  return createAnnotation("line", { ...plain, id, page: 0, start: { x: 0, y: 100 }, end, measure, ...fields });
}

/** The measuring operations over a drawing of three empty pages, without anything that is shown. */
export function measuringDrawing(...markups: readonly Annotation[]) {
  // The state has to be there before the operations are made, since pageScaleOperations takes it
  // from the adapter at once.
  const adapter = { state: startingState() } as Adapter;
  const calls: string[] = [];
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(3) });
  const geometry = (page: number) => makePageGeometry(page, { x1: 0, y1: 0, x2: 600, y2: 800 });
  const open = createOpenDrawing(drawing, { pageCount: 3, geometry } as never);
  const { store } = drawing;
  store.put(markups, { origin: "import" });
  const viewports = new ViewportSet();
  // Lines count by their two ends and other markups by the corners of their box; these points
  // decide which viewport holds a markup.
  const pointsOf = (markup: Annotation) =>
    markup.type === "line" ? [markup.start, markup.end] : rectCorners(markup.rect);
  const anyViewportScale = (page: number) => viewports.onPage(page)[0]?.scale ?? null;
  open.mk = {
    store,
    history: new MarkupHistory(store),
    selection: new MarkupSelection(store),
    takeoff: { viewports, pointsOf, anyViewportScale, captionSnaps: () => new Map() },
  } as unknown as MarkupEngine;
  adapter.state.doc = open;
  const note = (name: string) => () => void calls.push(name);
  // Later entries win, so the substitutes below replace operations of the same name. The
  // operations look up these members when called, not when made.
  Object.assign(adapter, labelOperations(adapter), pageScaleOperations(adapter), matchlineOperations(adapter), {
    requireEngine: () => {},
    needDoc: () => open,
    mk: () => open.mk,
    refreshActiveMeasureTool: note("tool"),
    publish: note("publish"),
    pdfToClient: () => null,
    // Takes a page number from 1, while the geometry counts from 0.
    readerSpace: (page: number) => readerSpace(geometry(page - 1)),
    goToPoint: (page: number) => void calls.push(`page ${page}`),
  });
  const labelOf = (id: string) => store.get(id)?.measure?.label;
  return { adapter, open, store, viewports, calls, labelOf };
}
