/*
 * Runs the matchline operations against a small test drawing and checks the markers, joins and
 * runs that come out of them. Most cases share one join: the vertical line at x 500 on page 1
 * meets the one at x 50 on page 3, so a point keeps its y and moves 450 to the left when it
 * crosses. Markups count pages from 0, which is why the expectations speak of pages 0 and 2 for
 * the same sheets. Joins and run settings live in measureStore, which outlasts a test and is reset
 * after each one.
 */
import type { MarkupRow } from "@app/model/markupRow";
import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { linkFromXfdf } from "@quorvel/core/links/linkRecord";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import { afterEach, expect, test } from "vitest";
import { beforeAdd } from "../../markups/creation/beforeAdd";
import { lengthAt, measuringDrawing, scaleOf } from "../testMeasuring";
import { addJoin, mapAcrossJoin } from "./joins";
import { markerLabelBox, markersWithLabels, pagesLedTo, withMarkedJoins } from "./markers";

const upright = (x: number) =>
  [
    { x, y: 0 },
    { x, y: 800 },
  ] as const;
const join: MatchlineJoin = { id: "j", from: 1, to: 3, fromLine: upright(500), toLine: upright(50) };
/**
 * Page 3 alone has a name here, so labels that lead to page 1 show the fallback with its number.
 */
const sheetName = (page: number) => (page === 3 ? "A-101" : "");

// Joins or a continue mark left over from one test would change which lengths the next one takes
// for parts of a run.
afterEach(() => measureStore.reset());

test("both sheets show where they meet, and lead to each other", () => {
  const { adapter, store, open } = measuringDrawing();
  // Three markers for each of the two sheets: a line, a text label and a link. The link is stored
  // with type "unknown", so it has to be read from its XFDF element below.
  expect(adapter.placeMatchlineMarkers(join, sheetName, [])).toBe(6);
  const texts = store.all().filter(({ type }) => type === "freetext");
  expect(texts.map(({ page, contents }) => [page, contents])).toEqual([
    [0, "to A-101"],
    [2, "to sheet 1"],
  ]);
  const [link] = store.all().flatMap((markup) => (markup.type === "unknown" ? [linkFromXfdf(markup.element)] : []));
  // The target isn't the middle of the line on page 3, at 50, 400, but a point to the left of it
  // and higher up the page.
  expect(link).toMatchObject({ page: 0, target: { kind: "page", page: 2, at: { x: 0, y: 560 } } });
  // Placing the same join again swaps the six markers for six new ones instead of doubling them.
  // The result counts the added ones only.
  expect(adapter.placeMatchlineMarkers(join, sheetName, [])).toBe(6);
  expect(store.size).toBe(6);
  // Each placing is one step: the first undo brings back the earlier six, the second leaves the
  // drawing empty.
  open.mk?.history.undo();
  open.mk?.history.undo();
  expect(store.size).toBe(0);
});

test("missing markers are made again, and stray ones go", () => {
  const { adapter, store } = measuringDrawing();
  adapter.placeMatchlineMarkers(join, sheetName, []);
  const [line, text] = store.all();
  store.remove(text.id);
  store.add({ ...line, id: "copy", page: 1 });
  // One stray copy removed and one missing label made. The copy counts as stray because it lies on
  // a page that the join doesn't touch.
  expect(adapter.rebuildMatchlineMarkers([join], sheetName)).toBe(2);
  expect([store.size, store.has("copy")]).toEqual([6, false]);
  // A complete set gives 0, so rebuilding again changes nothing.
  expect(adapter.rebuildMatchlineMarkers([join], sheetName)).toBe(0);
  const texts = () => store.all().flatMap(({ type, contents }) => (type === "freetext" ? [contents] : []));
  // A cover sheet was put in front, and page labels count from 12 now.
  expect(adapter.rebuildMatchlineMarkers([join], (page) => (page === 1 ? "12" : sheetName(page)))).toBe(2);
  expect(texts().toSorted()).toEqual(["to A-101", "to sheet 12"]);
  expect(adapter.rebuildMatchlineMarkers([], sheetName)).toBe(6);
});

test("markers tell the present numbers of sheets that were moved, without a step to undo", () => {
  const { adapter, store, open } = measuringDrawing();
  adapter.placeMatchlineMarkers(join, sheetName, []);
  const moved = { ...join, from: 2 };
  // Acts out a move of the first sheet to second place: its markers travel with it, while their
  // texts still tell the old numbers.
  store.put(store.all().map((markup) => (markup.page === 0 ? { ...markup, page: 1 } : markup)));
  // The move has to be a finished step before the state is read, or the comparison below could
  // pick up its late closing.
  open.mk?.history.flush();
  const steps = open.mk?.history.state;
  adapter.renameMatchlineMarkers([moved], sheetName);
  const texts = store.all().filter(({ type }) => type === "freetext");
  expect(texts.map(({ contents }) => contents)).toEqual(["to A-101", "to sheet 2"]);
  expect(open.mk?.history.state).toEqual(steps);
  const textOn = (page: number) => store.all().find((markup) => markup.type === "freetext" && markup.page === page)!;
  const { x1, x2 } = textOn(1).rect;
  adapter.renameMatchlineMarkers([moved], () => "Ground floor");
  expect(textOn(1)).toMatchObject({ contents: "to Ground floor", rect: { x1 } });
  // The longer name widens the box at its right end only, and the link has to grow with it to keep
  // covering the label.
  expect(textOn(1).rect.x2).toBeGreaterThan(x2 + 25);
  const link = store.all().find(({ type, page }) => type === "unknown" && page === 1);
  expect(Math.abs(link!.rect.x2 - textOn(1).rect.x2)).toBeLessThan(1);
  store.update(textOn(2).id, { contents: "to sheet 12" }); // the number on the sheet itself
  // Page 1 is the other sheet again, so a label under control of the markers would now read "to
  // sheet 1". One whose text was changed by hand is left as it is.
  adapter.renameMatchlineMarkers([join], sheetName);
  expect(textOn(2).contents).toBe("to sheet 12");
});

test("labels stand upright in the turned view in which the sheets were joined, also under another name", () => {
  const { adapter, store } = measuringDrawing();
  const line = [
    { x: 300, y: 200 },
    { x: 300, y: 400 },
  ] as const;
  const turned = { ...join, fromLine: line, toLine: line };
  // The view is turned only while the markers are placed. Renaming later, without a viewer, has to
  // take the rotation from the label itself.
  adapter.state.viewer = { rotation: 90 } as typeof adapter.state.viewer;
  adapter.placeMatchlineMarkers(turned, sheetName, []);
  adapter.state.viewer = null;
  const label = () => store.all().find(({ type }) => type === "freetext")!;
  const { x1, x2, y1, y2 } = label().rect;
  expect(label()).toMatchObject({ rotation: 90 });
  adapter.renameMatchlineMarkers([turned], () => "Ground floor");
  expect(label()).toMatchObject({ rotation: 90, rect: { x1, x2, y1 } });
  // In a label turned by 90 degrees the text runs along y, so a longer name moves y2 while the
  // other three sides stay.
  expect(label().rect.y2).toBeGreaterThan(y2 + 25);
});

test("markers of earlier versions learn what they were given to tell", () => {
  const { adapter, store } = measuringDrawing();
  adapter.placeMatchlineMarkers(join, () => "", []);
  const { matchlineLabel } = MARKUP_DATA_KEYS;
  // Takes away the stored label text, as if the markers had been made without it, and gives the
  // one on page 3 a text that doesn't fit the join.
  const old = store.all().map((markup) => {
    const { [matchlineLabel]: _, ...data } = markup.data;
    return markup.page === 2 && markup.type === "freetext"
      ? { ...markup, data, contents: "to sheet 9" }
      : { ...markup, data };
  });
  // Only the label that still reads as its join would have it gets the stored text. "to sheet 9"
  // doesn't match page 1, so it is taken for someone's own wording and left out.
  expect(markersWithLabels(old).map(({ page, data }) => [page, data[matchlineLabel]])).toEqual([[0, "to sheet 3"]]);
});

test("a matchline leads to the other sheet without its link, too", () => {
  const { adapter, store } = measuringDrawing();
  adapter.placeMatchlineMarkers(join, sheetName, []);
  const ledTo = (markups: readonly Annotation[]) => markups.map(pagesLedTo(markups));
  // The first three markers lie on page 0 and lead to page 2, the others lead back. Without the
  // links, two remain on each sheet with the same targets.
  expect(ledTo(store.all())).toEqual([2, 2, 2, 0, 0, 0]);
  expect(ledTo(store.all().filter(({ type }) => type !== "unknown"))).toEqual([2, 2, 0, 0]);
});

test("a selected marker leads to the other sheet", async () => {
  const { adapter, store, open, calls } = measuringDrawing();
  measureStore.set({ joins: [join] });
  adapter.placeMatchlineMarkers(join, sheetName, []);
  const { id } = store.all()[0];
  open.mk?.selection.set([id]);
  adapter.matchlineMarkerPicked([id]);
  // The jump waits in a timer that was set earlier, so it has run by the time this one resolves.
  await new Promise((resolve) => setTimeout(resolve));
  expect([calls, open.mk?.selection.size]).toEqual([["page 3"], 0]);
});

test("a length that ends at a matchline can go on behind it", () => {
  const { adapter } = measuringDrawing();
  measureStore.set({ joins: [join] });
  const from = (start: number, end: number, isReversed = false) =>
    adapter.matchlineOffer(
      lengthAt("a", scaleOf(1), { start: { x: start, y: 90 }, end: { x: end, y: 90 } }),
      isReversed,
    );
  // The end at 495 is 5 short of the line at 500, so the length goes on 5 short of the line at 50,
  // at x 45 on page 3.
  expect(from(100, 495)).toEqual({ join: "j", fromPage: 1, toPage: 3, at: { x: 495, y: 90 }, next: { x: 45, y: 90 } });
  // No offer for an end 20 units away, for a length that is drawn away from the line, or for one
  // that starts near it but ends 90 beyond.
  expect([from(100, 480), from(500, 495), from(505, 590)]).toEqual([null, null, null]);
  // Drawn from right to left.
  expect(from(505, 590, true)?.at).toEqual({ x: 505, y: 90 });
});

test("runs go on over other pages only, and their parts tell their share", async () => {
  const { adapter, store, labelOf } = measuringDrawing();
  const { run } = MARKUP_DATA_KEYS;
  const refs = [0, 1, 1].map((page, index) => {
    const length = lengthAt(`${index}`, scaleOf(10), { page });
    const ref = adapter.runTagFor(length);
    // The tag has to be in the store before the next call, since the order of a new part is found
    // by reading the tags of the earlier ones.
    store.add({ ...length, data: { [run]: `${ref.id}:${ref.order}` } });
    return ref;
  });
  // The second length is on another page and goes on with the run. The third is on the same page
  // as the second, so it begins a new one.
  expect(refs.map(({ order }) => order)).toEqual([1, 2, 1]);
  expect([refs[1].id === refs[0].id, refs[2].id === refs[0].id]).toEqual([true, false]);

  const row = (index: number, value: number) =>
    ({ id: `${index}`, page: 1, run: refs[index], measurement: { value, unit: "m", scale: "" } }) as MarkupRow;
  const settle = () => new Promise((resolve) => setTimeout(resolve));
  adapter.scheduleRunLabels([row(0, 1), row(1, 2.5), row(2, 4)]);
  await settle();
  // The first two add up to 1 + 2.5 = 3.5 m. The third is alone in its run and has no share to
  // tell, so its own label stays, whatever value its row has.
  expect(["0", "1", "2"].map(labelOf)).toEqual(["1.0 m of 3.5 m", "2.5 m of 3.5 m", "1,000.0 mm"]);
  store.remove("1");
  adapter.scheduleRunLabels([row(0, 1)]);
  await settle();
  // With one part left there is no total to share, and the ending " of 3.5 m" has to go again.
  expect(labelOf("0")).toBe("1,000.0 mm");
});

test("a colleague knows of a join by its markers", () => {
  const { adapter, store } = measuringDrawing();
  adapter.placeMatchlineMarkers(join, sheetName, []);
  const line = store.all().find(({ type }) => type === "line")!;
  const copies = [line, line].map((copied, page) => ({ ...copied, id: `copy ${page}`, page }));
  // The extra lines carry the same join id but must neither add a second join nor change the pages
  // of the first.
  expect(withMarkedJoins([], [...store.all(), ...copies])).toEqual([join]);
  // Writing to XFDF and reading back has to keep everything that the join is made from: its id,
  // both pages and both lines.
  const [found, ...others] = withMarkedJoins([], readXfdf(writeXfdf(store.all())).annotations);
  expect([found, others]).toEqual([join, []]);
  expect(adapter.rebuildMatchlineMarkers([found], sheetName)).toBe(0);
  const length = lengthAt("a", scaleOf(10), { start: { x: 250, y: 90 }, end: { x: 495, y: 90 } });
  // No join was put into measureStore here, so the offer rests on the markers alone.
  expect(adapter.matchlineOffer(length, false)).toMatchObject({ toPage: 3, next: { x: 45, y: 90 } });
  // For the same two sheets, the join that the markers tell of takes the place of the one in the
  // list.
  expect(withMarkedJoins([{ ...join, id: "former" }], store.all())).toEqual([join]);
  // Markers on one sheet only don't make a join, as the line on the other side is unknown.
  store.remove(store.all().flatMap(({ id, page }) => (page === 2 ? [id] : [])));
  expect(withMarkedJoins([], store.all())).toEqual([]);
  expect(withMarkedJoins([], [...store.all(), ...copies])).toEqual([]); // a sheet doesn't join its copy
});

test("a length is a part of the last run only when it goes on with it", () => {
  const { adapter, store } = measuringDrawing();
  const tool = { name: "length" } as Tool;
  const runs: string[] = [];
  /** The number of the run that a new length is a part of, and its place there. */
  const draw = (page: number, from: number, to: number, { y = 90, subject = "" } = {}) => {
    const ends = { start: { x: from, y }, end: { x: to, y } };
    const length = lengthAt(`${page} ${from} ${to} ${y}`, scaleOf(10), { page, subject, ...ends });
    const [{ data }] = store.add(beforeAdd(adapter, length, tool));
    const [id, order] = String(data[MARKUP_DATA_KEYS.run]).split(":");
    // Run ids are new each time, so they are numbered by first appearance to make the expectations
    // readable.
    if (!runs.includes(id)) runs.push(id);
    return `${runs.indexOf(id) + 1}:${order}`;
  };
  measureStore.set({ joins: [join] });
  expect([draw(0, 250, 495), draw(2, 250, 55)]).toEqual(["1:1", "2:1"]); // after "Not now"
  measureStore.set({ joinRun: true });
  // The end at 495, 400 crosses to 45, 400, exactly where the second length starts.
  expect([draw(0, 250, 495, { y: 400 }), draw(2, 45, 300, { y: 400 })]).toEqual(["3:1", "3:2"]);
  expect(draw(0, 250, 495, { y: 200 })).toBe("4:1"); // the next pipe
  expect(draw(2, 45, 300, { y: 300 })).toBe("5:1"); // comes from somewhere else
  // The last part's page has a join, so its geometry decides. The join leads from page 3 to page 1
  // and never to page 2, and different names aren't even asked about.
  expect(draw(1, 250, 300)).toBe("6:1"); // not behind the matchline
  measureStore.set({ continueMark: { page: 3, p: { x: 45, y: 90 } } });
  // The mark for page 3 outweighs the distance: this length is nowhere near a matchline and still
  // becomes the second part.
  expect(draw(2, 100, 300)).toBe("6:2"); // after "Continue on sheet 3"
  adapter.endRun();
  expect(draw(0, 100, 300)).toBe("7:1");

  measureStore.set({ joins: [] });
  expect(draw(1, 100, 300, { subject: "Duct" })).toBe("7:2"); // nobody named the first part
  // With no joins, names decide. "Duct" and "Pipe" differ, whereas the unnamed part before "Duct"
  // contradicted nothing.
  expect(draw(2, 100, 310, { subject: "Pipe" })).toBe("8:1");
});

test("a run goes on at the same place of a sheet with half the scale", () => {
  const [x, y] = [50, 100];
  const half: MatchlineJoin = {
    ...join,
    toLine: [
      { x, y },
      { x, y: y + 400 },
    ],
  };
  // Places are kept as a share of the line: 600 of 800 is three quarters, and three quarters of
  // 400 above the start at 100 gives 400.
  expect(mapAcrossJoin(half, 1, { x: 500, y: 600 })).toEqual({ page: 3, point: { x: 50, y: 400 } });
  expect(mapAcrossJoin(half, 3, { x: 50, y: 400 })).toEqual({ page: 1, point: { x: 500, y: 600 } });
});

test("two sheets have one join; labels stay on their page", () => {
  // The direction doesn't matter: a join from 3 to 1 concerns the same two sheets as one from 1 to
  // 3 and replaces it.
  expect(addJoin([join], { ...join, id: "new", from: 3, to: 1 }).map(({ id }) => id)).toEqual(["new"]);
  const page = { x1: 0, y1: 0, x2: 600, y2: 800 };
  // Between the line at 590 and the page's edge at 600 there is no room for the text, so the box
  // lies to the left and ends 4 units before the line.
  expect(markerLabelBox(upright(590), "to A-101", page)).toMatchObject({ x2: 586, y1: 392 });
});
