/*
 * Checks the profile that srgbProfile builds and the inks that makeCmm reads from the press
 * profile. The press file is read once from disk; copies of it with bytes overwritten or the end
 * cut off then drive the refusals and the switch from its first table to its second. The places to
 * overwrite are found by tag name, so they follow the file if its layout moves.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { viewBytes } from "@quorvel/core/bytes";
import { expect, test } from "vitest";
import { PDFX_PROFILE_SHA256 } from "./outputIntents";
import { cmykProfileInfo, makeCmm } from "./pressProfile";
import { findTag } from "./profileFile";
import { srgbProfile } from "./srgbProfile";

const PRESS = new Uint8Array(
  readFileSync(fileURLToPath(new URL("../../../../../../public/icc/coated-press.icc", import.meta.url))),
);

test("the screen's profile has the layout that other programs read", () => {
  const profile = srgbProfile();
  expect([profile.length, viewBytes(profile).getUint32(0), viewBytes(profile).getUint32(128)]).toEqual([2520, 2520, 9]);
  // Data starts at 240 and each block begins at a multiple of 4: cprt ends at 344 + 33 = 377, so
  // wtpt starts at 380. The curve tags share one block, hence the same place twice.
  const places = ["desc", "cprt", "wtpt", "bXYZ", "rTRC", "bTRC"].map((name) => Object.values(findTag(profile, name)!));
  expect(places).toEqual([
    [240, 103],
    [344, 33],
    [380, 20],
    [440, 20],
    [460, 2060],
    [460, 2060],
  ]);
  // The samples start 12 bytes into the curve at 460. Point 512 of 1023 is a component of about
  // 0.5005, which is about 0.2145 of full light.
  expect([0, 512, 1023].map((point) => viewBytes(profile).getUint16(472 + 2 * point))).toEqual([0, 14_057, 65_535]);
});

test("the press profile that comes with the application is the one that is expected", () => {
  expect(createHash("sha256").update(PRESS).digest("hex")).toBe(PDFX_PROFILE_SHA256);
  expect(cmykProfileInfo(PRESS)).toEqual({ description: "Quorvel coated press (FOGRA39)" });
});

test("colours become the inks that print them, and grey stays black", () => {
  const { rgbToCmyk } = makeCmm(PRESS);
  // Steps of 0.05 absorb small differences in interpolation: 0.93 counts as 0.95.
  const inks = (...colour: [number, number, number]) => rgbToCmyk(...colour).map((ink) => Math.round(ink * 20) / 20);
  expect([inks(0.5, 0.5, 0.5), inks(1, 1, 1), inks(0, 0, 0)]).toEqual([
    [0, 0, 0, 0.5],
    [0, 0, 0, 0],
    [0, 0, 0, 1],
  ]);
  // What the makers of the profile's own tools print for these colours.
  expect([inks(1, 0, 0), inks(1, 1, 0), inks(0, 0.6, 0.8)]).toEqual([
    [0, 0.95, 1, 0],
    [0.05, 0, 0.95, 0],
    [0.75, 0.15, 0, 0.1],
  ]);
});

/** The press profile with other bytes at some places. */
function changed(changes: Readonly<Record<number, number | string>>, length = PRESS.length): Uint8Array {
  // A copy, so that PRESS stays whole for the other tests.
  const bytes = PRESS.slice(0, length);
  for (const [at, value] of Object.entries(changes)) {
    bytes.set(typeof value === "string" ? Buffer.from(value) : [value], Number(at));
  }
  return bytes;
}

const table = findTag(PRESS, "B2A1")!.offset;
/** The place of a part's name in the table of parts. */
const named = (name: string) => Buffer.from(PRESS).indexOf(name);

// Both tables are renamed in the third case, since either one would do. 200 grid points would need
// 200 ** 3 * 4 values, far more than the table holds.
test.each([
  [srgbProfile(), "The output profile is not a CMYK printer profile."],
  [new Uint8Array(20), "The output profile is not a CMYK printer profile."],
  [changed({ [named("B2A1")]: "none", [named("B2A0")]: "none" }), "has no 16-bit Lab to CMYK table."],
  [changed({ [table]: "mft1" }), "has no 16-bit Lab to CMYK table."],
  [changed({}, table + 100), "has no 16-bit Lab to CMYK table."],
  [changed({ [table + 9]: 3 }), "table is not Lab to CMYK."],
  [changed({ [table + 10]: 200 }), "table is cut short."],
])("a profile that can't be used is refused: %#", (profile, message) => {
  expect(() => makeCmm(profile)).toThrow(message);
});

test("a profile without the first table is used by its second", () => {
  // Not a grey, which would become black ink without reaching a table.
  const colour = [0.2, 0.4, 0.6] as const;
  const other = makeCmm(changed({ [named("B2A1")]: "none" }));
  expect(other.rgbToCmyk(...colour)).toEqual(makeCmm(PRESS).rgbToCmyk(...colour));
});
