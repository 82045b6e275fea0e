/*
 * Checks how the default layer configuration is read into ids, with well-formed lists, stray
 * entries, no configuration at all and an order that contains itself.
 */
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf } from "../../testPdfs";
import { layerFactsOf } from "./layerFacts";

const group = (name: string) => `<< /Type /OCG /Name (${name}) >>`;
const layers = { 3: testPage(), 5: group("Walls"), 6: group("Doors"), 7: group("Notes") };

test("the order, the locks and the groups of layers are read", async () => {
  // Covers the three kinds of order entry; the stray 99 is neither a layer nor a list and is
  // dropped.
  const order = "/Order [5 0 R [6 0 R] [(Paper) 7 0 R 99]]";
  const bytes = testPdf(
    layers,
    `/OCProperties << /OCGs [5 0 R 6 0 R 7 0 R] /D << ${order} /Locked [6 0 R 1] /RBGroups [[5 0 R 7 0 R] [6 0 R]] >> >>`,
  );
  expect(layerFactsOf(await loadPdf(bytes))).toEqual({
    locked: ["6R"],
    rbGroups: [["5R", "7R"]],
    order: ["5R", ["6R"], { name: "Paper", order: ["7R"] }],
  });
});

test("a file without layers, and one whose order leads back to itself, do no harm", async () => {
  const none = { locked: [], rbGroups: [], order: [] };
  expect(layerFactsOf(await loadPdf(testPdf(layers)))).toEqual(none);
  // Each level holds itself twice, so a depth limit alone would still allow endless doubling; the
  // entry budget shared by all levels ends the walk.
  const endless = testPdf({ ...layers, 8: "[8 0 R 8 0 R]" }, "/OCProperties << /D << /Order 8 0 R >> >>");
  expect(layerFactsOf(await loadPdf(endless)).locked).toEqual([]);
});
