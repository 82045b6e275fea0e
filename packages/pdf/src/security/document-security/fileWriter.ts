import type { PdfDict, PdfValue } from "../../objects/syntax";
import { ByteSink } from "./byteSink";
import { pdfValueText } from "./pdfValueText";

/** An object on its way into a file. */
export interface CopyItem {
  readonly num: number;
  readonly gen: number;
  readonly value: PdfValue;
  /** A stream's stored bytes, still encoded by its filters. */
  readonly data?: Uint8Array;
  /** A stream's Type. */
  readonly type?: string;
}

export type TrailerEntry = readonly [key: string, value: PdfValue];

/** The most that padding adds to a file. */
const MAX_PADDING = 1_048_576;
const PADDING_LINE = `%${" ".repeat(126)}\n`;

interface WrittenObject {
  readonly num: number;
  readonly gen: number;
  readonly offset: number;
}

/** A complete file of the items in the order given. */
export function rewriteWhole(
  version: string,
  items: readonly CopyItem[],
  trailer: readonly TrailerEntry[],
  padded: boolean,
): Uint8Array {
  const sink = new ByteSink();
  sink.text(`%PDF-${version}\n%\xe2\xe3\xcf\xd3\n`);
  const written = items.map((item) => writeItem(sink, item));
  const highest = highestNumber(written);
  if (padded) writePadding(sink, highest);
  const offset = sink.length;
  sink.text("xref\n0 1\n0000000000 65535 f \n");
  writeTable(sink, written);
  writeTrailer(sink, [["Size", highest + 1], ...trailer]);
  writeEnd(sink, offset);
  return sink.done();
}

/**
 * The original, untouched, and one update behind it. Its cross-reference data is a stream of the number given, or a table
 * when there is none.
 */
export function appendUpdateSection(
  original: Uint8Array,
  items: readonly CopyItem[],
  trailer: readonly TrailerEntry[],
  streamNumber: number | null,
): Uint8Array {
  const sink = new ByteSink();
  sink.bytes(original);
  if (original.at(-1) !== 0x0a && original.at(-1) !== 0x0d) sink.text("\n");
  const written = items.map((item) => writeItem(sink, item));
  writePadding(sink, Math.max(highestNumber(written), streamNumber ?? 0));

  const offset = sink.length;
  if (streamNumber !== null) written.push({ num: streamNumber, gen: 0, offset });
  const statedSize = trailer.find(([key]) => key === "Size")?.[1];
  const size = Math.max(highestNumber(written) + 1, typeof statedSize === "number" ? statedSize : 0);
  const others = trailer.filter(([key]) => key !== "Size");
  if (streamNumber === null) {
    sink.text("xref\n");
    writeTable(sink, written);
    writeTrailer(sink, [["Size", size], ...others]);
  } else {
    writeItem(sink, crossReferenceStream(streamNumber, written, size, others));
  }
  writeEnd(sink, offset);
  return sink.done();
}

function highestNumber(written: readonly WrittenObject[]): number {
  return written.reduce((highest, { num }) => Math.max(highest, num), 0);
}

function writeItem(sink: ByteSink, { num, gen, value, data }: CopyItem): WrittenObject {
  const offset = sink.length;
  sink.text(`${num} ${gen} obj\n`);
  if (data) {
    const { entries } = value as PdfDict;
    sink.text(pdfValueText({ kind: "dict", entries: new Map(entries).set("Length", data.length) }));
    sink.text("\nstream\n");
    sink.bytes(data);
    sink.text("\nendstream\nendobj\n");
  } else {
    sink.text(`${pdfValueText(value)}\nendobj\n`);
  }
  return { num, gen, offset };
}

/** Some readers take object numbers that are high for the file's length for damage, so a short file is filled up. */
function writePadding(sink: ByteSink, highest: number): void {
  const wanted = 3 * (highest + 2);
  if (wanted - sink.length > MAX_PADDING) return;
  while (sink.length < wanted) sink.text(PADDING_LINE);
}

/** Objects in ascending order, as runs of consecutive numbers. */
function runsOf(written: readonly WrittenObject[]): WrittenObject[][] {
  const runs: WrittenObject[][] = [];
  for (const object of written.toSorted((a, b) => a.num - b.num)) {
    const run = runs.at(-1);
    if (run?.at(-1)?.num === object.num - 1) run.push(object);
    else runs.push([object]);
  }
  return runs;
}

function writeTable(sink: ByteSink, written: readonly WrittenObject[]): void {
  for (const run of runsOf(written)) {
    sink.text(`${run[0]!.num} ${run.length}\n`);
    for (const { offset, gen } of run) {
      sink.text(`${String(offset).padStart(10, "0")} ${String(gen).padStart(5, "0")} n \n`);
    }
  }
}

function crossReferenceStream(
  num: number,
  written: readonly WrittenObject[],
  size: number,
  trailer: readonly TrailerEntry[],
): CopyItem {
  const runs = runsOf(written);
  const rows = runs.flat();
  const data = new DataView(new ArrayBuffer(7 * rows.length));
  rows.forEach(({ offset, gen }, row) => {
    if (offset > 0xffffffff) throw new Error("the file is too large to update");
    data.setUint8(7 * row, 1);
    data.setUint32(7 * row + 1, offset);
    data.setUint16(7 * row + 5, gen);
  });
  const entries = new Map<string, PdfValue>([
    ["Type", { kind: "name", name: "XRef" }],
    ["Size", size],
    ["Index", runs.flatMap((run) => [run[0]!.num, run.length])],
    ["W", [1, 4, 2]],
    ...trailer,
  ]);
  return { num, gen: 0, value: { kind: "dict", entries }, data: new Uint8Array(data.buffer) };
}

function writeTrailer(sink: ByteSink, entries: readonly TrailerEntry[]): void {
  sink.text(`trailer\n${pdfValueText({ kind: "dict", entries: new Map(entries) })}\n`);
}

function writeEnd(sink: ByteSink, crossReferenceOffset: number): void {
  sink.text(`startxref\n${crossReferenceOffset}\n%%EOF\n`);
}
