import { jpegSize } from "@quorvel/core/pictures/jpegSegments";
import { decode, encode } from "jpeg-js";
import { decodeJpegStrips } from "./jpegStrips";
import type { Pixels } from "./resizePixels";

/** Of a picture that is held whole. */
export const MAX_PIXELS = 36_000_000;
/** For pictures whose colours are stored one after the other. The decoder takes up to 18 bytes for each pixel, and a browser can spare this. */
const MAX_MEGABYTES = 512;
const MAX_SCANS = 64;

const [START_OF_IMAGE, END_OF_IMAGE, START_OF_SCAN] = [0xd8, 0xd9, 0xda];
const isRestart = (marker: number) => marker >= 0xd0 && marker <= 0xd7;

/** Decodes to red, green and blue whatever the picture has. Null for one that can't be read whole. */
export function decodeJpeg(bytes: Uint8Array, isTransformed?: boolean): Pixels | null {
  const scans = countJpegScans(bytes);
  if (scans < 1 || scans > MAX_SCANS) return null;
  return decodeStrips(bytes, isTransformed) ?? decodeAnyJpeg(bytes, isTransformed);
}

function decodeStrips(bytes: Uint8Array, isTransformed: boolean | undefined): Pixels | null {
  const { width, height } = jpegSize(bytes) ?? { width: 0, height: 0 };
  if (width * height === 0 || width * height > MAX_PIXELS) return null;
  const data = new Uint8Array(width * height * 3);
  let at = 0;
  const isWhole = decodeJpegStrips(bytes, isTransformed, (rows) => {
    if (rows.comps === 3) data.set(rows.data, at);
    else for (const [index, sample] of rows.data.entries()) data.fill(sample, at + 3 * index, at + 3 * index + 3);
    at += rows.width * rows.height * 3;
    return true;
  });
  return isWhole ? { data, width, height, comps: 3 } : null;
}

function decodeAnyJpeg(bytes: Uint8Array, isTransformed: boolean | undefined): Pixels | null {
  try {
    const { width, height, data } = decode(bytes, {
      useTArray: true,
      formatAsRGBA: false,
      tolerantDecoding: false,
      colorTransform: isTransformed,
      maxResolutionInMP: MAX_PIXELS / 1e6,
      maxMemoryUsageInMB: MAX_MEGABYTES,
    });
    return data.length === width * height * 3 ? { data, width, height, comps: 3 } : null;
  } catch {
    return null; // the decoder throws at the first error
  }
}

/** `quality` is 1 to 100. */
export function encodeJpeg({ data, width, height }: Pixels, quality: number): Uint8Array {
  const opaque = new Uint8Array(width * height * 4).fill(255);
  for (let from = 0, to = 0; to < opaque.length; from += 3, to += 4) {
    opaque[to] = data[from];
    opaque[to + 1] = data[from + 1];
    opaque[to + 2] = data[from + 2];
  }
  return withBuffer(() => new Uint8Array(encode({ data: opaque, width, height }, quality).data));
}

/** The encoder hands out its bytes as a Buffer, which browsers don't have. */
function withBuffer<Result>(run: () => Result): Result {
  const scope = globalThis as { Buffer?: unknown };
  if (scope.Buffer) return run();
  scope.Buffer = Uint8Array;
  try {
    return run();
  } finally {
    delete scope.Buffer;
  }
}

/** How many passes a picture is stored in; each costs the decoder a whole one. 0 for what is no sound JPEG. */
export function countJpegScans(bytes: Uint8Array): number {
  if (bytes[0] !== 0xff || bytes[1] !== START_OF_IMAGE) return 0;
  let scans = 0;
  for (let at = 2; at + 1 < bytes.length && scans <= MAX_SCANS; ) {
    if (bytes[at] !== 0xff) return 0;
    const marker = bytes[at + 1];
    if (marker === END_OF_IMAGE) break;
    if (marker === 0xff) at++;
    else if (marker === 1 || isRestart(marker)) at += 2;
    else {
      const length = 256 * bytes[at + 2] + bytes[at + 3];
      if (!(length >= 2)) return 0;
      at += 2 + length;
      if (marker !== START_OF_SCAN) continue;
      scans++;
      at = scanEnd(bytes, at);
    }
  }
  return scans;
}

function scanEnd(bytes: Uint8Array, from: number): number {
  for (let at = bytes.indexOf(0xff, from); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const next = bytes[at + 1];
    if (next !== 0 && next !== 0xff && !isRestart(next)) return at;
  }
  return bytes.length;
}
