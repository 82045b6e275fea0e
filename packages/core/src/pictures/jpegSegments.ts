import { joinBytes } from "../bytes";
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

const START_OF_SCAN = 0xda;

/** The segments before the picture itself. */
export function headSegments(bytes: Uint8Array): readonly JpegSegment[] {
  const segments: JpegSegment[] = [];
  for (const segment of jpegSegments(bytes)) {
    if (segment.marker === START_OF_SCAN) break;
    segments.push(segment);
  }
  return segments;
}

const [APP0, APP15, COMMENT] = [0xe0, 0xef, 0xfe];
/** The file's format, the colour profile, and how the colours are stored. */
const NEEDED_FOR_PICTURE: readonly number[] = [APP0, 0xe2, 0xee];

/** Whether it tells of a photo: where, when and by whom it was taken, remarks, or a small copy of it. */
export function isPhotoNote({ marker }: JpegSegment): boolean {
  return marker === COMMENT || (marker >= APP0 && marker <= APP15 && !NEEDED_FOR_PICTURE.includes(marker));
}

/** The file without some of the segments before its picture; the very bytes when there are none. */
export function withoutSegments(bytes: Uint8Array, isDropped: (segment: JpegSegment) => boolean): Uint8Array {
  const kept: Uint8Array[] = [];
  let from = 0;
  for (const { start, end } of headSegments(bytes).filter(isDropped)) {
    kept.push(bytes.subarray(from, start - 4)); // its marker and length stand before it
    from = end;
  }
  return from === 0 ? bytes : joinBytes([...kept, bytes.subarray(from)]);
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

/** Where a JPEG file that begins at `start` ends; null when it has no end, or is none. */
export function jpegEnd(bytes: Uint8Array, start: number): number | null {
  const [marker, imageEnd] = [0xff, 0xd9];
  if (bytes[start] !== marker || bytes[start + 1] !== SOI) return null;
  const isRestart = (code: number) => code >= RST0 && code < SOI;
  for (let at = start + 2; at < bytes.length; ) {
    if (bytes[at] !== marker) return null;
    while (bytes[at] === marker) at++;
    const code = bytes[at++];
    if (code === imageEnd) return at;
    if (code === TEM || code === SOI || isRestart(code)) continue;
    const length = bytes[at] * 256 + bytes[at + 1];
    if (!(length >= 2)) return null;
    at += length;
    if (code !== START_OF_SCAN) continue;
    while (at < bytes.length) {
      const following = bytes[at + 1];
      if (bytes[at] === marker && following !== 0 && following !== marker && !isRestart(following)) break;
      at++;
    }
  }
  return null;
}
