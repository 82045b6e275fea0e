import { viewBytes } from "@quorvel/core/bytes";
import { PagesError } from "../../frame/pagesError";
import { findTag, isProfile, profileSpace, textAt } from "./profileFile";
import { linearLight } from "./srgbProfile";

const MAX_PROFILE_BYTES = 8 * 1024 * 1024;
const MAX_DESCRIPTION = 200;

/** What a printer's profile says of itself; null for bytes that are no profile of a four-colour printer. */
export function cmykProfileInfo(bytes: Uint8Array): { readonly description: string } | null {
  const isPrinter = bytes.length <= MAX_PROFILE_BYTES && isProfile(bytes) && textAt(bytes, 12, 4) === "prtr";
  if (!isPrinter || profileSpace(bytes) !== "CMYK") return null;
  const tag = findTag(bytes, "desc");
  if (!tag || tag.offset + 12 > bytes.length) return { description: "" };
  const start = tag.offset + 12;
  const length = Math.min(viewBytes(bytes).getUint32(tag.offset + 8), MAX_DESCRIPTION, bytes.length - start);
  return { description: textAt(bytes, start, Math.max(0, length - 1)) };
}

/** Turns colours into inks. Components are 0 to 1. */
export interface InkConverter {
  rgbToCmyk(red: number, green: number, blue: number): readonly number[];
  /** Lightness is 0 to 100. */
  labToCmyk(lightness: number, a: number, b: number): readonly number[];
}

/** Turns colours of the screen into inks by a press profile. Grey and black stay black ink alone. */
export function makeCmm(profile: Uint8Array): InkConverter {
  if (!cmykProfileInfo(profile)) throw refused("is not a CMYK printer profile");
  const table = inkTable(profile);
  return {
    rgbToCmyk(red, green, blue) {
      if (red === green && green === blue) return [0, 0, 0, clamped(1 - red)];
      return inksAt(table, labOf(red, green, blue));
    },
    labToCmyk: (...colour) => inksAt(table, colour),
  };
}

const refused = (fault: string) => new PagesError("range", `The output profile ${fault}.`);
const refusedTable = (fault: string) => new PagesError("range", `The output profile's table ${fault}.`);

const clamped = (value: number) => Math.min(1, Math.max(0, value));

/** Leads from a colour to inks: a curve for each axis, a grid of inks, and a curve for each ink. */
interface InkTable {
  readonly inputs: readonly Float32Array[];
  readonly gridPoints: number;
  readonly grid: Float32Array;
  readonly outputs: readonly Float32Array[];
}

const AXES = 3;
const INKS = 4;
const TABLE_HEADER = 52;

function inkTable(profile: Uint8Array): InkTable {
  // The first is for colours measured as they are, the second for those seen by eye.
  const tag = findTag(profile, "B2A1") ?? findTag(profile, "B2A0");
  const isWhole = tag && tag.size >= TABLE_HEADER && tag.offset + tag.size <= profile.length;
  if (!isWhole || textAt(profile, tag.offset, 4) !== "mft2") throw refused("has no 16-bit Lab to CMYK table");
  const bytes = profile.subarray(tag.offset, tag.offset + tag.size);
  const view = viewBytes(bytes);
  const gridPoints = bytes[10];
  if (bytes[8] !== AXES || bytes[9] !== INKS || gridPoints < 2) throw refusedTable("is not Lab to CMYK");
  const [inputLength, outputLength] = [view.getUint16(48), view.getUint16(50)];
  const gridLength = gridPoints ** AXES * INKS;
  const length = TABLE_HEADER + 2 * (AXES * inputLength + gridLength + INKS * outputLength);
  if (inputLength < 2 || outputLength < 2 || length > bytes.length) throw refusedTable("is cut short");
  let at = TABLE_HEADER;
  const next = (count: number) => {
    const values = Float32Array.from({ length: count }, (_, index) => view.getUint16(at + 2 * index) / 65535);
    at += 2 * count;
    return values;
  };
  const inputs = Array.from({ length: AXES }, () => next(inputLength));
  const grid = next(gridLength);
  return { inputs, gridPoints, grid, outputs: Array.from({ length: INKS }, () => next(outputLength)) };
}

/** From linear light to the colour as the eye takes it, each row divided by its part of the white. */
const TO_WHITE = [
  [0.4360747 / 0.9642, 0.3850649 / 0.9642, 0.1430804 / 0.9642],
  [0.2225045, 0.7168786, 0.0606169],
  [0.0139322 / 0.8249, 0.0971045 / 0.8249, 0.7141733 / 0.8249],
];

type Triple = readonly [number, number, number];

/** Lightness, green to red and blue to yellow. */
function labOf(...colour: Triple): Triple {
  const [red, green, blue] = colour.map(linearLight);
  const [x, y, z] = TO_WHITE.map((row) => eyeCurve(row[0] * red + row[1] * green + row[2] * blue));
  return [116 * y - 16, 500 * (x - y), 200 * (y - z)];
}

function eyeCurve(value: number): number {
  return value > 216 / 24389 ? Math.cbrt(value) : ((24389 / 27) * value + 16) / 116;
}

/** How the older profiles write a whole unit. */
const UNIT = 65280 / 65535;

function inksAt({ inputs, gridPoints, grid, outputs }: InkTable, [light, a, b]: Triple): number[] {
  const places = [light / 100, (a + 128) / 255, (b + 128) / 255].map(
    (value, axis) => curveValue(inputs[axis], value * UNIT) * (gridPoints - 1),
  );
  const cells = places.map((place) => Math.min(gridPoints - 2, Math.max(0, Math.floor(place))));
  const parts = places.map((place, axis) => clamped(place - cells[axis]));
  const inks = [0, 0, 0, 0];
  for (let corner = 0; corner < 8; corner++) {
    let weight = 1;
    let point = 0;
    for (let axis = 0; axis < AXES; axis++) {
      const step = (corner >> axis) & 1;
      weight *= step ? parts[axis] : 1 - parts[axis];
      point = point * gridPoints + cells[axis] + step;
    }
    if (weight === 0) continue;
    for (let ink = 0; ink < INKS; ink++) inks[ink] += weight * grid[point * INKS + ink];
  }
  return inks.map((ink, index) => clamped(curveValue(outputs[index], ink)));
}

function curveValue(curve: Float32Array, value: number): number {
  const place = clamped(value) * (curve.length - 1);
  const below = Math.min(Math.floor(place), curve.length - 2);
  return curve[below] + (curve[below + 1] - curve[below]) * (place - below);
}
