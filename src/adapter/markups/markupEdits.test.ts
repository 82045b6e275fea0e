/*
 * Checks edits of markups through the adapter of a small test drawing: copying and pasting,
 * rescaling, links, layers, styles, turning, locking, grouping and stamps. Each test builds its
 * markups with the helpers below, selects or edits them by id, and reads the result from the
 * store, the selection or the list rows. Where nothing may change, `toBe` demands the very same
 * record, since an equal copy would already mean an edit. The app store and the measure store are
 * shared by the tests, so some set or reset what they depend on.
 */
import { builtInStamps } from "@app/model/stamps/builtInStamps";
import { fillDynamicStamp } from "@app/model/stamps/dynamicStamp";
import { appStore } from "@app/state/app-store/appStore";
import type { StyleEdit } from "@app/state/engine-access/operations/styles";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { growFreeTextHeight } from "@quorvel/annotations/drawing/free-text-layout/fitting";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { DYNAMIC_STAMP_KEY } from "@quorvel/annotations/model/dataKeys";
import type { FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { rectHeight } from "@quorvel/core/geometry/rect";
import { linkFromXfdf, linkToXfdf } from "@quorvel/core/links/linkRecord";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test, vi } from "vitest";
import { lengthAt, scaleOf } from "../measuring/testMeasuring";
import { LINK_OF_ATTRIBUTE } from "./attachedLinks";
import { testDrawing } from "./testDrawing";

const box = { x1: 100, y1: 100, x2: 200, y2: 200 };
/**
 * Whatever is in `more` comes last and overrides these defaults. The other builders work the same
 * way.
 */
const square = (id: string, more = {}) => createAnnotation("square", { id, page: 0, box, rotation: 0, ...more });
/**
 * All markers carry the count name "Doors", but they only form a group through `inReplyTo` and
 * `replyType`, or by `groupSelected`.
 */
const marker = (id: string, more = {}) =>
  createAnnotation("text", {
    ...{ id, page: 0, position: { x: 300, y: 300 }, icon: "Comment", open: false, state: null, stateModel: null },
    count: { group: "Doors" },
    ...more,
  });
const text = (id: string, more = {}) =>
  createAnnotation("freetext", {
    ...{ id, page: 0, box, rotation: 0, kind: "plain", callout: null, align: "left", verticalAlign: "top" },
    ...{
      autoSize: "auto",
      font: { family: "Helvetica", size: 12, colour: { r: 0, g: 0, b: 0, a: 1 } },
      contents: "Door",
    },
    ...more,
  });
/**
 * Copies the flags, so the markup that was passed in stays unlocked.
 */
const locked = (markup: ReturnType<typeof square>) => ({ ...markup, flags: { ...markup.flags, locked: true } });

test("copies lie beside their originals, and can be pasted into another drawing", () => {
  const first = testDrawing(square("a"), locked(square("b")));
  first.adapter.select(["a", "b"]);
  first.adapter.duplicateSelected();
  const [copy] = first.selection.annotations;
  // Two originals and one copy: the locked "b" is not duplicated.
  expect(first.store.size).toBe(3);
  // The copy is shifted by 12 to the right and 12 down. As y grows upwards, y1 goes from 100 to
  // 88.
  expect(copy).toMatchObject({ box: { x1: 112, y1: 88 } });
  expect(first.adapter.copySelected()).toBe(1);

  const second = testDrawing();
  expect(second.adapter.paste()).toBe(0);
  // The clipboard is part of each adapter's state, so the test has to carry it over by hand.
  second.adapter.state.clipboard = first.adapter.state.clipboard;
  // The app counts pages from 1 and markups from 0, so page 2 here is page 1 in the pasted markup.
  appStore.set({ page: 2 });
  expect(second.adapter.paste()).toBe(1);
  expect(second.selection.annotations).toMatchObject([{ type: "square", page: 1 }]);
  second.adapter.undo();
  expect(second.store.size).toBe(0);
});

const inFeet = { units: "imperial", precision: 8, unitsChosen: true } as const;

// Each row gives the units noted in the markup's data, the label units of the receiving drawing,
// and the label expected after rescaling.
test.each([
  ["feet is told in metres once it has the scale of a metric sheet", "imperial", null, "10.0 m"],
  ["feet stays so in a drawing that is told in feet", "imperial", inFeet, "32'-9¾\""],
  ["metres is told in feet in a drawing that is", "metric", inFeet, "32'-9¾\""],
] as const)("what was measured elsewhere in %s", (_, units, labelUnits, label) => {
  const data = { "quorvel.labelUnits": units, "quorvel.labelUnitsAuto": true, "quorvel.precision": 8 };
  const first = testDrawing(lengthAt("a", makeScale(1, "in", 10, "ft"), { data }));
  first.adapter.select(["a"]);
  first.adapter.copySelected();
  const { adapter, selection } = testDrawing();
  adapter.state.clipboard = first.adapter.state.clipboard;
  const metric = customScale(1, "mm", 100, "mm");
  adapter.needDoc().pageScales.set(1, metric);
  adapter.needDoc().drawing.labelUnits = labelUnits;
  adapter.paste();
  // Pasting alone keeps the old scale and label. One inch for 10 feet is 1:120, so at 1:100 the
  // length shrinks to 100/120 of 39'-4½", which is about 32'-9¾" or 10.0 m.
  expect(selection.annotations[0].measure!.label).toBe("39'-4½\"");
  expect(adapter.rescaleMeasurements(1, metric, true)).toBe(1);
  expect(selection.annotations[0].measure!.label).toBe(label);
});

test("undo still knows the units of a drawing that is shown again", () => {
  const { adapter, open, drawing } = testDrawing();
  open.mk = null;
  drawing.labelUnits = inFeet;
  const beside = adapter.elementsBesideMarkups();
  adapter.restoreOthers(open, beside);
  // Units that the drawing still has are left as the same object. Only after they are set to null
  // do they come from the elements, as an equal but new object.
  expect(drawing.labelUnits).toBe(inFeet);
  drawing.labelUnits = null;
  adapter.restoreOthers(open, beside);
  expect(drawing.labelUnits).toEqual(inFeet);
});

test("whoever drags a measurement to a sheet with another scale is asked about it", () => {
  const { adapter, store } = testDrawing(lengthAt("a", scaleOf(50)));
  const { pageScales } = adapter.needDoc();
  // Scales are keyed by sheet number from 1, so this one belongs to markups with `page: 1`, and
  // the offer below names sheet 2.
  pageScales.set(2, customScale(1, "mm", 100, "mm"));
  appStore.set({ scales: Object.fromEntries(pageScales) });
  store.update("a", { page: 1 }, { source: "move" });
  expect(measureStore.get().rescaleOffer).toMatchObject({ pages: [2], count: 1 });
  // The store outlives this test, and an open offer would reach the next one.
  measureStore.reset();
});

test("whoever drags a selection over several sheets is told which part of it stayed", () => {
  const { adapter, store } = testDrawing(square("a"), square("b"), square("c", { page: 1 }));
  const toast = () => appStore.get().toast?.text;
  appStore.set({ toast: null });
  adapter.select(["a", "b"]);
  store.update("a", { strokeWidth: 3 }, { source: "move" }); // "b" is locked, say
  // Both selected markups are on the same sheet, so there is nothing to tell. The message comes
  // only when "c" on the next sheet is selected too.
  expect(toast()).toBeUndefined();
  adapter.select(["a", "c"]);
  store.update("a", { strokeWidth: 2 }, { source: "move" });
  expect(toast()).toBe("1 selected markup on other sheets stayed in place.");
});

test("what is pasted again lies beside what was pasted before, also at the edge of the sheet", () => {
  // Near the lower edge a plain shift of 12 down would take y1 from 5 to -7, so copies here need
  // another place.
  const corner = { x1: 560, y1: 5, x2: 595, y2: 40 };
  for (const place of [box, corner]) {
    const { adapter, store } = testDrawing(square("a", { box: place }));
    adapter.select(["a"]);
    adapter.copySelected();
    for (let pastes = 0; pastes < 3; pastes++) expect(adapter.paste()).toBe(1);
    // The original and three copies make four different rectangles. Two copies on one spot would
    // leave fewer.
    expect(new Set(store.all().map(({ rect }) => JSON.stringify(rect))).size).toBe(4);
  }
});

test("a link moves and goes with the markup that it was made for, also back", () => {
  const rect = { x1: 100, y1: 100, x2: 200, y2: 200 };
  const link = {
    id: "l",
    page: 0,
    rect,
    target: { kind: "uri", uri: "https://a.example/" },
    source: "markup",
  } as const;
  // The attribute ties the link to the markup "a". The link itself is kept in the store as a
  // markup of unknown type.
  const element = linkToXfdf(link, [[LINK_OF_ATTRIBUTE, "a"]]);
  const { adapter, store, history } = testDrawing(
    square("a", { strokeWidth: 0 }),
    { ...createAnnotation("unknown", { id: "l", page: 0, element }), rect },
    square("b"),
  );
  // Reads the place from the link element and not from the markup's `rect`, so the element itself
  // must have been rewritten.
  const placeOfLink = () => {
    const markup = store.get("l");
    return markup?.type === "unknown" ? linkFromXfdf(markup.element)?.rect : null;
  };
  store.update("a", { box: { x1: 110, y1: 100, x2: 210, y2: 300 } });
  // Closes the step of the move. That is why two undos are needed below: the first brings back
  // both deleted markups, the second the old place.
  history.flush();
  expect(placeOfLink()).toEqual({ x1: 110, y1: 100, x2: 210, y2: 300 });
  adapter.select(["a"]);
  adapter.deleteSelected();
  expect(store.all().map(({ id }) => id)).toEqual(["b"]);
  adapter.undo();
  adapter.undo();
  expect(placeOfLink()).toEqual(rect);
});

test("a copy is hidden with the layer of the PDF that its original is on", async () => {
  const { adapter, drawing, open, store, selection } = testDrawing(square("a"));
  const layers = { type: "OCG", id: "7R" } as const;
  drawing.looks.set("a", { markup: square("a"), appearance: null, layers, isReplaced: false });
  // Every group that is asked for counts as "Walls" and is hidden.
  const config = { getGroup: () => ({ name: "Walls", visible: false }) };
  open.oc = Promise.resolve(config as never);
  adapter.select(["a"]);
  adapter.duplicateSelected();
  const [copy] = selection.ids;
  // The layer's visibility is only known once this promise settles, and the second await lets work
  // that follows it run.
  await open.oc;
  await Promise.resolve();
  expect([...open.layerHidden].sort()).toEqual(["a", copy].sort());
  // The hidden copy leaves the selection and isn't drawn, and its look names the original as the
  // source of its layer. It still exists, as the store size shows.
  expect([selection.size, adapter.drawnOnSheet(copy), drawing.looks.get(copy)?.layerFrom]).toEqual([0, false, "a"]);
  expect(store.size).toBe(2);
});

test("the same reaction twice leaves none", () => {
  const { adapter, row } = testDrawing(square("a"));
  adapter.toggleReaction("a", "👍", "Ann");
  adapter.toggleReaction("a", "👍", "Bob");
  adapter.toggleReaction("a", "👍", "Ann");
  // A reaction is matched by author and emoji: Ann's second call takes hers away and leaves Bob's.
  expect(row("a")?.reactions).toMatchObject([{ author: "Bob", emoji: "👍" }]);
});

// Each row holds a title, the markup, the edit and the fields expected afterwards. Null means that
// the record must stay the same object.
test.each<[string, ReturnType<typeof square>, StyleEdit, object | null]>([
  [
    "dashes grow with their line",
    square("a", { border: { style: "dashed", dashes: [4, 3] }, strokeWidth: 1 }),
    { lineWidth: 2 },
    { strokeWidth: 2, border: { dashes: [8, 6] } },
  ],
  [
    "a cloudy rectangle gets dashes in place of its cloud",
    square("a", { border: { style: "cloudy" } }),
    { lineStyle: "dash" },
    { border: { style: "dashed" } },
  ],
  [
    "a cloud stays one",
    square("a", { border: { style: "cloudy" }, intent: "SquareCloud" }),
    { lineStyle: "dash" },
    { border: { style: "cloudy" } },
  ],
  ["no fill has no opacity", square("a"), { fillOpacity: 0.5 }, null],
  [
    "a fill never vanishes",
    square("a", { fillColour: { r: 9, g: 9, b: 9, a: 1 } }),
    { fillOpacity: 0.01 },
    { fillColour: { a: 0.05 } },
  ],
  ["locked markups stay", locked(square("a")), { lineColor: "#ff0000" }, null],
])("%s", (_, markup, edit, expected) => {
  const { adapter, store } = testDrawing(markup);
  adapter.editMarkupStyles(["a"], edit);
  if (expected) expect(store.get("a")).toMatchObject(expected);
  else expect(store.get("a")).toBe(markup);
});

// The box was 60 wide and ends at x 600 after the edit, with its left and top edges kept.
// `autoSize` becomes "none", so the width is fixed from then on.
test("a text that would run off the page wraps at its edge", () => {
  const near = { x1: 500, y1: 100, x2: 560, y2: 120 };
  const { adapter, store } = testDrawing(text("a", { box: near, contents: "Door to the plant room" }));
  adapter.editMarkupStyles(["a"], { fontSize: 14 });
  const markup = store.get("a");
  expect(markup).toMatchObject({ autoSize: "none", box: { x1: 500, x2: 600, y2: 120 } });
});

test("a text that outgrows its box gets a higher one at once, not only when it is read again", () => {
  const low = { x1: 100, y1: 100, x2: 200, y2: 120 };
  const { adapter, store } = testDrawing(text("a", { box: low, rotation: 30, autoSize: "none" }));
  const height = () => {
    const { box, contents } = store.get("a") as FreeTextMarkup;
    // Growing the box again must give back the same object, which shows that the stored box
    // already fits its text.
    expect(growFreeTextHeight(store.get("a") as FreeTextMarkup, contents)).toBe(box);
    return rectHeight(box);
  };
  adapter.editMarkupStyles(["a"], { fontSize: 24 });
  // The box was 20 high. One line at size 24 needs more than 24, and the two lines below need more
  // than 48.
  expect(height()).toBeGreaterThan(24);
  adapter.updateMarkups(["a"], { contents: "Door\nto the hall" });
  expect(height()).toBeGreaterThan(48);
});

test("what stands behind a text is its cloud", () => {
  const cloud = square("cloud", {
    border: { style: "cloudy" },
    toolName: "cloudPlus",
    inReplyTo: "a",
    replyType: "group",
  });
  const { adapter, store, row } = testDrawing(text("a", { toolName: "cloudPlus" }), cloud);
  adapter.editMarkupStyles(["a"], { fillColor: "#102030" });
  // The fill goes to the cloud, #102030 being 16, 32, 48, and the text itself stays transparent.
  // Once the cloud is removed, the row shows the next colour as the text's own.
  expect([store.get("a")?.fillColour.a, store.get("cloud")?.fillColour]).toEqual([0, { r: 16, g: 32, b: 48, a: 1 }]);
  expect(row("a")).toMatchObject({ style: { fill: "#102030" }, props: { cloudPlus: true, cloudFill: "#102030" } });
  store.remove("cloud");
  adapter.editMarkupStyles(["a"], { fillColor: "#405060" });
  expect(row("a")).toMatchObject({ style: { fill: "#405060" } });
});

test("what is counted together is restyled once, however many of it are selected", () => {
  const ids = Array.from({ length: 20 }, (_, index) => `m${index}`);
  const member = { inReplyTo: "m0", replyType: "group" } as const;
  const { adapter, store } = testDrawing(...ids.map((id, index) => marker(id, index > 0 ? member : {})));
  const update = vi.spyOn(store, "update");
  adapter.editMarkupStyles(ids, { lineColor: "#ff0000", countShape: "square" });
  expect(store.all().every(({ colour }) => colour.r === 255 && colour.g === 0)).toBe(true);
  // Allows three updates for each marker, 60 in all. Restyling the whole group once for each
  // selected member would take at least 400.
  expect(update.mock.calls.length).toBeLessThanOrEqual(3 * ids.length);
});

test("others' markups don't turn along with one's own", () => {
  const { adapter, store } = testDrawing(square("mine", { author: "Ann" }), square("theirs", { author: "Bob" }));
  store.currentUser = "Ann";
  adapter.select(["mine", "theirs"]);
  const theirs = store.get("theirs");
  // Only one's own markup turns, and the selection is not reported as mixed although it has two
  // authors.
  expect([adapter.rotateSelectionAround(30), adapter.selectedMixed()]).toEqual([1, null]);
  expect(store.get("theirs")).toBe(theirs);
});

test("others' markups don't turn with their group either", () => {
  const member = { inReplyTo: "mine", replyType: "group" } as const;
  const { adapter, store } = testDrawing(
    square("mine", { author: "Ann" }),
    square("theirs", { author: "Bob", ...member }),
  );
  store.currentUser = "Ann";
  adapter.select(["mine"]);
  const theirs = store.get("theirs");
  // `turnSelection` turns nothing here, while `rotateSelectionAround` turns the one markup that is
  // the person's own. In both cases the other's record stays the same object.
  expect([adapter.turnSelection(90), adapter.rotateSelectionAround(30)]).toEqual([0, 1]);
  expect(store.get("theirs")).toBe(theirs);
});

test("turning a count marker turns the symbols of its group; about a centre it moves too", () => {
  const { adapter, store, row } = testDrawing(
    marker("a"),
    marker("b", { inReplyTo: "a", replyType: "group" }),
    square("c"),
  );
  adapter.select(["a"]);
  // The whole group counts as one, though the symbol of "b" turns as well.
  expect(adapter.turnSelection(90)).toBe(1);
  expect(row("a")?.props?.countSymbol?.rotation).toBe(90);
  expect(store.get("b")?.data["takeoff.countStyle"]).toMatchObject({ rotation: 90 });
  expect(store.get("a")).toMatchObject({ position: { x: 300, y: 300 } });
  adapter.select(["c"]);
  expect(adapter.rotateSelectionAround(90, { x: 150, y: 50 })).toBe(1);
  // The square's centre goes from (150, 150) to (50, 50), so its box spans 0 to 100 both ways. The
  // rectangle reaches half a unit further on each side.
  expect(store.get("c")?.rect).toMatchObject({ x1: expect.closeTo(-0.5), y2: expect.closeTo(100.5) });
  // An angle that isn't a number turns nothing.
  expect(adapter.rotateSelectionAround(Number.NaN)).toBe(0);
});

test("locking a locked markup leaves its dates alone", () => {
  const { adapter, store } = testDrawing(locked(square("a")), square("b"));
  const before = store.get("a");
  adapter.updateMarkups(["a", "b"], { locked: true });
  // "a" was locked before, so its record must not be written again, while "b" in the same call is.
  expect(store.get("a")).toBe(before);
  expect(store.get("b")?.flags.locked).toBe(true);
});

test("renaming one marker of a count renames them all, in one step", () => {
  const { adapter, store } = testDrawing(marker("a"), marker("b"), marker("other"));
  adapter.select(["a", "b"]);
  adapter.groupSelected();
  adapter.updateMarkups(["a"], { subject: "Fire doors" });
  const names = () => ["a", "b", "other"].map((id) => store.get(id)?.subject ?? null);
  // "other" has the same count name but was not grouped, so it keeps no subject.
  expect(names()).toEqual(["Fire doors", "Fire doors", null]);
  // A single undo takes the name from both markers, which shows that they were renamed in one
  // step.
  adapter.undo();
  expect(names()).toEqual([null, null, null]);
});

test("only those count as grouped that may join", () => {
  const { adapter } = testDrawing(square("a"), square("b"), locked(square("c")));
  const grouped = (...ids: string[]) => {
    adapter.select(ids);
    return adapter.groupSelected();
  };
  // Locked "c" may not join: with "a" alone there is no group, and with "a" and "b" only those two
  // count.
  expect([grouped("a", "c"), grouped("a", "b", "c")]).toEqual([0, 2]);
});

test("a group goes to another layer as a whole", () => {
  const { adapter, store } = testDrawing(square("a"), text("b"), square("other"));
  adapter.select(["a", "b"]);
  adapter.groupSelected();
  adapter.updateMarkups(["a"], { layer: "Doors" });
  // Only "a" was edited. "b" follows through the group, although it is of another type.
  expect(["a", "b", "other"].map((id) => store.get(id)?.data.layer)).toEqual(["Doors", "Doors", undefined]);
});

test("a stamp is a record: another status is decided now, and a copy names its own sheet", () => {
  // Only the date is faked, so timers still run. Months count from 0, which makes this 2 January
  // 2027.
  vi.useFakeTimers({ now: new Date(2027, 0, 2, 9, 5), toFake: ["Date"] });
  const definition = { ...builtInStamps[1], template: "{status}\n{name} {date}, sheet {page}" };
  const filled = fillDynamicStamp(definition, { now: new Date(2026, 5, 1), locale: "en-GB", name: "Ann", page: 1 });
  const data = { [DYNAMIC_STAMP_KEY]: filled };
  const named = { name: "Reviewed", subject: "Reviewed", author: "Ann", image: null, data };
  const { adapter, store, selection } = testDrawing(
    createAnnotation("stamp", { id: "s", page: 0, box, rotation: 0, ...named }),
  );
  appStore.set({ author: "Otto" });
  adapter.updateMarkups(["s"], { stampStatus: "Rejected" });
  const linesOf = (markup = store.get("s")) => readDynamicStamp(markup!.data)!.lines;
  expect(store.get("s")).toMatchObject({ name: "Rejected", subject: "Rejected", author: "Otto" });
  // Status, name and date are filled in anew, while the sheet number stays that of the stamp's
  // page.
  expect(linesOf()).toEqual(["Rejected", expect.stringMatching(/^Otto .*2027, sheet 1$/)]);

  adapter.select(["s"]);
  adapter.copySelected();
  appStore.set({ page: 2 });
  adapter.paste();
  // The pasted copy is on the app's page 2, so its text is filled with that sheet and not with the
  // original's.
  expect(linesOf(selection.annotations[0])[1]).toMatch(/sheet 2$/);
  vi.useRealTimers();
});
