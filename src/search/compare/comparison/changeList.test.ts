/*
 * Follows changes from paired sheets to the entries of the list and the places told in a report.
 * Small made-up pages let each step be checked by hand: naming the sheet, bringing areas onto the
 * revision, turning them as the reader sees them, and putting the place into words.
 */
import type { Matrix, Quad } from "@quorvel/core/geometry/geometry";
import { expect, test } from "vitest";
import type { WordChange } from "../word-difference/wordDiff";
import { drawingChangeAsSeen, drawingChanges, listedSheets, sheetInfoOf, textChanges } from "./changeList";
import { placesOn } from "./placeOnSheet";

const named = (number: string | null, title: string | null = null) => ({ number, title, label: null });

test("sheets are called by their numbers, the revision's first", () => {
  const pairs = [
    { old: 1, new: 0 },
    { old: 0, new: null },
    { old: null, new: 1 },
    { old: 2, new: 2 },
  ];
  const names = {
    old: [named("A-1"), named("A-2"), named(null)],
    new: [named("B-2"), named(null, "Roof"), named(null)],
  };
  // The second pair has only page 0 of the original, hence "A-1". The last has neither number nor
  // title, so its label stays empty until sheetInfoOf puts in page number 3.
  const sheets = listedSheets(pairs, names);
  expect(sheets.map(({ label }) => label)).toEqual(["B-2", "A-1", "Roof", ""]);
  expect(sheets.map(sheetInfoOf)).toEqual([
    { label: "B-2", number: 1, kind: "matched" },
    { label: "A-1", number: 1, kind: "removed" },
    { label: "Roof", number: 2, kind: "added" },
    { label: "3", number: 3, kind: "matched" },
  ]);
});

const quad = (x: number, y: number): Quad => [
  { x, y },
  { x: x + 10, y },
  { x: x + 10, y: y + 5 },
  { x, y: y + 5 },
];

test("all areas lie on the revision", () => {
  const [sheet] = listedSheets([{ old: 0, new: 0 }], null);
  const gone: WordChange = {
    ...{ kind: "deleted", before: "door", after: "", beforePage: 0, afterPage: 0 },
    ...{ beforeQuads: [quad(10, 10)], afterQuads: [] },
  };
  // This one has an area on the revision itself, so the matrix must leave it alone; only the
  // deleted word is carried over, from 10 to 20 across to 20 to 40.
  const changed: WordChange = { ...gone, kind: "replaced", after: "gate", afterQuads: [quad(50, 50)] };
  const twice: Matrix = [2, 0, 0, 2, 0, 0];
  expect(textChanges(sheet!, "t", [gone, changed], twice)).toMatchObject([
    { id: "1-t0", kind: "deleted", oldPage: 1, newPage: 1, area: { x1: 20, y1: 20, x2: 40, y2: 30 } },
    { id: "1-t1", before: "door", after: "gate", area: { x1: 50, y1: 50, x2: 60, y2: 55 } },
  ]);
  const region = { x: 20, y: 10, width: 10, height: 10, removed: 4, added: 0 };
  const view = { box: [0, 0, 100, 100], rotation: 0, zoom: 2, offsetX: 10, offsetY: 0 } as const;
  const overlay = { sheet: 1, canvas: {} as HTMLCanvasElement, view, isApart: false };
  // One region more than the list takes. Across, (20 - 10) / 2 gives 5; upwards, 100 - 20 / 2
  // gives 90, as the view counts down from the top and the page up from the bottom.
  const found = drawingChanges(sheet!, { overlay, regions: new Array(201).fill(region), toRevised: null });
  expect(found).toHaveLength(200);
  expect(found[0]).toMatchObject({ id: "1-d0", area: { x1: 5, y1: 90, x2: 10, y2: 95 }, removed: 4, added: 0 });

  // A report tells the place on the sheet as it is seen, here turned and with its corner elsewhere.
  const turned = { cropBox: { x1: 5, y1: 0, x2: 105, y2: 200 }, rotation: 90, userUnit: 2 } as const;
  const { area } = drawingChangeAsSeen(found[0]!, () => turned);
  // The quarter turn swaps the axes and the unit doubles them: y from 90 to 95 becomes x from 180
  // to 190, and x from 5 to 10, counted back from 105, becomes y from 190 to 200.
  expect(area).toEqual({ x1: 180, y1: 190, x2: 190, y2: 200 });

  // The list tells it by what stands there.
  const text = "2400 BATH";
  const lines = [
    { start: 0, end: 4, quad: quad(10, 95) },
    { start: 5, end: 9, quad: quad(25, 90) },
  ].map((line) => ({ ...line, angle: 0, paragraph: 0, flow: 0 }));
  const placeOf = placesOn(turned, { text, lines });
  // "2400" lies nearer to the first area than "BATH", yet the word is what names the place. The
  // second area has no text close by and gets its corner alone.
  const places = [found[0]!.area!, { x1: 95, y1: 190, x2: 100, y2: 195 }].map(placeOf);
  expect(places).toEqual(['Top, near "BATH"', "Bottom right"]);
});
