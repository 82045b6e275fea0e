/*
 * Checks the rows from markup to list: a test drawing is filled with markups, something is
 * changed, and the rows are read back from the app store or through the drawing's row helper.
 * Changes to the store are expected to reach the list without a call to publish. The tests of
 * piecewise making hand in their own pause function, which lets them change something at an exact
 * point of the run. The stores are shared between tests, so what is set there outlasts a test
 * unless it is put back.
 */
import { measurementTotalsBySubject } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { isUnsaved } from "@app/state/drawing/changes";
import { hubStore } from "@app/state/hubStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { addReaction } from "@quorvel/annotations/model/moves-and-reactions/reactions";
import { createAnnotation, makeReply } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makeScale } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import { expect, test, vi } from "vitest";
import { testDrawing } from "../testDrawing";
import { publishInPieces } from "./publishing";

const box = { x1: 10, y1: 20, x2: 110, y2: 70 };
/**
 * The extra fields are spread last and so replace the defaults, here and in the helpers below.
 */
const square = (id: string, more = {}) => createAnnotation("square", { id, page: 0, box, rotation: 0, ...more });
const ends = { startEnding: "None", endEnding: "None", leader: null, caption: null } as const;
/**
 * A group name makes the note a count marker; null leaves it a plain note.
 */
const note = (id: string, group: string | null, more = {}) =>
  createAnnotation("text", {
    ...{ id, page: 0, position: { x: 5, y: 5 }, icon: "Comment", open: false, state: null, stateModel: null },
    count: group === null ? null : { group },
    ...more,
  });
/**
 * At 1:100 a length of 72 points, which is one inch or 25.4 mm, measures 2,540 mm. The expected
 * lengths below rest on this.
 */
const measure = (kind: MarkupMeasure["kind"]): MarkupMeasure => ({
  kind,
  settings: { scale: makeScale(1, "mm", 100, "mm"), precision: defaultPrecision },
  label: "",
});
const polygon = (id: string, more: object) =>
  createAnnotation("polygon", {
    ...{ id, page: 0, shape: "free", cloudArcs: "random" },
    points: [
      { x: 0, y: 0 },
      { x: 72, y: 0 },
      { x: 72, y: 72 },
    ],
    ...more,
  });

// The group's only row is that of the square, which isn't measured itself. The totals therefore
// have to come from the rows nested in it: one for each polygon, and one for marker c that counts
// d as well.
test("all that is measured in a group counts in the totals, though the group has one row", () => {
  const member = { inReplyTo: "text", replyType: "group", subject: "Floor" } as const;
  testDrawing(
    square("text"),
    polygon("a", { ...member, measure: measure("area") }),
    polygon("b", { ...member, measure: measure("area") }),
    note("c", "Socket", { ...member, subject: "Socket" }),
    note("d", "Socket", { ...member, subject: "Socket" }),
  );
  const { markups } = appStore.get();
  expect(markups.map(({ id }) => id)).toEqual(["text"]);
  expect(measurementTotalsBySubject(markups).map(({ subject, count }) => [subject, count])).toEqual([
    ["Floor", 2],
    ["Socket", 2],
  ]);
});

test("a markup becomes a row with what answers it", () => {
  // Creation at 0 checks that zero isn't taken for a missing time, and the null beside it that the
  // change time falls back to creation. The colour has an alpha of 0, hence black in the row and
  // no fill.
  const head = square("a", {
    createdAt: 0,
    modifiedAt: null,
    colour: { r: 1, g: 2, b: 3, a: 0 },
    subject: "Rectangle",
  });
  const reply = makeReply(head, { contents: "why?", author: "Ann" }, { idGenerator: () => "b", clock: () => 1000 });
  const thumb = addReaction(head, "👍", "Bob", { idGenerator: () => "c", clock: () => 2000 });
  // The orphan names a head that isn't in the drawing, so it must get a row of its own instead of
  // vanishing.
  const { row } = testDrawing(head, reply, thumb, square("orphan", { inReplyTo: "gone", replyType: "group" }));
  expect(row("a")).toMatchObject({
    kind: "rectangle",
    subject: "",
    page: 1,
    created: "1970-01-01T00:00:00.000Z",
    modified: "1970-01-01T00:00:00.000Z",
    color: "#000000",
    replies: [{ id: "b", author: "Ann", text: "why?" }],
    reactions: [{ id: "c", author: "Bob", emoji: "👍" }],
    style: { fill: null },
  });
  expect(appStore.get().markups.map(({ id }) => id)).toEqual(["a", "orphan"]);
});

// The chain runs from note to cloud to first to second, so the head is found only by following
// answers over several steps.
test("answers to answers, and to members of a group, are told with the first markup of all", () => {
  const cloud = square("cloud", { inReplyTo: "note", replyType: "group" });
  const answer = (id: string, to: Annotation, seconds: number) =>
    makeReply(to, { contents: id, author: "Ann" }, { idGenerator: () => id, clock: () => seconds * 1000 });
  const first = answer("first", cloud, 1);
  const second = answer("second", first, 2);
  // The second answer is handed in before the first, so the expected order has to come from the
  // times.
  const { adapter, row, store } = testDrawing(note("note", null), cloud, second, first);
  const told = () => row("note")?.replies.map(({ id }) => id);
  expect(told()).toEqual(["first", "second"]);
  store.add(answer("third", second, 3));
  expect(told()).toEqual(["first", "second", "third"]);
  adapter.deleteReply("first"); // what others answered to it stays
  expect(told()).toEqual(["second", "third"]);
  // A locked reply can't be deleted: it stays in the list, and the third still answers it.
  store.update("second", { flags: { ...second.flags, locked: true } });
  adapter.deleteReply("second");
  expect([told(), store.get("third")?.inReplyTo]).toEqual([["second", "third"], "second"]);
});

// The marker without words adds nothing to the members told. The area's contents give way to the
// size as measured, followed on a new line by the comment from its data.
test("what is written on a single marker, or on the area in a group, is told with the group", () => {
  const inGroup = { inReplyTo: "first", replyType: "group" } as const;
  const marker = (id: string, fields: Partial<Annotation>) => note(id, "Count", { toolName: "count", ...fields });
  const area = polygon("area", { ...inGroup, measure: measure("area"), contents: "4 sq m" });
  const { row } = testDrawing(
    marker("first", {}),
    marker("plain", inGroup),
    marker("broken", { ...inGroup, contents: "Broken" }),
    { ...area, data: { "quorvel.comment": "Tiles" } },
  );
  expect(row("first")?.props?.members?.map(({ contents }) => contents)).toEqual([
    "Broken",
    expect.stringMatching(/sq mm\nTiles$/),
  ]);
});

test("replies stand in the order in which they were written, in whichever they arrived", () => {
  const head = square("a");
  const reply = (id: string, createdAt: number) =>
    makeReply(head, { contents: id, author: id }, { idGenerator: () => id, clock: () => createdAt });
  const orderOf = (...replies: Annotation[]) =>
    testDrawing(head, ...replies)
      .row("a")
      ?.replies.map(({ id }) => id);
  // Late and same share a time and keep the order in which they arrived, since sorting is stable.
  expect(orderOf(reply("late", 9000), reply("early", 1000), reply("same", 9000))).toEqual(["early", "late", "same"]);
  // Some programs tell only when something was changed last.
  const theirs = { ...reply("theirs", 5000), createdAt: null };
  // Without a creation time the reply is placed by its change time of 5000, between 1000 and 9000.
  expect(orderOf(reply("late", 9000), theirs, reply("early", 1000))).toEqual(["early", "theirs", "late"]);
});

// Subject "Polygon" is blank for the measured polygon without a tool name, and kept for the
// unmeasured one that has a tool name.
test.each<[string, Annotation, object]>([
  ["a point on the ground", note("x", "Quorvel point", { contents: "TQ 1" }), { kind: "point", subject: "Point" }],
  ["a note", note("x", null), { kind: "note", subject: "" }],
  ["a measured polygon", polygon("x", { measure: measure("area"), subject: "Polygon" }), { kind: "area", subject: "" }],
  ["an own polygon", polygon("x", { subject: "Polygon", toolName: "polygon" }), { subject: "Polygon" }],
  ["a cloud", square("x", { border: { style: "cloudy", cloudIntensity: 2 } }), { kind: "cloud" }],
])("%s is listed as what it is", (_, markup, expected) => {
  // Only the fields named in the table are compared; others in the row may be anything.
  expect(testDrawing(markup).row("x")).toMatchObject(expected);
});

test("markers that are counted together are one row", () => {
  const member = { inReplyTo: "a", replyType: "group" };
  const { row } = testDrawing(note("a", "Doors"), note("b", "Doors", member), note("c", "Doors", member));
  // The head counts itself: a with its members b and c makes 3.
  expect(row("a")).toMatchObject({
    subject: "Doors",
    measurement: { kind: "count", value: 3, unit: "ea", display: "3" },
  });
  expect(row("b")).toBeUndefined();
});

test("measurements are told in metres or feet, and what can't be measured has a row all the same", () => {
  const [start, end] = [
    { x: 0, y: 0 },
    { x: 72, y: 0 },
  ];
  const line = (id: string, more = {}) =>
    createAnnotation("line", { ...ends, id, page: 0, start, end, measure: measure("distance"), ...more });
  // One inch on paper stands for 9.99987 feet. The scale is worded as a round 10 feet, but the
  // value must not be rounded with it: compared to five places, 10 would fail.
  const feet = {
    ...measure("distance"),
    settings: { scale: makeScale(1, "in", 9.99987, "ft-in"), precision: defaultPrecision },
  };
  // The end that is no number is laid over a finished line, so the row has to cope with it. It
  // keeps its kind and gets NaN and an empty scale.
  const { row } = testDrawing(line("m"), line("ft", { measure: feet }), {
    ...line("bad"),
    end: { x: Number.NaN, y: 0 },
  });
  expect(row("m")?.measurement).toMatchObject({ kind: "length", unit: "m", scale: "1:100" });
  expect(row("m")?.measurement?.value).toBeCloseTo(2.54);
  expect(row("ft")?.measurement).toMatchObject({ unit: "ft", scale: `1" = 10'-0"` });
  expect(row("ft")?.measurement?.value).toBeCloseTo(9.99987, 5);
  expect(row("bad")?.measurement).toMatchObject({ kind: "length", value: Number.NaN, scale: "" });
});

// The same words stand in the label, the contents and the comment data. The row tells them once as
// contents, and its size comes from the line's ends: 25.4 mm times 100.
test("words that another program wrote over a label are a comment, beside the size as it is measured", () => {
  const [start, end, words] = [{ x: 0, y: 0 }, { x: 72, y: 0 }, "Check this wall"];
  const line = createAnnotation("line", {
    ...{ ...ends, id: "m", page: 0, start, end, data: { [MARKUP_DATA_KEYS.comment]: words } },
    measure: { ...measure("distance"), label: words },
  });
  const { row } = testDrawing({ ...line, contents: words });
  expect(row("m")).toMatchObject({ contents: words, measurement: { display: "2,540.0 mm" } });
});

test("a person's change leaves the drawing unsaved and brings the labels up to date; an import doesn't", () => {
  const { store, drawing, row, history } = testDrawing();
  const line = (id: string) =>
    createAnnotation("line", {
      ...ends,
      id,
      page: 0,
      start: { x: 0, y: 0 },
      end: { x: 72, y: 0 },
      measure: measure("distance"),
    });
  // The import comes first because the drawing must still count as saved after it; once a person's
  // change is in, this could no longer be seen.
  store.add([square("imported")], { origin: "import" });
  expect(isUnsaved(drawing)).toBe(false);
  store.add([line("a")]);
  expect(isUnsaved(drawing)).toBe(true);
  // Twice the length, 144 points, gives 5,080 mm in the markup's label and 5.08 m in the row.
  store.update("a", { end: { x: 144, y: 0 } });
  expect(store.get("a")?.measure?.label).toBe("5,080.0 mm");
  expect(row("a")?.measurement?.value).toBeCloseTo(5.08);
  history.flush();
  history.undo();
  // A single undo takes back the adding together with the lengthening, as the line is gone
  // altogether.
  expect(store.has("a")).toBe(false);
});

test("the layers of colleagues' markups are listed", () => {
  const { store } = testDrawing();
  // The layer is known only from the markup's data and has to turn up in the app's list as visible
  // and unlocked.
  store.add([{ ...square("theirs"), data: { layer: "HVAC" } }], { origin: "remote" });
  expect(appStore.get().layers).toContainEqual({ name: "HVAC", visible: true, locked: false });
});

test("status changes of this run are told from others", () => {
  const data = { [MARKUP_DATA_KEYS.history]: [{ status: "rejected", author: "Bob", date: "2020" }] };
  const { adapter, row } = testDrawing(square("a", { data }));
  // Longer than a history entry may hold: the name is expected to be cut to 120 characters.
  appStore.set({ author: "A".repeat(200) });
  adapter.updateMarkups(["a"], { status: "accepted" });
  // Setting the status it already has adds no entry, so the history holds Bob's entry and one new
  // one.
  adapter.updateMarkups(["a"], { status: "accepted" });
  const { statusHistory = [], status } = row("a") ?? {};
  expect([status, statusHistory.length, statusHistory[1].author.length]).toEqual(["accepted", 2, 120]);
  // Bob's entry came with the markup and counts as imported; the one made in this run has no such
  // mark.
  expect(statusHistory.map(({ imported }) => imported)).toEqual([true, undefined]);
});

test("a preview lists its markups, measured ones too, though no drawing is open", () => {
  const { adapter } = testDrawing();
  const ends = { startEnding: "None", endEnding: "None", leader: null, caption: null } as const;
  const [start, end] = [
    { x: 0, y: 0 },
    { x: 72, y: 0 },
  ];
  adapter.state.doc = null;
  const line = createAnnotation("line", { ...ends, id: "a", page: 0, start, end, measure: measure("distance") });
  // Two markups share the id b and must give one row, because the preview keeps one markup for
  // each id.
  adapter.publishPreview([line, square("b"), square("b")]);
  const { markups } = appStore.get();
  expect(markups.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(markups[0].measurement?.value).toBeCloseTo(2.54);
});

// Rows are compared with toBe, which asks for the very same record; an equal copy would fail.
test("a change makes anew only the rows that it concerns", () => {
  const member = { inReplyTo: "a", replyType: "group" };
  const { row, store } = testDrawing(note("a", "Doors"), note("b", "Doors", member), square("c"), square("d"));
  const [group, answered, other] = [row("a"), row("c"), row("d")];
  // The marker b has no row, but a's row counts it. Losing a member must make a's row anew, from 2
  // down to 1, and leave c's alone.
  store.remove("b", { origin: "user" });
  expect(row("a")).toMatchObject({ measurement: { value: 1 } });
  expect(row("c")).toBe(answered);
  store.add(makeReply(store.get("c")!, { contents: "why?", author: "Ann" }), { origin: "user" });
  expect(row("c")?.replies).toHaveLength(1);
  expect(row("d")).toBe(other);
  expect(row("a")).not.toBe(group);
});

test("lines that move together get the places of their labels together", () => {
  const line = (id: string) =>
    createAnnotation("line", {
      ...{ ...ends, id, page: 0, start: { x: 0, y: 0 }, end: { x: 72, y: 0 } },
      measure: measure("distance"),
    });
  const { store, open } = testDrawing(line("a"), line("b"), line("c"));
  // The spy is set after the drawing was filled, so it sees just the calls that the move causes.
  const captionSnaps = vi.spyOn(open.mk!.takeoff, "captionSnaps");
  store.transaction(() => {
    for (const id of ["a", "b", "c"]) store.update(id, { start: { x: 0, y: 9 }, end: { x: 72, y: 9 } });
  });
  // One call with three lines is expected; a call for each line would give [1, 1, 1].
  expect(captionSnaps.mock.calls.map(([lines]) => lines.length)).toEqual([3]);
});

test("a scale is told more exactly once another one would read the same", () => {
  const scaled = (id: string, ratio: number) => {
    const settings = { scale: makeScale(1, "mm", ratio, "mm"), precision: defaultPrecision };
    return polygon(id, { measure: { ...measure("area"), settings } });
  };
  // Alone, 100.02 is rounded to 1:100. Once a scale of exactly 100 joins it the two would read
  // alike, so the row of a has to be worded anew although a itself didn't change.
  const { store, row } = testDrawing(scaled("a", 100.02));
  expect(row("a")?.measurement?.scale).toBe("1:100");
  store.add(scaled("b", 100));
  expect(row("a")?.measurement?.scale).toBe("1:100.02");
});

test("rows that are made piece by piece are the same, and give way to a newer list", async () => {
  const { adapter, store } = testDrawing(square("a", { contents: "one" }), note("b", null));
  adapter.publish();
  const before = appStore.get().markups;
  // With nothing changed meanwhile, the piecewise run must give a list equal to that of publish.
  await publishInPieces(adapter, async () => {});
  expect(appStore.get().markups).toEqual(before);
  let isFirst = true;
  await publishInPieces(adapter, async () => {
    // The change falls into the first pause, before any row is made. The run must not put its
    // older "one" over the newer "two".
    if (isFirst) store.update("a", { contents: "two" });
    isFirst = false;
  });
  expect(appStore.get().markups.map(({ contents }) => contents)).toEqual(["two", ""]);
});

test("rows of thousands that change again meanwhile are made piece by piece, too", async () => {
  const markups = Array.from({ length: 600 }, (_, at) => square(`m${at}`, { contents: "one" }));
  const { adapter, store } = testDrawing(...markups);
  let pauses = 0;
  await publishInPieces(adapter, async () => {
    // The 301st pause changes all 600 markups at once, halfway through the run.
    if (pauses++ === 300) store.transaction(() => markups.map(({ id }) => store.update(id, { contents: "two" })));
  });
  expect(appStore.get().markups.map(({ contents }) => contents)).toEqual(markups.map(() => "two"));
  // The first run goes on through its 600 pauses, finds that the markups changed and starts over
  // with 600 more.
  expect(pauses).toBe(1200);
});

test("rows that are made piece by piece name a status set as it is called in the end", async () => {
  const site = { id: "Site", name: "Site", values: ["Snag"] };
  const statuses = [{ model: "Site", value: "Snag", author: "Ann", date: "2026-01-01T00:00:00.000Z" }];
  const { adapter } = testDrawing(square("a", { data: { [MARKUP_DATA_KEYS.statuses]: statuses } }), note("b", null));
  const { statusModels } = hubStore.get();
  hubStore.set({ statusModels: [site] });
  const names = ["Site", "Building site"];
  // Two markups mean two pauses, and each takes one name off the list. The row of a is made after
  // the first pause, under the name "Site", so it has to be made again after the second.
  await publishInPieces(adapter, async () => hubStore.set({ statusModels: [{ ...site, name: names.shift()! }] }));
  expect(appStore.get().markups[0].customStatus).toMatchObject([{ setName: "Building site" }]);
  // Puts the former status sets back for whichever test comes next.
  hubStore.set({ statusModels });
});
