/*
 * Checks the search for symbols on pictures that the tests draw themselves, so the place, size and
 * turn of each copy are known beforehand. The helpers put ink on white paper, either straight onto
 * whole pixels or four times as large and then averaged, which gives lines that lie between
 * pixels. Most tests switch the search for door arcs off, to see the comparison of pixels alone;
 * the one about doors also calls the arc search directly.
 */
import { expect, test } from "vitest";
import { matchSymbol } from "./matchSymbol";
import { findSwingArcs } from "./swingArcs";
import { type GreyImage, MatchCancelled } from "./symbolMatch";

function paper(width: number, height: number): GreyImage {
  return { width, height, data: new Uint8Array(width * height).fill(255) };
}

/** Draws lines of ink, each from one point to another. */
function draw({ width, data }: GreyImage, ...lines: readonly (readonly [number, number, number, number])[]): void {
  for (const [x1, y1, x2, y2] of lines) {
    // At least one step, so that a line from a point to itself draws that point instead of
    // dividing by zero.
    const steps = Math.max(Math.abs(x2 - x1), Math.abs(y2 - y1), 1);
    for (let step = 0; step <= steps; step++) {
      const [x, y] = [x1 + ((x2 - x1) * step) / steps, y1 + ((y2 - y1) * step) / steps];
      // Points must lie inside the image: one beyond the right edge would land in the next row.
      data[width * Math.round(y) + Math.round(x)] = 0;
    }
  }
}

/** An F in a box of 14 by 18 pixels: it looks different however it is turned or flipped. */
function letter(at: (x: number, y: number) => readonly [number, number]) {
  // Both ends go through the given mapping, so the same strokes can be drawn shifted, turned or
  // flipped.
  const line = (x1: number, y1: number, x2: number, y2: number) => [...at(x1, y1), ...at(x2, y2)] as const;
  // Drawn twice, a pixel apart, which makes each stroke two pixels thick.
  const strokes = [0, 1].flatMap((thick) => [
    line(2 + thick, 2, 2 + thick, 15),
    line(2, 2 + thick, 11, 2 + thick),
    line(2, 8 + thick, 8, 8 + thick),
  ]);
  return strokes as unknown as [number, number, number, number][];
}

const symbol = paper(14, 18);
draw(symbol, ...letter((x, y) => [x, y]));

test("finds copies however they are turned and flipped", () => {
  const page = paper(160, 120);
  draw(page, ...letter((x, y) => [20 + x, 30 + y]));
  // Flipped left to right, and then a quarter turned.
  draw(page, ...letter((x, y) => [90 + 17 - y, 60 + 13 - x]));
  const options = { threshold: 0.95, rotations: [0, 90, 180, 270], mirror: true, swingArc: false };
  // The second copy lies on its side, so its box is 18 wide and 14 high.
  expect(matchSymbol(page, symbol, options)).toEqual([
    { x: 20, y: 30, w: 14, h: 18, score: expect.closeTo(1), rotation: 0 },
    { x: 90, y: 60, w: 18, h: 14, score: expect.closeTo(1), rotation: 90, mirrored: true },
  ]);
  // Without rotations and mirror only the upright letter is tried.
  expect(matchSymbol(page, symbol, { threshold: 0.95, swingArc: false })).toHaveLength(1);
  // A limit of 0 is raised to 1, so the best copy still comes back.
  expect(matchSymbol(page, symbol, { ...options, maxMatches: 0 })).toHaveLength(1);
});

// With 200 by 150 pixels the symbol exceeds the default of 16384, so the page is halved once more
// than usual, down to a sixteenth. There 301 and 203 fall between pixels, and the exact place has
// to be regained level by level.
test("finds all copies of a large symbol, whether they begin at even pixels or odd ones", () => {
  const page = paper(700, 500);
  const places = [
    [20, 30],
    [301, 203],
  ] as const;
  for (const [x, y] of places) {
    const line = (x1: number, y1: number, x2: number, y2: number) => draw(page, [x + x1, y + y1, x + x2, y + y2]);
    for (const thick of [0, 1]) {
      for (const edge of [10 + thick, 90 + thick]) line(10, edge, 190, edge);
      for (const edge of [10 + thick, 190 + thick]) line(edge, 10, edge, 90);
    }
    // Three blocks of ten short lines, like rows of text below the frame.
    for (const left of [20, 80, 140]) for (let row = 100; row < 130; row += 3) line(left, row, left + 30, row);
  }
  // Cut out of the page at the first place, so a copy that is found exactly scores 100.
  const rows = Array.from({ length: 150 }, (_, row) => [...page.data.subarray(700 * (30 + row) + 20).subarray(0, 200)]);
  const table = { width: 200, height: 150, data: Uint8Array.from(rows.flat()) };
  const found = matchSymbol(page, table, { swingArc: false });
  expect(found.map(({ x, y, score }) => [x, y, Math.round(score * 100)])).toEqual(
    places.map((place) => [...place, 100]),
  );
});

/** Lines a pixel wide, which may begin anywhere between the pixels: they are drawn four times as large. */
function thinLines(width: number, height: number, lines: readonly (readonly [number, number, number, number])[]) {
  const large = paper(4 * width, 4 * height);
  // A pen of four by four large pixels leaves a line one pixel wide once the picture is reduced.
  const pens = [0, 1, 2, 3].flatMap((x) => [0, 1, 2, 3].map((y) => [x, y] as const));
  for (const [x1, y1, x2, y2] of lines) {
    for (const [x, y] of pens) draw(large, [4 * x1 + x, 4 * y1 + y, 4 * x2 + x, 4 * y2 + y]);
  }
  const image = paper(width, height);
  for (let index = 0; index < image.data.length; index++) {
    // The first large pixel of the block behind this one. With a width of 10, index 23 is column 3
    // of row 2: 4 * (40 * 2 + 3) = 332, which is column 12 of row 8.
    const first = 4 * (4 * width * Math.floor(index / width) + (index % width));
    const sum = pens.reduce((total, [x, y]) => total + large.data[first + 4 * width * y + x]!, 0);
    // An upright line a quarter of a pixel off covers 3/4 of one pixel and 1/4 of the next, which
    // become 63 and 191 as the array drops fractions.
    image.data[index] = sum / pens.length;
  }
  return image;
}

test("finds all copies with thin lines, however these fall on the pixels, and where wiring crosses them", () => {
  const lamp = (x: number, y: number) =>
    [
      [x, y, x + 16, y],
      [x + 16, y, x + 16, y + 12],
      [x + 16, y + 12, x, y + 12],
      [x, y + 12, x, y],
      [x, y, x + 16, y + 12],
      [x + 8, y, x + 8, y + 12],
    ] as const;
  const places = Array.from({ length: 16 }, (_, index) => {
    const [column, row] = [index % 4, Math.floor(index / 4)];
    // Each column adds a quarter of a pixel across and each row one down, so the 16 lamps show
    // every pairing of 0, 1/4, 1/2 and 3/4.
    return [10 + 40 * column + column / 4, 10 + 30 * row + row / 4] as const;
  });
  // The upright wire runs through all four lamps of the first column, the slanted one through
  // lamps further right.
  const wires = [
    [20, 0, 20, 119],
    [0, 30, 159, 70],
  ] as const;
  const page = thinLines(180, 130, [...places.flatMap(([x, y]) => lamp(x, y)), ...wires]);
  const template = thinLines(22, 18, lamp(2, 2));
  expect(matchSymbol(page, template, { swingArc: false })).toHaveLength(places.length);
  // Half of it is another symbol.
  const half = thinLines(180, 130, [...lamp(20, 20).slice(0, 2), ...lamp(90, 60).slice(0, 4)]);
  expect(matchSymbol(half, template, { swingArc: false })).toEqual([]);
});

test("gives nothing for symbols without a shape or a place, and refuses half a picture", () => {
  const page = paper(60, 40);
  draw(page, ...letter((x, y) => [10 + x, 10 + y]));
  // Narrower than 3 pixels, wider than the page, and blank.
  for (const template of [paper(2, 10), paper(61, 10), paper(12, 12)]) expect(matchSymbol(page, template)).toEqual([]);
  // One value short of 60 * 40.
  const short = { ...page, data: page.data.subarray(1) };
  expect(() => matchSymbol(short, symbol)).toThrow("image data is shorter than width x height");
  // Cancelling throws, so a search that was broken off can't pass for one that found nothing.
  expect(() => matchSymbol(page, symbol, { shouldCancel: () => true })).toThrow(MatchCancelled);
});

/** A leaf upwards from the hinge, and the arc from its end to the right. */
function drawDoor(image: GreyImage, x: number, y: number, radius: number): void {
  draw(image, [x, y, x, y - radius]);
  // The arc is about 1.57 radii long, so its points lie less than half a pixel apart and leave no
  // gaps.
  const steps = 4 * radius;
  for (let step = 0; step <= steps; step++) {
    const angle = (step * Math.PI) / 2 / steps;
    const [toX, toY] = [x + radius * Math.sin(angle), y - radius * Math.cos(angle)];
    draw(image, [toX, toY, toX, toY]);
  }
}

test("finds doors of any size by their arc", () => {
  const template = paper(50, 50);
  drawDoor(template, 4, 45, 40);
  const page = paper(300, 200);
  drawDoor(page, 30, 80, 40);
  drawDoor(page, 150, 150, 60);
  // A circle is no door, and neither is a cross.
  for (let angle = 0; angle < 360; angle++) {
    const at = [250 + 35 * Math.cos(angle), 60 + 35 * Math.sin(angle)] as const;
    draw(page, [...at, ...at]);
  }
  draw(page, [20, 150, 100, 150], [60, 110, 60, 190]);
  const found = matchSymbol(page, template, { threshold: 0.85 });
  // No scales are asked for: the arc search finds the larger door by itself. A door within 5
  // percent of the symbol's size carries no scale.
  expect(found.map(({ x, y, arc, scale }) => ({ x, y, arc, scale }))).toEqual([
    { x: 149, y: 88, arc: true, scale: 1.48 },
    { x: 29, y: 38, arc: true, scale: undefined },
  ]);
  // Wiring may cross the door that was boxed.
  draw(template, [0, 20, 49, 30]);
  expect(findSwingArcs(page, template, {})).toHaveLength(2);
  const lamp = paper(50, 50);
  drawDoor(lamp, 4, 45, 40);
  // Lines across the sector make this the filling of another symbol.
  for (let y = 25; y < 45; y += 2) draw(lamp, [4, y, 40, y]);
  const cross = paper(50, 50);
  draw(cross, [5, 25, 45, 25], [25, 5, 25, 45]);
  const small = paper(20, 20);
  // A radius of 10 is below the least of 12.
  drawDoor(small, 5, 15, 10);
  // Null says that the symbol is no door, which an empty list wouldn't.
  for (const other of [lamp, cross, small]) expect(findSwingArcs(page, other, {})).toBeNull();
});
