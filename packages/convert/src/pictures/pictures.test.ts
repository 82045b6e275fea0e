/*
 * Checks the picture code from typed options down to finished bytes. Ranges, sizes and names are
 * compared with fixed results, while packed bytes and TIFF files are read back by small decoders
 * written here, so that an encoder isn't checked by its own logic. PostScript is drawn by
 * Ghostscript and compared pixel by pixel, where that program is found.
 */
import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { findProgram } from "../../../../scripts/programs.mjs";
import { packBits } from "./encoders";
import { clampDpi, leftOutPagesText, pageImageFileName, parsePictureRange, pixelSize } from "./pictureOptions";
import { writeRasterPostScript } from "./rasterPostScript";
import { type TiffCompression, TiffWriter } from "./tiff";

// Each row holds the typed text, the number of pages and the result. An end past the last page is
// cut ("2-99" of 3), but a start past it is refused ("7" of 6), as is an empty item ("1,").
// "1-600" fails because it names more than 500 pages, while "all" is cut to 500 further down.
test.each([
  ["", 3, [1, 2, 3]],
  ["3-", 5, [3, 4, 5]],
  ["-2, 5", 5, [1, 2, 5]],
  ["2,2,1", 5, [1, 2]],
  ["2-99", 3, [2, 3]],
  ["0", 5, null],
  ["5-3", 9, null],
  ["7", 6, null],
  ["-", 6, null],
  ["1 2", 6, null],
  ["1,", 6, null],
  ["1-600", 700, null],
])("the pages %j of %d are %j", (text, count, pages) => {
  expect(parsePictureRange(text, count)).toEqual(pages);
});

test("options stay within what can be drawn, and people are told", () => {
  // Empty text must give the default of 150, though Number("") would be 0 and end up as 10.
  expect(["", "x", "5", 2000, "300"].map(clampDpi)).toEqual([150, 150, 10, 1200, 300]);
  // At 300 dpi this page would take about 69 million pixels. The scale falls to about 3.159
  // instead, which gives 6318 by 6318, or 39.9 million.
  const { width, height, reduced } = pixelSize(2000, 2000, 300);
  expect([reduced, width * height > 39e6, width * height <= 40e6]).toEqual([true, true, true]);
  expect(pixelSize(612, 792, 72)).toEqual({ scale: 1, width: 612, height: 792, dpi: 72, reduced: false });
  expect(pageImageFileName("plan", 7, 120, "png")).toBe("plan-p007.png");
  expect(pageImageFileName(" a/b?.pdf", 7, 9, "jpeg")).toBe("a_b_-p07.jpg");
  expect(parsePictureRange("all", 700)).toHaveLength(500);
  const odd = Array.from({ length: 100 }, (_, index) => 2 * index + 101);
  expect(parsePictureRange(odd.join(", "), 700)).toEqual(odd);
  expect(leftOutPagesText("", 700)).toBe("Only the first 500 of the drawing's 700 pages were saved.");
});

/** Undoes the packing as other programs do. */
function unpackBits(packed: Uint8Array): number[] {
  const bytes: number[] = [];
  for (let at = 0; at < packed.length; ) {
    const code = packed[at++];
    // A code above 128 repeats the next byte 257 - code times, so 254 means three; a lower one is
    // followed by code + 1 bytes as they are. packBits never writes 128, as its runs and its plain
    // stretches both end at 128 bytes.
    if (code > 128) bytes.push(...new Array<number>(257 - code).fill(packed[at++]));
    else for (let left = code + 1; left > 0; left--) bytes.push(packed[at++]);
  }
  return bytes;
}

test("packed bytes come back, also where packing only makes them longer", () => {
  // Goes 1, 2, 2, 3, 4, 4 and so on. A single byte and a pair take two packed bytes each, so three
  // become four and 999 become 1332, just what packBits makes room for.
  const worst = Array.from({ length: 999 }, (_, index) => [1, 2, 2][index % 3] + Math.floor(index / 3) * 2);
  for (const bytes of [
    worst,
    new Array<number>(300).fill(7),
    Array.from({ length: 300 }, (_, index) => index),
    [5],
    [],
  ]) {
    // The expected bytes go through Uint8Array too, since the lists hold numbers above 255 that
    // wrap.
    expect(unpackBits(packBits(Uint8Array.from(bytes)))).toEqual([...Uint8Array.from(bytes)]);
  }
  expect([...packBits(Uint8Array.of(9, 9, 9, 1, 2))]).toEqual([254, 9, 1, 1, 2]);
});

interface Picture {
  readonly width: number;
  readonly height: number;
  readonly dpi: number;
  readonly rgba: Uint8Array;
}

async function writeTiff(pages: readonly Picture[], compression?: TiffCompression): Promise<Uint8Array> {
  const writer = new TiffWriter(compression);
  for (const { rgba, ...page } of pages) {
    const rowLength = page.width * 4;
    // Gives rows as canvasRows does, but from plain memory, so no canvas is needed.
    await writer.add(page, (top, count) => rgba.subarray(top * rowLength, (top + count) * rowLength));
  }
  return writer.finish();
}

test("a TIFF file leads from page to page and to every strip", async () => {
  const tall = { width: 100, height: 500, dpi: 150, rgba: new Uint8Array(200_000).map((_, index) => index >> 4) };
  const small = { width: 3, height: 1, dpi: 72, rgba: Uint8Array.of(1, 2, 3, 255, 4, 5, 6, 255, 7, 8, 9, 255) };
  for (const compression of ["packbits", "none"] as const) {
    const file = await writeTiff([tall, small], compression);
    // Offsets in the file are used as offsets in its buffer, so the file has to begin at the
    // buffer's first byte.
    const view = new DataView(file.buffer);
    const pages: number[][] = [];
    // A directory is a count of two bytes, 14 entries of 12 bytes and the offset of the next one,
    // which thus stands at 2 + 14 * 12 = 170. An offset of 0 ends the chain.
    for (let block = view.getUint32(4, true); block > 0; block = view.getUint32(block + 170, true)) {
      const entry = (tag: number) => {
        const index = Array.from({ length: 14 }, (_, n) => view.getUint16(block + 2 + n * 12, true)).indexOf(tag);
        const place = block + 2 + index * 12;
        const count = view.getUint32(place + 4, true);
        const value = view.getUint32(place + 8, true);
        // A single value stands in the entry itself; several stand elsewhere, and the entry holds
        // their offset.
        return count === 1 ? [value] : Array.from({ length: count }, (_, n) => view.getUint32(value + n * 4, true));
      };
      const lengths = entry(279);
      const strips = entry(273).map((offset, index) => file.subarray(offset, offset + lengths[index]));
      // Strips are unpacked one by one, since each is packed on its own.
      pages.push(strips.flatMap((strip) => (compression === "none" ? [...strip] : unpackBits(strip))));
    }
    const rgb = ({ rgba }: typeof tall) => [...rgba].filter((_, index) => index % 4 < 3);
    expect(pages).toEqual([rgb(tall), rgb(small)]);
  }
  await expect(writeTiff([])).rejects.toThrow("No pages to save");
  // Nine pixels need 36 bytes of a row, but the picture has only 12.
  await expect(writeTiff([{ ...small, width: 9 }])).rejects.toThrow("The page image is not valid");
});

const ghostscript = findProgram("gs");

test.skipIf(!ghostscript).each([2, 3] as const)("Ghostscript draws the pages of a level %d file", async (level) => {
  const picture = { width: 4, height: 2, px: 4, py: 2, rgb: Uint8Array.from({ length: 24 }, (_, index) => index * 10) };
  const drawn = {
    width: 4,
    height: 2,
    px: 0,
    py: 0,
    rgb: new Uint8Array(),
    vector: "1 0 0 setrgbcolor 0 0 4 2 rectfill\n",
  };
  const file = await writeRasterPostScript([picture, drawn], { level, title: "Plan (A)" });
  // At 72 dpi a point is one pixel, so a page of 4 by 2 points comes out as 8 pixels, or 24 bytes.
  const options = ["-q", "-dBATCH", "-dNOPAUSE", "-dSAFER", "-sDEVICE=ppmraw", "-r72", "-sOutputFile=-", "-"];
  const output = execFileSync(ghostscript!, options, { input: file });
  // Latin-1 keeps one character for each byte, so the output can be split at the image headers and
  // turned back into bytes unchanged.
  const pixels = output
    .toString("latin1")
    .split(/P6[\s\S]*?255\n/)
    .slice(1);
  expect(pixels.map((page) => [...Buffer.from(page, "latin1")])).toEqual([
    [...picture.rgb],
    Array.from({ length: 24 }, (_, index) => (index % 3 === 0 ? 255 : 0)),
  ]);
});
