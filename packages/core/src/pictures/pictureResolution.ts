import { joinBytes, viewBytes } from "../bytes";
import { crc32 } from "../zip/crc32";
import { jpegSegments } from "./jpegSegments";
import { pictureType } from "./pictureHeader";

const INCHES_PER_METRE = 1 / 0.0254;
/** The first chunk, which the resolution may follow, always ends here. */
const PNG_HEADER_END = 33;
const PER_METRE = 1;
const JFIF = [0x4a, 0x46, 0x49, 0x46, 0];
const PER_INCH = 1;

/** The PNG or JPEG file with its resolution, by which other programs know how large the picture is on paper. */
export function withResolution(bytes: Uint8Array, dpi: number): Uint8Array {
  return pictureType(bytes) === "png" ? pngWith(bytes, dpi) : jpegWith(bytes, dpi);
}

function pngWith(bytes: Uint8Array, dpi: number): Uint8Array {
  const chunk = new Uint8Array(21);
  const view = viewBytes(chunk);
  const pixels = Math.round(dpi * INCHES_PER_METRE);
  view.setUint32(0, 9);
  chunk.set([0x70, 0x48, 0x59, 0x73], 4); // "pHYs"
  view.setUint32(8, pixels);
  view.setUint32(12, pixels);
  view.setUint8(16, PER_METRE);
  view.setUint32(17, crc32(chunk.subarray(4, 17)));
  return joinBytes([bytes.subarray(0, PNG_HEADER_END), chunk, bytes.subarray(PNG_HEADER_END)]);
}

/** Every browser writes the head that holds it. */
function jpegWith(bytes: Uint8Array, dpi: number): Uint8Array {
  const [first] = jpegSegments(bytes);
  if (!first || !JFIF.every((byte, index) => bytes[first.start + index] === byte)) return bytes;
  const told = bytes.slice();
  const view = viewBytes(told);
  view.setUint8(first.start + 7, PER_INCH);
  view.setUint16(first.start + 8, dpi);
  view.setUint16(first.start + 10, dpi);
  return told;
}
