/*
 * Decodes the bit stream of a mesh, breaks it into triangles and paints them into a picture as
 * large as the canvas, which the shader then looks up. Points are mapped to canvas samples as they
 * are read, so the geometry after that is in samples. Lattices and patches become rows of vertices
 * whose cells give two triangles each. MeshPicture.triangle returns false once a limit is reached;
 * the loops pass that up and stop, and what was painted so far is kept. Finished shaders, and null
 * for failed ones, are stored in the context.
 */
import type { Colour, Matrix, Point } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { entryName, entryNumber, entryNumbers, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { RasterContext } from "../content/context";
import { type RasterCanvas, SAMPLES, type Shader } from "../content/rasterCanvas";
import { shadedColour } from "./colours";
import { type OneInputFunction, readFunction } from "./functions";

const MAX_MESHES = 4;
const MAX_TRIANGLES = 20_000;
const MAX_VERTICES = 60_000;
const MAX_PER_ROW = 4096;
const FLAG_BITS = [2, 4, 8, 12, 16, 24, 32];
/** Each side of a patch is cut into as many parts. */
const STEPS = 6;

/**
 * Types below this one are read as triangles with flags, those above as patches.
 */
const LATTICE = 5;
const COONS = 6;

interface Vertex extends Point {
  readonly colour: Colour;
}

/** Shadings made of triangles or curved patches. Each is drawn once for a picture and looked up from then on. */
export function meshShader(
  context: RasterContext,
  shading: MarkupDictionary,
  matrix: Matrix,
  body: Uint8Array | null,
): Shader | null {
  if (!body) return null;
  // The picture is made in canvas samples, so it fits one placement only and the matrix is part of
  // the key. Rounding lets matrices with tiny differences share a picture.
  const place = matrix.map((value) => (Number.isFinite(value) ? roundTo(value, 3) : "x"));
  const key = `mesh|${[...shading.keys()].join(",")}|${body.length}|${checksum(body)}|${place.join(",")}`;
  const known = context.meshes.get(key);
  // A stored null means that the mesh failed before; it is returned as well, so that the body
  // isn't read again.
  if (known !== undefined) return known;
  // Failed meshes don't count towards the limit.
  const drawn = [...context.meshes.values()].filter((shader) => shader !== null).length;
  if (drawn >= MAX_MESHES) return null;
  // Set before reading, so that every early return below leaves the mesh marked as failed.
  context.meshes.set(key, null);
  const data = meshData(context, shading, body);
  if (!data) return null;
  const picture = new MeshPicture(context);
  drawMesh(data, (point) => toSamples(matrix, point), picture);
  context.meter.charge(context.canvas.columns * context.canvas.rows);
  const shader = picture.shader();
  context.meshes.set(key, shader);
  return shader;
}

/** Tells meshes apart that differ in nothing but their points. */
function checksum(bytes: Uint8Array): number {
  // The factor makes the order of the bytes matter: 1, 2 gives 33 and 2, 1 gives 63. The sum is
  // kept within 32 bits.
  let sum = 0;
  for (const byte of bytes) sum = (Math.imul(sum, 31) + byte) | 0;
  return sum;
}

function toSamples(matrix: Matrix, point: Point): Point {
  const { x, y } = transformPoint(matrix, point);
  return { x: x * SAMPLES, y: y * SAMPLES };
}

interface MeshData {
  readonly type: number;
  readonly perRow: number;
  /**
   * The flag, `point` and `colour` all move this one reader, so they must be called in the order
   * of the stream.
   */
  readonly bits: BitReader;
  readonly flagBits: number;
  readonly point: () => Point;
  readonly colour: () => Colour;
}

function meshData(context: RasterContext, shading: MarkupDictionary, body: Uint8Array): MeshData | null {
  const read = (key: string) => entryNumber(shading.get(key)) ?? 0;
  const type = read("ShadingType");
  // Undefined means that there is no function and the vertices hold colours; null means one that
  // can't be read, which refuses the mesh. With a function each vertex holds a single value.
  const colourAt = shading.has("Function") ? readFunction(context, shading.get("Function")) : undefined;
  const count = colourAt === undefined ? componentCount(shading) : 1;
  const [coordinateBits, componentBits] = [read("BitsPerCoordinate"), read("BitsPerComponent")];
  const [flagBits, perRow] = [read("BitsPerFlag"), read("VerticesPerRow")];
  const decode = entryNumbers(shading.get("Decode")) ?? [];
  // A lattice has no flags and needs the length of its rows instead.
  const hasOrder = type === LATTICE ? isWithin(perRow, 2, MAX_PER_ROW) : FLAG_BITS.includes(flagBits);
  const hasBits = isWithin(coordinateBits, 1, 32) && isWithin(componentBits, 1, 16);
  // Decode holds a pair for x, a pair for y and then one for each component.
  if (colourAt === null || !hasOrder || !hasBits || decode.length < 4 + 2 * count) return null;
  const bits = new BitReader(body);
  const value = (size: number, pair: number) => {
    const [low, high] = decode.slice(2 * pair, 2 * pair + 2);
    // The power is used because a shift by 32 would wrap around. With 8 bits and a pair of 0 and
    // 10, a stored 255 gives 10.
    return low + (bits.take(size) * (high - low)) / (2 ** size - 1);
  };
  return {
    ...{ type, perRow, bits, flagBits },
    // x has to be read before y, as each call moves the reader on.
    point: () => ({ x: value(coordinateBits, 0), y: value(coordinateBits, 1) }),
    colour: () =>
      vertexColour(
        Array.from({ length: count }, (_, i) => value(componentBits, 2 + i)),
        colourAt,
      ),
  };
}

function isWithin(value: number, low: number, high: number): boolean {
  return Number.isInteger(value) && value >= low && value <= high;
}

function componentCount(shading: MarkupDictionary): number {
  const space = entryName(shading.get("ColorSpace"));
  if (space === "DeviceGray") return 1;
  return space === "DeviceCMYK" ? 4 : 3;
}

function vertexColour(components: readonly number[], colourAt: OneInputFunction | undefined): Colour {
  // The function is applied at the vertices alone; between them the finished colours are blended,
  // not its inputs.
  return shadedColour(colourAt ? colourAt(components[0]) : components);
}

/** Reads values from their highest bit. */
class BitReader {
  /**
   * Counted in bits. It may run past the end, which is how a cut value is noticed.
   */
  private at = 0;

  constructor(private readonly bytes: Uint8Array) {}

  get isAtEnd(): boolean {
    return this.at >= 8 * this.bytes.length;
  }

  /** A value was cut off, or missing. */
  get isPastEnd(): boolean {
    return this.at > 8 * this.bytes.length;
  }

  take(count: number): number {
    let value = 0;
    for (let left = count; left > 0; ) {
      const offset = this.at & 7;
      const size = Math.min(left, 8 - offset);
      // Bytes past the end read as 0, so callers have to ask isPastEnd before they use a value.
      const byte = this.bytes[this.at >> 3] ?? 0;
      // Takes what is left of the current byte at most, and multiplies instead of shifting so that
      // 32 bits don't turn negative. Twelve bits of the bytes 171 and 205 give 171 * 16 + 12 =
      // 2748.
      value = value * 2 ** size + ((byte >> (8 - offset - size)) & ((1 << size) - 1));
      this.at += size;
      left -= size;
    }
    return value;
  }

  toNextByte(): void {
    // Rounds up to a multiple of 8: 13 becomes 16, and 16 stays.
    this.at = (this.at + 7) & ~7;
  }
}

type ToSamples = (point: Point) => Point;

function drawMesh(data: MeshData, place: ToSamples, picture: MeshPicture): void {
  if (data.type === LATTICE) drawLattice(data, place, picture);
  else if (data.type < LATTICE) drawTriangles(data, place, picture);
  else drawPatches(data, place, picture);
}

function vertexOf({ point, colour, bits }: MeshData, place: ToSamples): Vertex | null {
  const vertex = { ...place(point()), colour: colour() };
  const isCut = bits.isPastEnd;
  // Each vertex fills whole bytes, so the bits left over are passed over before the next one.
  bits.toNextByte();
  return isCut ? null : vertex;
}

/** Each vertex tells whether it begins a triangle or goes on from two corners of the last one. */
function drawTriangles(data: MeshData, place: ToSamples, picture: MeshPicture): void {
  let last: readonly Vertex[] = [];
  let begun: Vertex[] = [];
  for (let count = 0; count < MAX_VERTICES && !data.bits.isAtEnd; count++) {
    const flag = data.bits.take(data.flagBits) & 3;
    const vertex = vertexOf(data, place);
    if (!vertex) return;
    // The flags of the second and third vertex of a begun triangle are ignored, and without an
    // earlier triangle any flag begins one. After a, b, c a new vertex d makes b, c, d with flag 1
    // and a, c, d with flag 2 or 3.
    if (begun.length > 0 || flag === 0 || last.length === 0) {
      begun.push(vertex);
      if (begun.length < 3) continue;
      last = begun;
      begun = [];
    } else last = [last[flag === 1 ? 1 : 0], last[2], vertex];
    if (!picture.triangle(last[0], last[1], last[2])) return;
  }
}

function drawLattice(data: MeshData, place: ToSamples, picture: MeshPicture): void {
  // Empty for the first row, so drawCells paints nothing until there are two rows. A last row that
  // is cut off is dropped.
  let above: readonly Vertex[] = [];
  for (let count = 0; count < MAX_VERTICES; count += data.perRow) {
    const row: Vertex[] = [];
    while (row.length < data.perRow) {
      const vertex = vertexOf(data, place);
      if (!vertex) return;
      row.push(vertex);
    }
    if (!drawCells(above, row, picture)) return;
    above = row;
  }
}

/** Two triangles for each cell between two rows. */
function drawCells(above: readonly Vertex[], below: readonly Vertex[], picture: MeshPicture): boolean {
  for (let i = 0; i + 1 < above.length; i++) {
    if (!picture.triangle(above[i], above[i + 1], below[i])) return false;
    if (!picture.triangle(above[i + 1], below[i], below[i + 1])) return false;
  }
  return true;
}

/**
 * The 12 points around a patch, in the order in which files hold them, and the 4 inside it; a corner's colour belongs
 * to every third point of those around.
 */
interface Patch {
  readonly points: readonly Point[];
  readonly colours: readonly Colour[];
}

function drawPatches(data: MeshData, place: ToSamples, picture: MeshPicture): void {
  const total = data.type === COONS ? 12 : 16;
  let last: Patch | null = null;
  while (!data.bits.isAtEnd) {
    const flag = data.bits.take(data.flagBits) & 3;
    // With a flag above 0 the first four points and two colours come from the last patch, so a
    // patch of 12 points reads only eight points and two colours. The first patch has nothing to
    // share and reads everything.
    const shared: Patch = last && flag > 0 ? sharedEdge(last, flag) : { points: [], colours: [] };
    const read = <Value>(kept: readonly Value[], count: number, next: () => Value) => [
      ...kept,
      ...Array.from({ length: count - kept.length }, next),
    ];
    // The points stand before the colours in the stream, so the two reads can't change places.
    const points = read(shared.points, total, () => place(data.point()));
    const patch = { points, colours: read(shared.colours, 4, data.colour) };
    if (data.bits.isPastEnd) return;
    data.bits.toNextByte();
    if (!drawPatch(patch, picture)) return;
    last = patch;
  }
}

/** The edge of the last patch on which the next one goes on. */
function sharedEdge({ points, colours }: Patch, flag: number): Patch {
  return {
    points: [0, 1, 2, 3].map((i) => points[(3 * flag + i) % 12]),
    colours: [colours[flag], colours[(flag + 1) % 4]],
  };
}

/** Where the points of a file stand in the four by four grid of a patch: row and column. */
const GRID = [
  ...[
    [0, 0],
    [0, 1],
    [0, 2],
    [0, 3],
    [1, 3],
    [2, 3],
    [3, 3],
    [3, 2],
    [3, 1],
    [3, 0],
    [2, 0],
    [1, 0],
  ],
  ...[
    [1, 1],
    [1, 2],
    [2, 2],
    [2, 1],
  ],
];

function drawPatch({ points, colours }: Patch, picture: MeshPicture): boolean {
  const grid: Point[][] = [[], [], [], []];
  for (const [i, point] of points.entries()) grid[GRID[i][0]][GRID[i][1]] = point;
  if (points.length === 12) fillInside(grid);
  let above: readonly Vertex[] = [];
  // Seven rows of seven vertices make 36 cells, which is 72 triangles for a patch.
  for (let i = 0; i <= STEPS; i++) {
    const rowWeights = bezierWeights(i / STEPS);
    const row = Array.from({ length: STEPS + 1 }, (_, j) => {
      const columnWeights = bezierWeights(j / STEPS);
      // The colours belong to the corners in the order of the ring, so the last row runs from the
      // fourth colour to the third.
      const colour = mixed(
        mixed(colours[0], colours[1], j / STEPS),
        mixed(colours[3], colours[2], j / STEPS),
        i / STEPS,
      );
      return { ...surfacePoint(grid, rowWeights, columnWeights), colour };
    });
    if (!drawCells(above, row, picture)) return false;
    above = row;
  }
  return true;
}

/** A patch that is told by its edges alone has its inner points from them (ISO 32000-1, 8.7.4.5.8). */
function fillInside(grid: Point[][]): void {
  const inner = (row: number, column: number): Point => {
    // Measured from the corner nearest to the inner point, so that one formula serves all four;
    // for row 2 `top` is row 3 of the grid. The weights add up to 9, which the division brings
    // back to 1.
    const [top, left] = [row === 1 ? 0 : 3, column === 1 ? 0 : 3];
    const [bottom, right] = [3 - top, 3 - left];
    const along = (axis: "x" | "y") =>
      (-4 * grid[top][left][axis] +
        6 * (grid[top][column][axis] + grid[row][left][axis]) -
        2 * (grid[top][right][axis] + grid[bottom][left][axis]) +
        3 * (grid[bottom][column][axis] + grid[row][right][axis]) -
        grid[bottom][right][axis]) /
      9;
    return { x: along("x"), y: along("y") };
  };
  for (const row of [1, 2]) for (const column of [1, 2]) grid[row][column] = inner(row, column);
}

function bezierWeights(t: number): readonly number[] {
  const rest = 1 - t;
  // The weights add up to 1. At 0 only the first counts, and at 0.5 they are 0.125, 0.375, 0.375
  // and 0.125.
  return [rest ** 3, 3 * t * rest ** 2, 3 * t ** 2 * rest, t ** 3];
}

function surfacePoint(grid: readonly Point[][], rows: readonly number[], columns: readonly number[]): Point {
  let [x, y] = [0, 0];
  for (let row = 0; row < 4; row++) {
    for (let column = 0; column < 4; column++) {
      const weight = rows[row] * columns[column];
      x += weight * grid[row][column].x;
      y += weight * grid[row][column].y;
    }
  }
  return { x, y };
}

function mixed(from: Colour, to: Colour, part: number): Colour {
  const mix = (a: number, b: number) => a + (b - a) * part;
  return { r: mix(from.r, to.r), g: mix(from.g, to.g), b: mix(from.b, to.b), a: 1 };
}

/** The mesh as drawn, as large as the canvas. */
class MeshPicture {
  private readonly canvas: RasterCanvas;
  /**
   * Four bytes for each sample. The fourth is 0 until a triangle covers the sample and 255 from
   * then on; the array itself rounds colours and holds them to 0 to 255.
   */
  private readonly samples: Uint8ClampedArray;
  private triangles = 0;

  constructor(private readonly context: RasterContext) {
    this.canvas = context.canvas;
    this.samples = new Uint8ClampedArray(4 * this.canvas.columns * this.canvas.rows);
  }

  /** False when the mesh has to stop. */
  triangle(a: Vertex, b: Vertex, c: Vertex): boolean {
    const { columns, rows } = this.canvas;
    const left = Math.max(0, Math.floor(Math.min(a.x, b.x, c.x)));
    const right = Math.min(columns, Math.ceil(Math.max(a.x, b.x, c.x)));
    const top = Math.max(0, Math.floor(Math.min(a.y, b.y, c.y)));
    const bottom = Math.min(rows, Math.ceil(Math.max(a.y, b.y, c.y)));
    if (++this.triangles > MAX_TRIANGLES) return false;
    // Charged for the whole box, clipped to the canvas, before any of it is painted. A triangle
    // outside the canvas costs nothing here but still counts towards MAX_TRIANGLES.
    if (!this.context.meter.charge(Math.max(0, right - left) * Math.max(0, bottom - top))) return false;
    const area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
    // Written as a negation so that NaN is caught too. A flat triangle is passed over without
    // stopping the mesh.
    if (!(Math.abs(area) >= 1e-12)) return true;
    for (let row = top; row < bottom; row++) {
      for (let column = left; column < right; column++) {
        const [x, y] = [column + 0.5, row + 0.5];
        // The weights of the three corners at the centre of the sample. Dividing by the signed
        // area makes them positive inside, whichever way round the corners run.
        const first = ((b.x - x) * (c.y - y) - (c.x - x) * (b.y - y)) / area;
        const second = ((c.x - x) * (a.y - y) - (a.x - x) * (c.y - y)) / area;
        const third = 1 - first - second;
        // The small allowance keeps rounding from leaving gaps along an edge that two triangles
        // share. Where triangles overlap, the later one wins.
        if (first < -1e-6 || second < -1e-6 || third < -1e-6) continue;
        const at = 4 * (row * columns + column);
        this.samples[at] = first * a.colour.r + second * b.colour.r + third * c.colour.r;
        this.samples[at + 1] = first * a.colour.g + second * b.colour.g + third * c.colour.g;
        this.samples[at + 2] = first * a.colour.b + second * b.colour.b + third * c.colour.b;
        this.samples[at + 3] = 255;
      }
    }
    return true;
  }

  shader(): Shader {
    const { samples } = this;
    const { columns } = this.canvas;
    return (x, y) => {
      const at = 4 * (Math.floor(y) * columns + Math.floor(x));
      // Null where no triangle was painted, so the mesh gives no colour there.
      return samples[at + 3] === 255 ? { r: samples[at], g: samples[at + 1], b: samples[at + 2], a: 1 } : null;
    };
  }
}
