/*
 * Paints small drawings box by box, cuts a symbol out of them and checks by which colour its
 * copies are told. The first test feeds the hue from cutSymbol back into withHue, over a strip
 * with one pixel for each colour, so that the result reads as a colour name. The second runs the
 * search itself over a sheet of crossed symbols, with and without that hue, and compares the
 * counts.
 */
import type { GreyPicture } from "@app/state/engine-access/operations/pagePictures";
import { luminance } from "@quorvel/core/geometry/colour";
import { expect, test } from "vitest";
import { matchSymbol } from "./matchSymbol";
import { cutSymbol, withHue } from "./symbolHue";

type Box = readonly [left: number, top: number, width: number, height: number];

const COLOURS = {
  white: [255, 255, 255],
  black: [0, 0, 0],
  magenta: [255, 0, 255],
  red: [255, 0, 0],
  green: [0, 200, 0],
  yellow: [255, 255, 0],
};
type ColourName = keyof typeof COLOURS;

/** Boxes in colours, each over those before it. */
function painted(width: number, height: number, boxes: readonly (readonly [ColourName, ...Box])[]): GreyPicture {
  // White paper with full alpha: a box sets three bytes of a pixel, so the fourth stays 255 and
  // all paint is opaque.
  const colours = new Uint8ClampedArray(4 * width * height).fill(255);
  for (const [name, left, top, wide, high] of boxes) {
    for (let y = top; y < top + high; y++) {
      for (let x = left; x < left + wide; x++) colours.set(COLOURS[name], 4 * (width * y + x));
    }
  }
  const data = Uint8Array.from({ length: width * height }, (_, pixel) => {
    const [red, green, blue] = colours.subarray(4 * pixel, 4 * pixel + 3);
    return luminance(red!, green!, blue!);
  });
  return { width, height, data, colours };
}

/** A frame with a bar in it. */
const lamp = (name: ColourName, x: number, y: number) =>
  [
    [name, x, y, 12, 1],
    [name, x, y + 11, 12, 1],
    [name, x, y, 1, 12],
    [name, x + 11, y, 1, 12],
    [name, x + 3, y + 7, 6, 2],
  ] as const;

test.each<[string, ColourName | null, Parameters<typeof painted>[2]]>([
  ["wiring that crosses it", "magenta", [...lamp("magenta", 6, 6), ["red", 0, 11, 15, 2], ["green", 9, 0, 1, 24]]],
  ["a letter in it", null, [...lamp("magenta", 6, 6), ["black", 11, 8, 2, 9]]],
  ["a dark sheet around it", "magenta", [["black", 0, 0, 24, 24], ...lamp("magenta", 6, 6), ["white", 0, 10, 24, 3]]],
  ["more wiring than symbol", "magenta", [...lamp("magenta", 6, 6), ["red", 0, 10, 24, 3], ["black", 10, 0, 3, 24]]],
  ["a label in its colour", "magenta", [...lamp("magenta", 6, 6), ["magenta", 19, 8, 5, 2], ["red", 0, 10, 24, 3]]],
  ["a speck of colour beside it", null, [...lamp("black", 6, 6), ["red", 16, 16, 2, 2]]],
  ["a room in colour beside it", null, [["yellow", 0, 0, 11, 24], ...lamp("black", 6, 6)]],
  ["no colour at all", null, lamp("black", 6, 6)],
])("copies are told by the colour of a symbol with %s: %s", (_, name, boxes) => {
  // The frame covers pixels 6 to 17 both ways and the box 5 to 18, which leaves a margin of one
  // pixel.
  const { hue } = cutSymbol(painted(24, 24, boxes), { left: 5, top: 5, width: 14, height: 14 });
  const names = Object.keys(COLOURS) as ColourName[];
  const pixels = names.map((of, x) => [of, x, 0, 1, 1] as const);
  const { coloured } = withHue(painted(names.length, 1, pixels), hue);
  // Ink is dark: by magenta's hue the magenta pixel gets 255 - 255 = 0 and the red one 255 - 0 =
  // 255. Without a hue there is no coloured picture, and this is undefined.
  const seen = coloured && names.filter((_, x) => coloured[x]! < 128);
  expect(seen).toEqual(name ? [name] : undefined);
});

test("finds all copies under wiring of other colours, and those of another colour", () => {
  const places = [0, 1, 2, 3, 4, 5].map((index) => [20 + 40 * (index % 3), 20 + 40 * Math.floor(index / 3)] as const);
  // The first place gets no wires, so the symbol is cut from clean lines. The index shifts the
  // wires, so that they cross each copy elsewhere.
  const wires = places.slice(1).flatMap(([x, y], index): Parameters<typeof painted>[2] => [
    ["red", x - 8, y + 2 + index, 20, 2],
    ["black", x + 3 + index, y - 8, 1, 28],
    ["green", x - 8, y + 9 - index, 28, 1],
  ]);
  const lamps = places.flatMap(([x, y]) => lamp("magenta", x, y));
  const sheet = painted(180, 100, [...lamps, ...wires, ...lamp("black", 150, 30)]);
  const { image, hue } = cutSymbol(sheet, { left: 17, top: 17, width: 18, height: 18 });
  const find = (page: typeof image) => matchSymbol(page, image, { swingArc: false }).length;
  // Six magenta copies and the black one make 7. Without the hue 2 are found, as many as stand
  // clear of wires.
  expect([find(withHue(sheet, hue)), find(withHue(sheet, null))]).toEqual([7, 2]);
});
