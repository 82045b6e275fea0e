/*
 * Feeds the markup source with stubs for a measured line that is being dragged. The stub for the
 * labels forgets them as soon as anything is laid out, so the test passes only if the source
 * fetches them before its first layout and keeps them for the whole drag.
 */
import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import { BLACK } from "@quorvel/core/geometry/colour";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { makeScale } from "@quorvel/measure/scales/scale";
import { markupOf } from "@quorvel/tools/testMarkups";
import { expect, test } from "vitest";
import type { Adapter } from "../engine/adapter";
import type { MarkupEngine, OpenDrawing } from "../engine/openDrawing";
import type { TakeoffController } from "../engine/takeoffController";
import { markupSourceOf } from "./markupSource";

test("the labels of hundreds of measurements that are dragged go along, and their lines stay open round them", () => {
  const settings = { scale: makeScale(1, "pt", 1, "m"), precision: { display: "decimal", places: 0 } } as const;
  const line = markupOf("line", "a", {
    ...{ start: ORIGIN, end: { x: 200, y: 0 }, startEnding: "None", endEnding: "None", leader: null, caption: null },
    measure: { kind: "distance", settings, label: "" },
  });
  // Its middle is at x 100, halfway along the line, so the line has to open there.
  const box = { x1: 80, y1: -6, x2: 120, y2: 6 };
  const look = { colour: BLACK, opacity: 1, fontSize: 10, backed: true, collapsed: false };
  let placed = [{ ...look, id: "a", text: "200 m", box } as PlacedLabel];
  // Whoever lays out the page leaves out what is being dragged.
  const layout = <Result>(result: Result): Result => {
    placed = [];
    return result;
  };
  const takeoff = {
    placedLabels: () => placed,
    overlay: () => layout([]),
    withGaps: (_page: number, _unitsPerPixel: number, markups: unknown) => layout(markups),
    overlayOf: (...[, , , labels]: Parameters<TakeoffController["overlayOf"]>) => labels.map(({ text }) => text),
  };
  const moving = { ids: new Set(["a"]), page: 0, markups: [line], bounds: line.rect };
  // The source tells one drag from another by the identity of the moving object, so each read has
  // to give the same one.
  const tools = { shift: { moving, by: { x: 5, y: 5 } }, previewIds: new Set() };
  const adapter = {
    drawable: () => [line],
    onSheet: () => [],
    displayed: (markup: unknown) => markup,
    withoutOwnLooks: (markups: unknown) => markups,
  };
  const mk = { tools, takeoff } as unknown as MarkupEngine;
  const source = markupSourceOf(adapter as unknown as Adapter, {} as OpenDrawing, mk);

  // The sheet is empty, yet this call lays out the page and so clears the stub's labels.
  expect(source.annotationsOn(0, 1)).toEqual([]);
  // The second scale is a zoom during the drag: the overlay is made anew from the kept labels,
  // because asking again would give none.
  for (const unitsPerPixel of [1, 0.5]) {
    const live = source.liveOn?.(0, unitsPerPixel);
    expect(live?.shift?.overlay).toEqual(["200 m"]);
    expect(live?.annotations).toMatchObject([{ id: "a", displayGap: { from: expect.any(Number) } }]);
  }
});
