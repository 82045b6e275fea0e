/*
 * Builds small PDF documents as text and checks which paths are listed from them, under which ids
 * and where. One drawing with nested forms, a pattern and annotations serves the first two tests;
 * the last one builds its own for the limits on depth and time.
 */
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { testStream } from "../../../pages/testPdfs";
import { takePageState } from "../page-objects/pageState";
import { testDrawing, testForm } from "../testDrawings";
import { listPagePaths, walkPagePaths } from "./pagePaths";

const BOX = "1 1 2 2 re f";
const PATTERN = "/PatternType 1 /PaintType 1 /BBox [0 0 10 10] /XStep 10 /YStep 12";
/**
 * The rectangle is 20 by 10 over an appearance box of 10 by 10, so the appearance is stretched by
 * 2 across: x = 1 lands at 100 + 2 * 1 = 102.
 */
const look = (subtype: string, more = "") =>
  `<< /Subtype /${subtype} /Rect [100 50 120 60] /AP << /N 8 0 R >> ${more} >>`;

/**
 * Forms 5 and 6 draw each other, so a walk that followed every "Do" would not end. The ids below
 * depend on the order of the operations here.
 */
const drawing = () =>
  testDrawing(
    `${BOX} 2 w 0 0 m 10 0 l S /A Do /A Do 0 0 m W n /Pattern cs /P scn 0 0 50 50 re f`,
    "/XObject << /A 5 0 R >> /Pattern << /Unused 7 0 R /P 7 0 R >>",
    {
      5: testForm(`${BOX} /B Do`, "/Matrix [1 0 0 1 20 0] /Resources << /XObject << /A 5 0 R /B 6 0 R >> >>"),
      6: testForm(`/A Do ${BOX}`),
      7: testStream(BOX, `${PATTERN} /Matrix [2 0 0 2 0 0]`),
      8: testStream(BOX, "/Subtype /Form /BBox [0 0 10 10]"),
    },
    `/Annots [${look("Link")} ${look("Square")} ${look("Square", "/QuorvelXFDF (x)")} ${look("Square", "/F 2")}]`,
  );

test("finds the paths of the page, its forms, patterns and annotations", async () => {
  const { paths, partial } = listPagePaths(await drawing(), 0);
  expect(partial).toBe(false);
  // An id counts operations from 0, outermost first: p6.2.2 is the "f" in B, drawn by operation 2
  // of A, drawn by operation 6 of the page. The pattern is pt1 since /Unused takes place 0, and of
  // the four annotations only the second is listed.
  expect(paths.map(({ id, rings }) => [id, rings[0].points[0].x])).toEqual([
    ["p1", 1],
    ["p5", 0],
    ["p6.1", 21],
    ["p6.2.2", 21],
    ["p7.1", 21],
    ["p7.2.2", 21],
    ["p14", 0],
    ["pt1.1", 2],
    ["pa1.1", 102],
  ]);
  // A line width of 2 reaches 1 to every side of the line from 0 to 10.
  expect(paths[1]).toMatchObject({ stroked: true, filled: false, halfWidth: 1, bounds: rectFromCoords(-1, -1, 11, 1) });
  expect(paths[2]).toMatchObject({ inForm: true, source: "page", filled: true });
  expect(paths[7]).toMatchObject({
    source: "pattern",
    tile: {
      matrix: [2, 0, 0, 2, 0, 0],
      xstep: 10,
      ystep: 12,
      areas: expect.arrayContaining([rectFromCoords(0, 0, 50, 50)]),
    },
  });
});

test("only what touches a region is looked at", async () => {
  const document = await drawing();
  const state = takePageState(document, 0);
  // The line and the large square touch this region. The small box ends at x = 3, and the forms
  // begin at x = 20.
  const options = { region: rectFromCoords(8, 0, 9, 1), patterns: false, annotations: false };
  const { paths, made } = walkPagePaths(state.page, 0, state, options);
  expect([paths.map(({ id }) => id), made]).toEqual([["p5", "p14"], 2]);
});

test("forms that nest too deeply stay closed, and what runs out of time is partial", async () => {
  const forms = Array.from({ length: 12 }, (_, index) => [
    5 + index,
    testForm(`${BOX} /X Do`, `/Resources << /XObject << /X ${6 + index} 0 R >> >>`),
  ]);
  const document = await testDrawing("/X Do", "/XObject << /X 5 0 R >>", Object.fromEntries(forms));
  const state = takePageState(document, 0);
  const walk = walkPagePaths(state.page, 0, state);
  // Each opened form adds one box, and the ninth is counted as unopened without making the walk
  // partial.
  expect(walk).toMatchObject({ opened: 8, unopened: 1, partial: false });
  expect(walk.paths).toHaveLength(8);
  // The budget reads the clock only at every 128th query, so the content has to be long for the
  // deadline to be noticed.
  expect(listPagePaths(await testDrawing(`${BOX} `.repeat(3000)), 0, { milliseconds: -1 }).partial).toBe(true);
});
