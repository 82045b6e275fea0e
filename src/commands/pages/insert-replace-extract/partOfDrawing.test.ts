import { readDocumentFacts } from "@quorvel/editing/pages/files/document-facts/documentFacts";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { partOfDrawing } from "./partOfDrawing";

test("extracted pages say nothing of those that stay behind", async () => {
  const places = "/Names << /Dests << /Names [(offer) [4 0 R /Fit] (terms) [3 0 R /Fit]] >> >>";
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
  const part = await partOfDrawing(bundle, [0]);
  const { outline } = await readDocumentFacts(part);
  expect(outline.map(({ title, dest }) => [title, dest?.page])).toEqual([["Contract", 0]]);
  const objects = (await loadPdf(part)).context.enumerateIndirectObjects().join(" ");
  expect(objects.match(/\((terms|offer)\)/g)).toEqual(["(terms)"]);
});
