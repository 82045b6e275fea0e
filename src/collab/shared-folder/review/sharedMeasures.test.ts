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
    const news = this.#measures.pass(present(), toDrawing, this.file, theirs);
    for (const { page, scale, viewports } of news) {
      this.scales = scale ? { ...this.scales, [page + 1]: scale } : {};
      this.viewports = viewports as (typeof detail)[];
    }
    this.news = news.length > 0 ? measuresNewsText(news, (page) => page) : "";
    this.#measures.end(present(), toDrawing);
    this.file = readMeasuresNews(JSON.parse(JSON.stringify(this.#measures.own)));
  }

  /** The drawing is opened again without having been saved. */
  reopen(): void {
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
  expect(ann.label).toBe(bob.label);
  bob.viewports = [detail];
  share();
  expect(ann.viewports).toEqual([detail]);
  ann.reopen();
  share();
  expect([ann.label, ann.viewports]).toEqual([bob.label, [detail]]);
});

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
  ann.scales = scaled(97);
  ann.pass(bob);
  expect([ann.label, ann.news, ann.file]).toEqual(["1:97", "", []]);
});
