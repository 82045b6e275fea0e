/*
 * Rebuilds a TrueType file with its outlines and horizontal metrics scaled in x alone. Code points
 * lead through the cmap to glyph ids, whose contours are read, scaled and written back as simple
 * glyphs. The kept tables are copied and then patched where they hold widths or outline sizes, so
 * the caller's bytes stay as they are. Glyph ids and their number don't change, which lets cmap
 * and hmtx be taken over without renumbering.
 */
import { readCmap } from "@quorvel/fonts/programs/truetype/cmap";
import { type Contour, glyphContours } from "@quorvel/fonts/programs/truetype/glyphContours";
import { parseTrueType, requiredTable, SfntReader, type TableDirectory } from "@quorvel/fonts/programs/truetype/sfnt";
import { fileWithGlyphs } from "./trueTypeFiles";

/** What makes letters crisp on a coarse screen was made for the wide ones, and the names are theirs. */
const KEPT_TABLES = ["head", "hhea", "hmtx", "maxp", "cmap", "OS/2", "post"];

/** Offsets into the tables of font files. */
const HEAD = { box: 36 };
const HHEA = { widest: 10, leftBearing: 12, rightBearing: 14, extent: 16 };
const MAXP = { points: 6, contours: 8 };

/**
 * A font file whose letters are as high as in another one and narrower, `factor` times as wide. It holds those that were
 * asked for, under their ids. Throws for a file that can't be read.
 */
export function narrowFontFile(bytes: Uint8Array, codePoints: Iterable<number>, factor: number): Uint8Array {
  const reader = new SfntReader(bytes);
  const tables = parseTrueType(reader);
  const characters = readCmap(reader, requiredTable(tables, "cmap"));
  // Glyph 0, shown for characters that a font lacks, is always kept, and code points that the cmap
  // doesn't know lead to it too.
  const wanted = new Set([0, ...Array.from(codePoints, (codePoint) => characters.get(codePoint) ?? 0)]);
  const outlines = new Map(
    Array.from(wanted, (glyph) => [glyph, narrowed(glyphContours(reader, tables, glyph), factor)] as const),
  );
  const written = copiedTables(bytes, tables);
  narrowMetrics(written, factor);
  setLargestOutline(written.get("maxp")!, [...outlines.values()]);
  const glyphCount = reader.u16(requiredTable(tables, "maxp").offset + 4);
  // Glyphs that weren't asked for become empty but keep their place, since leaving them out would
  // shift the ids after them.
  const glyphs = Array.from({ length: glyphCount }, (_, glyph) => glyphData(outlines.get(glyph) ?? []));
  return fileWithGlyphs(new Map(copiesOf(written)), glyphs);
}

function copiedTables(bytes: Uint8Array, tables: TableDirectory): Map<string, DataView<ArrayBuffer>> {
  const copies = new Map<string, DataView<ArrayBuffer>>();
  for (const tag of KEPT_TABLES) {
    const table = tables.get(tag);
    if (table)
      copies.set(tag, new DataView(new Uint8Array(bytes.subarray(table.offset, table.offset + table.length)).buffer));
  }
  return copies;
}

function copiesOf(tables: ReadonlyMap<string, DataView<ArrayBuffer>>): [string, Uint8Array][] {
  return Array.from(tables, ([tag, view]) => [tag, new Uint8Array(view.buffer)]);
}

function narrowMetrics(tables: ReadonlyMap<string, DataView>, factor: number): void {
  const [head, hhea, hmtx] = ["head", "hhea", "hmtx"].map((tag) => tables.get(tag)!) as [DataView, DataView, DataView];
  const narrow = (view: DataView, at: number) => view.setInt16(at, Math.round(view.getInt16(at) * factor));
  // Only the left and right edges of the box, at 36 and 40; the values between and after them are
  // heights.
  for (const at of [HEAD.box, HEAD.box + 4]) narrow(head, at);
  for (const at of [HHEA.widest, HHEA.leftBearing, HHEA.rightBearing, HHEA.extent]) narrow(hhea, at);
  // Widths and bearings take turns, and at the end bearings stand alone.
  for (let at = 0; at + 2 <= hmtx.byteLength; at += 2) narrow(hmtx, at);
}

function setLargestOutline(maxp: DataView, outlines: readonly (readonly Contour[])[]): void {
  const points = outlines.map((contours) => contours.reduce((sum, { length }) => sum + length, 0));
  // The stated maximum may not count the points of glyphs made of components, which are written
  // out in full here, so it is raised where needed and never lowered.
  maxp.setUint16(MAXP.points, Math.max(maxp.getUint16(MAXP.points), ...points));
  maxp.setUint16(MAXP.contours, Math.max(maxp.getUint16(MAXP.contours), ...outlines.map(({ length }) => length)));
}

function narrowed(contours: readonly Contour[], factor: number): Contour[] {
  return contours.map((contour) =>
    contour.map(({ x, y, on }) => ({ x: Math.round(x * factor), y: Math.round(y), on })),
  );
}

/** A glyph without components, each of its points written in full. */
function glyphData(contours: readonly Contour[]): Uint8Array {
  const points = contours.flat();
  if (points.length === 0) return new Uint8Array();
  const [x, y] = [points.map((point) => point.x), points.map((point) => point.y)];
  // The index of the last point of each contour, counted through the glyph: contours of 4 and 3
  // points give 3 and 6.
  const ends = contours.map(
    (_, index) => contours.slice(0, index + 1).reduce((sum, { length }) => sum + length, 0) - 1,
  );
  // Coordinates are stored as steps from the point before, the first from zero: 100, 150, 120
  // become 100, 50, -30.
  const steps = (values: readonly number[]) => values.map((value, index) => value - (values[index - 1] ?? 0));
  // The number of contours, the box, the contour ends, and a zero for the length of the
  // instructions, of which there are none.
  const before = [contours.length, Math.min(...x), Math.min(...y), Math.max(...x), Math.max(...y), ...ends, 0];
  const after = [...steps(x), ...steps(y)];
  const view = new DataView(new ArrayBuffer(2 * before.length + points.length + 2 * after.length));
  for (const [index, value] of before.entries()) view.setInt16(2 * index, value);
  // With only the on-curve bit ever set, a flag says that both steps take two bytes and that it
  // isn't repeated, which is the layout that `after` is written in.
  for (const [index, { on }] of points.entries()) view.setUint8(2 * before.length + index, on ? 1 : 0);
  const start = 2 * before.length + points.length;
  for (const [index, value] of after.entries()) view.setInt16(start + 2 * index, value);
  return new Uint8Array(view.buffer);
}
