/*
 * Lets tests drive drawing tools without a browser or a viewer. toolSurroundings builds the
 * context and event emitter that a tool is activated with, and records events and cursors for
 * later checks. pointerAt makes pointer events over two fixed pages, and dragAlong and clickAt
 * feed those to a tool in the order press, moves, release. The clock and the ids are predictable,
 * so results can be compared exactly.
 */
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { Emitter } from "@quorvel/core/events/emitter";
import type { Point } from "@quorvel/core/geometry/geometry";
import { makePageGeometry, makePageView, pageToView } from "@quorvel/core/geometry/page";
import { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import type { ViewerKey, ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { MarkupHistory } from "../editing/markupHistory";
import { MarkupSelection } from "../selection/markupSelection";
import type { ToolContext, ToolEvents } from "./base/tool";
import { setToolOptions, type ToolOptions } from "./defaults/toolOptions";

const NO_MODIFIERS = { shift: false, ctrl: false, alt: false, meta: false };

/** Two pages of 400 by 300 units, shown at zoom 1 one below the other. */
export const TEST_PAGES = [0, 1].map((index) => makePageGeometry(index, { x1: 0, y1: 0, x2: 400, y2: 300 }));

/**
 * Pages are 300 high and start 310 apart, which leaves a gap of 10 between them at zoom 1.
 */
const views = TEST_PAGES.map((geometry, index) => makePageView(geometry, { zoom: 1, offsetY: index * 310 }));

export function pointerAt(
  phase: ViewerPointer["phase"],
  x: number,
  y: number,
  fields: Partial<ViewerPointer> = {},
): ViewerPointer {
  // Leaving the page out means page 0, while an explicit null means a pointer beside the pages: it
  // then has no pdf point, and x and y serve directly as viewer coordinates.
  const page = fields.page === undefined ? 0 : fields.page;
  const view = page === null ? null : views[page];
  return {
    ...NO_MODIFIERS,
    phase,
    page,
    pdf: page === null ? null : { x, y },
    viewer: view ? pageToView(view, { x, y }) : { x, y },
    view,
    button: 0,
    buttons: phase === "up" ? 0 : 1,
    pointerKind: "mouse",
    pointerId: 1,
    time: 0,
    ...fields,
  };
}

export function keyPress(key: string, fields: Partial<ViewerKey> = {}): ViewerKey {
  return { ...NO_MODIFIERS, phase: "down", key, code: key, repeat: false, inEditable: false, ...fields };
}

/** What a tool needs to be activated, with a record of all that it said. */
export function toolSurroundings(
  store: AnnotationStore,
  options: Partial<ToolOptions> = {},
  more: Partial<ToolContext> & { readonly history?: MarkupHistory } = {},
) {
  const events = new Emitter<ToolEvents>();
  setToolOptions(events, options);
  const log: { readonly event: keyof ToolEvents; readonly payload: ToolEvents[keyof ToolEvents] }[] = [];
  const names = ["draft-started", "draft-changed", "snap-changed", "annotation-added", "scale-required"] as const;
  // Only the events named above reach the log, in the order they are emitted.
  for (const event of names) events.on(event, (payload) => log.push({ event, payload }));
  const cursors: string[] = [];
  let count = 0;
  const context: ToolContext = {
    store,
    selection: new MarkupSelection(store),
    scales: new ScaleRegistry(),
    pageCount: TEST_PAGES.length,
    page: (index) => TEST_PAGES[index] ?? null,
    currentUser: store.currentUser,
    // The count belongs to this call, so each new set of surroundings begins again at "new 1".
    idGenerator: () => `new ${++count}`,
    clock: () => 5000,
    requestRedraw: () => {},
    setCursor: (cursor) => cursors.push(cursor),
    ...more,
  };
  return { context, events, log, cursors };
}

type Driven = {
  pointerDown(pointer: ViewerPointer): void;
  pointerMove(pointer: ViewerPointer): void;
  pointerUp(pointer: ViewerPointer): void;
  tap?(pointer: ViewerPointer): void;
};

/** Presses at the first point, moves through the others and lets go at the last. */
export function dragAlong(tool: Driven, points: readonly Point[], fields: Partial<ViewerPointer> = {}): void {
  // A single point gives a press and a release at the same place with no move between. An empty
  // list fails here, as there is no first point to press at.
  const [first, ...others] = points;
  const last = points[points.length - 1];
  tool.pointerDown(pointerAt("down", first.x, first.y, fields));
  for (const { x, y } of others) tool.pointerMove(pointerAt("move", x, y, fields));
  tool.pointerUp(pointerAt("up", last.x, last.y, fields));
}

export function clickAt(tool: Driven, x: number, y: number, fields: Partial<ViewerPointer> = {}): void {
  dragAlong(tool, [{ x, y }], fields);
  // The tap comes after the release, and tools without a tap handler just get the press and
  // release.
  tool.tap?.(pointerAt("up", x, y, fields));
}
