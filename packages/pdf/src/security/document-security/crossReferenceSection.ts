/*
 * Closes a revision of a PDF file behind the objects already written to a sink. The offsets noted
 * for those objects become either a table with a trailer or a single cross-reference stream, and
 * startxref then points at that section. The section's own offset is the sink's length before its
 * first byte goes in, so the objects and any padding must be written first. Both forms list the
 * numbers in sorted, unbroken runs.
 */
import type { PdfValue } from "../../objects/syntax/pdfValue";
import type { ByteSink } from "./byteSink";
import { pdfValueText } from "./pdfValueText";

export type TrailerEntry = readonly [key: string, value: PdfValue];

export interface WrittenObject {
  readonly num: number;
  readonly gen: number;
  /** Counted from the file's first byte. */
  readonly offset: number;
}

/** A cross-reference stream in place of a table. */
export interface SectionStream {
  readonly num: number;
  /** The bytes of an offset. */
  readonly width: 4 | 8;
}

/** The most that padding adds to a file. */
const MAX_PADDING = 1_048_576;
/**
 * A PDF comment of 128 bytes: the percent sign, 126 spaces and the line end.
 */
const PADDING_LINE = `%${" ".repeat(126)}\n`;

/** Ends the first revision of a file. */
export function writeFirstTable(
  sink: ByteSink,
  written: readonly WrittenObject[],
  trailer: readonly TrailerEntry[],
): void {
  // A Size among the given entries would replace this one, since the Map in `dictText` keeps the
  // last value of a key.
  const entries: TrailerEntry[] = [["Size", highestWritten(written) + 1], ...trailer];
  writeTable(sink, sink.length, "0 1\n0000000000 65535 f \n", written, entries);
}

/** Ends an update. The sink holds what stands behind the first `base` bytes of the file. */
export function writeUpdateEnd(
  sink: ByteSink,
  written: readonly WrittenObject[],
  trailer: readonly TrailerEntry[],
  stream: SectionStream | null,
  base = 0,
): void {
  const highest = Math.max(highestWritten(written), stream?.num ?? 0);
  writePadding(sink, highest, base);
  const start = base + sink.length;
  const statedSize = trailer.find(([key]) => key === "Size")?.[1];
  // Size may grow but not shrink: with 12 as the highest number and a stated Size of 40, 40 stays.
  const size = Math.max(highest + 1, typeof statedSize === "number" ? statedSize : 0);
  const others = trailer.filter(([key]) => key !== "Size");
  if (stream) writeStream(sink, start, stream, written, size, others);
  else writeTable(sink, start, "", written, [["Size", size], ...others]);
}

export function highestWritten(written: readonly WrittenObject[]): number {
  return written.reduce((highest, { num }) => Math.max(highest, num), 0);
}

/** Some readers take object numbers that are high for the file's length for damage, so a short file is filled up. */
export function writePadding(sink: ByteSink, highest: number, base = 0): void {
  // For a highest number of 1000 and a base of 0, 3006 bytes are wanted; a sink of 2000 gets eight
  // lines and ends at 3024.
  const wanted = 3 * (highest + 2) - base;
  if (wanted - sink.length > MAX_PADDING) return;
  while (sink.length < wanted) sink.text(PADDING_LINE);
}

function writeTable(
  sink: ByteSink,
  start: number,
  firstLines: string,
  written: readonly WrittenObject[],
  trailer: readonly TrailerEntry[],
): void {
  sink.text(`xref\n${firstLines}`);
  for (const run of runsOf(written)) {
    sink.text(`${run[0].num} ${run.length}\n`);
    for (const { offset, gen } of run) {
      // The format fixes a row at 20 bytes, hence the zeros in front and the space before the line
      // end.
      sink.text(`${String(offset).padStart(10, "0")} ${String(gen).padStart(5, "0")} n \n`);
    }
  }
  sink.text(`trailer\n${dictText(trailer)}\n`);
  writeEnd(sink, start);
}

function writeStream(
  sink: ByteSink,
  start: number,
  { num, width }: SectionStream,
  written: readonly WrittenObject[],
  size: number,
  trailer: readonly TrailerEntry[],
): void {
  // The stream lists itself here, so its number must not be in `written` as well.
  const runs = runsOf([...written, { num, gen: 0, offset: start }]);
  const rows = runs.flat();
  const rowBytes = 1 + width + 2;
  const data = new DataView(new ArrayBuffer(rowBytes * rows.length));
  for (const [row, { offset, gen }] of rows.entries()) {
    // `setUint32` would wrap a larger offset without an error and leave a row that points
    // elsewhere.
    if (offset >= 256 ** width) throw new Error("the file is too large to update");
    const at = rowBytes * row;
    data.setUint8(at, 1);
    if (width === 4) data.setUint32(at + 1, offset);
    else data.setBigUint64(at + 1, BigInt(offset));
    data.setUint16(at + 1 + width, gen);
  }
  const text = dictText([
    ["Type", { kind: "name", name: "XRef" }],
    ["Size", size],
    ["W", [1, width, 2]],
    ["Index", runs.flatMap((run) => [run[0].num, run.length])],
    ...trailer,
    ["Length", data.byteLength],
  ]);
  sink.text(`${num} 0 obj\n${text}\nstream\n`);
  sink.bytes(new Uint8Array(data.buffer));
  sink.text("\nendstream\nendobj\n");
  writeEnd(sink, start);
}

function writeEnd(sink: ByteSink, start: number): void {
  sink.text(`startxref\n${start}\n%%EOF\n`);
}

function dictText(entries: readonly TrailerEntry[]): string {
  return pdfValueText({ kind: "dict", entries: new Map(entries) });
}

/** In ascending order, cut where numbers are missing. */
function runsOf(written: readonly WrittenObject[]): WrittenObject[][] {
  const runs: WrittenObject[][] = [];
  for (const object of written.toSorted((a, b) => a.num - b.num)) {
    const run = runs.at(-1);
    // A number that occurs twice starts a run of its own, as it doesn't follow itself.
    if (run?.at(-1)?.num === object.num - 1) run.push(object);
    else runs.push([object]);
  }
  return runs;
}
