/*
 * Runs whole imports on small PDFs built in memory, then loads the saved bytes again to check page
 * content, the imported form and the layer configuration. The cases cover a new layer, an existing
 * one, layers carried from the source, placement on a turned page, and refusals. Most start from
 * the same drawing and the same choice and change single options.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { decodedStreamBytes, pageContentStreams } from "../../content/streams/storedStreams";
import { contentText } from "../../content/streams/streamTokens";
import { textEntry } from "../../frame/dictionaryEntries";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { layerRefOf } from "../layerIds";
import { importLayerIntoFile, type LayerImport } from "./importAsLayer";
import { layerFactsOf } from "./layerFacts";

const group = (name: string) => `<< /Type /OCG /Name (${name}) >>`;

/**
 * Qvoc1 is already used in the page's resources, so an import has to pick Qvoc2. There is no Order
 * either, so the import has to make one that still lists Walls.
 */
const drawing = testPdf(
  {
    3: testPage("/Contents 4 0 R /Resources << /Properties << /Qvoc1 5 0 R >> >>"),
    4: testStream("1 w"),
    5: group("Walls"),
  },
  "/OCProperties << /OCGs [5 0 R] /D << /ON [5 0 R] >> >>",
);

/** A sheet half as wide, with a layer that shows and one that doesn't. */
const other = testPdf(
  {
    3: testPage("/Contents 4 0 R /Resources << /Properties << /A 5 0 R /B 6 0 R >> >>", "0 0 100 100"),
    4: testStream("/OC /A BDC 1 1 m 2 2 l S EMC /OC /B BDC 7 7 m 8 8 l S EMC"),
    5: group("Walls"),
    6: group("Notes"),
    7: group("Unused"),
  },
  "/OCProperties << /OCGs [5 0 R 6 0 R 7 0 R] /D << /OFF [6 0 R] /Locked [6 0 R] /RBGroups [[5 0 R 6 0 R]] >> >>",
);

/**
 * The blank name is trimmed to nothing, which brings in the default "Imported layer".
 */
const choice: LayerImport = { source: other, name: " ", page: 0, position: "centre", size: "same" };

/**
 * Takes the first XObject as the imported form, which holds because the drawings used here have
 * none of their own.
 */
async function readImported(bytes: Uint8Array) {
  const document = await loadPdf(bytes);
  const [{ node }] = document.getPages();
  const texts = (contents: Parameters<typeof pageContentStreams>[1]) =>
    pageContentStreams(document, contents).map((stream) => contentText(decodedStreamBytes(stream, 9999)!).trim());
  const forms = dictEntry(dictEntry(node, "Resources")!, "XObject")!.values();
  const nameOf = (id: string) => textEntry(document.context.lookup(layerRefOf(id)!, PDFDict), "Name");
  return { content: texts(node.get(PDFName.of("Contents"))), form: texts(forms[0]).join(), nameOf };
}

// Without copyLayers the hidden layer B is flattened away before the copy, so its line from 7 7 is
// gone while that of A stays. The offset of 50 centres a sheet 100 wide on one 200 wide: (200 -
// 100) / 2.
test("a page becomes a new layer, without what its own file hides", async () => {
  const { bytes, id } = await importLayerIntoFile(drawing, choice);
  expect(faultsOf(bytes)).toBe("");
  const { content, form, nameOf } = await readImported(bytes);
  expect(nameOf(id)).toBe("Imported layer");
  expect(content).toEqual(["q", "1 w", "Q", "/OC /Qvoc2 BDC q 1 0 0 1 50 0 cm /Import0 Do Q EMC"]);
  expect(form).toContain("1 1 m 2 2 l S");
  expect(form).not.toContain("7 7 m");
  // The existing layer comes first because the missing Order is filled from OCGs before the new
  // layer is appended.
  expect(layerFactsOf(await loadPdf(bytes)).order).toEqual(["5R", id]);
});

test("a page can go into a layer that is there", async () => {
  // An existing target wins over copyLayers, so the id is that of the target and not empty.
  expect((await importLayerIntoFile(drawing, { ...choice, into: "5R", copyLayers: true })).id).toBe("5R");
  // Object 4 exists but is the content stream; an id must name a layer in the drawing's list.
  await expect(importLayerIntoFile(drawing, { ...choice, into: "4R" })).rejects.toThrow(
    "That layer is not in the drawing.",
  );
});

test("the layers of the file come along as they are, under names of their own", async () => {
  const { bytes, id } = await importLayerIntoFile(drawing, { ...choice, name: "Level 2", copyLayers: true });
  // No single layer holds the drawing in this case, so the id is empty.
  expect(id).toBe("");
  expect(faultsOf(bytes)).toBe("");
  const { form, nameOf } = await readImported(bytes);
  expect(form).toContain("7 7 m");
  const { order, locked, rbGroups } = layerFactsOf(await loadPdf(bytes));
  const [own, { name, order: carried }] = order as [string, { name: string; order: string[] }];
  // "Unused" is missing because the page's resources don't lead to it. "Walls" gets a number since
  // the drawing has that name already, while "Notes" keeps its own.
  expect([own, name, carried.map(nameOf)]).toEqual(["5R", "Level 2", ["Walls (2)", "Notes"]]);
  expect(locked).toEqual([carried[1]]);
  expect(rbGroups).toEqual([carried]);
  const defaults = dictEntry(dictEntry((await loadPdf(bytes)).catalog, "OCProperties")!, "D")!;
  // Read from the raw dictionary, as layerFactsOf doesn't report which layers are off.
  expect(String(defaults.get(PDFName.of("OFF")))).toBe(`[ ${layerRefOf(carried[1])} ]`);
});

test("a page stands upright as the drawing does, as large as it fits", async () => {
  // The scale is min(100 / 50, 200 / 50) = 2. The expected matrix sends the square's corner (0, 0)
  // to (150, 0) and (50, 50) to (50, 100), which is the middle of the 200 by 100 sheet before it
  // is turned.
  const turned = testPdf({ 3: testPage("/Rotate 90", "0 0 200 100") });
  const { bytes } = await importLayerIntoFile(turned, {
    ...choice,
    source: testPdf({ 3: testPage("", "0 0 50 50") }),
    size: "fit",
  });
  // It is seen 100 wide and 200 high, so the square is drawn twice as large, 50 above the lower edge.
  expect((await readImported(bytes)).content.at(-1)).toContain("0 2 -2 0 150 0 cm");
});

// One byte over the limit is enough for the first case: size is checked before loading, so the
// array needn't be a PDF. Both files have one page, which makes index 1 the first that is missing.
test.each<[Partial<LayerImport>, string]>([
  [{ source: new Uint8Array(64 * 1024 * 1024 + 1) }, "The file to import is larger than 64 MB."],
  [{ sourcePage: 1 }, "That page is not in the file to import."],
  [{ page: 1 }, "That page is not in the drawing."],
])("what can't be imported is refused", async (change, sentence) => {
  await expect(importLayerIntoFile(drawing, { ...choice, ...change })).rejects.toThrow(sentence);
});
