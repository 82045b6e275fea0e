/*
 * Runs both decoders on the real WebAssembly files of pdfjs-dist, with input small enough to write
 * out by hand.
 */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { expect, test } from "vitest";
import { JpxDecoder, ScanDecoder } from "./pictureDecoders";

const program = (name: string) => readFile(createRequire(import.meta.url).resolve(`pdfjs-dist/wasm/${name}`));

function bytesOf(bits: string): Uint8Array {
  const bytes = bits.replaceAll(" ", "").match(/.{1,8}/g) ?? [];
  return Uint8Array.from(bytes, (byte) => Number.parseInt(byte.padEnd(8, "0"), 2));
}

test("reads a fax of a white and a black row", async () => {
  // In Group 4 coding "1" repeats the line above, which counts as white for the first row; "001"
  // starts a pair of runs, here 0 white and 8 black pixels. With the end code these are 42 bits,
  // so 6 bytes, the last one padded.
  const [white, black, end] = ["1", "001 00110101 000101", "000000000001".repeat(2)];
  const encoding = { K: -1, EndOfLine: false, EncodedByteAlign: false, BlackIs1: false, Columns: 8, Rows: 2 };
  const decoder = await ScanDecoder.load(await program("jbig2.wasm"));
  const picture = bytesOf(white + black + end);
  expect(decoder.decodeFax(picture, { width: 8, height: 2 }, encoding)).toEqual(Uint8Array.of(255, 0));
  expect(decoder.decodeFax(picture, { width: 8, height: 2 }, { ...encoding, BlackIs1: true })).toEqual(
    Uint8Array.of(0, 255),
  );
  expect(decoder.decodeJbig2(Uint8Array.of(1, 2, 3), { width: 0, height: 2 }, null)).toBeNull();
});

test("gives nothing for what is no JPEG 2000", async () => {
  const decoder = await JpxDecoder.load(await program("openjpeg.wasm"));
  const bytes = new Uint8Array(80);
  expect(decoder.decode(bytes)).toBeNull();
  // Start and size markers for 4 by 4 pixels get past the header check, so now the program itself
  // has to fail.
  bytes.set([0xff, 0x4f, 0xff, 0x51, 0, 41, 0, 0, 0, 0, 0, 4, 0, 0, 0, 4]);
  expect(decoder.decode(bytes, 1)).toBeNull();
});
