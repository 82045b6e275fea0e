import { viewBytes } from "@quorvel/core/bytes";
import { contentBytes } from "../../content/streams/streamTokens";

const HEADER_LENGTH = 128;
const FIRST_DATA = 240;
const CREATED = [2026, 11, 20, 0, 0, 0];
/** The white that profiles are told against. */
const WHITE = [0.9642, 1, 0.8249];
const CURVE_POINTS = 1024;

let profile: Uint8Array | null = null;

/** The colours of screens, as a profile to put into files. It is always the same array: leave it as it is. */
export function srgbProfile(): Uint8Array {
  profile ??= builtProfile();
  return profile;
}

/** What a component of a colour stands for in light. Both are 0 to 1. */
export function linearLight(component: number): number {
  return component <= 0.04045 ? component / 12.92 : ((component + 0.055) / 1.055) ** 2.4;
}

/** The component that gives so much light. */
export function screenValue(light: number): number {
  return light <= 0.0031308 ? 12.92 * light : 1.055 * light ** (1 / 2.4) - 0.055;
}

function builtProfile(): Uint8Array {
  const curve = curveData();
  const tags: readonly (readonly [string, Uint8Array])[] = [
    ["desc", descriptionData("Quorvel sRGB")],
    ["cprt", contentBytes("text\0\0\0\0No copyright, use freely\0")],
    ["wtpt", placeData(WHITE)],
    ["rXYZ", placeData([0.4361, 0.2225, 0.0139])],
    ["gXYZ", placeData([0.3851, 0.7169, 0.0971])],
    ["bXYZ", placeData([0.1431, 0.0606, 0.7141])],
    ["rTRC", curve],
    ["gTRC", curve],
    ["bTRC", curve],
  ];
  const places = new Map<Uint8Array, number>();
  let end = FIRST_DATA;
  for (const [, data] of tags) {
    if (places.has(data)) continue;
    const start = Math.ceil(end / 4) * 4;
    places.set(data, start);
    end = start + data.length;
  }
  const bytes = new Uint8Array(end);
  const view = viewBytes(bytes);
  writeHeader(bytes, view);
  view.setUint32(HEADER_LENGTH, tags.length);
  tags.forEach(([name, data], index) => {
    const at = HEADER_LENGTH + 4 + 12 * index;
    bytes.set(contentBytes(name), at);
    view.setUint32(at + 4, places.get(data)!);
    view.setUint32(at + 8, data.length);
    bytes.set(data, places.get(data)!);
  });
  return bytes;
}

function writeHeader(bytes: Uint8Array, view: DataView): void {
  view.setUint32(0, bytes.length);
  view.setUint32(8, 0x02100000);
  bytes.set(contentBytes("mntrRGB XYZ "), 12);
  for (const [index, part] of CREATED.entries()) view.setUint16(24 + 2 * index, part);
  bytes.set(contentBytes("acsp"), 36);
  writeFixed(view, 68, WHITE);
}

/** Numbers of 32 bits, half of them behind the point. */
function writeFixed(view: DataView, start: number, numbers: readonly number[]): void {
  for (const [index, number] of numbers.entries()) view.setInt32(start + 4 * index, Math.round(number * 65536));
}

/** A text in its short form, followed by the empty places of two longer ones. */
function descriptionData(text: string): Uint8Array {
  const bytes = new Uint8Array(text.length + 91);
  bytes.set(contentBytes(`desc\0\0\0\0\0\0\0\0${text}`));
  viewBytes(bytes).setUint32(8, text.length + 1);
  return bytes;
}

function placeData(numbers: readonly number[]): Uint8Array {
  const bytes = new Uint8Array(20);
  bytes.set(contentBytes("XYZ "));
  writeFixed(viewBytes(bytes), 8, numbers);
  return bytes;
}

function curveData(): Uint8Array {
  const bytes = new Uint8Array(12 + 2 * CURVE_POINTS);
  const view = viewBytes(bytes);
  bytes.set(contentBytes("curv"));
  view.setUint32(8, CURVE_POINTS);
  for (let point = 0; point < CURVE_POINTS; point++) {
    view.setUint16(12 + 2 * point, Math.round(65535 * linearLight(point / (CURVE_POINTS - 1))));
  }
  return bytes;
}
