/*
 * Checks the PNG, filter and image object decoders against small inputs written out by hand, with
 * the expected samples beside them. pngOf and objectOf wrap raw rows into a PNG file and a PDF
 * image stream, so that a case lists only what matters to it. Damaged input has to give null from
 * the picture readers and an exception from the filters.
 */
import { deflateSync } from "node:zlib";
import { crc32 } from "@quorvel/core/zip/crc32";
import { expect, test } from "vitest";
import type { RasterPicture } from "../picture";
import { decodeFilters, type Filter } from "./decodeFilters";
import { decodeImageXObject } from "./imageObject";
import { decodePng, encodePng } from "./png";

const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));

/**
 * The header lists width, height, bits, colour type and interlacing. Width and height fill one
 * byte each, so they must stay below 256. In `rows`, the byte of the row filter comes before the
 * samples of each row. The checksums are left zero, so these cases rely on decodePng accepting
 * them.
 */
function pngOf(header: readonly number[], rows: readonly number[], ...others: [string, readonly number[]][]) {
  const chunk = (type: string, data: Uint8Array) => {
    const length = Buffer.alloc(4);
    length.writeUInt32BE(data.length);
    return Buffer.concat([length, bytes(type), data, Buffer.alloc(4)]);
  };
  const [width, height, bits, type, interlacing = 0] = header;
  return new Uint8Array(
    Buffer.concat([
      ...[
        bytes("\x89PNG\r\n\x1a\n"),
        chunk("IHDR", Buffer.from([0, 0, 0, width, 0, 0, 0, height, bits, type, 0, 0, interlacing])),
      ],
      ...others.map(([name, data]) => chunk(name, Uint8Array.from(data))),
      ...[chunk("IDAT", deflateSync(Uint8Array.from(rows))), chunk("IEND", new Uint8Array())],
    ]),
  );
}

test("pictures of every kind come back from their PNG", () => {
  for (const channels of [1, 2, 3, 4] as const) {
    const [width, height] = [37, 23];
    // Values above 255 wrap round when they are stored in the array, which gives uneven data.
    const data = Uint8Array.from({ length: width * height * channels }, (_, i) => (i * i) / 7 + (i % channels) * 40);
    const picture: RasterPicture = { width, height, channels, data };
    expect(decodePng(encodePng(picture))).toEqual(picture);
  }
  // The well-known check value of CRC-32.
  expect(crc32(bytes("123456789"))).toBe(0xcbf43926);
});

// 0xf3 holds the four-bit samples 15 and 3, which times 17 give 255 and 51. Of the sixteen-bit
// sample 7, 200 only the 7 stays. The palette row holds the numbers 0, 1 and 2 in two bits each;
// the only alpha told, 9, goes to the first colour.
test.each([
  ["four bits of grey", pngOf([2, 1, 4, 0], [0, 0xf3]), [255, 51]],
  ["the high bytes of sixteen bits", pngOf([1, 1, 16, 0], [0, 7, 200]), [7]],
  [
    "a palette, opaque where no alpha is told",
    pngOf([3, 1, 2, 3], [0, 0b00011000], ["PLTE", [1, 2, 3, 4, 5, 6, 7, 8, 9]], ["tRNS", [9]]),
    [1, 2, 3, 9, 4, 5, 6, 255, 7, 8, 9, 255],
  ],
  // The passes hold the pixels (0,0), (2,0) and (1,0) of each row in turn.
  ["interlaced rows", pngOf([3, 2, 8, 0, 1], [0, 10, 0, 12, 0, 11, 0, 20, 21, 22]), [10, 11, 12, 20, 21, 22]],
])("a PNG with %s is read", (_, file, samples) => {
  expect([...decodePng(file)!.data]).toEqual(samples);
});

test("damaged PNG files are no pictures", () => {
  const sound = pngOf([2, 2, 8, 0], [0, 1, 2, 0, 3, 4]);
  expect(decodePng(sound)).not.toBeNull();
  // In turn: a missing row, a row filter 5 that PNG doesn't have, more data than the rows need, a
  // palette picture without a palette, no width, a file cut short, and plain zeros without a
  // signature.
  const wrong = [
    ...[pngOf([2, 2, 8, 0], [0, 1, 2]), pngOf([2, 1, 8, 0], [5, 1, 2]), pngOf([2, 2, 8, 0], new Array(99).fill(0))],
    ...[pngOf([1, 1, 8, 3], [0, 1]), pngOf([0, 1, 8, 0], [0]), sound.subarray(0, 50), new Uint8Array(9_000_000)],
  ];
  expect(wrong.map(decodePng)).toEqual(wrong.map(() => null));
});

// A lone last hex digit counts as if a 0 followed: 7 gives 0x70, "p". In ASCII85, z stands for
// four zero bytes only between groups, and a single leftover digit is an error. The run length
// 0xfe repeats the "d" 257 - 254 = 3 times, and 0x80 ends the data before "zz".
test.each<[Filter, string, string | null]>([
  ["ASCIIHex", "48 65\n6c6C 7>zz", "Hellp"],
  ["ASCIIHex", "4x", null],
  ["ASCII85", '<~87cURD]i,"Ebo80~>', "Hello World!"],
  ["ASCII85", "z!!", "\0\0\0\0\0"],
  ["ASCII85", "!!z", null],
  ["ASCII85", "!!!!!!", null],
  ["RunLength", "\x02abc\xfed\x80zz", "abcddd"],
  ["RunLength", "\x05abc", null],
  ["LZW", "\x80\x0b\x60\x50\x22\x0c\x0c\x85\x01", "-----A---B"],
  ["LZW", "\x80\x0b\x60\x50\x22\x0c\x0c", "-----A---"],
  ["LZW", "\xff\xff", null],
])("%s data %j gives %j", (filter, data, expected) => {
  if (expected === null) expect(() => decodeFilters(bytes(data), [filter], 100)).toThrow();
  else expect(String.fromCharCode(...decodeFilters(bytes(data), [filter], 100))).toBe(expected);
  // The sound cases all give more than three bytes, so the limit makes them throw too.
  expect(() => decodeFilters(bytes(data), [filter], 3)).toThrow();
});

function objectOf(entries: string, samples: readonly number[]) {
  const head = bytes(`<</Subtype/Image/Height 1/Filter/FlateDecode${entries}>>stream\r\n`);
  return new Uint8Array(Buffer.concat([head, deflateSync(Uint8Array.from(samples)), bytes("\nendstream")]));
}

// With predictor 15 the row starts with filter 1, which adds the pixel to the left: 1, 2, 3 and
// then 2, 3, 4. The palette for the numbers 0 and 1 needs six bytes, so the one of five is
// refused.
test.each([
  [
    "/Width 2/BitsPerComponent 8/ColorSpace/DeviceRGB/DecodeParms<</Predictor 15>>",
    [1, 1, 2, 3, 1, 1, 1],
    [1, 2, 3, 2, 3, 4],
  ],
  ["/Width 2/BitsPerComponent 8/ColorSpace/DeviceRGB/DecodeParms<</Predictor 2>>", [1, 2, 3, 1, 1, 1], null],
  ["/Width 3/BitsPerComponent 1/ColorSpace/DeviceGray/Decode[1 0]", [0b10100000], [0, 255, 0]],
  ["/Width 2/BitsPerComponent 8/ColorSpace/DeviceCMYK", [0, 0, 0, 0, 0, 0, 0, 255], [255, 255, 255, 0, 0, 0]],
  ["/Width 2/BitsPerComponent 1/ColorSpace[/Indexed/DeviceRGB 1<010203040506>]", [0b01000000], [1, 2, 3, 4, 5, 6]],
  ["/Width 2/BitsPerComponent 1/ColorSpace[/Indexed/DeviceRGB 1<0102030405>]", [0b01000000], null],
  ["/Width 1/BitsPerComponent 8/ColorSpace/BBObjPtr_space", [1, 2, 3], [1, 2, 3]],
  ["/Width 1/BitsPerComponent 8/ColorSpace/BBObjPtr_loop", [1, 2, 3], null],
  ["/Width 9/BitsPerComponent 8/ColorSpace/DeviceGray", [1, 2, 3], null],
  ["/Width 99999/BitsPerComponent 8/ColorSpace/DeviceGray", [1, 2, 3], null],
  ["/Width 1/BitsPerComponent 8/ColorSpace/DeviceGray/Filter/DCTDecode", [1], null],
])("the image object %s is read", (entries, samples, expected) => {
  // "space" leads on to "profile", which takes two steps; "loop" names itself and has to end in
  // null.
  const resources = new Map([
    ["space", "[/ICCBased /BBObjPtr_profile]"],
    ["profile", "<</N 3>>stream\nabc"],
    ["loop", "/BBObjPtr_loop"],
  ]);
  const picture = decodeImageXObject(objectOf(entries, samples), (id) => {
    const text = resources.get(id);
    return text === undefined ? null : bytes(text);
  });
  expect(picture && [...picture.data]).toEqual(expected);
});
