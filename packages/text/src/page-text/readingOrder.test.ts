/*
 * Feeds small made-up pages to orderLines and groupParagraphs and compares the outcome with short
 * strings. Pages are written as rows of text that a helper turns into named boxes, so an expected
 * order reads as a list of names. Flow and paragraph numbers are joined into strings of digits,
 * one for each line, which can be told apart as long as the numbers stay below 10. The paragraph
 * cases start from one standard line and change single fields of it.
 */
import { describe, expect, test } from "vitest";
import type { BandedLine } from "./reading-order/blocks";
import { groupParagraphs } from "./reading-order/paragraphs";
import { orderLines } from "./readingOrder";

interface NamedLine extends BandedLine {
  readonly name: string;
}

/** Lines of height 10, 12 apart, as rows of `name:from-to`. */
function rows(...texts: string[]): NamedLine[] {
  // An empty text adds no line but still uses up a band, which opens a vertical gap: after a first
  // row and two empty ones the next base is 700 - 3 * 12 = 664.
  return texts.flatMap((text, band) =>
    text
      .split(" ")
      .filter((cell) => cell !== "")
      .map((cell) => {
        const [, name, lo, hi] = /^(.+):(\d+)-(\d+)$/.exec(cell)!;
        return { name, lo: Number(lo), hi: Number(hi), base: 700 - band * 12, height: 10, band };
      }),
  );
}

const NOTES = rows("a1:0-100 b1:150-250", "a2:0-90 b2:150-240", "a3:0-95 b3:150-245");

const TABLE = rows(
  "Tag:0-20 Name:100-130",
  "t1:0-60 n1:100-190",
  "t2:0-60 n2:100-190",
  "t3:0-60 n3:100-190",
  "t4:0-60 n4:100-190",
);

describe("orderLines", () => {
  // The flows follow the order of the output, not of the input: "01111" puts the first line read
  // in flow 0 and the other four in flow 1. The last case has no two lines in one band, so it
  // takes the plain order, where the drop from 688 to 640 starts flow 1.
  test.each([
    ["columns one after the other", NOTES, false, "a1 a2 a3 b1 b2 b3", "000000"],
    ["right-to-left columns from the right", NOTES, true, "b1 b2 b3 a1 a2 a3", "000000"],
    ["the heads of a table first", TABLE, false, "Tag Name t1 t2 t3 t4 n1 n2 n3 n4", "0000000000"],
    ["no heads over short columns", TABLE.slice(0, 6), false, "Tag t1 t2 Name n1 n2", "000000"],
    [
      "a title across two columns before both",
      rows("title:0-250", "a1:0-100 b1:150-250", "a2:0-100 b2:150-250"),
      false,
      "title a1 a2 b1 b2",
      "01111",
    ],
    [
      "a title before both columns below it, though it stands over the second alone",
      rows("title:80-180", "", "", "a1:0-40 b1:150-250", "a2:0-100 b2:150-250"),
      false,
      "title a1 a2 b1 b2",
      "01111",
    ],
    [
      "two heads over one column together",
      rows("No:0-20 Room:30-50 Area:100-120", ...Array<string>(4).fill("t:0-90 n:100-190")),
      false,
      "No Room t t t t Area n n n n",
      "00000000000",
    ],
    [
      "notes as a whole beside scattered labels",
      rows("a:0-20 1:100-105 note1:120-200", "b:30-50 note2:100-200", "c:60-80 note3:100-200"),
      false,
      "a b c 1 note1 note2 note3",
      "0000000",
    ],
    [
      "the head of a table before its columns",
      rows("head:50-200", "a1:0-20 b1:50-70 c1:100-120", "a2:0-20 b2:50-70 c2:100-120"),
      false,
      "head a1 a2 b1 b2 c1 c2",
      "0111111",
    ],
    [
      "the upper first where no straight cut parts the blocks",
      rows("a1:0-100 c1:210-300", "a2:0-100 b1:90-220", "a3:0-100 c2:210-300"),
      false,
      "a1 a2 a3 c1 c2 b1",
      "000000",
    ],
    [
      "uncut bands from the top, parted at wide gaps",
      rows("a:0-50", "b:0-50", "", "", "", "c:0-50"),
      false,
      "a b c",
      "001",
    ],
  ])("reads %s", (_, lines, rightToLeft, names, flows) => {
    const ordered = orderLines(lines, rightToLeft);
    expect(ordered.lines.map(({ name }) => name).join(" ")).toBe(names);
    expect(ordered.flows.join("")).toBe(flows);
  });

  test("keeps the plain order of a page that is too busy to order", () => {
    const grid = (columns: number) =>
      [0, 1].flatMap((band) =>
        Array.from({ length: columns }, (_, cell) => {
          const lo = cell * 10;
          return { base: -band * 12, lo, hi: lo + 5, height: 10, band };
        }),
      );
    // The 3000 lines must come back exactly as they went in, band by band.
    expect(orderLines(grid(1500), false).lines).toEqual(grid(1500));
    // With 500 columns the work is still done: the second line read is the cell below the first,
    // at index 500, not its neighbour at index 1.
    expect(orderLines(grid(500), false).lines[1]).toEqual(grid(500)[500]);
  });
});

describe("groupParagraphs", () => {
  const line = (base: number, changes = {}) => ({ base, lo: 0, hi: 100, height: 10, group: 0, ...changes });

  // The step from 76 to 58 is 18, or 1.5 times the mean of 12. After a mean of 20, a step of 12
  // has a share of 0.6, so the line at 60 changes from paragraph 0 to 1. A height of 17 differs by
  // 7, more than 0.6 * 10. A full line below the short one overlaps it by 30 of its 100, less than
  // 0.7.
  test.each([
    ["equal steps", [line(100), line(88), line(76)], "000"],
    ["a step above 1.45 mean steps", [line(100), line(88), line(76), line(58)], "0001"],
    [
      "a step below 0.7 mean steps takes the line before along",
      [line(100), line(80), line(60), line(48), line(36)],
      "00111",
    ],
    ["another size", [line(100), line(88, { height: 17 })], "01"],
    ["another flow", [line(100), line(88, { group: 1 })], "01"],
    ["text that moves aside", [line(100), line(88, { lo: 40, hi: 140 })], "01"],
    ["a short last line", [line(100), line(88, { hi: 30 }), line(76)], "001"],
  ])("%s", (_, lines, numbers) => expect(groupParagraphs(lines).join("")).toBe(numbers));

  // A step of 90 exceeds four heights of 10, so the second line stands apart.
  test("counts on from a given number", () => expect(groupParagraphs([line(100), line(10)], 7)).toEqual([7, 8]));
});
