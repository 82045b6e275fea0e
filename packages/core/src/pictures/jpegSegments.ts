import type { Size } from "../geometry/geometry";

export interface JpegSegment {
  readonly marker: number;
  /** Where its contents begin, behind its length. */
  readonly start: number;
  /** They may go on behind the end of bytes that are only the head of a file. */
  readonly end: number;
}

const [TEM, RST0, SOI] = [0x01, 0xd0, 0xd8];
/** They stand among the markers of frames, but begin tables and an extension. */
const NO_FRAMES = [0xc4, 0xc8, 0xcc];

/** The segments of a JPEG file, or of its head. Bytes between them that belong to none are passed over. */
export function* jpegSegments(bytes: Uint8Array): Generator<JpegSegment> {
  for (let at = 2; at + 4 <= bytes.length; ) {
    const marker = bytes[at + 1];
    if (bytes[at] !== 0xff || marker === 0xff) at++;
    else if (marker === TEM || (marker >= RST0 && marker <= SOI)) at += 2;
    else {
      const length = bytes[at + 2] * 256 + bytes[at + 3];
      if (length < 2) return;
      yield { marker, start: at + 4, end: at + 2 + length };
      at += 2 + length;
    }
  }
}

/** What a segment says of the picture's size in pixels; null for one that doesn't begin a frame, or breaks off. */
export function frameSize(bytes: Uint8Array, { marker, start }: JpegSegment): Size | null {
  if (marker < 0xc0 || marker > 0xcf || NO_FRAMES.includes(marker) || start + 5 > bytes.length) return null;
  const numberAt = (at: number) => bytes[start + at] * 256 + bytes[start + at + 1];
  return { width: numberAt(3), height: numberAt(1) };
}

/** The size in pixels of a JPEG file, or of one whose head is given; null when that doesn't tell it. */
export function jpegSize(bytes: Uint8Array): Size | null {
  for (const segment of jpegSegments(bytes)) {
    const size = frameSize(bytes, segment);
    if (size) return size;
  }
  return null;
}
