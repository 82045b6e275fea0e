import { requiredTable, SfntReader, type TableDirectory } from "./sfnt";

/** In font units; `on` tells points on the curve from control points. */
export interface ContourPoint {
  readonly x: number;
  readonly y: number;
  readonly on: boolean;
}

export type Contour = readonly ContourPoint[];

export interface ComponentRef {
  readonly gid: number;
  /** Where the 16-bit glyph index stands within the glyph's data. */
  readonly at: number;
}

/** The bytes of a glyph's header: its contour count and its bounding box. */
export const GLYPH_HEADER_LENGTH = 10;

const MAX_COMPONENT_DEPTH = 8;
const MAX_COMPONENTS = 1024;
const MAX_POINTS = 100_000;

const NO_BYTES = new Uint8Array(0);

/** The glyph's data as a view into the file; empty for blank glyphs and for ids that the font doesn't have. */
export function glyphBytes(reader: SfntReader, tables: TableDirectory, gid: number): Uint8Array {
  if (gid >= reader.u16(requiredTable(tables, "maxp").offset + 4)) return NO_BYTES;
  const loca = requiredTable(tables, "loca").offset;
  const { offset: glyf, length } = requiredTable(tables, "glyf");
  const long = reader.i16(requiredTable(tables, "head").offset + 50) === 1;
  const offsetOf = (entry: number) => (long ? reader.u32(loca + 4 * entry) : 2 * reader.u16(loca + 2 * entry));
  const start = offsetOf(gid);
  const next = offsetOf(gid + 1);
  // Some files don't have their glyphs in order: such a one is read as far as it goes.
  const end = next < start ? length : next;
  if (end <= start || glyf + end > reader.bytes.length) return NO_BYTES;
  return reader.bytes.subarray(glyf + start, glyf + end);
}

const ARGS_ARE_WORDS = 0x0001;
const ARGS_ARE_OFFSETS = 0x0002;
const ONE_SCALE = 0x0008;
const MORE_COMPONENTS = 0x0020;
const TWO_SCALES = 0x0040;
const FULL_MATRIX = 0x0080;

interface Component extends ComponentRef {
  readonly flags: number;
}

function transformSize(flags: number): number {
  if (flags & ONE_SCALE) return 2;
  if (flags & TWO_SCALES) return 4;
  return flags & FULL_MATRIX ? 8 : 0;
}

function* componentsOf(data: SfntReader): Generator<Component> {
  if (data.bytes.length < GLYPH_HEADER_LENGTH || data.i16(0) >= 0) return;
  let at = GLYPH_HEADER_LENGTH;
  while (at + 4 <= data.bytes.length) {
    const flags = data.u16(at);
    yield { flags, gid: data.u16(at + 2), at: at + 2 };
    if (!(flags & MORE_COMPONENTS)) return;
    at += 4 + (flags & ARGS_ARE_WORDS ? 4 : 2) + transformSize(flags);
  }
}

/** The components of a composite glyph, in order; none for a simple one. */
export function componentRefs(data: Uint8Array): ComponentRef[] {
  return Array.from(componentsOf(new SfntReader(data)), ({ gid, at }) => ({ gid, at }));
}

/**
 * What one outline may still read. All levels of its components share it: bounding the depth alone would let a
 * glyph that names itself a hundred times ask for 100^8 reads.
 */
interface OutlineBudget {
  components: number;
  points: number;
}

/** The glyph's contours, those of its components included; what lies past the limits adds nothing. */
export function glyphContours(
  reader: SfntReader,
  tables: TableDirectory,
  gid: number,
  depth = 0,
  budget: OutlineBudget = { components: MAX_COMPONENTS, points: MAX_POINTS },
): Contour[] {
  if (depth > MAX_COMPONENT_DEPTH) return [];
  const data = new SfntReader(glyphBytes(reader, tables, gid));
  if (data.bytes.length < GLYPH_HEADER_LENGTH) return [];
  const contourCount = data.i16(0);
  if (contourCount >= 0) return simpleContours(data, contourCount, budget);

  const contours: Contour[] = [];
  for (const component of componentsOf(data)) {
    if (budget.components === 0 || budget.points === 0) break;
    budget.components--;
    const place = placementOf(data, component);
    for (const contour of glyphContours(reader, tables, component.gid, depth + 1, budget)) {
      contours.push(contour.map(place));
    }
  }
  return contours;
}

/** How a component's points move into its glyph. Offsets are never scaled, and point numbers count as none. */
function placementOf(data: SfntReader, { flags, at }: Component): (point: ContourPoint) => ContourPoint {
  const words = (flags & ARGS_ARE_WORDS) !== 0;
  const args = at + 2;
  const offset = (index: number) => {
    if (!(flags & ARGS_ARE_OFFSETS)) return 0;
    return words ? data.i16(args + 2 * index) : data.view.getInt8(args + index);
  };
  const dx = offset(0);
  const dy = offset(1);

  const scales = args + (words ? 4 : 2);
  const scale = (index: number) => data.i16(scales + 2 * index) / 16384;
  let [a, b, c, d] = [1, 0, 0, 1];
  if (flags & ONE_SCALE) a = d = scale(0);
  else if (flags & TWO_SCALES) [a, d] = [scale(0), scale(1)];
  else if (flags & FULL_MATRIX) [a, b, c, d] = [scale(0), scale(1), scale(2), scale(3)];
  return ({ x, y, on }) => ({ x: a * x + c * y + dx, y: b * x + d * y + dy, on });
}

const ON_CURVE = 0x01;
const REPEAT = 0x08;
const X_BITS = { short: 0x02, sameOrPositive: 0x10 };
const Y_BITS = { short: 0x04, sameOrPositive: 0x20 };

function simpleContours(data: SfntReader, contourCount: number, budget: OutlineBudget): Contour[] {
  if (contourCount === 0) return [];
  const ends = Array.from({ length: contourCount }, (_, i) => data.u16(GLYPH_HEADER_LENGTH + 2 * i));
  const pointCount = ends[contourCount - 1]! + 1;
  const cost = Math.max(pointCount, contourCount);
  if (cost > budget.points) {
    budget.points = 0;
    return [];
  }
  budget.points -= cost;

  const instructions = GLYPH_HEADER_LENGTH + 2 * contourCount;
  const { flags, end } = readFlags(data, instructions + 2 + data.u16(instructions), pointCount);
  const x = readCoordinates(data, end, flags, X_BITS);
  const y = readCoordinates(data, x.end, flags, Y_BITS);
  const points = flags.map((flag, i) => ({ x: x.values[i]!, y: y.values[i]!, on: (flag & ON_CURVE) !== 0 }));

  const contours: Contour[] = [];
  let start = 0;
  for (const last of ends) {
    // An end point that goes back closes nothing, so no point is ever taken twice.
    const contour = points.slice(start, last + 1);
    if (contour.length > 0) contours.push(contour);
    start = Math.max(start, last + 1);
  }
  return contours;
}

function readFlags(data: SfntReader, start: number, count: number): { flags: number[]; end: number } {
  const flags: number[] = [];
  const length = data.bytes.length;
  let at = start;
  while (flags.length < count && at < length) {
    const flag = data.u8(at++);
    const copies = flag & REPEAT && at < length ? data.u8(at++) : 0;
    for (let i = 0; i <= copies && flags.length < count; i++) flags.push(flag);
  }
  return { flags, end: at };
}

function readCoordinates(
  data: SfntReader,
  start: number,
  flags: readonly number[],
  bits: typeof X_BITS,
): { values: number[]; end: number } {
  let at = start;
  let value = 0;
  const values = flags.map((flag) => {
    const sameOrPositive = (flag & bits.sameOrPositive) !== 0;
    if (flag & bits.short) {
      const distance = data.u8(at++);
      value += sameOrPositive ? distance : -distance;
    } else if (!sameOrPositive) {
      value += data.i16(at);
      at += 2;
    }
    return value;
  });
  return { values, end: at };
}
