/*
 * Reads the packed bit stream of a mesh gradient and collects its coordinates, control points of
 * patches included. One bit position runs through the whole stream, so flag, points and colours
 * must be consumed in exactly the stored order.
 */
import { numberEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Point } from "@quorvel/core/geometry/geometry";
import { PDFName, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";

const MAX_COLOURS = 32;
const [FREE_TRIANGLES, LATTICE, TENSOR_PATCHES] = [4, 5, 7];

/** The points between which a gradient blends its colours, in the gradient's own space. Null when they can't be read. */
export function meshPoints(mesh: PDFStream): Point[] | null {
  const { dict } = mesh;
  const bytes = readStreamBytes(mesh);
  const decode = numbersEntry(dict, "Decode", 4 + 2 * MAX_COLOURS);
  const type = numberEntry(dict, "ShadingType") ?? 0;
  const [coordinateBits, colourBits, flagBits] = ["BitsPerCoordinate", "BitsPerComponent", "BitsPerFlag"].map(
    (key) => numberEntry(dict, key) ?? 0,
  );
  if (!bytes || !decode || decode.length < 6 || coordinateBits < 1 || coordinateBits > 32 || colourBits < 1)
    return null;
  // With a function, each corner stores one parameter instead of a full colour. Otherwise `Decode`
  // has a pair for each component after its four coordinate limits: a length of 10 means 3.
  const colours = dict.has(PDFName.of("Function")) ? 1 : (decode.length - 4) / 2;
  const [left, right, bottom, top] = decode;
  const most = 2 ** coordinateBits - 1;
  const between = (from: number, to: number, value: number) => from + ((to - from) * value) / most;

  const points: Point[] = [];
  let place = 0;
  const read = (bits: number): number => {
    let value = 0;
    // Doubling instead of shifting keeps 32-bit coordinates from turning negative.
    for (let end = place + bits; place < end; place++)
      value = 2 * value + (((bytes[place >> 3] ?? 0) >> (7 - (place & 7))) & 1);
    return value;
  };
  while (place < bytes.length * 8) {
    const flag = type === LATTICE ? 0 : read(flagBits) & 3;
    const isPatch = type !== FREE_TRIANGLES && type !== LATTICE;
    // A patch that continues another one shares an edge with it.
    const pointCount = isPatch ? (type === TENSOR_PATCHES ? 16 : 12) - (flag === 0 ? 0 : 4) : 1;
    const cornerCount = isPatch ? (flag === 0 ? 4 : 2) : 1;
    const size = pointCount * 2 * coordinateBits + cornerCount * colours * colourBits;
    // A record cut short at the end is dropped, and the points before it are kept. The flag is
    // already read, so `size` leaves it out.
    if (place + size > bytes.length * 8) break;
    for (let point = 0; point < pointCount; point++) {
      const [x, y] = [read(coordinateBits), read(coordinateBits)];
      points.push({ x: between(left, right, x), y: between(bottom, top, y) });
    }
    // Colours are skipped unread, then the place moves up to the next whole byte, where the next
    // record starts: 83 becomes 88.
    place += cornerCount * colours * colourBits;
    place = 8 * Math.ceil(place / 8);
  }
  return points;
}
