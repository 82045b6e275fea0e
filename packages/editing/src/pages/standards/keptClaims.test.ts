/*
 * Each row converts one small plan to a standard, changes the result and checks what becomes of
 * its claim. The claim is read three times: through `withTrueClaims` on the fresh file, directly
 * after the change, and directly on what `withTrueClaims` then gives back. The rows share the plan
 * and the ICC profile, and each converts the plan anew.
 */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { markupsAsUpdate } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { joinBytes } from "@quorvel/core/bytes";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { addStamps } from "../output/stamps/pageStamps";
import { rotateFilePages } from "../sequence/pageGeometry";
import { testPage, testPdf, testStream } from "../testPdfs";
import { readDocProps } from "./document-properties/documentProperties";
import { readClaims } from "./fileClaims";
import { withTrueClaims } from "./keptClaims";
import { toPdfA } from "./pdfA";
import { toPdfX } from "./pdfX";
import type { PdfXPart } from "./pdfXStandards";

const profile = new Uint8Array(
  readFileSync(fileURLToPath(new URL("../../../../../public/icc/coated-press.icc", import.meta.url))),
);
const plan = testPdf({ 3: testPage("/Contents 4 0 R /Resources << >>"), 4: testStream("0 g 0 0 9 9 re f") });
const forPress = (part: PdfXPart) => toPdfX(plan, { part, profile });

/**
 * The update holds only what goes behind the file, so the two are joined to make a whole one.
 */
async function withSquare(file: Uint8Array): Promise<Uint8Array> {
  const square = createAnnotation("square", { page: 0, box: { x1: 9, y1: 9, x2: 60, y2: 50 }, rotation: 0 });
  return joinBytes([file, (await markupsAsUpdate(file, [square], { fonts: null }))!]);
}

// The last value tells whether the claim outlives the change. The same square leaves PDF/A-2b and
// PDF/E-1 standing but ends PDF/X-1a and PDF/X-4.
test.each([
  ["PDF/A-2b", "a square", () => toPdfA(plan, { part: "2b" }), withSquare, true],
  ["PDF/A-2b", "a turned page", () => toPdfA(plan, { part: "2b" }), (file) => rotateFilePages(file, [0], 90), true],
  [
    "PDF/A-3b",
    "letters without their font",
    () => toPdfA(plan, { part: "3b" }),
    (file) => addStamps(file, { kind: "Watermark", text: "Draft" }),
    false,
  ],
  ["PDF/X-1a", "a square", () => forPress("x1a"), withSquare, false],
  ["PDF/X-3", "a turned page", () => forPress("x3"), (file) => rotateFilePages(file, [0], 90), false],
  ["PDF/X-4", "a square", () => forPress("x4"), withSquare, false],
  ["PDF/E-1", "a square", () => forPress("e1"), withSquare, true],
] satisfies [string, string, () => Promise<{ bytes: Uint8Array }>, typeof withSquare, boolean][])(
  "%s with %s",
  async (standard, _, convert, change, isKept) => {
    const { bytes } = await convert();
    // `toBe` asks for the same array, not just equal bytes: a file that is right in its claim
    // isn't copied.
    expect(await withTrueClaims(bytes)).toBe(bytes);
    const changed = await change(bytes);
    const claimsOf = async (file: Uint8Array) => (await readClaims(bytesAsBlob(file)))?.standards;
    // The change itself leaves the claim in place, even where it is no longer true.
    expect(await claimsOf(changed)).toEqual([standard]);

    const written = await withTrueClaims(changed);
    expect(await claimsOf(written)).toEqual(isKept ? [standard] : undefined);
    // A withdrawal is only appended, so the changed file must still be the beginning of the
    // result.
    expect(written.subarray(0, changed.length)).toEqual(changed);
    expect(faultsOf(written)).toBe("");
    // `pdfa` is left out of the comparison because a withdrawal may remove it; all other
    // properties must survive.
    const { pdfa: _pdfa, ...before } = await readDocProps(changed);
    expect(await readDocProps(written)).toMatchObject(before);
  },
);
