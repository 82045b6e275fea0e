/**
 * The library that the sheets show, in millimetres. The front looks to the bottom of the plan, x runs along it and y
 * into the house; grid lines run through the middle of the load-bearing leaf.
 */

export const COLUMNS = [0, 4000, 8000, 12000, 16000, 20000, 24000];
export const ROWS = [0, 4800, 9600, 14400];
export const WIDTH = COLUMNS.at(-1);
export const DEPTH = ROWS.at(-1);
/** Where the sheds over the reading room end and the house of two storeys begins. */
export const PARTY_LINE = 12000;
/** Where the sheds begin; each is as long as the grid is wide. */
export const SHEDS = COLUMNS.filter((x) => x < PARTY_LINE);
export const SHED = 4000;

/** Distances of the faces of the outer wall from the grid line, to the outside. */
export const FACES = { inner: -70, block: 70, insulation: 220, brick: 330 };

export const LEVELS = {
  foundation: -1350,
  outside: -150,
  ground: 0,
  first: 3600,
  roof: 7200,
  parapet: 7950,
  gutter: 4650,
  ridge: 6650,
};
export const STOREY = 3600;

/** Which way each side looks; the house stands with its left side to the north. */
export const SIDES = { front: "West", back: "East", left: "North", right: "South" };
/** Where north lies on the plans, in degrees against the clock from the top of the sheet. */
export const NORTH = 78;

const window = (mark, side, from, to, room, more) => ({
  mark,
  side,
  from,
  to,
  room,
  kind: "window",
  sill: 600,
  head: 2700,
  panes: 2,
  type: "Fixed and side hung",
  ...more,
});

export const WINDOWS = [
  window("W-101", "front", 900, 1900, "Kitchen", { sill: 1200, panes: 1, type: "Top hung" }),
  window("W-102", "front", 3400, 7400, "Café", { sill: 0, panes: 4, type: "Lift and slide screen" }),
  window("W-103", "front", 8500, 11500, "Foyer", { sill: 0, panes: 3, type: "Fixed screen" }),
  window("W-104", "front", 16800, 19200, "Office"),
  window("W-105", "front", 20800, 23200, "Meeting room"),
  window("W-106", "right", 1200, 3600, "Meeting room"),
  window("W-107", "back", 21200, 22800, "Plant room", {
    kind: "louvre",
    sill: 1200,
    panes: 1,
    type: "Acoustic louvre",
  }),
  window("W-108", "back", 16800, 19200, "Children's library"),
  window("W-109", "back", 12800, 15200, "Children's library"),
  window("W-110", "back", 8800, 11200, "Reading room"),
  window("W-111", "back", 4800, 7200, "Reading room"),
  window("W-112", "back", 800, 3200, "Reading room"),
  window("W-113", "left", 10800, 13200, "Reading room"),
  window("W-114", "left", 6400, 8800, "Reading room"),
];

/** The windows of the upper storey; they stand above each other, so the plan of the ground floor doesn't need them. */
export const UPPER_WINDOWS = [
  ...["front", "back"].flatMap((side) => [12800, 16800, 20800].map((from) => [side, from])),
  ["right", 1200],
  ["right", 6000],
  ["right", 10800],
].map(([side, from]) => window("", side, from, from + 2400, "", { sill: STOREY + 800, head: STOREY + 2700 }));

/**
 * `wall` is the direction of the wall and `line` its place; the leaf hangs at the `hinge` end of the opening and turns
 * towards higher (1) or lower (-1) coordinates. Doors with a `side` stand in the outer wall.
 */
const door = (mark, room, wall, line, from, to, more) => ({
  mark,
  room,
  wall,
  line,
  from,
  to,
  leaves: 1,
  hinge: "from",
  turns: 1,
  head: 2100,
  type: "Oak veneer",
  fire: "",
  ...more,
});

const GLAZED = { leaves: 2, head: 2700, type: "Glazed, aluminium" };

export const DOORS = [
  door("D-101", "Entrance", "x", 0, 13100, 14900, { ...GLAZED, side: "front", turns: -1 }),
  door("D-102", "Lobby", "x", 2200, 13100, 14900, GLAZED),
  door("D-103", "Café", "y", 8000, 1500, 3300, { ...GLAZED, turns: -1, fire: "FD30S" }),
  door("D-104", "Kitchen", "y", 2800, 3550, 4450, { turns: -1, type: "Laminate, vision panel" }),
  door("D-105", "Kitchen, yard", "y", 0, 2700, 3700, { side: "left", turns: -1, type: "Steel, insulated" }),
  door("D-106", "Reading room", "x", 4800, 9100, 10900, { ...GLAZED, fire: "FD30S" }),
  door("D-107", "Reading room, garden", "y", 0, 9350, 10350, { side: "left", turns: -1, type: "Glazed, aluminium" }),
  door("D-108", "Children's library", "y", 12000, 11900, 12900, { fire: "FD60S" }),
  door("D-109", "Children's library", "x", 9600, 16200, 17200, { hinge: "to", fire: "FD60S" }),
  door("D-110", "Office", "x", 4800, 18800, 19700, { hinge: "to", turns: -1, fire: "FD30S" }),
  door("D-111", "Meeting room", "x", 4800, 20300, 21200, { turns: -1, fire: "FD30S" }),
  door("D-112", "Accessible WC", "x", 7000, 20250, 21250, { turns: -1, type: "Laminate" }),
  door("D-113", "WC 1", "x", 7000, 21980, 22780, { hinge: "to", type: "Laminate" }),
  door("D-114", "WC 2", "x", 7000, 23030, 23830, { hinge: "to", type: "Laminate" }),
  door("D-115", "Hall, escape", "y", 24000, 5350, 6450, { side: "right", hinge: "to", type: "Glazed, aluminium" }),
  door("D-116", "Plant room", "y", 24000, 11100, 12900, { side: "right", leaves: 2, type: "Steel, louvred" }),
];

/** The openings of the outer wall: windows, and doors with the glass beside them. */
export const OUTER_OPENINGS = [
  ...WINDOWS,
  ...DOORS.filter(({ side }) => side).map((entry) =>
    entry.mark === "D-101" ? { ...entry, kind: "entrance", from: 12800, to: 15200 } : { ...entry, kind: "door" },
  ),
].map((opening) => ({ sill: 0, ...opening }));

const wall = (direction, line, from, to, kind = "block", thickness = 140) => ({
  wall: direction,
  line,
  from,
  to,
  kind,
  thickness,
});

export const WALLS = [
  wall("y", 2800, 0, 4800, "stud", 100),
  wall("y", 20000, 0, 4800, "stud", 100),
  wall("y", 21850, 7000, 9600, "stud", 100),
  wall("y", 22900, 7000, 9600, "stud", 100),
  wall("x", 4800, 8000, 12000, "glass", 60),
  wall("x", 2200, 12800, 15200, "glass", 60),
  wall("y", 12800, 0, 2200, "glass", 60),
  wall("y", 15200, 0, 2200, "glass", 60),
  wall("x", 4800, 0, 8000),
  wall("x", 4800, 16000, 24000),
  wall("y", 8000, 0, 4800),
  wall("y", 16000, 0, 4800),
  wall("y", 12000, 4800, 14400),
  wall("x", 9600, 12000, 24000),
  wall("y", 20000, 9600, 14400),
  wall("x", 7000, 19600, 24000),
  wall("x", 7100, 17600, 19600, "concrete", 200),
  wall("y", 17700, 7000, 9600, "concrete", 200),
  wall("y", 19500, 7000, 9600, "concrete", 200),
];

/** Openings without a door: the serving hatch of the café and the lift. */
export const GAPS = [
  { wall: "y", line: 2800, from: 900, to: 3100 },
  { wall: "y", line: 17700, from: 7850, to: 8750 },
];

export const LIFT = { left: 17800, right: 19400, front: 7200, back: 9530 };

/** Two flights of ten risers beside each other, with a landing between them at the left. */
export const STAIR = {
  left: 12070,
  landing: 13300,
  right: 15730,
  front: 7000,
  middle: 8265,
  back: 9530,
  width: 1200,
  risers: 20,
};

const room = (number, name, label, outline, finish) => ({ number, name, label, outline, finish });
const rectangular = (x1, y1, x2, y2) => [
  [x1, y1],
  [x2, y1],
  [x2, y2],
  [x1, y2],
];

/** Outlines follow the clear faces of the walls; `label` is where the name stands. */
export const ROOMS = [
  room(
    "G01",
    "Foyer",
    [10000, 1350],
    [
      [8070, 70],
      [12770, 70],
      [12770, 2230],
      [15230, 2230],
      [15230, 70],
      [15930, 70],
      [15930, 4730],
      [8070, 4730],
    ],
    "stone",
  ),
  room("G02", "Lobby", [14000, 1250], rectangular(12830, 70, 15170, 2170), "mat"),
  room("G03", "Café", [5150, 2500], rectangular(2850, 70, 7930, 4730), "board"),
  room("G04", "Kitchen", [1420, 2150], rectangular(70, 70, 2750, 4730), "tile"),
  room("G05", "Reading room", [6000, 9300], rectangular(70, 4870, 11930, 14330), "parquet"),
  room(
    "G06",
    "Hall",
    [14000, 5900],
    [
      [12070, 4870],
      [23930, 4870],
      [23930, 6930],
      [17600, 6930],
      [17600, 9530],
      [15730, 9530],
      [15730, 7000],
      [12070, 7000],
    ],
    "stone",
  ),
  room("G07", "Children's library", [16000, 12300], rectangular(12070, 9670, 19930, 14330), "board"),
  room("G08", "Plant room", [21900, 10250], rectangular(20070, 9670, 23930, 14330), "none"),
  room("G09", "Acc. WC", [20700, 8250], rectangular(19600, 7070, 21800, 9530), "tile"),
  room("G10", "WC 1", [22375, 8000], rectangular(21900, 7070, 22850, 9530), "tile"),
  room("G11", "WC 2", [23440, 8000], rectangular(22950, 7070, 23930, 9530), "tile"),
  room("G12", "Office", [18000, 3650], rectangular(16070, 70, 19950, 4730), "board"),
  room("G13", "Meeting room", [22000, 3900], rectangular(20050, 70, 23930, 4730), "board"),
];
