/*
 * Tests that unfit pictures are refused with the right sentence, and that a logo is placed upright
 * on plain and turned pages. Both work from one tiny PNG, whose header is rewritten to claim other
 * sizes.
 */
import { drawnContents } from "@quorvel/editing/pages/output/testContent";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { checkLogo, stampLogo } from "./logo";

const PNG = "iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAYAAAD0In+KAAAAEUlEQVR4nGP4z8Dwn+E/AwMADfYC/uHEVfwAAAAASUVORK5CYII=";
const png = Uint8Array.from(atob(PNG), (letter) => letter.charCodeAt(0));

function header(width: number, height: number): Uint8Array {
  const bytes = png.slice();
  // A PNG holds its width at byte 16 and its height at byte 20, high byte first, which is how
  // setUint32 writes by default. The slice above keeps the shared picture unchanged.
  new DataView(bytes.buffer).setUint32(16, width);
  new DataView(bytes.buffer).setUint32(20, height);
  return bytes;
}

// The first array is one byte over the limit, and 4097 is one pixel over.
test.each([
  [new Uint8Array(2_097_153), "The logo is larger than 2 MB"],
  [new TextEncoder().encode("GIF89a, and some more bytes"), "The logo must be a PNG or JPEG picture"],
  [header(0, 5), "The logo's size could not be read"],
  [header(5, 4097), "The logo is larger than 4096 pixels on a side"],
])("a picture that is no logo (%#)", (bytes, message) => {
  expect(() => checkLogo(bytes)).toThrow(message);
});

test("a logo stands upright in its corner, also on a turned page", async () => {
  const plan = testPdf({ 3: testPage("", "0 0 600 400"), 4: testPage("/Rotate 90", "0 0 600 400") });
  const place = { position: "top-left", width: 100, allowSigned: false };
  const { bytes, pages } = await stampLogo(plan, checkLogo(png), place);
  expect(pages).toBe(2);
  const contents = await drawnContents(bytes);
  // The logo is 100 by 50, so its lower edge lies at 400 - 36 - 50 = 314.
  expect(contents[0]).toContain("100 0 0 50 36 314 cm");
  // Its top is the left edge of the page as it is stored.
  expect(contents[1]).toContain("0 100 -50 0 86 36 cm");
});
