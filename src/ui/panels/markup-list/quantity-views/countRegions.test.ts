/*
 * Checks how count markers and stamps are tallied inside outlines, and how the choice of outlines
 * is kept. Each test fills a fresh store, builds rows with matching ids and passes both through
 * the code under test. Rows carry names, locks and kinds while the store carries the geometry, so
 * an id has to be the same in both.
 */
import { testRow } from "@app/markuplist/table-model/testRow";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { expect, test } from "vitest";
import { chooseRegions, chosenRegionIds, countInRegions, countMarksOf, countRegionsOf } from "./countRegions";

const room = (id: string, rotation = 0) =>
  createAnnotation("square", { id, page: 0, box: { x1: 0, y1: 0, x2: 100, y2: 100 }, rotation });
const door = (id: string, x: number, y: number, subject: string | null = null) =>
  createAnnotation("text", {
    ...{ id, page: 0, position: { x, y }, count: { group: "Doors" }, subject },
    ...{ icon: "Check", open: false, state: null, stateModel: null },
  });

// The square turned by 45 degrees about its middle (50, 50) is a diamond reaching about 70.7 each
// way. The mark at (2, 2) lies 48 + 48 = 96 off, so only the flat square has it, while (100, 50)
// lies 50 off and is in both. The legend's middle is in both too, but its row keeps it out.
test("counts what lies in each outline, on its edge and inside its turned shape", () => {
  const store = new AnnotationStore();
  store.add([
    room("flat"),
    room("turned", 45),
    door("corner", 2, 2),
    door("edge", 100, 50, "Door 10"),
    door("far", 300, 0),
    createAnnotation("stamp", {
      ...{ id: "legend", page: 0, box: { x1: 10, y1: 10, x2: 90, y2: 90 }, rotation: 0, name: "", image: null },
    }),
  ]);
  const legend = testRow("legend", { kind: "stamp", subject: "Markup legend" });
  const rows = [testRow("flat", { subject: "Hall" }), testRow("turned", { locked: true }), legend];
  const counts = countInRegions(countRegionsOf(rows, store), countMarksOf(rows, store));
  expect(counts.map(({ region, group, count }) => `${region}: ${group} ${count}`)).toEqual([
    "Hall, page 1: Door 10 1",
    "Hall, page 1: Doors 1",
    "Rectangle, page 1: Door 10 1",
  ]);
});

test("counts all marks of a big take-off, in outlines of very many points", () => {
  const store = new AnnotationStore();
  const points = Array.from({ length: 4000 }, (_, step) => {
    const angle = (step / 4000) * 2 * Math.PI;
    return { x: 100 * Math.cos(angle), y: 100 * Math.sin(angle) };
  });
  const round = createAnnotation("polygon", { id: "round", page: 0, points, shape: "free", cloudArcs: "equal" });
  const doors = Array.from({ length: 20_001 }, (_, index) => door(`d${index}`, 0, -50));
  store.add([round, ...doors]);
  // The doors have no rows of their own; marks are read from the store.
  const rows = [testRow("round")];
  expect(countInRegions(countRegionsOf(rows, store), countMarksOf(rows, store))).toMatchObject([{ count: 20_001 }]);
});

test("counts what lies in the arcs of an outline", () => {
  const store = new AnnotationStore();
  // Gives the corners (0, 0), (100, 0), (100, 100) and (0, 100). The bulge stands at index 1, the
  // edge at x = 100; the first door is 40 from that edge's middle and the second about 60.
  const points = [0, 1, 2, 3].map((corner) => ({ x: corner % 3 ? 100 : 0, y: corner > 1 ? 100 : 0 }));
  const shape = { page: 0, points, shape: "free", cloudArcs: "equal" } as const;
  store.add([
    createAnnotation("polygon", { id: "pond", ...shape, data: { "quorvel.bulge": [0, 1, 0, 0] } }),
    door("in the arc", 140, 50),
    door("beside it", 140, 95),
  ]);
  const rows = [testRow("pond")];
  expect(countInRegions(countRegionsOf(rows, store), countMarksOf(rows, store))).toMatchObject([{ count: 1 }]);
});

test("the choice travels with the drawing, and leaves locked markups alone", () => {
  const store = new AnnotationStore();
  const [, locked] = store.add([room("a"), room("locked")]);
  const rows = [testRow("a"), testRow("locked", { locked: true })];
  chooseRegions(["locked", "a"], rows, store, "");
  expect(chosenRegionIds(rows, store, "elsewhere.pdf")).toEqual(["a"]);
  // Identity shows that the locked record was not even rewritten with equal data.
  expect(store.get("locked")).toBe(locked);
  chooseRegions([], rows, store, "");
  expect(chosenRegionIds(rows, store, "")).toEqual([]);
});
