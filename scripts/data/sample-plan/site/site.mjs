import { box, smoothed } from "../drawing/geometry.mjs";

/** The site, in metres from the lower left corner of its drawing. */
export const SITE = { width: 130.6, height: 108 };
export const HOUSE = [42, 46];
/** The ground floor in metres above the sea. */
export const FLOOR_LEVEL = "5.20";

export const ROAD = smoothed([
  [-6, 12.5],
  [30, 13],
  [70, 16.5],
  [105, 21.5],
  [137, 23],
]);
export const BANK = smoothed([
  [-6, 92],
  [25, 90],
  [55, 93.5],
  [90, 91],
  [137, 95.5],
]);
export const PLAZA = [
  [38, 19.5],
  [71, 22],
  [71, 45.7],
  [38, 45.7],
];
export const DRIVE = [
  [73, 22.2],
  [79, 23],
  [79, 44.5],
  [111.5, 44.5],
  [111.5, 50.5],
  [73, 50.5],
];
export const BAYS = { left: 81, width: 2.5, depth: 5, count: 12, lower: 39.5, upper: 50.5 };
export const BOUNDARY = [
  [14.5, 19.4],
  [42, 20.1],
  [72, 22.6],
  [105, 27.1],
  [118.5, 28.2],
  [117, 91.4],
  [88, 90],
  [55, 92.2],
  [25, 88.8],
  [13, 89.6],
];
export const GARDEN_PATH = smoothed([
  [41, 30],
  [31, 34],
  [25, 45],
  [27, 60],
  [36, 70],
  [54, 73.5],
  [74, 70.5],
  [92, 73.5],
  [106, 77],
  [112, 87],
]);
export const PROMENADE = smoothed([
  [-6, 87],
  [25, 85],
  [55, 88.5],
  [90, 86],
  [137, 90.5],
]);
export const SPUR = smoothed([
  [54, 61],
  [53, 67],
  [54, 73.5],
  [57, 80],
  [56, 88.3],
]);
export const HOUSE_OUTLINE = box(HOUSE[0] - 0.33, HOUSE[1] - 0.33, HOUSE[0] + 24.33, HOUSE[1] + 14.73);

/** The ground in metres above the sea. It always falls towards the water. */
export function groundAt(x, y) {
  const bank = 2.1 / (1 + Math.exp(-(y - 92 - 1.5 * Math.sin(x / 18)) / 1.6));
  return 5.5 - 0.013 * y - 0.3 * Math.sin(x / 21) - 0.14 * Math.cos(y / 17 + x / 34) - bank;
}

/** The houses next door: `[x, y, width, depth, name]`. */
export const NEIGHBOURS = [
  [1, -3, 9, 9, "Ferry Lane 2"],
  [13, -3.5, 9, 9, "4"],
  [22, -3.5, 9, 9, "6"],
  [34, -2, 13, 8.5, "8–10"],
  [51, -1.5, 9, 9, "12"],
  [63, 0, 9, 9, "14"],
  [75, 0.5, 14, 9.5, "Ropewalk 1"],
  [93, 3, 10, 9.5, "3"],
  [107, 4, 10, 9.5, "5"],
  [121, 5, 12, 9.5, "7"],
  [-3, 27, 11, 9, "Ferry Lane 1"],
  [-2, 41, 10, 8, "1a"],
  [121.5, 38, 12, 10, "Ferry Lane 9"],
  [122, 56, 12, 9, "11"],
  [-4, 62, 11, 12, "Boat shed"],
];
