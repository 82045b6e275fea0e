/*
 * Checks in a real browser that text measured on the canvas is as wide as standardTextWidth says,
 * and that rare signs are really drawn. Measuring a text asks for the faces it needs, so both
 * tests measure once, wait for askedFontsSettled, and judge a second measurement.
 */
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { canvasFont } from "@quorvel/viewer/painting/canvasFont";
import { askedFontsSettled, canvasTextMeasurer } from "@quorvel/viewer/painting/textMeasurer";
import { expect, test } from "vitest";
import { loadFontFaces, registerFontFaces } from "./fontFaces";

const FAMILIES = ["Inter", "Roboto", "Open Sans", "Roboto Mono", "Carlito", "Caladea"];
const STYLES = [{}, { bold: true }, { italic: true }, { bold: true, italic: true }];

test("text on the screen is as wide as in saved files, in every font of markups", async () => {
  const fromStyleSheet = document.fonts.size;
  await loadFontFaces();
  registerFontFaces();
  // 12 further faces, 16 Arabic ones and 3 East Asian ones. registerFontFaces adds nothing here,
  // since loadFontFaces has registered them already.
  expect(document.fonts.size - fromStyleSheet).toBe(31);

  const measure = canvasTextMeasurer()!;
  const difference = (text: string, family: string, style: object) => {
    const font = { family, size: 12, ...style };
    return measure(text, font) / standardTextWidth(text, font) - 1;
  };
  for (const text of ["Office fittings, AVATAR To Wa. 1x2 -> 3", "غرفة 12 AV To"]) {
    const differences = () =>
      FAMILIES.flatMap((family) => STYLES.map((style) => [family, style, difference(text, family, style)] as const));
    differences(); // has the remaining faces loaded
    await askedFontsSettled();
    // A share of the width: at 200 px a difference of up to 0.1 px passes.
    expect(differences().filter(([, , share]) => Math.abs(share) > 0.0005)).toEqual([]);
  }
});

test("signs that few machines have fonts for are drawn, and as wide as in saved files", async () => {
  registerFontFaces();
  const measure = canvasTextMeasurer()!;
  const context = document.createElement("canvas").getContext("2d")!;
  const inkOf = (text: string) => {
    context.reset();
    context.font = canvasFont({ family: "Helvetica", size: 40 });
    context.fillText(text, 0, 50);
    return context.getImageData(0, 0, 60, 60).data.join();
  };
  // No character is assigned to this code point, so its picture is that of a missing glyph.
  const missing = inkOf("\u{10ffff}");
  for (const text of ["㎡", "室", "방", "们"]) {
    measure(text, { family: "Helvetica", size: 40 });
    await askedFontsSettled();
    expect(inkOf(text)).not.toBe(missing);
    // The Korean sign is 0.92 of the font size wide, 36.8 at 40, the others a full 40.
    expect(measure(text, { family: "Helvetica", size: 40 })).toBeCloseTo(text === "방" ? 36.8 : 40, 1);
  }
});
