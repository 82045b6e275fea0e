/*
 * Feeds the font and CMap readers copies of real files in which a few bytes are overwritten. The
 * positions and values come from a generator with a fixed start, so a failure repeats in the next
 * run. TrueType files go through reading and embedding and may throw, but only with a message that
 * `MEANT` matches; the other readers must not throw at all.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { EmbeddedFace } from "./embedding/faces/embeddedFace";
import { readCmapTable } from "./pdf-fonts/cmaps/cmapTable";
import { parsePackedCMap } from "./pdf-fonts/cmaps/packedCMap";
import { readVerticalForms } from "./pdf-fonts/vertical-and-cjk/verticalForms";
import { cffCids, readOpenTypeCff, tryParseCff } from "./programs/cff/readCff";
import { readTrueType } from "./programs/truetype/readTrueType";

/** What a damaged TrueType file may answer. */
const MEANT = /^parseTrueType: |outside the bounds of the DataView/;
/**
 * The ends of a byte's range and both sides of its sign bit, where counts and offsets tend to
 * overflow.
 */
const EXTREMES = [0, 1, 0x7f, 0x80, 0xff];
const HEADER_LENGTH = 64;

/** Numbers below a limit, the same in each run. */
function makeDice(): (limit: number) => number {
  let state = 1;
  return (limit) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    // The low bits of such a generator repeat after a few steps, so they are dropped. The first
    // state is 1103527590, which gives 4310654 and, for a limit of 6, 2: the first copy of each
    // file gets three changes.
    return (state >>> 8) % limit;
  };
}

/** Where the counts and offsets of a font file stand: at its start and at that of each table. */
function headersOf(file: Buffer): number[] {
  const isSfnt = [0x00010000, 0x4f54544f].includes(file.readUInt32BE(0));
  // A table record has 16 bytes and follows the 12 of the file header; its offset field stands 8
  // bytes in, hence 20. A file of another kind has just its start as a header.
  return [0, ...Array.from({ length: isSfnt ? file.readUInt16BE(4) : 0 }, (_, i) => file.readUInt32BE(20 + 16 * i))];
}

/** Copies of a file with a few of its bytes changed, mostly in its headers. */
function* damagedCopies(path: string, count: number): Generator<Uint8Array> {
  const file = readFileSync(path);
  const headers = headersOf(file);
  const dice = makeDice();
  for (let i = 0; i < count; i++) {
    const copy = new Uint8Array(file);
    for (let changes = 1 + dice(6); changes > 0; changes--) {
      // Three in four changes aim at a header. A position past the end of the file is harmless, as
      // a typed array ignores writes there.
      const at = dice(4) > 0 ? headers[dice(headers.length)]! + dice(HEADER_LENGTH) : dice(copy.length);
      copy[at] = dice(2) > 0 ? EXTREMES[dice(EXTREMES.length)]! : dice(256);
    }
    yield copy;
  }
}

function embedText(bytes: Uint8Array): void {
  const program = readTrueType(bytes);
  for (const kind of ["type0", "type3"] as const) {
    const face = new EmbeddedFace(program, "F1", null, kind);
    face.encode("Gr\u00f6\u00dfe \u00bd \u0628 1:50");
    face.parts();
  }
}

test.each([
  "node_modules/@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf",
  "node_modules/@expo-google-fonts/carlito/400Regular/Carlito_400Regular.ttf",
  "public/fonts/pdf/NotoSansArabic-400.ttf",
])("reads damaged copies of %s or says why not", (path) => {
  for (const bytes of damagedCopies(path, 60)) {
    // Stands outside the `try`, since this reader may not throw even where the TrueType reader
    // does.
    readVerticalForms(bytes);
    try {
      embedText(bytes);
    } catch (error) {
      expect(String((error as Error).message)).toMatch(MEANT);
    }
  }
});

test.each<[string, number, (bytes: Uint8Array) => unknown]>([
  ["public/fonts/cjk/NotoSansKR-Regular.otf", 20, readVerticalForms],
  [
    "public/fonts/cjk/NotoSansKR-Regular.otf",
    20,
    (bytes) => cffCids(readOpenTypeCff(bytes, readCmapTable)?.cff ?? bytes),
  ],
  ["node_modules/pdfjs-dist/standard_fonts/FoxitSerif.pfb", 500, tryParseCff],
  ["node_modules/pdfjs-dist/cmaps/UniJIS-UTF16-H.bcmap", 100, (bytes) => parsePackedCMap(bytes)],
  [
    "node_modules/pdfjs-dist/cmaps/Adobe-Japan1-UCS2.bcmap",
    100,
    (bytes) => parsePackedCMap(bytes, undefined, new Map()),
  ],
])("never fails on damaged copies of %s", (path, count, read) => {
  // What a reader returns isn't looked at, so an empty or odd result passes.
  for (const bytes of damagedCopies(path, count)) expect(() => read(bytes)).not.toThrow();
});
