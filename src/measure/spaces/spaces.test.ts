/*
 * Checks room labels, counts, lengths and zone shares against a real annotation store behind a
 * fake adapter. A test draws rooms and markers straight into the store, and calls `publish()` when
 * the code under test needs rows in the app store, which is also where the label watcher notices
 * changes. Spaces are found in the annotation store itself, so labels can be written before
 * anything is published. Timers are faked because the watcher waits 200 ms after the last change.
 */
import { summaryHooks } from "@app/drawings/exporting/summaries";
import { testRow } from "@app/markuplist/table-model/testRow";
import type { MarkupMeasurement, MarkupRow } from "@app/model/markupRow";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront, setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale } from "@quorvel/measure/scales/scale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readSpaces } from "./analysis/readSpaces";
import { withSpace } from "./analysis/spaceRecord";
import { scaleInfoOf } from "./analysis/spaceTexts";
import { applySpaceLabels, spaceLabelsState, watchSpaceLabels } from "./spaceLabels";
import { offerSpaceSummaries } from "./summaries";
import { readZoneShares } from "./zones/readZoneShares";
import { zoneSummaryRows } from "./zones/zoneSummary";

/**
 * At 1:100 a point, 1/72 inch, stands for 25.4 / 72 × 100 mm, so a room's side of 100 points is
 * 3.53 m and its area 12.45 m².
 */
const SCALE = customScale(1, "mm", 100, "mm");
/**
 * Scales are keyed by page numbers from 1, whereas a markup's `page` counts from 0.
 */
const scaled = (...pages: readonly number[]) => Object.fromEntries(pages.map((page) => [page, SCALE]));
let store: AnnotationStore;

/** Of 100 by 100 points. */
const room = (id: string, x: number, name: string | null, page = 0) =>
  createAnnotation("square", {
    ...{ id, page, rotation: 0, box: { x1: x, y1: 0, x2: x + 100, y2: 100 } },
    data: name === null ? {} : withSpace({}, { name, number: "1" }),
  });
/**
 * With `inReplyTo` the marker is a member of that head's group. Without a subject it is counted
 * under its count group, Sockets.
 */
const marker = (id: string, x: number, inReplyTo: string | null, subject: string | null = null) =>
  createAnnotation("text", {
    subject,
    ...{ id, page: 0, position: { x, y: 50 }, icon: "Check", open: false, state: null, stateModel: null },
    ...{ count: { group: "Sockets", size: 10 }, inReplyTo, replyType: inReplyTo ? "group" : null },
  });
const measured = (kind: MarkupMeasurement["kind"], value: number, unit: string): Partial<MarkupRow> => ({
  measurement: { kind, value, unit, display: "", scale: "1:100" },
});

/** The list as the adapter would publish it. */
function publish(more: { readonly [id: string]: Partial<MarkupRow> } = {}): void {
  // Members of a group get no row of their own, and neither does a label once it is grouped with
  // its room.
  const heads = store.all().filter(({ inReplyTo }) => inReplyTo === null);
  appStore.set({ markups: heads.map(({ id, page }) => testRow(id, { page: page + 1, ...more[id] })) });
}
/**
 * Two filters, as the first condition has to stand alone to narrow the type to free text, which
 * the tests need for `font`.
 */
const labels = () =>
  store
    .all()
    .filter((markup) => markup.type === "freetext")
    .filter(({ subject }) => subject === "Space label");
const texts = () => labels().map(({ contents }) => contents);
const add = (...markups: readonly Annotation[]) => store.add(markups);

beforeEach(() => {
  vi.useFakeTimers();
  store = new AnnotationStore();
  // The second page has a user unit of 2: its points are twice as long, so the same room is four
  // times as large there.
  const backend = { pageCount: 2, geometry: (page: number) => ({ userUnit: page === 1 ? 2 : 1 }) };
  setCurrentAdapter(
    fakeAdapter({
      annotationStore: () => store,
      engineHandles: () => ({ backend }) as unknown as EngineHandles,
      // One step up reaches the root, as groups in these tests are one level deep.
      groupRootId: (id) => store.get(id)?.inReplyTo ?? id,
    }),
  );
  appStore.set({ scales: scaled(1, 2) });
});
afterEach(() => {
  vi.useRealTimers();
  appStore.reset();
});

test("the user unit of a page counts in areas", () => {
  const metres = 2.54 / 72;
  expect([0, 1].map((page) => scaleInfoOf({ id: "hall", page }).metresPerPoint)).toEqual([
    expect.closeTo(metres, 9),
    expect.closeTo(2 * metres, 9),
  ]);
  // Index 2 is the third page, for which no scale was set.
  expect(scaleInfoOf({ id: "hall", page: 2 })).toEqual({ metresPerPoint: null, system: "metric", scale: "" });
});

test("a room that keeps its scale when its page gets another one is as large everywhere", () => {
  // The room's own scale is 1:50 and the page's 1:100. With its own the circle of radius 50 comes
  // to about 2.44 square metres, with the page's it would be 9.77.
  const own = { scale: makeScale(1, "mm", 0.05, "m"), precision: { display: "decimal", places: 2 } } as const;
  const { box, rotation } = room("hall", 0, null);
  add(
    createAnnotation("circle", {
      id: "hall",
      page: 0,
      box,
      rotation,
      measure: { kind: "ellipse", settings: own, label: "" },
    }),
  );
  const { metresPerPoint } = scaleInfoOf({ id: "hall", page: 0 });
  expect(`${((metresPerPoint ?? 0) ** 2 * Math.PI * 2500).toFixed(2)} sq m`).toBe(store.get("hall")?.measure?.label);
});

test("spaces and what could become one are read from the drawing", () => {
  add(room("hall", 0, "Hall"), room("plain", 200, null), marker("head", 20, null), marker("member", 40, "head"));
  add(marker("renamed", 60, null, "Switches"));
  publish({ plain: { subject: " Void " }, head: { kind: "count", ...measured("count", 2, "ea") } });
  const { result, candidates } = readSpaces(appStore.get().markups);
  // The head, its member and the renamed marker make 3. A subject outranks the count group, so the
  // renamed one stands under Switches although its group is Sockets.
  expect(result.rows).toMatchObject([{ id: "hall", count: 3 }]);
  expect(result.rows[0]?.groups.map(({ group, count }) => `${group} ${count}`)).toEqual(["Sockets 2", "Switches 1"]);
  expect(candidates).toEqual([{ id: "plain", label: "Void, page 1" }]);
});

test("the lengths in a room have the drops to what is counted there", () => {
  const drop = { [TAKEOFF_KEYS.countStyle]: { lengthEach: 250, lengthUnit: "cm" } };
  add(room("hall", 0, "Hall"), room("pipe", 0, null));
  for (const id of ["one", "two"]) add({ ...marker(id, 20, id === "two" ? "one" : null), data: drop });
  publish({ pipe: measured("length", 8, "m"), one: measured("count", 2, "ea") });
  const { markups } = appStore.get();
  // Two drops of 250 cm add 5 m to the 8 m of the pipe. The zone rows below keep the two lengths
  // apart.
  expect(readSpaces(markups).result.rows[0]?.totals).toEqual([{ label: "Length", unit: "m", value: 13 }]);
  const rows = zoneSummaryRows(readZoneShares(markups));
  expect(
    rows.map(({ measureLabel, count, total, unit }) => `${measureLabel} ${count} ${total} ${unit}`).sort(),
  ).toEqual(["Count 2 2 ea", "Length 1 8 m", "Length 2 5 m"]);
});

test("a tick near a wall counts in the room that it stands in", () => {
  add(room("hall", 0, "Hall"), room("bath", 100, "Bath"));
  const tick = { icon: "Check", open: false, state: null, stateModel: null, count: { group: "Sockets" } };
  // Only 3 points from the wall that both rooms share at x = 100, so a symbol drawn about this
  // point may reach into the bath. It must still count whole, and in the hall alone.
  add(createAnnotation("text", { ...tick, id: "right", page: 0, position: { x: 97, y: 50 } }));
  add(createAnnotation("text", { ...tick, id: "low", page: 0, position: { x: 50, y: 3 } }));
  publish({ right: measured("count", 1, "ea"), low: measured("count", 1, "ea") });
  const { rows } = readSpaces(appStore.get().markups).result;
  expect(rows.map(({ id, count }) => [id, count])).toEqual([
    ["hall", 2],
    ["bath", 0],
  ]);
  const shares = readZoneShares(appStore.get().markups).items.map((item) => item.shares.map(({ zoneId }) => zoneId));
  expect(shares).toEqual([["hall"], ["hall"]]);
});

test("labels follow their spaces, and only write what changed", () => {
  applySpaceLabels(true);
  // The state is read from the labels present, so switching on without a space leaves it off.
  expect(spaceLabelsState()).toEqual({ on: false, perimeter: false });
  add(room("hall", 0, "Hall"), room("bath", 200, "Bath"));
  applySpaceLabels(true, true);
  expect(texts()).toEqual(["1 Hall\n12.45 m²\nP 14.11 m", "1 Bath\n12.45 m²\nP 14.11 m"]);
  const change = vi.fn();
  store.events.on("change", change);
  // Left out, `perimeter` is taken from the labels themselves. Every record then equals what is
  // already written, and no change is sent.
  applySpaceLabels(true);
  expect(change).not.toHaveBeenCalled();

  const [hall] = labels();
  const { box, font } = hall;
  const size = box.x2 - box.x1;
  // Someone drags the label away and doubles its letters; neither may be lost when the text is
  // rewritten for the new name.
  store.update(hall.id, { box: { x1: 500, y1: 500, x2: 560, y2: 520 }, font: { ...font, size: 2 * font.size } });
  store.update("hall", { data: withSpace({}, { name: "Foyer", number: "" }) });
  store.update("bath", { data: {} });
  applySpaceLabels(true);
  expect(texts()).toEqual(["Foyer\n12.45 m²\nP 14.11 m"]);
  expect(labels()[0].rect.x1).toBeGreaterThan(450); // it was moved aside
  // The longest line, "P 14.11 m", has 9 characters: ceil(9 × 10 × 0.56 + 8) = 59 wide at size 10,
  // and 118 at size 20.
  expect(labels()[0].rect.x2 - labels()[0].rect.x1).toBe(2 * size); // and has larger letters
  // Halving the room shifts its label point, so the stored place no longer matches and the label
  // returns to the room.
  store.update("hall", { box: { x1: 0, y1: 0, x2: 100, y2: 50 } });
  applySpaceLabels(true);
  expect(labels()[0].rect.x1).toBeLessThan(100);
  expect(change.mock.lastCall?.[0]).toMatchObject({ origin: "user", source: "spaceLabels" }); // others are told
  applySpaceLabels(false);
  expect(labels()).toEqual([]);
});

test("a label that came to another page with a copy makes way for the copy's own", () => {
  add(room("hall", 0, "Hall"));
  applySpaceLabels(true);
  const [label] = labels();
  // The copied label still names "hall", which is on the first page. It doesn't count as the
  // copy's label, so a new one is added and this one removed.
  add(room("copy", 0, "Hall", 1), { ...label, id: "copied label", page: 1 });
  applySpaceLabels(true);
  expect(labels().map(({ page, contents }) => [page, contents])).toEqual([
    [0, "1 Hall\n12.45 m²"],
    [1, "1 Hall\n49.78 m²"],
  ]);
});

test("while it watches, labels follow names and scales", () => {
  const stop = watchSpaceLabels();
  add(room("hall", 0, "Hall"));
  applySpaceLabels(true);
  publish();
  // This second change restarts the 200 ms, and one update handles both. Without a scale only the
  // name is left.
  appStore.set({ scales: {} });
  vi.advanceTimersByTime(200);
  expect(texts()).toEqual(["1 Hall"]);
  // From here `publish()` lists the hall but not the label, which counts as listed only through
  // its group root.
  store.update(labels()[0].id, { inReplyTo: "hall", replyType: "group" });
  store.update("hall", { data: withSpace({}, { name: "Foyer", number: "1" }) });
  publish();
  const change = vi.fn();
  store.events.on("change", change);
  vi.advanceTimersByTime(200);
  expect(texts()).toEqual(["1 Foyer"]);
  expect(change.mock.lastCall?.[0].origin).toBe("remote"); // theirs follow by themselves
  // The label's root isn't in this list, so the update gives up before writing, although the scale
  // is back.
  appStore.set({ markups: [], scales: scaled(1) }); // the list of another drawing
  vi.advanceTimersByTime(200);
  expect(texts()).toEqual(["1 Foyer"]);
  stop();
  // A watcher still at work would now add the area. Stopping also clears the module's flag,
  // without which a later test's watcher would do nothing.
  publish();
  vi.advanceTimersByTime(200);
  expect(texts()).toEqual(["1 Foyer"]);
});

test("labels that were taken back stay away, however fast the steps follow each other", () => {
  const stop = watchSpaceLabels();
  add(room("hall", 0, "Hall"));
  applySpaceLabels(true);
  const [chosen] = labels();
  add(room("bath", 200, "Bath"));
  publish();
  vi.advanceTimersByTime(200);
  expect(texts()).toHaveLength(2);
  // This leaves the hall without a label and the bath's label without a room. No label has its
  // room, so labelling counts as off, and the hall doesn't get a new one.
  for (const id of ["bath", chosen.id]) store.remove([id], { origin: "undo" });
  publish();
  vi.advanceTimersByTime(200);
  expect(texts()).toEqual([]);
  stop();
});

test("of the labels that everybody in a session has written for a new room, all keep the same one", () => {
  add(room("hall", 0, "Hall"));
  applySpaceLabels(true);
  const [own] = labels();
  const aside = { x1: 300, y1: 300, x2: 360, y2: 320 };
  // These lie exactly on the own label, so only the lowest id stays; ids compare as strings. The
  // one moved aside has another box and is no twin.
  add({ ...own, id: "0, a colleague's" }, { ...own, id: "z, another's" });
  store.add([{ ...own, id: "1, moved aside", box: aside }]);
  applySpaceLabels(true);
  expect(labels().map(({ id }) => id)).toEqual(["0, a colleague's", "1, moved aside"]);
});

test("measurements are parted between the rooms, markers counted one by one", async () => {
  // Of its 200 points 50 lie in the hall, 100 in the bath and 50 beyond. The published 8 m are
  // split by these shares into 2, 4 and 2 m.
  const line = createAnnotation("line", {
    ...{ id: "pipe", page: 0, start: { x: 50, y: 10 }, end: { x: 250, y: 10 } },
    ...{ startEnding: "None", endEnding: "None", leader: null, caption: null },
  });
  add(
    room("hall", 0, "Hall"),
    room("bath", 100, "Bath"),
    line,
    marker("head", 20, null),
    marker("member", 140, "head"),
  );
  publish({
    pipe: { subject: "Pipe", ...measured("length", 8, "m") },
    head: { subject: "Double sockets", ...measured("count", 2, "ea") },
  });
  const { markups } = appStore.get();
  const rows = zoneSummaryRows(readZoneShares(markups));
  expect(rows.map(({ zone, subject, count, total, unit }) => [zone, subject, count, total, unit])).toEqual([
    ["1 Bath", "Double sockets", 1, 1, "ea"],
    ["1 Bath", "Pipe", 1, 4, "m"],
    ["1 Hall", "Double sockets", 1, 1, "ea"],
    ["1 Hall", "Pipe", 1, 2, "m"],
    ["No zone", "Pipe", 1, 2, "m"],
  ]);
  // Fills the hooks; until then the optional calls below would give undefined.
  offerSpaceSummaries();
  expect(await summaryHooks.zonesCsv?.(markups)).toContain("1 Hall,Pipe,Length,1:100,1,2,m\r\n");
  expect(await summaryHooks.spaceTotals?.(markups)).toContainEqual(
    expect.objectContaining({ subject: "Space 1 Hall", unit: "m²", count: 1 }),
  );
  // The room of a hidden layer, and one of the sockets.
  vi.spyOn(engineInFront(), "hiddenMarkupIds").mockReturnValue(new Set(["bath", "head"]));
  expect(JSON.stringify(await summaryHooks.spaceTotals?.(markups))).not.toContain("Bath");
  const zones = await summaryHooks.zonesCsv?.(markups);
  // The member at x = 140 has lost both its room and its head's row, so it falls under no zone and
  // its own group name. The dot stops at a line break, so each match is one whole row.
  expect([zones?.includes("Bath"), zones?.match(/.*,Count,.*/g)]).toEqual([false, ["No zone,Sockets,Count,,1,1,ea"]]);
  store.clear();
  expect(await summaryHooks.zonesCsv?.([])).toBe("");
});
