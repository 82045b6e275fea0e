/*
 * Places and refreshes legends in an in-memory annotation store behind a fake adapter, and checks
 * what is written there and with which origin. Rows go into appStore as the list of the drawing in
 * front, the legend reads them as its sources, and a refresh writes its text, box and data back to
 * the store. The list has to be published again after a legend is placed, because a list without
 * the legend is not followed. The set, the tabs and the session hooks are shared by the whole
 * module and not reset after each test, so a test that changes them puts them back itself.
 */
import { drawingSetStore, SetMember } from "@app/commands/drawing-set/open-set/openSet";
import type { MarkupRow } from "@app/model/markupRow";
import { measurementTotalsBySubject } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { tabOf } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import { createAnnotation, makeReply } from "@quorvel/annotations/model/operations/createAndUpdate";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { BLACK } from "@quorvel/core/geometry/colour";
import { rectContainsRect, rectsOverlap } from "@quorvel/core/geometry/rect";
import { makeJsonElement } from "@quorvel/core/guardedXml";
import { makeScale } from "@quorvel/measure/scales/scale";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { legendEntries, legendEntry, placeLegend, refreshLegend } from "./legendMarkups";
import { refreshAllLegends, watchLegends } from "./legendRefresh";
import { type LegendSource, legendRows } from "./legendRows";
import { DEFAULT_LEGEND_SETTINGS } from "./legendSettings";
import { legendSourceOf, legendSources } from "./legendSources";

const style = { width: 1, opacity: 1, fill: null, dashed: false, startArrow: false, endArrow: false };
/**
 * A row with just the fields that legends read; the cast in list covers what a full MarkupRow has
 * besides.
 */
const door = (id: string, subject = "Door") => ({ id, kind: "rectangle", subject, page: 1, color: "#e02020", style });

let store: AnnotationStore;

/** The list as the adapter would publish it: these markups, and the legends. */
function list(...rows: object[]): void {
  // The legends in the store are listed as well, or refreshAllLegends would take the list for
  // another drawing's and write nothing.
  const legends = store.all().map(({ id, subject }) => ({ ...door(id, subject ?? ""), kind: "stamp" }));
  appStore.set({ markups: [...rows, ...legends] as unknown as readonly MarkupRow[] });
}

beforeEach(() => {
  // The watch waits before it writes; fake timers let a test step through that wait. They are set
  // up before anything can start one.
  vi.useFakeTimers();
  store = new AnnotationStore();
  setCurrentAdapter(fakeAdapter({ annotationStore: () => store }));
  list(door("a"));
});
afterEach(() => {
  vi.useRealTimers();
  appStore.reset();
});

const textOf = (id: string) => store.get(id)?.contents;

test("a legend follows the markups, and is left alone while it shows the same", () => {
  const id = placeLegend(DEFAULT_LEGEND_SETTINGS)!;
  const corner = store.get(id)!.rect;
  // Listening starts after the legend is placed, so only refreshes are recorded: the automatic one
  // arrives as "remote", the chosen sort order as "user". Calls that write nothing add no entry.
  const origins: string[] = [];
  store.events.on("change", ({ origin }) => origins.push(origin));
  list(door("a"));
  expect([textOf(id), refreshAllLegends()]).toEqual([expect.stringMatching(/Door +1 /), 0]);
  list(door("a"), door("b"), door("c", "Window"));
  expect([refreshAllLegends(), textOf(id)]).toEqual([1, expect.stringMatching(/Door +2 .*\n.*Window +1 /)]);
  const { rect } = store.get(id)!;
  // PDF coordinates grow upwards, so the upper left corner is x1 and y2. It stays, and the extra
  // row for Window moves only the lower edge down.
  expect([rect.x1, rect.y2]).toEqual([corner.x1, corner.y2]);
  expect(rect.y1).toBeLessThan(corner.y1);
  expect([refreshLegend(id, { sort: "total" }), legendEntry(id)?.settings.sort]).toEqual([true, "total"]);
  expect(refreshLegend("gone")).toBe(false);
  expect(origins).toEqual(["remote", "user"]); // only what a person chose can be undone, and is told to others
});

test("a legend reads the same once the file lists its markups by sheet", () => {
  const pipe = (id: string, page: number, unit: string) => {
    return { ...door(id, "Pipe"), page, measurement: { kind: "length", value: 10, unit, scale: "", display: "" } };
  };
  // The unit follows the lowest sheet and not the first row of the list: the pipe on page 1 is in
  // feet, so 10 m + 10 ft becomes 32.81 + 10 = 42.81 ft. In the other order the text is the same,
  // and nothing is rewritten.
  const [first, second] = [pipe("first", 2, "m"), pipe("second", 1, "ft")];
  list(first, second);
  const id = placeLegend({ ...DEFAULT_LEGEND_SETTINGS, scope: "file" })!;
  const totals = () => measurementTotalsBySubject(appStore.get().markups);
  const before = totals();
  list(second, first);
  expect([refreshAllLegends(), textOf(id)]).toEqual([0, expect.stringContaining("42.81 ft")]);
  expect([totals(), before[0]?.unit]).toEqual([before, "ft"]);
});

test("legends hide none that are there already", () => {
  // Twelve legends are too many for a single column or row, so the search for room has to go both
  // beside and below. The size is that of the default page.
  const legends = Array.from({ length: 12 }, () => store.get(placeLegend(DEFAULT_LEGEND_SETTINGS)!)!.rect);
  const page = { x1: 0, y1: 0, x2: 595, y2: 842 };
  expect(legends.filter((legend) => !rectContainsRect(page, legend))).toEqual([]);
  // Each legend is compared with those placed before it, so every pair is checked once.
  expect(legends.flatMap((legend, at) => legends.slice(0, at).filter((other) => rectsOverlap(legend, other)))).toEqual(
    [],
  );
  // Legends on page 1 take no room on page 2, so the first one there lands exactly where the first
  // one on page 1 did.
  placeLegend({ ...DEFAULT_LEGEND_SETTINGS, page: 2 });
  expect(store.all().at(-1)!.rect).toEqual(legends[0]);
});

test("a legend of a whole set keeps the rows of drawings that aren't open", () => {
  const id = placeLegend({ ...DEFAULT_LEGEND_SETTINGS, scope: "set" })!;
  // No set is open here, so this list can't stand for the whole set. Writing the legend from it
  // would replace the row of the doors with Window.
  list(door("c", "Window"));
  expect([refreshAllLegends(), textOf(id)]).toEqual([0, expect.stringContaining("Door")]);
});

test("a legend of a set follows while as many of its drawings are known as when it was placed", () => {
  // One member more than the number wanted, because the first is tied to the tab in front and thus
  // counts as open; the others have no tab.
  const openSet = (unopened: number) => {
    const members = Array.from({ length: unopened + 1 }, () => new SetMember(null));
    members[0]!.tabId = "front";
    drawingSetStore.set({ members });
  };
  viewerStore.set({ tabs: { tabs: [], active: "front" } });
  openSet(16);
  // Placing notes the 16 unknown drawings. With 16 the refresh may write, as 16 <= 16; with 17 a
  // drawing might be missing whose rows would be lost, so the legend keeps its two doors although
  // only one is listed.
  const id = placeLegend({ ...DEFAULT_LEGEND_SETTINGS, scope: "set" })!;
  list(door("a"), door("b"));
  expect([refreshAllLegends(), textOf(id)]).toEqual([1, expect.stringMatching(/Door +2 /)]);
  openSet(17);
  list(door("a"));
  expect([refreshAllLegends(), textOf(id)]).toEqual([0, expect.stringMatching(/Door +2 /)]);
  // afterEach resets appStore only; a set left open here would change the legends of the tests
  // that follow.
  drawingSetStore.set({ members: [] });
  viewerStore.set({ tabs: { tabs: [], active: null } });
});

test("a legend tells nothing of what is hidden, as on a layer that was switched off", () => {
  const off = watchLegends();
  const id = placeLegend(DEFAULT_LEGEND_SETTINGS)!;
  const box = { page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 };
  store.add([createAnnotation("square", { ...box, id: "fee", data: { layer: "Fees" } })]);
  // The list is set by hand, since the markup in the store needs a subject other than the one list
  // would give it. The legend has to be in it all the same.
  const legend = { ...door(id, "Markup legend"), kind: "stamp" };
  appStore.set({ markups: [door("fee", "Our fee"), legend] as unknown as readonly MarkupRow[] });
  vi.advanceTimersByTime(200);
  expect(textOf(id)).toContain("Our fee");
  // Only the layers change here, not the markups, so the watch must react to both.
  appStore.set({ layers: [{ name: "Fees", visible: false, locked: false }] });
  vi.advanceTimersByTime(200);
  expect(textOf(id)).not.toContain("Our fee");

  const other = makeDrawing({ name: "other.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  other.ownMarkups = "read";
  // A drawing that isn't in front has no layers in appStore; whether "Fees" is visible is read
  // from the element kept beside its markups.
  other.beside = [makeJsonElement("quorvel-layers", [{ name: "Fees", visible: false }])];
  other.store.add([
    createAnnotation("square", { ...box, id: "other", subject: "Their fee", data: { layer: "Fees" } }),
    createAnnotation("square", { ...box, id: "wall", subject: "Wall" }),
  ]);
  const members = ["front", "other"].map((tabId) => Object.assign(new SetMember(null), { tabId }));
  viewerStore.set({ tabs: { tabs: [{ ...tabOf(other), id: "other" }], active: "front" } });
  drawingSetStore.set({ members });
  // Both fees are gone, each hidden by the layers of its own drawing. The legend is still among
  // the sources; legendRows leaves it out later.
  expect(legendSources({ scope: "set" }).map(({ subject }) => subject)).toEqual(["Markup legend", "Wall"]);
  drawingSetStore.set({ members: [] });
  viewerStore.set({ tabs: { tabs: [], active: null } });
  off();
});

test("a list that doesn't hold the legend belongs to another drawing", () => {
  const id = placeLegend(DEFAULT_LEGEND_SETTINGS)!;
  // An empty list may just as well come from a change of drawing as from deleting everything, so
  // the legend keeps its text and isn't emptied.
  appStore.set({ markups: [] });
  expect([refreshAllLegends(), textOf(id)]).toEqual([0, expect.stringContaining("Door")]);
});

test("an older legend of text becomes a stamp, with what was answered to it", async () => {
  // The settings "{}" read as the defaults. The quarter turn and the foreign review status are
  // there to show that the successor keeps both.
  const text = createAnnotation("freetext", {
    ...{ id: "old", page: 0, subject: "Markup legend", author: "Ines", rotation: 90 },
    box: { x1: 10, y1: 10, x2: 110, y2: 60 },
    ...{ kind: "plain", callout: null, align: "left", verticalAlign: "top", autoSize: "none" },
    font: { family: "Courier New", size: 8, colour: BLACK },
    data: { "quorvel-legend": "{}", "review.status": "accepted" },
  });
  store.add([text, makeReply(text, { contents: "Nice", author: "Mats" })]);
  list(door("a"));
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(1) });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  // While a session is open the text stays as it is, although the refresh would otherwise convert
  // it. Once the hook and the front drawing are cleared, the same call does.
  liveSessionHooks.savingOf = () => ({ status: "open", pending: 0, unshared: 0 });
  expect([refreshAllLegends(), store.has("old")]).toEqual([0, true]); // every window would add one
  liveSessionHooks.savingOf = undefined;
  await inTurn(async (turn) => setFrontDrawing(null, turn));
  expect(refreshAllLegends()).toBe(1);
  const [entry] = legendEntries();
  expect(entry!.markup).toMatchObject({ type: "stamp", author: "Ines", data: { "review.status": "accepted" } });
  // The corner is compared through boxCorners because the box is turned by 90 degrees: the corner
  // that resizedBox holds in place is not the upper left one of the box as stored. The turn goes
  // through sine and cosine, hence closeTo.
  const [was, is] = [text, entry!.markup].map(({ box, rotation }) => boxCorners(box, rotation)[3]);
  expect([is.x, is.y, entry!.markup.rotation]).toEqual([expect.closeTo(was.x), expect.closeTo(was.y), 90]);
  // The reply must point at the stamp's new id before the old text is removed, or it would be left
  // without a parent.
  expect(store.childrenOf(entry!.markup.id).map(({ contents }) => contents)).toEqual(["Nice"]);
  expect(store.has("old")).toBe(false);
});

test("a burst of changes is followed once, by one watch", () => {
  const id = placeLegend(DEFAULT_LEGEND_SETTINGS)!;
  list(door("a"));
  const off = watchLegends();
  // A second watch is started and stopped at once; the first has to go on working, and the two
  // together must not write twice.
  watchLegends()();
  const written = vi.fn();
  store.events.on("change", written);
  // Five lists arrive 50 ms apart, the last with six doors. After 250 ms nothing is written yet,
  // because each change starts the wait anew; 150 ms later there is a single write, with the last
  // state.
  for (const place of [1, 2, 3, 4, 5]) {
    list(...Array.from({ length: place + 1 }, (_, number) => door(`d${number}`)));
    vi.advanceTimersByTime(50);
  }
  expect(written).not.toHaveBeenCalled();
  vi.advanceTimersByTime(150);
  expect([written.mock.calls.length, textOf(id)]).toEqual([1, expect.stringMatching(/Door +6 /)]);
  off();
  // With the watch stopped, even a list without doors leaves the legend as it is.
  list();
  vi.advanceTimersByTime(1000);
  expect(written).toHaveBeenCalledTimes(1);
});

test("markups of the set's other drawings are listed as they are in their own", () => {
  const settings = { scale: makeScale(1, "in", 10, "ft"), precision: { display: "decimal", places: 2 } } as const;
  // The line is 72 points long, which is one inch on paper, so at 1 in to 10 ft it measures 10 ft.
  // The page index 2 is listed as page 3, since sources count pages from one, and its kind is
  // "length", not the type "line".
  const line = createAnnotation("line", {
    ...{ page: 2, start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, startEnding: "None", endEnding: "None" },
    ...{ leader: null, caption: null, subject: "Wall", toolName: "length" },
    measure: { kind: "distance", label: "", settings },
  });
  const others = new AnnotationStore();
  others.add([line]);
  const source = legendSourceOf(line, others);
  expect(source).toMatchObject({ kind: "length", subject: "Wall", page: 3, measurement: { unit: "ft" } });
  expect(source?.measurement?.value).toBeCloseTo(10);
  // A plain reply is an answer to a markup and no content of the page, so it gives no source.
  expect(legendSourceOf(makeReply(line, { contents: "x", author: null }), others)).toBeNull();
});

test("markers that are counted together and lengths within a group all count, in every drawing of a set", () => {
  // Members are tied to their head by inReplyTo with the reply type "group", which sets them apart
  // from plain replies. Their own subject is "Count", but they must be listed under the head's
  // "Socket".
  const marker = (id: string, head: string | null) =>
    createAnnotation("text", {
      ...{ id, page: 0, position: { x: 0, y: 0 }, icon: "Check", open: false, state: null, stateModel: null },
      ...{ count: { group: "Count" }, subject: head ? "Count" : "Socket" },
      ...{ inReplyTo: head, replyType: head ? ("group" as const) : null },
    });
  const settings = { scale: makeScale(1, "in", 10, "m"), precision: { display: "decimal", places: 2 } } as const;
  const line = (id: string, head: string | null) =>
    createAnnotation("line", {
      ...{ id, page: 0, start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, startEnding: "None", endEnding: "None" },
      ...{ leader: null, caption: null, subject: "Pipe", measure: { kind: "distance", label: "", settings } },
      ...{ inReplyTo: head, replyType: head ? ("group" as const) : null },
    });
  const drawn = [marker("a", null), marker("b", "a"), marker("c", "a"), line("d", null), line("e", "d")];
  const others = new AnnotationStore();
  others.add(drawn);
  const totals = (sources: readonly (LegendSource | null)[]) =>
    legendRows(
      sources.filter((source) => source !== null),
      { ...DEFAULT_LEGEND_SETTINGS, scope: "set" },
    ).map(({ name, count, value }) => [name, count, Math.round(value)]);
  const expected = [
    ["Pipe", 2, 20],
    ["Socket", 3, 0],
  ];
  expect(totals(others.all().map((markup) => legendSourceOf(markup, others)))).toEqual(expected);
  // The list of the drawing in front has one row for each group.
  store.add(drawn);
  const source = (id: string) => legendSourceOf(store.get(id)!, store)!;
  // Here the markers have just the row of their head, and the second line comes as a measured
  // member of the first. The totals must equal those from the store, or a legend would change with
  // the drawing that is in front.
  appStore.set({
    markups: [source("a"), { ...source("d"), measuredMembers: [source("e")] }] as unknown as MarkupRow[],
  });
  expect(totals(legendSources({ scope: "page" }))).toEqual(expected);
});
