/*
 * Combines small PDFs and reads the result back to see that links, bookmarks, labels, fields,
 * layers and attachments still belong together. Results are taken either as returned bytes or
 * through a sink in memory that records its parts and whether it was closed or aborted. Most
 * checks compare page indexes counted over the whole result, so a reference that still led to its
 * old place would show as a wrong number. Further tests cover split parts, scripts, signatures and
 * refused input.
 */
import { dictEntry, dictsEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { textEntry } from "../frame/dictionaryEntries";
import { isSignedFile, loadPdf } from "../frame/loadAndSavePdf";
import { applyLayerVisibility } from "../layers/layerConfigs";
import { DestinationLookup, resolveDest } from "../navigation/destinations/destination";
import { destinationPlace } from "../navigation/destinations/remapLinks";
import { flattenOutline } from "../navigation/outlines/editing";
import { readOutline } from "../navigation/outlines/readOutline";
import { pageLabels } from "../sequence/labelTexts";
import { readLabelRanges } from "../sequence/pageLabels";
import { testPage, testPdf, testStream } from "../testPdfs";
import { listAttachments } from "./attachments/listAttachments";
import { combinePdfs } from "./combineFiles";
import type { PdfSink } from "./pdfWriter";
import { splitPdf } from "./splitFiles";

const link = (target: string) => `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] ${target} >>`;

/** Two pages whose links lead by name, by page and to other files, with a form, a bookmark and a large stream. */
const plan = (catalog = "") =>
  testPdf(
    {
      3: testPage(`/Annots [${link("/Dest (end)")} ${link("/Dest /end")} 8 0 R] /Contents 6 0 R`),
      4: testPage(`/Annots [${link("/Dest (lost)")} ${link("/A << /S /GoToR /F (x\\\\B.PDF) /D (end) >>")}]`),
      6: testStream(`0 0 5 5 re f %${"-".repeat(20_000)}`),
      7: "<< /First 9 0 R /Last 9 0 R >>",
      8: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /FT /Tx /T (name) >>",
      9: "<< /Title (End) /Parent 7 0 R /Dest (end) >>",
    },
    `/Outlines 7 0 R /AcroForm << /Fields [8 0 R] /DA (/F 9 Tf) /DR << /Font << /F 7 0 R >> >> >>
    /Names << /Dests << /Names [(end) [4 0 R /Fit]] >>
    /EmbeddedFiles << /Names [(a.txt) << /F (a.txt) /EF << /F 6 0 R >> >>] >> >> ${catalog}`,
  );

/** For each page, the pages that its links lead to. */
async function linksOf(bytes: Uint8Array): Promise<(number | undefined)[][]> {
  // Annotations without a destination add nothing to their page's list, while a destination that
  // is present but can't be resolved would show as undefined.
  const document = await loadPdf(bytes);
  const lookup = new DestinationLookup(document);
  return document.getPages().map(({ node }) =>
    [...dictsEntry(node, "Annots")].flatMap((annotation) => {
      const place = destinationPlace(annotation);
      return place ? [resolveDest(lookup, place.holder.lookup(PDFName.of(place.key)))?.page] : [];
    }),
  );
}

/**
 * The size check sits inside `write`, so a part that is too long makes the combining itself fail.
 * The bytes are joined only when asked for, after the parts have come in.
 */
function memorySink(partBytes = Number.POSITIVE_INFINITY) {
  const parts: Uint8Array[] = [];
  const calls: string[] = [];
  const sink: PdfSink = {
    write: async (part) => {
      expect(part.length).toBeLessThanOrEqual(partBytes);
      parts.push(part);
    },
    close: () => calls.push("close"),
    abort: () => calls.push("abort"),
  };
  return { sink, calls, bytes: () => new Uint8Array(Buffer.concat(parts)) };
}

test("everything of the files leads where it did, whole or in parts", async () => {
  const entries = [
    { name: "A.pdf", bytes: plan() },
    { name: "b.PDF", bytes: plan("/PageLabels << /Nums [1 << /S /r >>] >>") },
    { name: "c", size: 9, load: async () => testPdf({ 3: testPage() }, "/PageLabels << /Nums [0 << /S /D >>] >>") },
  ];
  const target = memorySink(1024);
  const progress: unknown[] = [];
  const onProgress = (...args: unknown[]) => progress.push(args);
  const streamed = await combinePdfs(entries, { sink: target.sink, sinkPartBytes: 100, onProgress });
  // With a sink the returned bytes are empty and `written` gives the length instead. The sink is
  // closed exactly once and never aborted.
  expect([streamed.bytes.length, streamed.written, target.calls]).toEqual([0, target.bytes().length, ["close"]]);
  expect(progress.at(-1)).toEqual([3, 3, "c"]);
  const whole = await combinePdfs(entries);
  expect(whole).toMatchObject({ starts: [0, 2, 4], renamed: [["name_2", "name"]], signed: [] });
  for (const bytes of [whole.bytes, target.bytes()]) {
    expect(faultsOf(bytes)).toBe("");
    // Both files have a destination called "end", and each copy must keep its own: page 1 for the
    // first, page 3 for the second. The link to "x\B.PDF" finds the entry "b.PDF" despite folder
    // and case, so it leads to page 3 from both files. The link to "lost" leaves nothing.
    expect(await linksOf(bytes)).toEqual([[1, 1], [3], [3, 3], [3], []]);
    const outline = flattenOutline((await readOutline(bytes)).items);
    expect(outline.map(({ item, depth }) => [item.title, item.dest?.page, depth])).toEqual([
      ...[
        ["A", 0, 0],
        ["End", 1, 1],
        ["b", 2, 0],
        ["End", 3, 1],
        ["c", 4, 0],
      ],
    ]);
    const document = await loadPdf(bytes);
    // Pages without labels of their own show their place in the whole, so the second file starts
    // with "3". Its Roman range begins at its second page and gives "i", while the plain decimals
    // of the last file become "5" rather than starting again at 1.
    expect(pageLabels(5, readLabelRanges(document))).toEqual(["1", "2", "3", "i", "5"]);
    const form = dictEntry(document.catalog, "AcroForm")!;
    expect([...dictsEntry(form, "Fields")].map((field) => textEntry(field, "T"))).toEqual(["name", "name_2"]);
    // The second "a.txt" gets a number. It comes first because the keys are sorted and a space
    // sorts before a dot.
    expect((await listAttachments(bytes)).embedded.map(({ key }) => key)).toEqual(["a (2).txt", "a.txt"]);
    const contents = document.getPages()[2].node.lookup(PDFName.of("Contents"));
    expect(String(contents)).toContain("0 0 5 5 re f");
  }
});

test("the parts of a split file have its layers together again, unless somebody changed them", async () => {
  const sheet = (layer: number) => testPage(`/Resources << /Properties << /L ${layer} 0 R >> >>`);
  const layered = testPdf(
    { 3: sheet(5), 4: sheet(6), 5: "<< /Type /OCG /Name (Walls) >>", 6: "<< /Type /OCG /Name (Doors) >>" },
    "/OCProperties << /OCGs [5 0 R 6 0 R] /D << /OFF [6 0 R] /Order [5 0 R 6 0 R] >> >>",
  );
  const namesOf = async (files: readonly Uint8Array[]) => {
    const { bytes } = await combinePdfs(files.map((bytes, index) => ({ name: `${index}.pdf`, bytes })));
    expect(faultsOf(bytes)).toBe("");
    const document = await loadPdf(bytes);
    const layers = dictEntry(document.catalog, "OCProperties")!.lookup(PDFName.of("OCGs"), PDFArray).asArray();
    const used = document.getPages().map(({ node }) => dictEntry(dictEntry(node, "Resources")!, "Properties")!);
    // The pages' layers are given as positions in the document's list, so -1 would mean a page
    // that names a layer missing from it.
    return {
      layers: layers.map((layer) => textEntry(document.context.lookup(layer, PDFDict), "Name")),
      used: used.map((properties) => layers.indexOf(properties.get(PDFName.of("L"))!)),
    };
  };
  const parts = (await splitPdf(layered, { kind: "pages", every: 1 }, "x")).map(({ bytes }) => bytes);
  // Each part brings both layers, though its page uses just one. Joined again they make two
  // layers, not four.
  expect(await namesOf(parts)).toEqual({ layers: ["Walls", "Doors"], used: [0, 1] });
  // A change of visibility in one part is enough to keep its layers separate. Its page then uses
  // the second "Doors", at position 3.
  const { bytes: changed } = await applyLayerVisibility(parts[1], new Set());
  const apart = ["Walls", "Doors", "Walls", "Doors"];
  expect(await namesOf([parts[0], changed])).toEqual({ layers: apart, used: [0, 3] });
  // Equal names alone don't join layers: the same unsplit file taken twice keeps four, and each
  // copy's pages use their own.
  expect(await namesOf([layered, layered])).toEqual({ layers: apart, used: [0, 1, 2, 3] });
});

test("totals add up their own fields, also where their scripts are streams that were written early", async () => {
  const field = (name: string, entries = "") =>
    `<< /Type /Annot /Subtype /Widget /Rect [0 0 9 9] /FT /Tx /T (${name}) ${entries} >>`;
  const form = testPdf(
    {
      3: testPage("/Annots [4 0 R 5 0 R]"),
      4: field("price"),
      5: field("total", "/AA << /C << /S /JavaScript /JS 6 0 R >> >>"),
      6: testStream('AFSimple_Calculate("SUM", ["price"]);'),
    },
    "/AcroForm << /Fields [4 0 R 5 0 R] /CO [5 0 R] >>",
  );
  const { sink, bytes } = memorySink();
  await combinePdfs(
    ["a", "b"].map((name) => ({ name, bytes: form })),
    { sink },
  );
  // The fields come in the order price, total, price_2, total_2, so index 3 is the total of the
  // second file.
  const fields = [...dictsEntry(dictEntry((await loadPdf(bytes())).catalog, "AcroForm")!, "Fields")];
  const action = dictEntry(dictEntry(fields[3], "AA")!, "C")!;
  // Renaming the field is not enough: its script must name "price_2" as well, or the second total
  // would add up the first file's price.
  expect([textEntry(fields[3], "T"), textEntry(action, "JS")]).toEqual([
    "total_2",
    'AFSimple_Calculate("SUM", ["price_2"]);',
  ]);
});

test("signatures don't come along and are told", async () => {
  const signed = testPdf({
    3: testPage("/Annots [4 0 R]"),
    4: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /FT /Sig /T (s) /V 5 0 R >>",
    5: "<< /Type /Sig /ByteRange [0 1 2 3] >>",
  });
  const { bytes, signed: names } = await combinePdfs([{ name: "s.pdf", bytes: signed }]);
  expect([names, await isSignedFile(bytes)]).toEqual([["s.pdf"], false]);
  // Only the signature is gone. The field's widget is still on the page as its one annotation.
  expect((await loadPdf(bytes)).getPages()[0].node.lookup(PDFName.of("Annots"), PDFArray).size()).toBe(1);
});

test("what fails leaves no half file behind", async () => {
  const page = testPdf({ 3: testPage() });
  // One signal serves all the cases, and the last one aborts it while "b" is loading. That case
  // must stay last, since a case after it would start with an aborted signal.
  const stopped = new AbortController();
  // The figures lie just past the limits: one byte over 1 GB, and 501 files. Three files of 1e9
  // bytes each pass the limit for one file, but exceed 2 GB together.
  const cases: [Parameters<typeof combinePdfs>[0], string][] = [
    [[], "Add at least one file."],
    [[{ name: "big", size: 1_073_741_825, load: async () => page }], "big is larger than 1 GB."],
    [Array.from({ length: 501 }, () => ({ name: "a", bytes: page })), "At most 500 files can be combined at once."],
    [Array.from({ length: 3 }, () => ({ name: "a", size: 1e9, load: async () => page })), "larger than 2 GB together"],
    [[{ name: "bad", bytes: new Uint8Array(9) }], "The PDF could not be read"],
    [
      ["a", "b", "c"].map((name) => ({
        ...{ name, size: 1 },
        load: async () => {
          if (name === "b") stopped.abort();
          return page;
        },
      })),
      "Combine was cancelled. Nothing was changed.",
    ],
  ];
  for (const [entries, sentence] of cases) {
    const { sink, calls } = memorySink();
    await expect(combinePdfs(entries, { sink, signal: stopped.signal })).rejects.toThrow(sentence);
    // The sink is aborted once and never closed, even when the list is refused for being empty.
    expect(calls).toEqual(["abort"]);
  }
});
