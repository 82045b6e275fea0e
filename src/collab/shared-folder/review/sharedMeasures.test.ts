/*
 * Plays several people who measure one drawing, each with a `SharedMeasures` and a file of news
 * that the others read. A pass notes what the person has changed, takes over what the others have
 * set, and then writes the file anew. The tests check that all end with the same scales, whatever
 * the order of passes, reopening or odd times in a file.
 */
import type { PageScales } from "@app/state/app-store/appState";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { expect, test } from "vitest";
import {
  type MeasuresNews,
  measuresByPage,
  measuresNewsText,
  readMeasuresNews,
  SharedMeasures,
} from "./sharedMeasures";

const scaled = (ratio: number): PageScales => Object.fromEntries([[1, customScale(1, "mm", ratio, "mm")]]);
const detail = { id: "v", page: 0, name: "Detail", box: [0, 0, 90, 90], scale: "1 mm = 5 mm" };

/** Somebody in front of the drawing, whose first page has a scale. */
class Person {
  scales: PageScales = scaled(50);
  opened = this.scales;
  viewports: (typeof detail)[] = [];
  /** Whether the drawing has its first page still. */
  hasPage = true;
  #measures = new SharedMeasures();
  file: MeasuresNews[] = [];
  news = "";

  pass(...others: Person[]): void {
    const present = () => measuresByPage(this.scales, this.viewports, (page) => page);
    const theirs = others.flatMap(({ file }) => file.map((news) => ({ ...news, by: "Bob" })));
    const toDrawing = () => (this.hasPage ? 0 : -1);
    const opened = measuresByPage(this.opened, [], (page) => page);
    const news = this.#measures.pass(present(), toDrawing, this.file, theirs, opened);
    for (const { page, scale, viewports } of news) {
      // News counts pages from 0, `PageScales` from 1. Dropping all scales for a null one will do,
      // as only the first page has any here.
      this.scales = scale ? { ...this.scales, [page + 1]: scale } : {};
      this.viewports = viewports as (typeof detail)[];
    }
    this.news = news.length > 0 ? measuresNewsText(news, (page) => page) : "";
    // Measured again after the takeover: with the state from before it, the next pass would take
    // Bob's scale for a change by this person.
    this.#measures.end(present(), toDrawing);
    this.file = readMeasuresNews(JSON.parse(JSON.stringify(this.#measures.own)));
  }

  /** The drawing is opened again without having been saved. */
  reopen(): void {
    // The file stays, so the next pass is a first one again and reads the person's own news from
    // there.
    this.#measures = new SharedMeasures();
    Object.assign(this, { scales: scaled(50), viewports: [] });
  }

  get label(): string | undefined {
    return this.scales[1]?.label;
  }
}

test("a sheet has the same scales for everybody, whoever set them last", () => {
  const [ann, bob] = [new Person(), new Person()];
  const share = () => {
    for (let round = 0; round < 2; round++) {
      ann.pass(bob);
      bob.pass(ann);
    }
  };
  share();
  bob.scales = scaled(100);
  bob.pass(ann);
  ann.pass(bob);
  expect([ann.label, ann.news]).toEqual(["1:100", "Bob set the scale of page 1 to 1:100."]);
  ann.scales = scaled(50); // which she had before
  share();
  expect([ann.label, bob.label]).toEqual(["1:50", "1:50"]);
  ann.scales = scaled(20);
  bob.scales = scaled(10);
  ann.pass();
  bob.pass();
  share();
  // Which of the two wins hangs on the clock, or on the marks within one millisecond, so only
  // agreement is asked for.
  expect(ann.label).toBe(bob.label);
  bob.viewports = [detail];
  share();
  expect(ann.viewports).toEqual([detail]);
  ann.reopen();
  share();
  expect([ann.label, ann.viewports]).toEqual([bob.label, [detail]]);
});

test("a scale that somebody has set before they began to share the drawing is everybody's, and isn't news once it was changed", () => {
  const [ann, bob] = [new Person(), new Person()];
  bob.scales = scaled(77);
  bob.pass(ann);
  ann.pass(bob);
  expect(ann.label).toBe("1:77");
  ann.scales = scaled(99);
  ann.pass(bob);
  bob.reopen();
  bob.scales = scaled(77); // by his drafts
  // Ann's news of 1:99 has the mark of 1:77 among its former ones, so his drafts count as old;
  // else they would become the latest news and undo hers.
  bob.pass(ann);
  ann.pass(bob);
  expect([ann.label, bob.label]).toEqual(["1:99", "1:99"]);
});

test.each([10, 20, 97])(
  "nobody keeps the others from setting a scale by saying that theirs is the last ever (1:%i)",
  (ratio) => {
    const [ann, bob, eve] = [new Person(), new Person(), new Person()];
    for (const one of [ann, bob, eve]) one.pass();
    eve.scales = scaled(500);
    eve.pass();
    // The largest time that `readMeasuresNews` accepts. Ann's later news can't go beyond it and
    // ties with Eve's; it wins because its former marks include that of 1:500, while Eve's hold
    // only that of 1:50.
    eve.file = eve.file.map((news) => ({ ...news, at: 8.64e15 }));
    ann.pass(eve, bob);
    expect(ann.label).toBe("1:500");
    ann.scales = scaled(ratio);
    ann.pass(eve, bob);
    bob.pass(eve, ann);
    ann.pass(eve, bob);
    expect([ann.label, bob.label]).toEqual([`1:${ratio}`, `1:${ratio}`]);
  },
);

test("a page that somebody deletes keeps its scale for the others", () => {
  const [ann, bob] = [new Person(), new Person()];
  ann.pass(bob);
  Object.assign(ann, { scales: {}, hasPage: false });
  ann.pass(bob);
  bob.pass(ann);
  expect([ann.file, bob.label]).toEqual([[], "1:50"]);
});

test("a scale that the drawing's file has got elsewhere since stays", () => {
  const [ann, bob] = [new Person(), new Person()];
  bob.pass(ann);
  bob.scales = scaled(100);
  bob.pass(ann);
  // Bob's news replaces only 1:50, which Ann's file no longer has. As her scale equals that of her
  // file, it isn't news of hers either.
  ann.opened = ann.scales = scaled(97);
  ann.pass(bob);
  expect([ann.label, ann.news, ann.file]).toEqual(["1:97", "", []]);
});
