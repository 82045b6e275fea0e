import { viewBytes } from "@quorvel/core/bytes";
import type { LatLon } from "../coordinate-systems/coordinateSystem";
import { installShiftGrid, type ShiftGrid } from "../coordinate-systems/shiftGrid";

/**
 * The measured shifts between OSGB36 and WGS 84 over Great Britain, packed into one file (all little-endian):
 * "OSG1", columns and rows (32-bit), then five 64-bit floats: longitude of the west edge, latitude of the north edge,
 * degrees per column, degrees per row, seconds of arc per stored unit. From byte 56 follow the latitude shifts, the
 * longitude shifts and the mask (a byte per cell, 0 for no data), row by row from the north-west.
 * A shift list is stored as four planes, the lowest byte of every value first; each value is the difference from its
 * western neighbour, which is what makes the file small once compressed.
 */
export const ostnGridPath = "geo/ostn15-gb.bin";

const HEADER_BYTES = 56;
const MAGIC = "OSG1";
const MAX_CELLS = 4_000_000;
const INVERSE_ROUNDS = 20;

interface GridData {
  readonly cols: number;
  readonly rows: number;
  readonly lon0: number;
  readonly lat0: number;
  readonly dlon: number;
  readonly dlat: number;
  readonly scale: number;
  readonly latitudeShifts: Int32Array;
  readonly longitudeShifts: Int32Array;
  readonly mask: Uint8Array;
}

class OstnGrid implements ShiftGrid {
  readonly cols: number;
  readonly rows: number;
  readonly lon0: number;
  readonly lat0: number;
  readonly dlon: number;
  readonly dlat: number;

  constructor(private readonly data: GridData) {
    this.cols = data.cols;
    this.rows = data.rows;
    this.lon0 = data.lon0;
    this.lat0 = data.lat0;
    this.dlon = data.dlon;
    this.dlat = data.dlat;
  }

  /** What leads from an OSGB36 position to its WGS 84 one, in seconds of arc. */
  offsetAt(latitude: number, longitude: number): LatLon | null {
    const { cols, rows, mask, scale, latitudeShifts, longitudeShifts } = this.data;
    const x = (longitude - this.lon0) / this.dlon;
    const y = (this.lat0 - latitude) / this.dlat;
    if (!(x >= 0 && x <= cols - 1 && y >= 0 && y <= rows - 1)) return null;
    // The last row and column are the far sides of the cells before them.
    const i = Math.min(Math.floor(x), cols - 2);
    const j = Math.min(Math.floor(y), rows - 2);
    const northWest = j * cols + i;
    const corners = [northWest, northWest + 1, northWest + cols, northWest + cols + 1];
    if (corners.some((corner) => mask[corner] === 0)) return null;
    const fx = x - i;
    const fy = y - j;
    const weights = [(1 - fx) * (1 - fy), fx * (1 - fy), (1 - fx) * fy, fx * fy];
    const shift = (shifts: Int32Array) =>
      scale * corners.reduce((sum, corner, index) => sum + weights[index] * shifts[corner], 0);
    return [shift(latitudeShifts), shift(longitudeShifts)];
  }

  forward(latitude: number, longitude: number): LatLon | null {
    const offset = this.offsetAt(latitude, longitude);
    return offset && [latitude + offset[0] / 3600, longitude + offset[1] / 3600];
  }

  inverse(latitude: number, longitude: number): LatLon | null {
    let estimate: LatLon = [latitude, longitude];
    for (let round = 0; round < INVERSE_ROUNDS; round++) {
      const reached = this.forward(...estimate);
      if (!reached) return null;
      const latitudeError = latitude - reached[0];
      const longitudeError = longitude - reached[1];
      estimate = [estimate[0] + latitudeError, estimate[1] + longitudeError];
      if (Math.abs(latitudeError) < 1e-13 && Math.abs(longitudeError) < 1e-13) break;
    }
    return this.offsetAt(...estimate) && estimate;
  }
}

/** Null for anything that is not a whole, sound grid file. */
export function readOstnGrid(bytes: Uint8Array): OstnGrid | null {
  if (bytes.length < HEADER_BYTES || String.fromCharCode(...bytes.subarray(0, 4)) !== MAGIC) return null;
  const view = viewBytes(bytes);
  const cols = view.getUint32(4, true);
  const rows = view.getUint32(8, true);
  const cells = cols * rows;
  if (cols < 2 || rows < 2 || cells > MAX_CELLS || bytes.length !== HEADER_BYTES + 9 * cells) return null;

  const floats = [12, 20, 28, 36, 44].map((offset) => view.getFloat64(offset, true));
  const [lon0, lat0, dlon, dlat, scale] = floats;
  if (!floats.every(Number.isFinite) || dlon <= 0 || dlat <= 0 || scale <= 0 || scale >= 1) return null;

  const part = (from: number, to: number) => bytes.subarray(HEADER_BYTES + from * cells, HEADER_BYTES + to * cells);
  const latitudeShifts = joinPlanes(part(0, 4), cols);
  const longitudeShifts = joinPlanes(part(4, 8), cols);
  const mask = part(8, 9).slice();
  return new OstnGrid({ cols, rows, lon0, lat0, dlon, dlat, scale, latitudeShifts, longitudeShifts, mask });
}

function joinPlanes(planes: Uint8Array, cols: number): Int32Array {
  const cells = planes.length / 4;
  const values = new Int32Array(cells);
  for (let cell = 0; cell < cells; cell++) {
    const stored =
      planes[cell] | (planes[cells + cell] << 8) | (planes[2 * cells + cell] << 16) | (planes[3 * cells + cell] << 24);
    values[cell] = cell % cols === 0 ? stored : values[cell - 1] + stored;
  }
  return values;
}

/** Installs the grid that OSGB36 positions are shifted with; null goes back to the coarser parameters. */
export function setOstnGrid(grid: OstnGrid | null): void {
  installShiftGrid(grid);
}
