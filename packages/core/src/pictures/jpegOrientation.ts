import { viewBytes } from "../bytes";
import type { Matrix, Size } from "../geometry/geometry";
import { IDENTITY_MATRIX } from "../geometry/matrix";
import { jpegSegments } from "./jpegSegments";
import { pictureType } from "./pictureHeader";

const APP1 = 0xe1;
const EXIF = [0x45, 0x78, 0x69, 0x66, 0, 0];
const LITTLE_ENDIAN = 0x4949;
const ORIENTATION = 0x0112;
const ENTRY_BYTES = 12;

/** By the number that cameras write: from the picture as it is stored to how they held it, both in a unit square. */
const WAYS: Readonly<Record<number, Matrix>> = {
  2: [-1, 0, 0, 1, 1, 0],
  3: [-1, 0, 0, -1, 1, 1],
  4: [1, 0, 0, -1, 0, 1],
  5: [0, -1, -1, 0, 1, 1],
  6: [0, -1, 1, 0, 0, 1],
  7: [0, 1, 1, 0, 0, 0],
  8: [0, 1, -1, 0, 1, 0],
};

/** How a picture file has to be turned and mirrored to stand upright, within the unit square that it fills. */
export function uprightWay(bytes: Uint8Array): Matrix {
  return (pictureType(bytes) === "jpg" && WAYS[orientationOf(bytes)]) || IDENTITY_MATRIX;
}

/** The sides of a picture once it is turned so. */
export function turnedSize({ width, height }: Size, [a]: Matrix): Size {
  return a === 0 ? { width: height, height: width } : { width, height };
}

/** 1 where the file doesn't tell. */
function orientationOf(bytes: Uint8Array): number {
  for (const { marker, start, end } of jpegSegments(bytes)) {
    if (marker !== APP1 || end > bytes.length || !EXIF.every((byte, at) => bytes[start + at] === byte)) continue;
    const view = viewBytes(bytes.subarray(start + EXIF.length, end));
    if (view.byteLength < 8) return 1;
    const isLittle = view.getUint16(0) === LITTLE_ENDIAN;
    const list = view.getUint32(4, isLittle);
    const count = list + 2 <= view.byteLength ? view.getUint16(list, isLittle) : 0;
    for (let entry = 0, at = list + 2; entry < count && at + ENTRY_BYTES <= view.byteLength; entry++, at += ENTRY_BYTES)
      if (view.getUint16(at, isLittle) === ORIENTATION) return view.getUint16(at + 8, isLittle);
    return 1;
  }
  return 1;
}
