/*
 * Moves single objects through the drawing order of small pages and checks both what is shown and
 * which operators are written. An object must keep its place, colour, font, crop and layer
 * although the state around its new position differs. Ids hold the index of the drawing operator
 * in the content, counted from 0, so any change to a test's content may shift them.
 */
import { expect, test } from "vitest";
import { testStream } from "../../pages/testPdfs";
import { reorderPageObject } from "./drawingOrder";
import { listPageObjects } from "./page-objects/listPageObjects";
import { contentOf, shownOn, testDrawing } from "./testDrawings";

/**
 * The operators of the texts a, b and c have the indexes 5, 6 and 16. Under the halving matrix, a
 * stands at 10 10 and the boxes at 10 10 and 45 45; for c the inner doubling cancels the halving,
 * which leaves 12 12.
 */
const CONTENT =
  "0.5 0 0 0.5 0 0 cm 1 0 0 rg BT /F 20 Tf 20 20 Td (a) Tj (b) Tj ET 0 g 20 20 20 20 re f q 2 0 0 2 0 0 cm BT /F 10 Tf 12 12 Td (c) Tj ET Q 90 90 9 9 re f";

test.each([
  ["t5", "front", ["b 16 10", "c 12 12", "a 10 10"], "Tj f Tj f Tj"],
  ["t5", "back", ["a 10 10", "b 16 10", "c 12 12"], "Tj Tj f Tj f"],
  ["t5", "forward", ["b 16 10", "a 10 10", "c 12 12"], "Tj f Tj Tj f"],
  ["t16", "backward", ["a 10 10", "b 16 10", "c 12 12"], "Tj Tj Tj f f"],
  ["t16", "forward", ["a 10 10", "b 16 10", "c 12 12"], "Tj Tj f f Tj"],
] as const)("%s goes %s and keeps its place", async (id, step, texts, order) => {
  const document = await testDrawing(CONTENT);
  reorderPageObject(document, 0, id, step);
  // Texts are listed before boxes here, so how the two kinds alternate shows only in the operators
  // checked below.
  expect(shownOn(document)).toEqual([...texts, "f 10 10", "f 45 45"]);
  expect(
    contentOf(document)
      .match(/\bTj\b|\bf\b/g)
      ?.join(" "),
  ).toBe(order);
});

// A text that leaves its layer's section gets a new pair around it with the same layer, and the
// old pair stays behind empty. The plain mark /P doesn't go along.
test.each([
  ["past another layer", "/OC /A BDC a EMC /OC /B BDC f f EMC f", "forward", "/A EMC /B f f EMC /A Tj EMC f"],
  ["within its own layer", "/OC /A BDC a f f EMC", "forward", "/A f Tj f EMC"],
  ["into another part of its layer", "/OC /A BDC a EMC /OC /A BDC f f EMC", "forward", "/A EMC /A f Tj f EMC"],
  ["before another layer", "/OC /B BDC f f EMC /OC /A BDC a EMC", "backward", "/A Tj EMC /B f f EMC /A EMC"],
  ["past a marked text", "a /P BMC f f EMC f", "forward", "BMC f f EMC Tj f"],
  ["to the front", "/OC /A BDC /P BMC a EMC EMC f", "front", "/A BMC EMC EMC f /A Tj EMC"],
] as const)("an object that goes %s is hidden with its own layer alone", async (_, parts, step, order) => {
  const content = parts.replace("a", "BT /F 20 Tf 20 20 Td (a) Tj ET").replace(/\bf\b/g, "20 20 20 20 re f");
  const document = await testDrawing(content);
  // The number of operators before Tj is the index of Tj itself: BDC, BT, Tf and Td make it t4.
  const place = content.split("Tj")[0]!.match(/\b(BDC|BMC|EMC|BT|Tf|Td|re|f)\b/g)!.length;
  reorderPageObject(document, 0, `t${place}`, step);
  expect(
    contentOf(document)
      .match(/\/[AB](?= BDC)|\b(BMC|EMC|Tj|f)\b/g)
      ?.join(" "),
  ).toBe(order);
});

test("a text keeps a font that a graphics state has chosen", async () => {
  const state = "/ExtGState << /X << /Font [5 0 R 10] >> >>";
  const font = "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>";
  const document = await testDrawing("/X gs BT 20 20 Td (a) Tj ET 20 20 5 5 re f", state, { 5: font });
  reorderPageObject(document, 0, "t3", "front");
  // The font comes from the graphics state, so that state is set again beside the moved text and
  // no Tf is written.
  expect(contentOf(document)).toMatch(/re f q .*\/X gs .*\(a\) Tj ET Q$/);
  expect(contentOf(document)).not.toContain("Tf");
});

test("a picture looks the same wherever it is drawn: its colour, transparency, crop and ground", async () => {
  const content =
    "1 0 0 rg 8 8 9 9 re f 2 0 0 2 0 0 cm q /X gs 0 g 5 5 9 9 re f 1 g q 9 0 0 9 5 5 cm /Im Do Q Q 0 0 1 rg";
  // A stencil is painted in the current fill colour, so the move has to take 1 g along as well.
  const stencil = testStream("x", "/Subtype /Image /Width 1 /Height 1 /ImageMask true");
  const resources = "/XObject << /Im 5 0 R >> /ExtGState << /X << /ca 0.5 >> >>";
  const document = await testDrawing(content, resources, { 5: stencil });
  reorderPageObject(document, 0, "i12", "front");
  // The page ends with its doubling still in force, so 0.5 undoes it before the old matrices are
  // repeated. The box beneath the picture goes along with it.
  expect(contentOf(document)).toMatch(
    /rg q 0.5 0 0 0.5 0 0 cm q 0 g .*2 0 0 2 0 0 cm \/X gs 0 g 5 5 9 9 re f Q q 0 g .*\/X gs 1 g 9 0 0 9 5 5 cm \/Im Do Q Q$/,
  );
  expect(shownOn(document)).toEqual(["picture 10 10", "f 8 8", "f 10 10"]);
  // The crop from 10 to 30 is written in the picture's own unit square: 10 / 50 = 0.2 and 30 / 50
  // = 0.6.
  const cropped = await testDrawing("q 10 10 20 20 re W n q 50 0 0 50 0 0 cm BI /W 1 ID x EI Q Q 1 1 5 5 re f");
  for (const step of ["front", "back"] as const) {
    // The id is looked up anew in each round, since the first move changes the indexes. The second
    // move must not add another crop to the one already written.
    reorderPageObject(cropped, 0, listPageObjects(cropped, 0)[0].id, step);
    expect(
      contentOf(cropped).match(/q (0 g )+50 0 0 50 0 0 cm 0.2 0.2 m 0.6 0.2 l 0.6 0.6 l 0.2 0.6 l h W n BI/g),
    ).toHaveLength(1);
  }
});

test("behind everything else no clip is left, and exact factors stay exact", async () => {
  const document = await testDrawing(
    "q 0 0 1 1 re W n q 0.01417323 0 0 0.01417323 0 0 cm BI /W 1 ID x EI 0 0 1 1 re f",
  );
  // Two q are still open at the end, so two Q come first and end the clip as well. The factor is
  // repeated digit for digit instead of being worked out through an inverse.
  reorderPageObject(document, 0, "i6", "front");
  expect(contentOf(document)).toMatch(/re f Q Q q 0 g 0.01417323 0 0 0.01417323 0 0 cm BI .* EI Q$/);
  // Mode 7 adds the glyphs to the clip without painting them, so moving them would change what is
  // cut off after them.
  const clipping = await testDrawing("BT /F 9 Tf 7 Tr (a) Tj ET");
  expect(() => reorderPageObject(clipping, 0, "t3", "front")).toThrow("text that also clips can only be deleted");
});
