/*
 * Checks where thumbnails stand in one and two columns, which cells touch a stretch of the list,
 * and how far to scroll for a cell.
 */
import { expect, test } from "vitest";
import { cellsWithin, layOutThumbs, scrollToCell } from "./thumbLayout";

const landscape = { width: 1189, height: 841 };
const portrait = { width: 841, height: 1189 };

test("one page a row has its name beside it, a grid under it", () => {
  const list = layOutThumbs([landscape, portrait, landscape], 289, 150);
  expect(list).toMatchObject({ columns: 1, namesBeside: true, square: 150 });
  // A landscape picture 150 wide is about 106 high, and padding makes it 114. With the gap of 8,
  // the next cell starts at 122.
  expect(list.cells.map(({ top, height }) => [top, height])).toEqual([
    [0, 114],
    [122, 158],
    [288, 114],
  ]);
  const grid = layOutThumbs([landscape, portrait, landscape], 289, 100);
  expect(grid).toMatchObject({ columns: 2, namesBeside: false });
  // The tallest picture of a row makes room for all of it.
  expect(grid.cells.map(({ left, top, height }) => [left, top, height])).toEqual([
    [8, 0, 132],
    [148.5, 0, 132],
    [8, 140, 103],
  ]);
  expect(layOutThumbs([landscape], 289, 260).namesBeside).toBe(false);
  // The narrowest panel, with its scrollbar
  expect(layOutThumbs([landscape], 248, 150).namesBeside).toBe(true);
});

test("of a long set only the thumbnails in view are there", () => {
  const layout = layOutThumbs(Array(2000).fill(landscape), 289, 150);
  const { top } = layout.cells[1500]!;
  // Rows are 122 apart, so five start within 500 pixels, the last at 488. The cell before ends 8
  // pixels above the range.
  expect(cellsWithin(layout, top, top + 500)).toEqual({ start: 1500, end: 1505 });
  expect(cellsWithin(layout, -300, 0)).toEqual({ start: 0, end: 1 });
  expect(cellsWithin(layout, layout.height + 1, layout.height + 900)).toEqual({ start: 2000, end: 2000 });
  // Already in view, cut off below, and cut off above.
  expect([top, top - 500, top + 50].map((scrolled) => scrollToCell(layout.cells[1500]!, scrolled, 500))).toEqual([
    null,
    top + 114 + 8 - 500,
    top - 8,
  ]);
});
