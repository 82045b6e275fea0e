/*
 * Checks how names are cleaned, picked by a click and ranked by nearness, on small sheets built
 * from lines of text.
 */
import { expect, test } from "vitest";
import {
  cleanRoomName,
  nearestRooms,
  numbersBeside,
  type RoomWord,
  roomLineText,
  roomNumbers,
  wordNear,
} from "./roomNames";

/** Each line's words stand 40 units apart. */
function sheet(...lines: readonly (readonly [y: number, text: string])[]): RoomWord[] {
  // `line` starts at 0 again in each call, so joined sheets share line numbers.
  return lines.flatMap(([y, text], line) => text.split(" ").map((word, at) => ({ text: word, x: at * 40, y, line })));
}

const origin = { x: 0, y: 0 };

test("names lose what can't be seen", () => {
  expect(cleanRoomName(" <b>Room\u200b\n\u0007 12 ")).toBe("bRoom 12");
  expect(cleanRoomName("\u202e \t")).toBe("");
  expect(cleanRoomName("é".repeat(90))).toHaveLength(80);
});

test("a click takes the nearest word within an inch", () => {
  const words = sheet([72, "Plant room"], [300, "Hall"]);
  expect(wordNear(words, origin)?.text).toBe("Plant");
  // "Plant" stands at y 72: exactly 72 away still counts, 73 doesn't.
  expect(wordNear(words, { x: 0, y: -1 })).toBeNull();
  expect(roomLineText(words, 0)).toBe("Plant room");
});

test("rooms are offered whole, the nearest first", () => {
  const words = sheet([10, "see 101 OFFICE"], [60, "PLANT ROOM B12"], [90, "L2.03"], [400, "OFFICE"], [20, "6 mm"]);
  // "PLANT" and the near "OFFICE" are left out as parts of longer names close by. The "OFFICE" at
  // 400 is too far from "101 OFFICE" to belong to it.
  expect(nearestRooms(words, origin, origin)).toEqual(["101 OFFICE", "PLANT ROOM", "L2.03", "B12", "OFFICE"]);
  const isInside = ({ y }: { readonly y: number }) => y >= 90;
  expect(nearestRooms(words, origin, origin, isInside).slice(0, 3)).toEqual(["L2.03", "OFFICE", "101 OFFICE"]);
  expect(nearestRooms(sheet([0, "TEHNIČNA SOBA"]), origin, origin)).toEqual(["TEHNIČNA SOBA"]);
  const hall = [...words, ...sheet([500, "Hall"]), ...sheet([600, "0.90"])];
  // "Hall" is a word inside the area but no room name, so no neighbour is offered; "0.90" has no
  // letters and doesn't block them.
  expect(nearestRooms(hall, origin, origin, ({ y }) => y === 500)).toEqual([]);
  expect(nearestRooms(hall, origin, origin, ({ y }) => y === 600)).toHaveLength(5);
  expect(numbersBeside(words, "PLANT ROOM")).toEqual(["B12"]);
  // 18.1 is a size because a unit follows, the second A1 is a duplicate, and D4 would be the fifth
  // number.
  expect(roomNumbers("A1 1.04 18.1 m² A1 12 of Hall B2 C3 D4")).toEqual(["A1", "1.04", "B2", "C3"]);
});
