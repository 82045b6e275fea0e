/*
 * Builds a page of sample measurements at fixed coordinates. Small helpers make one sort of markup
 * each, from shared colours, a shared scale and a measure of the given kind; the list then calls
 * them with places and exceptions. Some kinds, such as radius, volume or slope, are told apart
 * only by the `takeoff.` entries in `data`. Labels come last, when each markup is complete.
 */
import { makeColour, TRANSPARENT, withAlpha } from "@quorvel/core/geometry/colour";
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { makeScale } from "@quorvel/measure/scales/scale";
import { refreshDerivedLabel } from "../drawing/captions/labelText";
import type { Annotation, LineMarkup, MarkupData, MarkupMeasure } from "../model/markupRecord";
import { createAnnotation } from "../model/operations/createAndUpdate";

/**
 * This red and blue are the `#D03020` and `#2050C0` of the other samples, given as channels.
 */
const RED = makeColour(208, 48, 32);
const BLUE = makeColour(32, 80, 192);
const GREEN = makeColour(20, 130, 60);
/**
 * One centimetre on paper stands for one metre: a line of 170 points is about 6 cm long and so
 * measures about 6 m.
 */
const settings = { scale: makeScale(1, "cm", 1, "m"), precision: { display: "decimal", places: 2 } } as const;

const at = (x: number, y: number): Point => ({ x, y });
const measure = (kind: MarkupMeasure["kind"]) => ({ kind, settings, label: "", showCaption: true });

/** Measurements of every kind, to be compared on the screen and in other programs. */
export function sampleMeasures(page: number): Annotation[] {
  const base = (colour: Colour) => ({ page, colour, strokeWidth: 1 });
  // `fields` is spread last, so a call can replace the colour, the caption or anything else set
  // here.
  const line = (from: Point, to: Point, fields: Partial<LineMarkup> = {}) =>
    createAnnotation("line", {
      ...base(RED),
      start: from,
      end: to,
      startEnding: "OpenArrow",
      endEnding: "OpenArrow",
      leader: { length: 10, extension: 0, offset: 0 },
      caption: { show: true, position: "top", offset: at(0, 0) },
      measure: measure("distance"),
      ...fields,
    });
  // With null for `kind` there is no measure at all; the angle is drawn that way and known only by
  // its `data`.
  const run = (points: readonly Point[], kind: MarkupMeasure["kind"] | null, data: MarkupData = {}) =>
    createAnnotation("polyline", {
      ...base(GREEN),
      points,
      startEnding: "None",
      endEnding: "None",
      measure: kind === null ? null : measure(kind),
      data,
    });
  const area = (points: readonly Point[], kind: MarkupMeasure["kind"], data: MarkupData = {}) =>
    createAnnotation("polygon", {
      ...base(RED),
      points,
      shape: "free",
      cloudArcs: "equal",
      fillColour: withAlpha(BLUE, 0.2),
      measure: measure(kind),
      data,
    });
  // The height is always 90, so a width of 90 gives a true circle, which a radius or diameter
  // needs, and 70 gives an ellipse.
  const circle = (x: number, y: number, width: number, data: MarkupData = {}) =>
    createAnnotation("circle", {
      ...base(BLUE),
      box: rectFromCoords(x, y, x + width, y + 90),
      rotation: 0,
      fillColour: TRANSPARENT,
      measure: measure("ellipse"),
      data,
    });
  // The creation time grows from left to right and, as x stays below 1000, from page to page: 640,
  // 685, 730 on page 0, then 1640 on page 1.
  const marker = (x: number, shape: string) =>
    createAnnotation("text", {
      ...base(RED),
      position: at(x, 100),
      icon: "Comment",
      open: false,
      state: null,
      stateModel: null,
      count: { group: "Doors" },
      createdAt: 1000 * page + x,
      data: { "takeoff.countStyle": { shape, size: 16, label: "", numbered: true } },
    });
  // 150 by 110, counterclockwise from the lower left. The first three corners alone make the
  // right-angled triangle of the perimeter sample.
  const room = (x: number) => [at(x, 150), at(x + 150, 150), at(x + 150, 260), at(x, 260)];

  // Places are absolute, so whatever belongs together has to move together: the cutout is a flat
  // list of x and y in page coordinates, a hole of 40 by 50 inside `room(200)`, and wouldn't
  // follow the room.
  const markups = [
    line(at(30, 450), at(200, 450)),
    line(at(230, 330), at(230, 450), { colour: BLUE }),
    line(at(30, 330), at(130, 390), { caption: { show: true, position: "inline", offset: at(0, 0) } }),
    line(at(270, 440), at(420, 390), { caption: { show: true, position: "inline", offset: at(10, 20) } }),
    line(at(60, 300), at(90, 300)),
    line(at(240, 290), at(420, 290), { strokeWidth: 2 }),
    run([at(450, 390), at(550, 390), at(510, 450)], null, { "takeoff.kind": "angle" }),
    circle(570, 370, 90, { "takeoff.kind": "radius" }),
    circle(680, 370, 90, { "takeoff.kind": "diameter" }),
    area(room(30), "area"),
    area(room(200), "area", { "takeoff.cutouts": [[220, 170, 260, 170, 260, 220, 220, 220]] }),
    area(room(370).slice(0, 3), "perimeter"),
    area(room(540), "area", { "takeoff.kind": "volume", "takeoff.depth": 2, "takeoff.depthUnit": "m" }),
    area([at(740, 60), at(755, 60), at(755, 75), at(740, 75)], "area"),
    circle(710, 160, 70),
    run([at(30, 60), at(120, 60), at(120, 120), at(200, 120)], "perimeter"),
    run([at(230, 60), at(330, 60), at(330, 120)], "perimeter", { "takeoff.kind": "wall", "takeoff.height": 3 }),
    run([at(360, 60), at(460, 110)], "perimeter", { "takeoff.kind": "slope", "takeoff.rise": 1 }),
    createAnnotation("arc", {
      ...base(RED),
      points: [at(490, 60), at(540, 110), at(590, 60)],
      measure: measure("arc"),
    }),
    ...["circle", "check", "valve"].map((shape, index) => marker(640 + 45 * index, shape)),
  ];
  // Needs the finished geometry, measure and `data`. Where no refreshed markup comes back, the one
  // built above is kept, so the list stays complete and in order.
  return markups.map((markup) => refreshDerivedLabel<Annotation>(markup) ?? markup);
}
