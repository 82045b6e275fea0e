import { type BlobLike, readByteRange, tailStartxref } from "@quorvel/pdf/files/byteRangeSources";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader";
import { isRefValue, latin1Text, type PdfDict, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax";
import { ByteSink, pdfValueText } from "@quorvel/pdf/security/document-security";

/** Where "startxref" must stand, from the end. */
const TAIL_BYTES = 2048;
/** A row of a cross-reference stream: its type, the offset and the generation. */
const ROW_WIDTHS = [1, 8, 2];
const ROW_BYTES = 11;

/** The file that an update is appended to. */
export interface UpdateTarget {
  readonly fileSize: number;
  readonly root: PdfRef;
  /** One more than the highest object number that the file says it has used. */
  readonly size: number;
  /** The newest one. */
  readonly trailer: PdfDict;
  /** Where the newest cross-reference section stands. The next one is of the same kind. */
  readonly lastSection: number;
  readonly usesStreams: boolean;
}

/** Null for a file that doesn't say rightly how it can be continued. */
export async function updateTarget(file: BlobLike, { trailer }: RangedPdfReader): Promise<UpdateTarget | null> {
  const root = trailer?.entries.get("Root");
  const size = trailer?.entries.get("Size");
  const lastSection = tailStartxref(await readByteRange(file, file.size - TAIL_BYTES, file.size), TAIL_BYTES);
  if (!trailer || !isRefValue(root) || typeof size !== "number" || !Number.isSafeInteger(size)) return null;
  if (!lastSection || lastSection >= file.size) return null;
  const start = latin1Text(await readByteRange(file, lastSection, lastSection + 32));
  return { fileSize: file.size, root, size, trailer, lastSection, usesStreams: !/^\s*xref/.test(start) };
}

export interface UpdatedObject {
  readonly num: number;
  readonly gen: number;
  /** The value, with its stream when it has one. */
  readonly bytes: Uint8Array;
}

interface Row {
  readonly num: number;
  readonly gen: number;
  readonly offset: number;
}

/** What to append to a file for the objects to be in it. `next` is the first number that is free after them. */
export function writeUpdateSection(target: UpdateTarget, objects: readonly UpdatedObject[], next: number): Uint8Array {
  const sink = new ByteSink();
  const position = () => target.fileSize + sink.length;
  sink.text("\n");
  const rows = objects.map(({ num, gen, bytes }): Row => {
    const offset = position();
    sink.text(`${num} ${gen} obj\n`);
    sink.bytes(bytes);
    sink.text("\nendobj\n");
    return { num, gen, offset };
  });
  const start = position();
  if (target.usesStreams) writeStream(sink, target, [...rows, { num: next, gen: 0, offset: start }], next);
  else writeTable(sink, target, rows, next);
  sink.text(`startxref\n${start}\n%%EOF\n`);
  return sink.done();
}

function writeTable(sink: ByteSink, target: UpdateTarget, rows: readonly Row[], size: number): void {
  sink.text("xref\n");
  for (const run of runsOf(rows)) {
    sink.text(`${run[0].num} ${run.length}\n`);
    for (const { offset, gen } of run) {
      sink.text(`${String(offset).padStart(10, "0")} ${String(gen).padStart(5, "0")} n \n`);
    }
  }
  sink.text(`trailer\n${dictText([["Size", size], ...trailerEntries(target)])}\n`);
}

function writeStream(sink: ByteSink, target: UpdateTarget, rows: readonly Row[], num: number): void {
  const runs = runsOf(rows);
  const data = new DataView(new ArrayBuffer(ROW_BYTES * rows.length));
  for (const [index, { offset, gen }] of runs.flat().entries()) {
    data.setUint8(ROW_BYTES * index, 1);
    data.setBigUint64(ROW_BYTES * index + 1, BigInt(offset));
    data.setUint16(ROW_BYTES * index + 9, gen);
  }
  const entries: [string, PdfValue][] = [
    ["Type", { kind: "name", name: "XRef" }],
    ["Size", num + 1],
    ["W", ROW_WIDTHS],
    ["Index", runs.flatMap((run) => [run[0].num, run.length])],
    ...trailerEntries(target),
    ["Length", data.byteLength],
  ];
  sink.text(`${num} 0 obj\n${dictText(entries)}\nstream\n`);
  sink.bytes(new Uint8Array(data.buffer));
  sink.text("\nendstream\nendobj\n");
}

function trailerEntries({ root, lastSection, trailer }: UpdateTarget): [string, PdfValue][] {
  const carried = ["Info", "ID"].flatMap((key): [string, PdfValue][] => {
    const value = trailer.entries.get(key);
    return value === undefined ? [] : [[key, value]];
  });
  return [["Root", root], ["Prev", lastSection], ...carried];
}

function dictText(entries: readonly [string, PdfValue][]): string {
  return pdfValueText({ kind: "dict", entries: new Map(entries) });
}

/** In ascending order, cut where numbers are missing. */
function runsOf(rows: readonly Row[]): Row[][] {
  const runs: Row[][] = [];
  for (const row of rows.toSorted((a, b) => a.num - b.num)) {
    const run = runs.at(-1);
    if (run?.at(-1)?.num === row.num - 1) run.push(row);
    else runs.push([row]);
  }
  return runs;
}
