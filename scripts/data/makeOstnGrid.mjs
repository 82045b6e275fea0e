// Writes public/geo/ostn15-gb.bin, the measured shifts between OSGB36 and WGS 84 over Great Britain, in the layout that
// packages/measure/src/geo/regions/ostnGrid.ts describes.
//
// The source is the Ordnance Survey's OSTN15 transformation as Debian packs it: apt-get install
// libgeo-coordinates-osgb-perl, then run: node scripts/data/makeOstnGrid.mjs [folder of its ostn_* files]
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { runnerImport } from "vite";
import { ROOT } from "../setup.mjs";

const SOURCE = process.argv[2] ?? "/usr/share/perl5/auto/share/dist/Geo-Coordinates-OSGB";

async function load(name) {
  const path = join(ROOT, "packages/measure/src/geo/coordinate-systems", name);
  const options = { configFile: false, root: ROOT, resolve: { tsconfigPaths: true } };
  return (await runnerImport(path, options)).module;
}
const { crsFromEpsg } = await load("epsg.ts");
const { gridToLatLon, projectLatLon } = await load("projection.ts");
const { GRS_1980 } = await load("constants.ts");
const osgb36Grid = crsFromEpsg(27700);
/** OSTN15 shifts grid positions: the same projection, laid over the modern ellipsoid, takes them from there. */
const modernGrid = { ...osgb36Grid, ellipsoid: GRS_1980, toWgs84: undefined };

// The source holds a shift for every kilometre of the National Grid, east by east from the south-west corner.
const SOURCE_COLS = 701;
const SOURCE_ROWS = 1251;
const eastShifts = readShifts("ostn_east_shift_82140", 82140);
const northShifts = readShifts("ostn_north_shift_-84180", -84180);

/** Millimetres above the lowest shift, which the file's name tells, in 16 bits each; metres from here on. */
function readShifts(name, lowest) {
  const bytes = readFileSync(join(SOURCE, name));
  if (bytes.length !== 2 * SOURCE_COLS * SOURCE_ROWS) throw new Error(`${name} has an unknown layout.`);
  return Float64Array.from({ length: bytes.length / 2 }, (_, i) => (bytes.readUInt16LE(2 * i) + lowest) / 1000);
}

/** How far the OSGB36 grid position of a modern grid position lies from it. */
function shiftAt(east, north) {
  const x = east / 1000;
  const y = north / 1000;
  if (!(x >= 0 && x <= SOURCE_COLS - 1 && y >= 0 && y <= SOURCE_ROWS - 1)) return null;
  const col = Math.min(Math.floor(x), SOURCE_COLS - 2);
  const row = Math.min(Math.floor(y), SOURCE_ROWS - 2);
  const [fx, fy] = [x - col, y - row];
  const corner = row * SOURCE_COLS + col;
  return [eastShifts, northShifts].map(
    (shifts) =>
      (1 - fy) * ((1 - fx) * shifts[corner] + fx * shifts[corner + 1]) +
      fy * ((1 - fx) * shifts[corner + SOURCE_COLS] + fx * shifts[corner + SOURCE_COLS + 1]),
  );
}

/** The WGS 84 position of an OSGB36 one, or null outside the source's reach. */
function toWgs84(latitude, longitude) {
  const [east, north] = projectLatLon(osgb36Grid, latitude, longitude);
  let shift = [0, 0];
  // The shift is known at the modern position, which is what is looked for. It hardly changes on the way there.
  for (let round = 0; round < 6; round++) {
    shift = shiftAt(east - shift[0], north - shift[1]);
    if (!shift) return null;
  }
  return gridToLatLon(modernGrid, east - shift[0], north - shift[1]);
}

// The National Grid's whole area in steps of about a kilometre.
const COLS = 880;
const ROWS = 1130;
const WEST = -9.55;
const NORTH = 61.05;
const DEGREES_PER_COL = 0.015;
const DEGREES_PER_ROW = 0.01;
const SECONDS_PER_UNIT = 1e-6;
const HEADER_BYTES = 56;
const cells = COLS * ROWS;

const file = Buffer.alloc(HEADER_BYTES + 9 * cells);
file.write("OSG1", "latin1");
file.writeUInt32LE(COLS, 4);
file.writeUInt32LE(ROWS, 8);
for (const [i, value] of [WEST, NORTH, DEGREES_PER_COL, DEGREES_PER_ROW, SECONDS_PER_UNIT].entries()) {
  file.writeDoubleLE(value, 12 + 8 * i);
}

/** One byte to each plane, the lowest first; `list` is 0 for latitudes and 1 for longitudes. */
function writeShift(list, cell, value) {
  for (let plane = 0; plane < 4; plane++) {
    file[HEADER_BYTES + (4 * list + plane) * cells + cell] = (value >>> (8 * plane)) & 255;
  }
}

for (let row = 0; row < ROWS; row++) {
  let west = [0, 0];
  for (let col = 0; col < COLS; col++) {
    const cell = row * COLS + col;
    const from = [NORTH - row * DEGREES_PER_ROW, WEST + col * DEGREES_PER_COL];
    const to = toWgs84(...from);
    // A cell without data repeats its neighbour, which packs to nothing.
    const units = to ? to.map((value, i) => Math.round(((value - from[i]) * 3600) / SECONDS_PER_UNIT)) : west;
    for (const list of [0, 1]) writeShift(list, cell, units[list] - west[list]);
    file[HEADER_BYTES + 8 * cells + cell] = to ? 1 : 0;
    west = units;
  }
}

const target = join(ROOT, "public/geo");
mkdirSync(target, { recursive: true });
writeFileSync(join(target, "ostn15-gb.bin"), gzipSync(file, { level: 9 }));
