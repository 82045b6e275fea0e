/*
 * Builds PNG files in memory and checks that their packed rows land in a PDF's picture and mask
 * streams without being unfiltered. One picture has opacity and is split in two, the other lacks
 * its last row and must be refused.
 */
import { deflateSync, inflateSync } from "node:zlib";
import { joinBytes } from "@quorvel/core/bytes";
import { expect, test } from "vitest";
import { latin1Bytes } from "../objects/syntax/text";
import { embedPackedPng } from "./packedPng";
import { PDFDocument, PDFName, type PDFRawStream } from "./pdfLibrary";

/**
 * 2000 × 2000 is exactly the 4,000,000 pixels from which pictures are taken over; one less and the
 * result would be null.
 */
const SIZE = 2000;
const COLOURS_AND_ALPHA = 6;

/** One colour all over, each row as the difference from the pixel on its left. */
function png(pixel: readonly number[], kind: number, rows = SIZE): Uint8Array {
  const row = new Uint8Array(1 + SIZE * pixel.length);
  row.set([1, ...pixel]);
  const chunk = (type: string, data: Uint8Array) => {
    const length = new Uint8Array(4);
    new DataView(length.buffer).setUint32(0, data.length);
    // The four zero bytes fill the checksum's place, which the reader skips unchecked.
    return joinBytes([length, latin1Bytes(type), data, new Uint8Array(4)]);
  };
  // The height stays SIZE even when fewer rows are packed.
  const header = new Uint8Array([0, 0, SIZE >> 8, SIZE & 255, 0, 0, SIZE >> 8, SIZE & 255, 8, kind, 0, 0, 0]);
  const pixels = deflateSync(joinBytes(Array.from({ length: rows }, () => row)));
  return joinBytes([latin1Bytes("\x89PNG\r\n\x1a\n"), chunk("IHDR", header), chunk("IDAT", pixels)]);
}

test("a large picture is taken over packed, its opacity apart", async () => {
  const { context } = await PDFDocument.create();
  const ref = await embedPackedPng(context, png([9, 8, 7, 100], COLOURS_AND_ALPHA));
  const picture = context.lookup(ref!) as PDFRawStream;
  const mask = picture.dict.lookup(PDFName.of("SMask")) as PDFRawStream;
  const [colours, alpha] = [picture, mask].map((stream) => inflateSync(stream.getContents()));
  expect([colours.length, alpha.length]).toEqual([SIZE * (1 + 3 * SIZE), SIZE * (1 + SIZE)]);
  // The last row: its filter byte goes to both streams, so each starts with 1.
  expect([...colours.subarray(-3 * SIZE - 1).subarray(0, 6)]).toEqual([1, 9, 8, 7, 0, 0]);
  expect([...alpha.subarray(-SIZE - 1).subarray(0, 3)]).toEqual([1, 100, 0]);
  // 1999 rows leave 6001 expected bytes unread.
  expect(await embedPackedPng(context, png([9, 8, 7], 2, SIZE - 1))).toBeNull();
});
