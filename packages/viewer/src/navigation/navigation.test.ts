/*
 * Covers the parts that take a reader around a document: links, zooming and the placing of a
 * floating panel. Links are read from a fake document, then looked up by point, compared with
 * markups and put into words; web addresses and line boxes come from plain text and rectangles.
 * The zoom tests feed in drags, clicks and selections and check the resulting step or rectangle.
 * Apart from reading links, the tests call plain functions on literal values and share no state.
 */
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import type { LinkRecord, LinkTarget } from "@quorvel/core/links/linkRecord";
import { describe, expect, test } from "vitest";
import { placeInCorner } from "./cornerPlacement";
import { dropRepeatedPdfLinks, linkAt, linkTargetLabel, namedPageTarget } from "./linkTargets";
import { readPageLinks } from "./pageLinks";
import { findWebAddress, mergeLineBoxes } from "./textLinks";
import { marqueeZoom, selectionZoomRect, zoomStep } from "./zooming";

const box = (x1: number, y1: number, x2: number, y2: number): Rect => ({ x1, y1, x2, y2 });
/**
 * The defaults matter to the comparisons below: a target on page 2 with only an x, which a test
 * changes one part at a time.
 */
const link = (rect: Rect, changes: Partial<LinkRecord> = {}): LinkRecord => ({
  id: "a",
  page: 0,
  rect,
  target: { kind: "page", page: 2, at: { x: 10, y: null, zoom: null } },
  source: "pdf",
  ...changes,
});

describe("links", () => {
  // Runs one annotation through the reader and gives back its target. An annotation that yields no
  // link leaves the list empty, and so gives undefined.
  const readTarget = async (annotation: object): Promise<LinkTarget | undefined> => {
    const page = { getAnnotations: async () => [{ subtype: "Link", rect: [1, 2, 3, 4], ...annotation }] };
    const document = {
      numPages: 5,
      getPage: async () => page,
      // No named destination is found and no page reference resolves, so the cases with "lost" and
      // with object 9 exercise those failures.
      getDestination: async () => null,
      getPageIndex: () => Promise.reject(new Error("no such page")),
    };
    return (await readPageLinks(document, 0))[0]?.target;
  };

  // The number after `#[` is a page index from 0; a huge number or a plain name falls back to page
  // 0. The document has five pages, so index 5 is the first one past its end.
  test.each<[object, LinkTarget | undefined]>([
    [{ unsafeUrl: 'sheets/A-1.pdf#[3,{"name":"Fit"}]' }, { kind: "remote", file: "sheets/A-1.pdf", page: 3 }],
    [{ unsafeUrl: "A-1 [rev].PDF" }, { kind: "remote", file: "A-1 [rev].PDF", page: 0 }],
    [{ unsafeUrl: "A-1.pdf#[1e9]" }, { kind: "remote", file: "A-1.pdf", page: 0 }],
    [{ unsafeUrl: "A-1.pdf#chapter" }, { kind: "remote", file: "A-1.pdf", page: 0 }],
    [{ unsafeUrl: "../A-1.pdf#[0]" }, undefined],
    [{ unsafeUrl: "file:///etc/A-1.pdf" }, undefined],
    [{ url: "javascript:alert(1)", unsafeUrl: "A-1.pdf" }, undefined],
    [{ dest: "lost" }, undefined],
    [{ dest: [{ num: 9, gen: 0 }] }, undefined],
    [{ dest: [5, { name: "Fit" }] }, undefined],
    [{ rect: [1, 2, "3", 4], action: "NextPage" }, undefined],
  ])("reads %o of a file's link", async (annotation, target) => expect(await readTarget(annotation)).toEqual(target));

  test("finds the smallest link under a point", () => {
    const small = link(box(40, 40, 60, 60));
    // Two lines of text, the second only 20 wide, inside a link rectangle 100 wide: most of the
    // second line's strip belongs to no quad.
    const lines: Quad[] = [quadFromRect(box(0, 80, 100, 100)), quadFromRect(box(0, 60, 20, 80))];
    const links = [
      link(box(0, 0, 100, 70)),
      small,
      link(box(0, 0, 1, 1), { page: 1 }),
      link(box(0, 60, 100, 100), { quads: lines }),
    ];
    // The point lies in both the large link and the small one, and the smaller area wins whatever
    // the order.
    expect(linkAt(links, 0, { x: 50, y: 50 })).toBe(small);
    expect(linkAt(links, 0, { x: 50, y: 75 })).toBeNull(); // beside the second line
    // With a slop the quads aren't consulted, so the rectangle alone decides.
    expect(linkAt(links, 0, { x: 50, y: 75 }, 1)).toBe(links[3]);
    expect(linkAt(links, 0, { x: 101, y: 20 }, 2)).toBe(links[0]);
  });

  test("leaves out a link of the file that a markup repeats", () => {
    const links = [link(box(0, 0, 10, 10)), link(box(20, 0, 30, 10))];
    // Differs from the default target only in ways that count as the same: x is off by 0.0004, and
    // a zoom of 0 equals none.
    const target: LinkTarget = { kind: "page", page: 2, at: { x: 10.0004, y: null, zoom: 0 } };
    // The left edge is off by 0.5, less than the 0.6 allowed, so the first link is dropped. The
    // next line changes the target page, and both links stay.
    expect(dropRepeatedPdfLinks(links, [link(box(0.5, 0, 10, 10), { target })])).toEqual([links[1]]);
    expect(dropRepeatedPdfLinks(links, [link(box(0, 0, 10, 10), { target: { ...target, page: 1 } })])).toEqual(links);
  });

  test("says where links lead", () => {
    expect(linkTargetLabel({ kind: "uri", uri: "mailto:a@example.org" })).toBe("a@example.org");
    // The label function receives the index from 0, so it must add the 1 itself if it wants one.
    // Without it, and for another file, 1 is added.
    expect(linkTargetLabel({ kind: "page", page: 2, at: null }, (page) => `A-${page}`)).toBe("Page A-2");
    expect(linkTargetLabel({ kind: "remote", file: "b.pdf", page: 0 })).toBe("b.pdf, page 1");
    expect(linkTargetLabel({ kind: "named", name: "PrevPage" })).toBe("Previous page");
    // Asked from the last of five pages: going forward stays at 4, and an action that names no
    // page gives null.
    const goals = ["NextPage", "PrevPage", "FirstPage", "LastPage", "Print"].map((name) => namedPageTarget(name, 4, 5));
    expect(goals).toEqual([4, 3, 0, 4, null]);
  });

  test("makes one box for each line of text", () => {
    // The first two words are 1 apart and become one box from 0 to 20, grown by 0.5 on every side.
    // The word without width adds no box, the one 20 further right stays separate, and so does the
    // other line.
    const words = [box(0, 0, 10, 10), box(11, 1, 20, 9), box(5, 5, 5, 9), box(40, 0, 50, 10), box(0, -20, 10, -10)];
    expect(mergeLineBoxes(words.map(quadFromRect))).toEqual([
      box(-0.5, -0.5, 20.5, 10.5),
      box(39.5, -0.5, 50.5, 10.5),
      box(-0.5, -20.5, 10.5, -9.5),
    ]);
  });

  // Closing brackets, commas and full stops after an address stay out of it, while its letter case
  // is kept.
  test.each([
    ["see (https://example.org/a?b=1), or", "https://example.org/a?b=1"],
    ["visit plans.example.co.uk/rev2.", "plans.example.co.uk/rev2"],
    ["the WWW.Example.org site", "WWW.Example.org"],
    ["section 4.2.community", ""],
  ])("finds the web address in %s", (text, address) => expect(findWebAddress(text)).toBe(address));
});

describe("zooming", () => {
  // Steps aren't plain halvings: 0.25 goes down to 0.15. At 0.05 and 100, the ends of the range,
  // the zoom stays put.
  test.each([
    [1, 1, 2],
    [2, -1, 1],
    [1, -1, 0.5],
    [0.25, -1, 0.15],
    [0.05, -1, 0.05],
    [100, 1, 100],
    [16, -1, 8],
  ])("from %d in direction %d gives %d", (zoom, direction, next) =>
    expect(zoomStep(zoom, direction)).toBeCloseTo(next),
  );

  test("a drag frames a part of the page, a click takes a step", () => {
    // The two points differ in the sign of y, so a result shows which of them it was taken from.
    const at = (x: number, y: number, page = 0) => ({ page, pdf: { x, y }, viewer: { x, y: -y } });
    const zoom = 1;
    // A drag of 4 each way still counts as a click, and the anchor is the viewer point where it
    // began. Zooming out takes a step even after a long drag.
    expect(marqueeZoom(at(5, 5), at(9, 9), { zoom })).toEqual({ kind: "step", zoom: 2, anchor: { x: 5, y: -5 } });
    expect(marqueeZoom(at(5, 5), at(90, 90), { zoom, zoomOut: true })).toMatchObject({ kind: "step", zoom: 0.5 });
    const pageBox = box(0, 0, 50, 50);
    // Dragged from right to left and beyond the page: the corners are put in order, and x is cut
    // from 90 to 50.
    const framed = marqueeZoom(at(90, 5), at(20, 40), { zoom, pageBox });
    expect(framed).toEqual({ kind: "rect", page: 0, rect: box(20, 5, 50, 40) });
    // In turn: a drag across two pages, one outside the page box, one without height, then a drag
    // and a click at the largest zoom.
    const nothing = [
      marqueeZoom(at(5, 5), at(90, 90, 1), { zoom }),
      marqueeZoom(at(60, 60), at(90, 90), { zoom, pageBox }),
      marqueeZoom(at(5, 5), at(90, 5), { zoom }),
      marqueeZoom(at(5, 5), at(90, 90), { zoom: 100 }),
      marqueeZoom(at(5, 5), at(5, 5), { zoom: 100 }),
    ];
    expect(nothing).toEqual(nothing.map(() => ({ kind: "none" })));
  });

  test("shows the selected markups of the first page", () => {
    // The item on page 2 comes first in the list but is left out, since page 1 is the lowest. The
    // other two span x from 10 to 30, and the result adds 7 on every side.
    const items = [2, 1, 1].map((page, index) => ({ page, rect: box(index * 10, 0, index * 10 + 10, 5) }));
    expect(selectionZoomRect(items)).toEqual({ page: 1, rect: box(3, -7, 37, 12) });
    expect(selectionZoomRect([])).toBeNull();
  });
});

test("a floating panel goes to the first corner that covers clearly less", () => {
  const place = (obstacles: Rect[]) => placeInCorner(box(0, 0, 400, 300), { width: 100, height: 50 }, obstacles);
  expect(place([])).toEqual({ ...box(288, 12, 388, 62), anchor: "top-right", cover: 0 });
  // The obstacle covers the whole panel, 100 by 50 = 5000. A later corner must save more than a
  // tenth of that, 500, and the top left saves it all.
  expect(place([box(280, 0, 400, 100)])).toEqual({ ...box(12, 12, 112, 62), anchor: "top-left", cover: 0 });
  // Only 4 by 50 = 200 is covered, too little to be worth a move.
  expect(place([box(384, 0, 400, 100)]).anchor).toBe("top-right"); // covers less than a tenth of the panel
  expect(place([box(0, 0, 400, 150)]).anchor).toBe("bottom-right");
  // The panel shrinks to what the margins leave: 60 - 24 = 36 each way.
  expect(placeInCorner(box(0, 0, 60, 60), { width: 100, height: 50 }, [])).toMatchObject(box(12, 12, 48, 48));
});
