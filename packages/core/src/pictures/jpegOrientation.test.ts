/*
 * Builds small JPEG heads in both byte orders and checks where the corners of the picture end up,
 * whether its sides are swapped, and that a cut head leaves it unturned.
 */
import { expect, test } from "vitest";
import { transformPoint } from "../geometry/matrix";
import { turnedSize, uprightWay } from "./jpegOrientation";

/** The head of a photo, with its orientation among what the camera has written. */
function photo(orientation: number, isLittle = false): Uint8Array {
  // Offsets inside count from byte 6, so the list at 8 starts at byte 14. Its two entries of 12
  // bytes start at 16 and 28, and the second holds its value 8 bytes on, at 36.
  const data = new DataView(new ArrayBuffer(44));
  data.setUint32(0, 0x45786966);
  data.setUint16(6, isLittle ? 0x4949 : 0x4d4d);
  data.setUint16(8, 42, isLittle);
  data.setUint32(10, 8, isLittle);
  data.setUint16(14, 2, isLittle);
  data.setUint16(16, 0x010f, isLittle);
  data.setUint16(28, 0x0112, isLittle);
  data.setUint16(36, orientation, isLittle);
  // The length 46 is the 44 bytes of data and its own two.
  return Uint8Array.of(0xff, 0xd8, 0xff, 0xe1, 0, 46, ...new Uint8Array(data.buffer), 0xff, 0xda, 0, 2);
}

/** Where the first pixel of the file and the one at the end of its first row are seen. */
test.each([
  [1, "upper left", "upper right"],
  [2, "upper right", "upper left"],
  [3, "lower right", "lower left"],
  [4, "lower left", "lower right"],
  [5, "upper left", "lower left"],
  [6, "upper right", "lower right"],
  [7, "lower right", "upper right"],
  [8, "lower left", "upper left"],
  [99, "upper left", "upper right"],
])("orientation %d has its first row from %s to %s", (orientation, first, end) => {
  for (const isLittle of [false, true]) {
    const way = uprightWay(photo(orientation, isLittle));
    const seen = (x: number) => {
      // y is 1 along the first row, as the unit square has its origin at the lower left.
      const corner = transformPoint(way, { x, y: 1 });
      return `${corner.y === 1 ? "upper" : "lower"} ${corner.x === 1 ? "right" : "left"}`;
    };
    expect([seen(0), seen(1)]).toEqual([first, end]);
    const isSideways = orientation > 4 && orientation < 9;
    expect(turnedSize({ width: 3, height: 2 }, way).width).toBe(isSideways ? 2 : 3);
  }
});

test("a head that breaks off tells nothing", () => {
  // The segment ends at byte 50, so each of these lengths cuts it or what precedes it.
  for (let length = 0; length < 50; length++)
    expect(uprightWay(photo(6).subarray(0, length))).toEqual([1, 0, 0, 1, 0, 0]);
});
