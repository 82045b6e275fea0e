/*
 * Checks that pictures read strip by strip come out like those handled whole. A small synthetic
 * photo is packed in three ways, wrapped in a PDF and reduced, also with half its data and with no
 * time left. A grey scan of 40 million pixels goes through the whole optimisation. The last two
 * tests build JPEG bytes by hand, for restarts and for several passes, and give them directly to
 * the strip decoder.
 */
import { deflateSync } from "node:zlib";
import type { Size } from "@quorvel/core/geometry/geometry";
import { PDFRef, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { decodeJpeg, encodeJpeg } from "./jpeg";
import { decodeJpegStrips } from "./jpegStrips";
import { readReduced } from "./largePictures";
import { optimiseImages } from "./optimiseImages";
import { type PictureFacts, pictureFacts } from "./pictureFacts";
import { type Pixels, psnr, resized } from "./resizePixels";

/**
 * Neither side is a multiple of 8, so the last blocks are only partly shown. The sines stay
 * between 18 and 238 and are never cut off, and each colour has its own phase, so that mixed-up
 * channels would show.
 */
const PHOTO: Pixels = {
  data: Uint8Array.from({ length: 61 * 45 * 3 }, (_, at) => {
    const [x, y] = [Math.floor(at / 3) % 61, Math.floor(at / 183)];
    return 128 + 60 * Math.sin(x / 7 + (at % 3)) + 50 * Math.cos(y / 5);
  }),
  ...{ width: 61, height: 45, comps: 3 },
};

/** With the filters of PNG files: each row tells how it differs from the one above. */
function filtered({ data, width, height, comps }: Pixels): Uint8Array {
  const length = width * comps;
  return Uint8Array.from({ length: (length + 1) * height }, (_, at) => {
    const [row, column] = [Math.floor(at / (length + 1)), (at % (length + 1)) - 1];
    // 2 is the PNG filter "up". Negative differences wrap in the byte array, 100 below 110
    // becoming 246, and the first row has nothing above it, so it is stored as it is.
    return column < 0 ? 2 : data[row * length + column] - (data[(row - 1) * length + column] ?? 0);
  });
}

async function stored(data: Uint8Array, entries: string, { width, height }: Size = PHOTO) {
  const size = `/Subtype /Image /Width ${width} /Height ${height} /BitsPerComponent 8 ${entries}`;
  const file = testPdf({
    3: testPage("/Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >>"),
    4: testStream("72 0 0 72 0 0 cm /I Do"),
    5: testStream(Buffer.from(data).toString("latin1"), size),
  });
  const document = await loadPdf(file);
  return { document, stream: document.context.lookup(PDFRef.of(5)) as PDFStream };
}

const RGB = "/ColorSpace /DeviceRGB";
test.each([
  ["plain rows", deflateSync(PHOTO.data), `${RGB} /Filter /FlateDecode`],
  ["filtered rows", deflateSync(filtered(PHOTO)), `${RGB} /Filter /FlateDecode /DecodeParms << /Predictor 15 >>`],
  ["JPEG", encodeJpeg(PHOTO, 95), `${RGB} /Filter /DCTDecode`],
])("%s become fewer while they are read", async (_, data, entries) => {
  // Loads a new document for each call; `isLate` is the answer to whether time has run out.
  const read = async (bytes: Uint8Array, isLate = false) => {
    const { stream } = await stored(bytes, entries);
    const facts = pictureFacts(stream.dict) as PictureFacts;
    return readReduced(
      stream,
      facts,
      { width: 20, height: 17 },
      (rows) => rows,
      () => isLate,
    );
  };
  const small = (await read(data)) as Pixels;
  // A ratio rather than equality, since JPEG loses a little.
  expect(psnr(small.data, resized(PHOTO, 20, 17).data)).toBeGreaterThan(40);
  // The pattern fits the reasons for both packed rows and JPEG.
  expect(await read(data.subarray(0, data.length >> 1))).toMatch(/not readable/);
  expect(await read(data, true)).toBe("time limit reached");
});

test("a scan larger than what can be held whole gets smaller", async () => {
  const size = { width: 8000, height: 5000 };
  const data = deflateSync(new Uint8Array(size.width * size.height).fill(77));
  const { document } = await stored(data, "/ColorSpace /DeviceGray /Filter /FlateDecode", size);
  const { details } = await optimiseImages(document, { details: true });
  expect(details).toMatchObject([{ status: "changed", newWidth: 240, newHeight: 150 }]);
});

test("pictures with restarts are read whole", () => {
  // 192 bytes are 64 pixels in a row from the photo, merely laid out as 8 by 8.
  const corner = (at: number): Pixels => ({ ...resized(PHOTO, 8, 8), data: PHOTO.data.slice(at, at + 192) });
  const [left, right] = [encodeJpeg(corner(0), 90), encodeJpeg(corner(3000), 90)];
  const indexOf = (bytes: Uint8Array, marker: number) => Buffer.from(bytes).indexOf(Uint8Array.of(0xff, marker));
  const scan = indexOf(left, 0xda);
  // Skips the marker and the 12 bytes of a scan header for three components, to where the coded
  // data begin.
  const start = scan + 2 + 12;
  // Joins two pictures with a restart after each unit. Only the left one's tables are kept, so
  // both need the same quality.
  const joined = Buffer.concat([
    left.subarray(0, scan),
    Uint8Array.of(0xff, 0xdd, 0, 4, 0, 1),
    left.subarray(scan, -2),
    Uint8Array.of(0xff, 0xd0),
    right.subarray(start),
  ]);
  joined[indexOf(joined, 0xc0) + 8] = 16; // the width
  const rows: Pixels[] = [];
  expect(decodeJpegStrips(joined, undefined, (strip) => rows.push(strip) > 0)).toBe(true);
  const halves = [left, right].map((half) => decodeJpeg(half)!.data);
  // Each row of the joined picture is 24 bytes of the left half, then 24 of the right.
  const expected = Array.from({ length: 8 }, (_, row) =>
    halves.map((half) => [...half.slice(24 * row, 24 * row + 24)]),
  );
  expect([...rows[0].data]).toEqual(expected.flat(2));
});

test("pictures stored in several passes are the same as in one", () => {
  const segment = (marker: number, ...bytes: number[]) => [0xff, marker, 0, bytes.length + 2, ...bytes];
  // Each code is its value, in eight bits.
  const codes = (id: number) =>
    segment(0xc4, id, ...[0, 0, 0, 0, 0, 0, 0, 80, 0, 0, 0, 0, 0, 0, 0, 0], ...Array(80).keys());
  const scan = (header: number[], data: string) => {
    // Hexadecimal numbers with a point are codes and become eight bits; the other digits are bits
    // already.
    const bits = data.replace(/\w+\./g, (value) => Number.parseInt(value, 16).toString(2).padStart(8, "0"));
    const bytes = bits.replaceAll(" ", "").match(/.{1,8}/g)!;
    return [...segment(0xda, 1, 1, 0, ...header), ...bytes.map((byte) => Number.parseInt(byte.padEnd(8, "0"), 2))];
  };
  const decoded = (frame: number, ...scans: number[][]) => {
    const tables = [...segment(0xdb, 0, ...Array(64).fill(9)), ...codes(0x00), ...codes(0x10)];
    // The frame is 16 wide and 8 high with one component, thus two blocks.
    const head = [0xff, 0xd8, ...tables, ...segment(frame, 8, 0, 8, 0, 16, 1, 1, 0x11, 0)];
    const rows: Pixels[] = [];
    const isWhole = decodeJpegStrips(Uint8Array.from([...head, ...scans.flat(), 0xff, 0xd9]), undefined, (strip) => {
      return rows.push(strip) > 0;
    });
    return isWhole && rows.map(({ data }) => [...data]);
  };
  // The first pass brings 17 and 14 without their lowest bit, so 34 and 28; the third adds 1 and
  // 0. That gives the 35 and 28 of the single pass, stored there as 35 and -7. The second pass
  // brings -6 at index 1, the fourth 1 at index 5.
  const passes = [
    scan([0, 0, 0x01], "05. 10001 02. 00"),
    scan([1, 63, 0x01], "02. 00 10. 0"),
    scan([0, 0, 0x10], "1 0"),
    scan([1, 63, 0x10], "31. 1 0 10. 0"),
  ];
  const whole = decoded(0xc0, scan([0, 63, 0], "06. 100011 03. 001 31. 1 00. 03. 000 00."));
  expect(whole).toHaveLength(1);
  expect(decoded(0xc2, ...passes)).toEqual(whole);
  expect(decoded(0xc2, ...passes.slice(0, 3))).not.toEqual(whole);
  // Two of three data bytes are gone, so the first pass runs past its end.
  expect(decoded(0xc2, passes[0].slice(0, -2))).toBe(false);
});
