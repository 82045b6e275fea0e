/*
 * Builds small PDFs in memory, takes the first page out of each with `partOfDrawing` and loads the
 * result again to see what came along. The cases cover bookmarks with named places, layers, and
 * the columns that go only with markups. Each case makes its own file, so they share no state and
 * can run in any order.
 */
import { stringText } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { readDocumentFacts } from "@quorvel/editing/pages/files/document-facts/documentFacts";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { partOfDrawing } from "./partOfDrawing";

test("extracted pages say nothing of those that stay behind", async () => {
  const places = "/Names << /Dests << /Names [(offer) [4 0 R /Fit] (terms) [3 0 R /Fit]] >> >>";
  // The second bookmark reaches object 4 through the name "offer" and not directly, so the name
  // has to be resolved before it is clear that the bookmark must go.
  const bundle = testPdf(
    {
      3: testPage(),
      4: testPage("", "0 0 50 50"),
      5: "<< /First 6 0 R /Last 7 0 R /Count 2 >>",
      6: "<< /Title (Contract) /Parent 5 0 R /Next 7 0 R /Dest [3 0 R /Fit] >>",
      7: "<< /Title (Secret offer) /Parent 5 0 R /Prev 6 0 R /Dest (offer) >>",
    },
    `/Outlines 5 0 R ${places}`,
  );
  const part = await partOfDrawing(bundle, [0], true);
  const { outline } = await readDocumentFacts(part);
  expect(outline.map(({ title, dest }) => [title, dest?.page])).toEqual([["Contract", 0]]);
  // Searching the text of all objects also finds names left in objects that nothing refers to,
  // which the outline alone wouldn't show.
  const objects = (await loadPdf(part)).context.enumerateIndirectObjects().join(" ");
  expect(objects.match(/\((terms|offer)\)/g)).toEqual(["(terms)"]);
});

test("they name no layer that is empty there", async () => {
  // Both layers are marked as made and differ only in name and lock, so the lock is what keeps the
  // first.
  const layers = ["Locked", "Alternate"].map((name, at) => ({ name, visible: true, locked: at === 0, made: true }));
  const beside = `<quorvel-layers>${JSON.stringify(layers)}</quorvel-layers>`;
  const { catalog } = await loadPdf(
    await partOfDrawing(testPdf({ 3: testPage() }, `/QuorvelXFDFOther (${beside})`), [0], true),
  );
  const text = stringText(catalog.lookup(PDFName.of("QuorvelXFDFOther")));
  expect([text?.includes("Locked"), text?.includes("Alternate")]).toEqual([true, false]);
});

test("without markups they say nothing of how people listed these", async () => {
  const scale = '[{"page":1,"pageValue":1,"pageUnit":"mm","worldValue":100,"worldUnit":"mm"}]';
  const beside = `<quorvel-page-scales>${scale}</quorvel-page-scales><quorvel-columns>["Rate"]</quorvel-columns>`;
  const file = testPdf({ 3: testPage() }, `/QuorvelXFDFOther (${beside})`);
  const namesIn = async (withMarkups: boolean) => {
    const { catalog } = await loadPdf(await partOfDrawing(file, [0], withMarkups));
    // Matches only what follows a "<" directly, so closing tags don't count and each element is
    // listed once.
    return stringText(catalog.lookup(PDFName.of("QuorvelXFDFOther")))?.match(/(?<=<)quorvel[a-z-]+/g);
  };
  expect(await namesIn(true)).toEqual(["quorvel-page-scales", "quorvel-columns"]);
  expect(await namesIn(false)).toEqual(["quorvel-page-scales"]);
});
